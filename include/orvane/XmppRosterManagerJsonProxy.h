#pragma once

#include <orvane/XmppRosterManager.h>

namespace Orvane::XmppRoster {

struct JsonProxyRosterItemsEvent {
    XmppRosterHandle roster = 0;
    orv::vector<RosterItem> rosterItems;
};

struct XmppRosterState {
    XmppAccountHandle account = 0xFFFFFFFF;
    XmppRosterHandle roster = 0xFFFFFFFF;
    orv::vector<RosterItem> rosterItems;
};

struct JsonProxyRosterStateEvent {
    orv::vector<XmppRosterState> rosterState;
};

class ORVANE_API XmppRosterJsonProxyStateHandler {
public:
    /// The answer to one of the requests for states.
    virtual int onRosterState(const JsonProxyRosterStateEvent& event) = 0;
    /// What `getRosterState` has waited for.
    virtual int onRosterItems(const JsonProxyRosterItemsEvent& event) = 0;
    virtual ~XmppRosterJsonProxyStateHandler() = default;
};

/// The contacts of accounts on a server's phone: see JsonApi::JsonApiClient.
///
/// Calls return at once; without a connection new handles are 0, and all else is kFailed. Only
/// `getRosterState` waits for the server's answer, 5 seconds at most, and without one returns
/// kFailed; never call it on the phone's own thread. XmppAccountManagerJsonProxy::process runs the
/// events.
class ORVANE_API XmppRosterManagerJsonProxy : public XmppRosterManager {
public:
    /// Null for a null phone and for one that ends.
    static XmppRosterManagerJsonProxy* getInterface(Phone* phone);

    /// Replaces the handler, which is out of use when this returns. Null removes it.
    virtual int setStateHandler(XmppRosterJsonProxyStateHandler* handler) = 0;
    /// Events of a roster that this phone has not made reach its handler after the roster's state.
    virtual int requestRosterState(XmppRosterHandle roster) = 0;
    virtual int requestRosterStateForAccount(XmppAccountHandle account) = 0;
    virtual int requestAllRosterState() = 0;

protected:
    ~XmppRosterManagerJsonProxy() override = default;
};

}  // namespace Orvane::XmppRoster
