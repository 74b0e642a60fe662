#pragma once

#include <orvane/XmppAccountManager.h>

// A macro in Xlib's headers.
#pragma push_macro("Status")
#undef Status

namespace Orvane::XmppAccount {

struct XmppAccountState {
    XmppAccountHandle account = 0;
    XmppAccountStatusChangedEvent::Status accountStatus =
        XmppAccountStatusChangedEvent::Status_Disconnected;
    XmppAccountSettings settings;
};

/// All accounts of the server's phone.
struct JsonProxyAccountStateEvent {
    orv::vector<XmppAccountState> accountState;
};

class ORVANE_API XmppAccountJsonProxyStateHandler {
public:
    /// The answer to `requestStateAllAccounts`. The first argument is 0.
    virtual int onAccountState(int handle, const JsonProxyAccountStateEvent& event) = 0;
    virtual ~XmppAccountJsonProxyStateHandler() = default;
};

/// The XMPP accounts of a phone on a server: see JsonApi::JsonApiClient.
///
/// Calls return at once; without a connection new handles are 0, and all else is kFailed. The
/// password of an account crosses as base64(base64(username) + base64(password)), which hides it
/// from nobody: connect by "wss". `send` is not offered.
///
/// `process` runs the events of all XMPP managers of the server's phone. Phone::process does not.
class ORVANE_API XmppAccountManagerJsonProxy : public XmppAccountManager {
public:
    /// Null for a null phone and for one that ends.
    static XmppAccountManagerJsonProxy* getInterface(Phone* phone);

    /// Replaces the handler, which is out of use when this returns. Null removes it.
    virtual int setStateHandler(XmppAccountJsonProxyStateHandler* handler) = 0;
    virtual int requestStateAllAccounts() = 0;

protected:
    ~XmppAccountManagerJsonProxy() override = default;
};

}  // namespace Orvane::XmppAccount

#pragma pop_macro("Status")
