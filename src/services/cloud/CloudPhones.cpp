#include "CloudPhones.h"

namespace Orvane::CloudConnector {

void CloudPhones::add(CloudConnectorHandle connector, const ServiceDesc& service,
                      const Phone& phone) {
    Phone former;  // ends without the lock
    const std::lock_guard lock(mMutex);
    former = std::exchange(mPhones[connector][service], phone);
}

void CloudPhones::remove(CloudConnectorHandle connector, const ServiceDesc& service,
                         const Phone& phone) {
    const std::lock_guard lock(mMutex);
    std::map<ServiceDesc, Phone>& phones = mPhones[connector];
    const auto entry = phones.find(service);
    if (entry != phones.end() && entry->second == phone) phones.erase(entry);
}

void CloudPhones::removeAll(CloudConnectorHandle connector) {
    std::map<ServiceDesc, Phone> gone;
    const std::lock_guard lock(mMutex);
    gone.swap(mPhones[connector]);
    mPhones.erase(connector);
}

CloudPhones::Phone CloudPhones::find(CloudConnectorHandle connector,
                                     const ServiceDesc& service) const {
    const std::lock_guard lock(mMutex);
    const auto phones = mPhones.find(connector);
    if (phones == mPhones.end()) return nullptr;
    const auto entry = phones->second.find(service);
    return entry == phones->second.end() ? nullptr : entry->second;
}

}  // namespace Orvane::CloudConnector
