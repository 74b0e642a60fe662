#pragma once

#include <orvane/ConferenceBridgeManager.h>

namespace Orvane::ConferenceBridge {

/// The conference bridge of a phone on a server: see JsonApiClient.
///
/// All calls return at once. The handles of new conferences and participants are 0 without a
/// connection. Only this manager's own `process` runs its events, the answers to questions too.
class ORVANE_API ConferenceBridgeManagerJsonProxy : public ConferenceBridgeManager {
public:
    /// Null for a null phone and for one that ends.
    static ConferenceBridgeManagerJsonProxy* getInterface(Phone* phone);

protected:
    ~ConferenceBridgeManagerJsonProxy() override = default;
};

}  // namespace Orvane::ConferenceBridge
