#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>

namespace Orvane::DOVRIN::Account {

using DovrinAccountHandle = unsigned int;

enum DovrinAccountState : int {
    DovrinAccountState_Disconnected = 0,
    DovrinAccountState_Connecting = 1,
    DovrinAccountState_Connected = 2,
    DovrinAccountState_Failed = 3,     ///< tries again after a while
    DovrinAccountState_Suspended = 4,  ///< see DovrinAccountManager::setSuspendable
};

struct DovrinAccountStateChangedEvent {
    DovrinAccountState oldState = DovrinAccountState_Disconnected;
    DovrinAccountState newState = DovrinAccountState_Disconnected;
    /// The WebSocket's close code where the line was lost, else 0. After 4100, 4101, 4102 and 4104,
    /// which end an attempt to log in, the account is Disconnected and does not try again.
    int reason = 0;
};

struct ErrorEvent {
    /// "LOGIN_FAILED" and the like: the service's own text for a login that it refuses; or why
    /// there is no line to it, each reason once.
    orv::string errorText;
};

/// Hears of one account. What its operations return is ignored.
class ORVANE_API DovrinAccountHandler {
public:
    virtual int onAccountStateChanged(DovrinAccountHandle /*account*/,
                                      const DovrinAccountStateChangedEvent&) {
        return 0;
    }
    virtual int onError(DovrinAccountHandle /*account*/, const ErrorEvent&) { return 0; }
    virtual ~DovrinAccountHandler() = default;
};

}  // namespace Orvane::DOVRIN::Account
