#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <utility>

namespace Orvane {

/// Values by key, of the latest keys alone: whoever invents keys takes no more room.
template <typename Key, typename Value>
class RecentMap {
public:
    explicit RecentMap(std::size_t most) : mMost(most) {}

    /// A key that is there already becomes the latest again.
    void set(const Key& key, Value value) {
        const auto [entry, isNew] = mEntries.try_emplace(key);
        if (!isNew) mOrder.erase(entry->second.number);
        entry->second = {++mLatest, std::move(value)};
        mOrder[mLatest] = entry;
        if (mOrder.size() <= mMost) return;
        mEntries.erase(mOrder.begin()->second);
        mOrder.erase(mOrder.begin());
    }
    /// Null when there is none.
    const Value* find(const Key& key) const {
        const auto entry = mEntries.find(key);
        return entry == mEntries.end() ? nullptr : &entry->second.value;
    }

private:
    struct Entry {
        std::uint64_t number = 0;
        Value value{};
    };
    using Entries = std::map<Key, Entry>;

    const std::size_t mMost;
    std::uint64_t mLatest = 0;
    Entries mEntries;
    std::map<std::uint64_t, typename Entries::iterator> mOrder;  ///< the oldest first
};

}  // namespace Orvane
