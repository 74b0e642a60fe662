#pragma once

#include <orvane/XmppVCardStateManager.h>

namespace Orvane::XmppVCard {

struct JsonProxyVCardStateEvent {
    orv::vector<XmppVCardState> states;
};

class ORVANE_API XmppVCardJsonProxyStateHandler {
public:
    /// The answer to one of the requests for states.
    virtual int onVCardState(const JsonProxyVCardStateEvent& event) = 0;
    virtual ~XmppVCardJsonProxyStateHandler() = default;
};

/// The cards of accounts on a server's phone: see JsonApi::JsonApiClient.
///
/// Only `create` waits for the server's answer, 5 seconds at most, and returns 0 without one; never
/// call it on the phone's own thread. All else returns at once, kFailed without a connection.
/// Photos cross as lists of numbers, which makes them large. XmppAccountManagerJsonProxy::process
/// runs the events.
class ORVANE_API XmppVCardManagerJsonProxy : public XmppVCardManager {
public:
    /// Null for a null phone and for one that ends.
    static XmppVCardManagerJsonProxy* getInterface(Phone* phone);

    /// Replaces the handler, which is out of use when this returns. Null removes it.
    virtual int setStateHandler(XmppVCardJsonProxyStateHandler* handler) = 0;
    virtual int requestVCardState(XmppVCardHandle vcard) = 0;
    virtual int requestVCardStateForAccount(XmppAccountHandle account) = 0;
    virtual int requestAllVCardState() = 0;

protected:
    ~XmppVCardManagerJsonProxy() override = default;
};

}  // namespace Orvane::XmppVCard
