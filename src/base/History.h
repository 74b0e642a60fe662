#pragma once

#include <cstddef>
#include <deque>
#include <map>

namespace Orvane {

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
        if (!mRecords.contains(handle)) return;
        mEnded.push_back(handle);
        if (mEnded.size() <= kEnded) return;
        mRecords.erase(mEnded.front());
        mEnded.pop_front();
    }
    const std::map<Handle, Record>& all() const { return mRecords; }

private:
    static constexpr std::size_t kEnded = 1000;

    std::map<Handle, Record> mRecords;
    std::deque<Handle> mEnded;  ///< the oldest first
};

}  // namespace Orvane
