#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::PushEndpoint {

/// Not available: `getInterface` answers null.
class ORVANE_API PushNotificationEndpointManager {
public:
    static PushNotificationEndpointManager* getInterface(Phone* phone);

    virtual int queryPushRegistrationList() { return 0; }

protected:
    virtual ~PushNotificationEndpointManager() = default;
};

}  // namespace Orvane::PushEndpoint
