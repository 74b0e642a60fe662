#pragma once

#include <orvane/XmppRosterManagerJsonProxy.h>

#include "XmppAccountJsonRecords.h"
#include "base/json/ReadMember.h"
#include "base/json/WriteMember.h"

// What rosters hear from another phone.
namespace Orvane {
namespace XmppRoster {

RECORD(RosterItem) {
    FIELDS(address, displayName, groups, subscription, resources);
}
RECORD(XmppRosterUpdateEvent) {
    FIELDS(fullUpdate, added, updated, removed);
}
RECORD(XmppRosterSubscriptionRequestEvent) {
    FIELDS(address, msg);
}
RECORD(XmppRosterUnsubscriptionRequestEvent) {
    FIELDS(address, msg);
}
RECORD(XmppRosterPresenceEvent) {
    FIELDS(rosterItem, resource, compositeCannedPresence);
}
RECORD(JsonProxyRosterItemsEvent) {
    FIELDS(roster, rosterItems);
}
RECORD(XmppRosterState) {
    FIELDS(account, roster, rosterItems);
}
RECORD(JsonProxyRosterStateEvent) {
    FIELDS(rosterState);
}

/// An update has each of its contacts in an object of its own.
struct RosterUpdateOnTheWire {
    struct Change {
        RosterItem item;
    };
    struct Removal {
        orv::string address;
    };
    bool fullUpdate = false;
    orv::vector<Change> added;
    orv::vector<Change> updated;
    orv::vector<Removal> removed;
};
RECORD(RosterUpdateOnTheWire::Change) {
    FIELDS(item);
}
RECORD(RosterUpdateOnTheWire::Removal) {
    FIELDS(address);
}
RECORD(RosterUpdateOnTheWire) {
    FIELDS(fullUpdate, added, updated, removed);
}

}  // namespace XmppRoster

namespace Json {

template <>
inline void Read(const rapidjson::Value& value, XmppRoster::XmppRosterUpdateEvent& event) {
    XmppRoster::RosterUpdateOnTheWire wire;
    Read(value, wire);
    event = {wire.fullUpdate, {}, {}, {}};
    for (const auto& change : wire.added) event.added.push_back(change.item);
    for (const auto& change : wire.updated) event.updated.push_back(change.item);
    for (const auto& removal : wire.removed) event.removed.push_back(removal.address);
}
template <>
inline void Write(CommandWriter& writer, const XmppRoster::XmppRosterUpdateEvent& event) {
    XmppRoster::RosterUpdateOnTheWire wire{event.fullUpdate, {}, {}, {}};
    for (const auto& item : event.added) wire.added.push_back({item});
    for (const auto& item : event.updated) wire.updated.push_back({item});
    for (const auto& address : event.removed) wire.removed.push_back({address});
    Write(writer, wire);
}

}  // namespace Json
}  // namespace Orvane
