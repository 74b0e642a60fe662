#pragma once

#include <cstddef>
#include <deque>
#include <map>
#include <string_view>

#include "Record.h"

namespace Orvane {

/// How much a peer may have written into a record, in bytes.
template <typename T>
std::size_t textIn(const T& value) {
    std::size_t size = 0;
    if constexpr (requires { std::string_view(value); }) {
        size = std::string_view(value).size();
    } else if constexpr (DescribedRecord<T>) {
        forEachField(value,
                     [&](const char*, const auto& field, unsigned) { size += textIn(field); });
    } else if constexpr (requires { value.begin(); }) {
        for (const auto& entry : value) size += sizeof(entry) + textIn(entry);
    }
    return size;
}

/// A record for each call, transfer or the like that goes on, and for the latest that have ended:
/// whoever rings a phone leaves one behind.
template <typename Record>
class History {
public:
    using Handle = unsigned int;

    /// A fresh record, in place of the one that there may be.
    Record& begin(Handle handle) { return mRecords[handle] = {}; }
    /// Null when there is none.
    Record* find(Handle handle) {
        const auto entry = mRecords.find(handle);
        return entry == mRecords.end() ? nullptr : &entry->second;
    }
    void end(Handle handle) {
        const Record* const record = find(handle);
        if (!record) return;
        mEnded.push_back({handle, textIn(*record)});
        mBytes += mEnded.back().bytes;
        while (mEnded.size() > kMostEnded || mBytes > kMostBytes) {
            mRecords.erase(mEnded.front().handle);
            mBytes -= mEnded.front().bytes;
            mEnded.pop_front();
        }
    }
    const std::map<Handle, Record>& all() const { return mRecords; }

private:
    static constexpr std::size_t kMostEnded = 1000;
    static constexpr std::size_t kMostBytes = 10'000'000;  ///< in them: names can fill messages
    struct Ended {
        Handle handle;
        std::size_t bytes;
    };

    std::map<Handle, Record> mRecords;
    std::deque<Ended> mEnded;  ///< the oldest first
    std::size_t mBytes = 0;
};

}  // namespace Orvane
