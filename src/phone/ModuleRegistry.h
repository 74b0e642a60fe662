#pragma once

#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Orvane {

class PhoneModule;

/// The modules of one phone, by name, in the order of their registration. It does not own them.
/// Any thread.
class ModuleRegistry {
public:
    using Entry = std::pair<std::string, PhoneModule*>;

    /// False once the registry has been closed. Of two modules under one name the first is found.
    bool add(std::string_view name, PhoneModule* module);
    PhoneModule* find(std::string_view name) const;

    /// The latest first: modules end in the reverse of the order in which they began.
    std::vector<PhoneModule*> latestFirst() const;
    /// From now on nothing can be added.
    void close();
    /// Nobody finds the latest one any more.
    void dropLatest();

private:
    mutable std::mutex mMutex;
    std::vector<Entry> mEntries;
    bool mClosed = false;
};

}  // namespace Orvane
