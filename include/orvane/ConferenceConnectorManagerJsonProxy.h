#pragma once

#include <orvane/ConferenceConnectorManager.h>

namespace Orvane::ConferenceConnector {

/// The conferences in a cloud that a phone on a server takes part in: see JsonApiClient.
///
/// `createConferenceConnector` and `createConferenceSession` wait for the server's answer, 30
/// seconds at most, and return 0 without one; never call them on the phone's own thread. Media
/// statistics never come. Only this manager's own `process` runs its events.
class ORVANE_API ConferenceConnectorManagerJsonProxy : public ConferenceConnectorManager {
public:
    /// Null for a null phone and for one that ends.
    static ConferenceConnectorManagerJsonProxy* getInterface(Phone* phone);

protected:
    ~ConferenceConnectorManagerJsonProxy() override = default;
};

}  // namespace Orvane::ConferenceConnector
