#pragma once

#include <orvane/SipAccountManager.h>

// A macro in Xlib's headers.
#pragma push_macro("Status")
#undef Status

namespace Orvane::SipAccount {

struct JsonProxyAccountState {
    SipAccountHandle account = 0;
    SipAccountStatusChangedEvent::Status accountStatus =
        SipAccountStatusChangedEvent::Status_Unregistered;
    SipAccountSettings settings;
};

/// All accounts of the server's phone.
struct JsonProxyAccountStateEvent {
    orv::vector<JsonProxyAccountState> accountStateArray;
};

class ORVANE_API SipAccountJsonProxyStateHandler {
public:
    /// The answer to `requestStateAllAccounts`. The first argument is 0.
    virtual int onAccountState(int handle, const JsonProxyAccountStateEvent& event) = 0;
    virtual ~SipAccountJsonProxyStateHandler() = default;
};

/// The SIP accounts of a phone on a server: see JsonApiClient.
///
/// `create` waits for the server's answer, 30 seconds at most, and returns 0xFFFFFFFF without one;
/// never call it on the phone's own thread. The server offers `create` with settings, `enable`,
/// `disable` (never by force) and what stands below. All else returns at once and changes nothing,
/// with a warning in the log, but for `decodeProvisioningResponse`, which needs no server. Of an
/// account its status is heard alone: SipAccountHandler::onError never comes.
///
/// `process` runs the events of SipConversationManagerJsonProxy, too. Phone::process runs neither.
/// `setCallbackHook` has `process` call the hook, once.
class ORVANE_API SipAccountManagerJsonProxy : public SipAccountManager {
public:
    /// Null for a null phone and for one that ends.
    static SipAccountManagerJsonProxy* getInterface(Phone* phone);

    /// Replaces the handler, which is out of use when this returns. Null removes it.
    virtual int setStateHandler(SipAccountJsonProxyStateHandler* handler) = 0;
    virtual int requestStateAllAccounts() = 0;
    /// Removes the account from the server's phone.
    virtual int discard(SipAccountHandle account) = 0;

protected:
    ~SipAccountManagerJsonProxy() override = default;
};

}  // namespace Orvane::SipAccount

#pragma pop_macro("Status")
