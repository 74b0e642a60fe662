/*
 * Carries news of a roster to the application: the library calls an XmppRosterHandler with the
 * roster's handle and an event. Updates change the list of contacts, presence events change who is
 * online, and a subscription request is answered through XmppRosterManager. Events come by
 * reference, so copy what must outlast the call.
 */
#pragma once

#include <orvane/XmppAccountHandler.h>
#include <orvane/XmppPresence.h>

namespace Orvane {
namespace XmppRoster {

using XmppAccount::XmppAccountHandle;
using XmppRosterHandle = unsigned int;

struct XmppRosterUpdateEvent {
    bool fullUpdate = false;  ///< `added` is the whole roster
    orv::vector<RosterItem> added;
    orv::vector<RosterItem> updated;
    // Addresses only, to be matched with RosterItem::address.
    orv::vector<orv::string> removed;
};

// If one of two devices goes offline, `resource` names that one, while the composite presence may
// still show the other.
struct XmppRosterPresenceEvent {
    RosterItem rosterItem;
    orv::string resource;  ///< whose presence has changed
    XmppCannedPresence compositeCannedPresence;
};

/// Somebody wants to see our presence.
struct XmppRosterSubscriptionRequestEvent {
    orv::string address;
    orv::string msg;
};

/// Somebody no longer wants to.
struct XmppRosterUnsubscriptionRequestEvent {
    orv::string address;
    orv::string msg;
};

struct ErrorEvent {
    orv::string errorText;
};

// Every method has a default that returns 0, so override only what matters.
class ORVANE_API XmppRosterHandler {
public:
    virtual int onRosterUpdate(XmppRosterHandle, const XmppRosterUpdateEvent&) { return 0; }
    virtual int onSubscriptionRequest(XmppRosterHandle, const XmppRosterSubscriptionRequestEvent&) {
        return 0;
    }
    virtual int onUnsubscriptionRequest(XmppRosterHandle,
                                        const XmppRosterUnsubscriptionRequestEvent&) {
        return 0;
    }
    virtual int onRosterPresence(XmppRosterHandle, const XmppRosterPresenceEvent&) { return 0; }
    virtual int onSelfPresence(XmppRosterHandle, const XmppRosterPresenceEvent&) { return 0; }
    virtual int onError(XmppRosterHandle, const ErrorEvent&) { return 0; }
    virtual ~XmppRosterHandler() = default;
};

}  // namespace XmppRoster
}  // namespace Orvane
