/*
 * Keeps the phone's modules by name in the order they were added, each access under one mutex.
 * After `close`, `add` refuses newcomers while `find` and `latestFirst` go on working.
 */
#include "ModuleRegistry.h"

#include "base/LogSubsystem.h"

namespace Orvane {

bool ModuleRegistry::add(std::string_view name, PhoneModule* module) {
    std::lock_guard lock(mMutex);
    if (mClosed) return false;
    for (const auto& [known, other] : mEntries) {
        if (known != name) continue;
        LOG_AT(
            Warning, LogSubsystem::PHONE,
            (other == module ? "Duplicate registerInterface() for module: " : "Duplicate module: ")
                << name);
    }
    // A duplicate is only warned about and added all the same; `find` keeps returning the earlier
    // one.
    mEntries.emplace_back(name, module);
    return true;
}

PhoneModule* ModuleRegistry::find(std::string_view name) const {
    std::lock_guard lock(mMutex);
    for (const auto& [known, module] : mEntries) {
        if (known == name) return module;
    }
    return nullptr;
}

std::vector<PhoneModule*> ModuleRegistry::latestFirst() const {
    std::lock_guard lock(mMutex);
    // A copy, so the caller can walk it without holding the lock.
    std::vector<PhoneModule*> modules;
    for (auto entry = mEntries.rbegin(); entry != mEntries.rend(); ++entry) {
        modules.push_back(entry->second);
    }
    return modules;
}

void ModuleRegistry::close() {
    std::lock_guard lock(mMutex);
    mClosed = true;
}

void ModuleRegistry::dropLatest() {
    std::lock_guard lock(mMutex);
    // Needs at least one entry.
    mEntries.pop_back();
}

}  // namespace Orvane
