/*
 * Extends the public roster handler with one more callback, for the result of creating a roster,
 * and gives the roster events a form in which the log can print them. A roster update prints
 * counts instead of its items.
 */
#pragma once

#include <orvane/XmppRosterHandler.h>

#include <ostream>

namespace Orvane::XmppRoster {

struct XmppRosterCreatedResultEvent {
    XmppAccountHandle account = 0;
};

/// For modules of the library: also hears which roster an account has got.
class XmppRosterHandlerInternal : public XmppRosterHandler {
public:
    // Returns 0 instead of being pure, so a handler that does not care need not override it. The
    // event names the account, the handle its roster.
    virtual int onCreateRosterResult(XmppRosterHandle, const XmppRosterCreatedResultEvent&) {
        return 0;
    }
};

// ---- How the log names them.

inline std::ostream& operator<<(std::ostream& out, const XmppRosterUpdateEvent& event) {
    // Two new contacts and one gone print as added: 2, updated: 0, removed: 1.
    return out << (event.fullUpdate ? "all: " : "added: ") << event.added.size()
               << ", updated: " << event.updated.size() << ", removed: " << event.removed.size();
}
inline std::ostream& operator<<(std::ostream& out, const XmppRosterPresenceEvent& event) {
    // The cast makes the status print as a number.
    return out << event.rosterItem.address << "/" << event.resource
               << ", status: " << static_cast<int>(event.compositeCannedPresence.status);
}
inline std::ostream& operator<<(std::ostream& out,
                                const XmppRosterSubscriptionRequestEvent& event) {
    return out << event.address;
}
inline std::ostream& operator<<(std::ostream& out,
                                const XmppRosterUnsubscriptionRequestEvent& event) {
    return out << event.address;
}
inline std::ostream& operator<<(std::ostream& out, const ErrorEvent& event) {
    return out << event.errorText;
}
inline std::ostream& operator<<(std::ostream& out, const XmppRosterCreatedResultEvent& event) {
    return out << "account: " << event.account;
}

}  // namespace Orvane::XmppRoster
