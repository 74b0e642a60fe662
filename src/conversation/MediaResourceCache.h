#pragma once

#include <map>
#include <mutex>

#include "base/Data.h"

namespace recon {

/// Sounds in memory, by name, for players with a "cache:" address. Any thread may add some.
class MediaResourceCache {
public:
    struct Item {
        resip::Data buffer;
        int type = 0;  ///< as the one who put it there says
    };

    /// In place of what has had this name.
    void addToCache(const resip::Data& name, const resip::Data& buffer, int type) {
        const std::lock_guard lock(mMutex);
        mItems[name] = {buffer, type};
    }
    /// A copy; without bytes when there is none.
    Item find(const resip::Data& name) const {
        const std::lock_guard lock(mMutex);
        const auto entry = mItems.find(name);
        return entry == mItems.end() ? Item() : entry->second;
    }

private:
    mutable std::mutex mMutex;  ///< guards the next one
    std::map<resip::Data, Item> mItems;
};

}  // namespace recon
