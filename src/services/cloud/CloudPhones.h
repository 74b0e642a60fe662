#pragma once

#include <map>
#include <mutex>

#include "CloudPhone.h"
#include "CloudRecords.h"

namespace Orvane::CloudConnector {

/// Which phone stands for a service of a connector. Any thread: it changes inside `process`, in
/// order with the events, so that no handler finds a phone before or after its time.
class CloudPhones {
public:
    using Phone = std::shared_ptr<CloudPhone>;

    void add(CloudConnectorHandle connector, const ServiceDesc& service, const Phone& phone);
    /// Another phone that has taken its place stays.
    void remove(CloudConnectorHandle connector, const ServiceDesc& service, const Phone& phone);
    void removeAll(CloudConnectorHandle connector);
    Phone find(CloudConnectorHandle connector, const ServiceDesc& service) const;

private:
    mutable std::mutex mMutex;
    std::map<CloudConnectorHandle, std::map<ServiceDesc, Phone>> mPhones;
};

}  // namespace Orvane::CloudConnector
