#pragma once

#include <orvane/CloudConnectorManager.h>

#include "base/json/ReadMember.h"
#include "base/json/WriteMember.h"

namespace Orvane::CloudConnector {

RECORD(ServiceDesc) {
    FIELDS(service, region);
}
RECORD(ServiceDescUrl) {
    FIELDS(region, service, uri);
}

/// The order in which services are sent and told: by the two names as one text. Where those are
/// alike, the services still differ.
inline bool operator<(const ServiceDesc& a, const ServiceDesc& b) {
    const orv::string textOfA = a.service + a.region;
    const orv::string textOfB = b.service + b.region;
    return textOfA < textOfB || (!(textOfB < textOfA) && a.service < b.service);
}

const char* nameOf(ServiceConnectionStatus status);

}  // namespace Orvane::CloudConnector
