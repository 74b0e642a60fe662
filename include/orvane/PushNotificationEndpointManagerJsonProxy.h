#pragma once

#include <orvane/PushNotificationEndpointManager.h>

namespace Orvane::PushEndpoint {

/// The push endpoints of a phone on a server: see JsonApiClient.
///
/// `createPushNotificationEndpoint` waits for the server's answer, 30 seconds at most, and returns
/// 0 without one; never call it on the phone's own thread. Only this manager's own `process` runs
/// its events.
class ORVANE_API PushNotificationEndpointManagerJsonProxy : public PushNotificationEndpointManager {
public:
    /// Null for a null phone and for one that ends.
    static PushNotificationEndpointManagerJsonProxy* getInterface(Phone* phone);

protected:
    ~PushNotificationEndpointManagerJsonProxy() override = default;
};

}  // namespace Orvane::PushEndpoint
