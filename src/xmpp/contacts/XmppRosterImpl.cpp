/*
 * Stands between an account's roster and the application. What the application wants goes out as
 * stanzas and changes nothing here; what the server tells arrives through the roster's observer
 * calls. Changes to the roster and the presence of contacts are first given to the module to
 * remember and then fired as events. The object observes the roster from construction to
 * destruction, and setHandle() gives it the handle under which the module keeps its items.
 */
#include "XmppRosterImpl.h"

#include <charconv>

#include "XmppRosterInterface.h"
#include "xmpp/account/OrvXepUserActivity.h"
#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppRoster {
namespace {

constexpr const char* kRoster = "jabber:iq:roster";
constexpr const char* kCapabilities = "http://jabber.org/protocol/caps";
// The top of the range that XMPP allows a priority, -128 to 127.
constexpr int kHighestPriority = 127;

ResourceItem read(const std::string& resource, const Xmpp::Element& presence,
                  const std::string& richPresenceNode) {
    ResourceItem item;
    item.resource = resource;
    const std::string& priority = presence.child("priority").text();
    // from_chars writes nothing when it fails, so a missing or unreadable priority leaves the
    // default.
    std::from_chars(priority.data(), priority.data() + priority.size(), item.priority);
    item.presenceType = XmppAccount::presenceTypeOf(presence);
    item.presenceStatusText = presence.defaultChild("status").text();
    const auto activity = OrvXepUserActivity::read(presence);
    item.userActivityGeneralType = activity.general;
    item.userActivitySpecificType = activity.specific;
    item.userActivityText = activity.text;
    const std::string& node = presence.child("c", kCapabilities).attribute("node");
    // The test for an empty node matters: without it a contact that sends no capabilities would
    // match a richPresenceNode that is not set.
    item.isCiscoRichPresence =
        !node.empty() && node == richPresenceNode && item.priority == kHighestPriority;
    if (item.isCiscoRichPresence && item.presenceType == PresenceType_Away &&
        item.presenceStatusText.empty()) {
        item.presenceStatusText = "Away";
    }
    return item;
}

RosterItem read(const Xmpp::Jid& contact, const XmppAccount::Roster::Item& known,
                const std::string& richPresenceNode) {
    RosterItem item;
    item.address = contact.bareText();
    item.displayName = known.name;
    for (const std::string& group : known.groups) item.groups.push_back(group);
    if (known.subscription == "to") item.subscription = 4;
    if (known.subscription == "from") item.subscription = 6;
    if (known.subscription == "both") item.subscription = 8;
    // A request that is still open adds one: from becomes 7, where both stays 8, as there is
    // nothing left to ask for. A subscription other than these three has kept the default of
    // RosterItem up to this step.
    if (known.isAsked && item.subscription != 8) ++item.subscription;
    for (const auto& [resource, presence] : known.online) {
        // Some servers add a device that only carries a text.
        if (presence.child("x", Xmpp::XMLNS_CUSTOM_STATUS)) continue;
        item.resources.push_back(read(resource, presence, richPresenceNode));
    }
    return item;
}

Xmpp::Element itemElement(const Xmpp::Jid& contact, const orv::string& name,
                          const orv::vector<orv::string>& groups) {
    // A roster set replaces the name and groups of a contact as a whole, so both have to be
    // complete here.
    Xmpp::Element item("item", kRoster);
    item.set("jid", contact.bareText()).set("name", std::string(name.view()));
    for (const orv::string& group : groups) {
        item.add(Xmpp::Element("group", kRoster).setText(std::string(group.view())));
    }
    return item;
}

/// `what` is what the log calls it.
XmppRosterPresenceEvent presenceEvent(const char* what, RosterItem item,
                                      const std::string& resource) {
    XmppRosterPresenceEvent event;
    // Reads the item, so it has to come before the move below.
    event.compositeCannedPresence = XmppCannedPresence(item);
    event.rosterItem = std::move(item);
    event.resource = resource;
    LOG_AT(Debug, LogSubsystem::XMPP_ROSTER,
           "Orvane >> " << what << " status:" << event.compositeCannedPresence.status
                        << " Note: " << event.compositeCannedPresence.note);
    return event;
}

}  // namespace

XmppRosterImpl::XmppRosterImpl(XmppAccount::XmppAccountImpl& account, XmppRosterInterface& module)
    : XmppFeatureEngine(account, module) {
    mAccount.roster().addObserver(this);
}

XmppRosterImpl::~XmppRosterImpl() {
    mAccount.roster().removeObserver(this);
    mModule.forget(mHandle);
}

void XmppRosterImpl::setHandle(XmppRosterHandle handle) {
    // 0 means that no roster has been given yet. A second handle is reported and the first one
    // stays, but the result is fired in either case.
    if (mHandle) {
        reportError("XmppRoster can't apply multiple rosters to the same xmpp account");
    } else {
        mHandle = handle;
        // A roster fetched before the handle came has had its onRoster() already, so its items are
        // remembered now.
        if (mAccount.roster().isFetched()) mModule.remember(mHandle, allItems());
    }
    fire("XmppRosterHandlerInternal::onCreateRosterResult",
         &XmppRosterHandlerInternal::onCreateRosterResult,
         XmppRosterCreatedResultEvent{mAccount.handle()});
}

void XmppRosterImpl::reportError(const std::string& text) {
    // With nobody to hear it as a roster error, the account reports it, with a prefix to tell
    // where it comes from.
    if (!mModule.hasHandler(mAccount.handle())) return mAccount.fireError("XmppRoster: " + text);
    fire("XmppRosterHandler::onError", &XmppRosterHandler::onError, ErrorEvent{text});
}

// ---- What the application wants

void XmppRosterImpl::sendSubscription(const char* type, const orv::string& address,
                                      const orv::string& message) {
    const Xmpp::Jid contact(address.view());
    // Without a stream or a usable address the wish is dropped, with no error.
    if (!mAccount.stream() || !contact) return;
    Xmpp::Element presence("presence");
    // Subscriptions belong to the contact and not to one of his devices, hence the bare address.
    presence.set("type", type).set("to", contact.bareText());
    if (!message.empty()) {
        presence.add(Xmpp::Element("status").setText(std::string(message.view())));
    }
    mAccount.stream()->send(std::move(presence));
}

void XmppRosterImpl::store(Xmpp::Element item) {
    if (!mAccount.stream() || item.attribute("jid").empty()) return;
    Xmpp::Element iq("iq");
    iq.set("type", "set").add(Xmpp::Element("query", kRoster).add(std::move(item)));
    // The answer may come after this object has gone, so the callback holds it weakly.
    mAccount.stream()->ask(std::move(iq), [weak = weak_from_this()](const Xmpp::Element& answer) {
        const auto self = weak.lock();
        // Success needs no step here, since the server sends the changed item to us as a roster
        // push.
        if (!self || errorCondition(answer).empty()) return;
        const std::string& text = answer.child("error").defaultChild("text").text();
        self->reportError(text.empty() ? "Roster Error" : text);
    });
}

void XmppRosterImpl::addRosterItem(const orv::string& address, const orv::string& displayName,
                                   const orv::vector<orv::string>& groups) {
    store(itemElement(Xmpp::Jid(address.view()), displayName, groups));
}

void XmppRosterImpl::updateRosterItem(const orv::string& address, const orv::string& displayName,
                                      const orv::vector<orv::string>& groups) {
    const Xmpp::Jid contact(address.view());
    // A roster set for an unknown contact would add him, so it is sent just for one that the
    // roster has.
    if (mAccount.roster().find(contact)) store(itemElement(contact, displayName, groups));
}

void XmppRosterImpl::removeRosterItem(const orv::string& address) {
    // The subscription value remove turns the set into a deletion; name and groups do not count
    // then.
    store(itemElement(Xmpp::Jid(address.view()), "", {}).set("subscription", "remove"));
}

void XmppRosterImpl::subscribePresence(const orv::string& address, const orv::string& displayName,
                                       const orv::vector<orv::string>& groups,
                                       const orv::string& message) {
    const Xmpp::Jid contact(address.view());
    if (!displayName.empty() || !groups.empty()) {
        // What the caller left empty is filled from the roster, or the set would erase it. With
        // groups of Work and no name, the known name goes along; for a new contact it stays empty.
        const RosterItem known = itemOf(contact);
        store(itemElement(contact, displayName.empty() ? known.displayName : displayName,
                          groups.empty() ? known.groups : groups));
    }
    // Sent after the roster item, without waiting for its answer, so that the server gets the name
    // and groups first.
    sendSubscription("subscribe", address, message);
}

// ---- What the server tells. The application may ask for the state as soon as it hears of it.

RosterItem XmppRosterImpl::itemOf(const Xmpp::Jid& contact) const {
    const auto* known = mAccount.roster().find(contact);
    // A contact that is not in the roster gives an empty item, without even an address.
    return known ? read(contact, *known, mModule.richPresenceNode()) : RosterItem();
}

orv::vector<RosterItem> XmppRosterImpl::allItems() const {
    orv::vector<RosterItem> items;
    for (const auto& [contact, item] : mAccount.roster().items()) {
        items.push_back(read(contact, item, mModule.richPresenceNode()));
    }
    return items;
}

void XmppRosterImpl::onRoster() {
    XmppRosterUpdateEvent event;
    event.fullUpdate = true;
    event.added = allItems();
    mModule.remember(mHandle, event.added);
    fire("XmppRosterHandler::onRosterUpdate", &XmppRosterHandler::onRosterUpdate, event);
}

void XmppRosterImpl::onItemAdded(const Xmpp::Jid& contact) {
    XmppRosterUpdateEvent event;
    event.added.push_back(itemOf(contact));
    mModule.remember(mHandle, event.added[0]);
    fire("XmppRosterHandler::onRosterUpdate", &XmppRosterHandler::onRosterUpdate, event);
}

void XmppRosterImpl::onItemUpdated(const Xmpp::Jid& contact) {
    XmppRosterUpdateEvent event;
    event.updated.push_back(itemOf(contact));
    mModule.remember(mHandle, event.updated[0]);
    fire("XmppRosterHandler::onRosterUpdate", &XmppRosterHandler::onRosterUpdate, event);
}

void XmppRosterImpl::onItemRemoved(const Xmpp::Jid& contact) {
    XmppRosterUpdateEvent event;
    event.removed.push_back(contact.bareText());
    mModule.forget(mHandle, event.removed[0]);
    fire("XmppRosterHandler::onRosterUpdate", &XmppRosterHandler::onRosterUpdate, event);
}

void XmppRosterImpl::onPresence(const Xmpp::Jid& from) {
    // The item carries the contact's devices together; the resource tells which of them this is
    // about.
    const auto event = presenceEvent("handleRosterPresence", itemOf(from), from.resource());
    mModule.remember(mHandle, event.rosterItem);
    fire("XmppRosterHandler::onRosterPresence", &XmppRosterHandler::onRosterPresence, event);
}

void XmppRosterImpl::onSelfPresence(const Xmpp::Jid& from) {
    // Our own devices are kept apart from the contacts, so itemOf() is not used, and nothing is
    // remembered in the module.
    fire("XmppRosterHandler::onSelfPresence", &XmppRosterHandler::onSelfPresence,
         presenceEvent("handleSelfPresence",
                       read(mAccount.stream()->address(), mAccount.roster().self(),
                            mModule.richPresenceNode()),
                       from.resource()));
}

void XmppRosterImpl::onSubscriptionRequest(const Xmpp::Jid& from, const std::string& text) {
    // Passed on as it is: no answer goes out from here and nothing is remembered.
    fire("XmppRosterHandler::onSubscriptionRequest", &XmppRosterHandler::onSubscriptionRequest,
         XmppRosterSubscriptionRequestEvent{from.bareText(), text});
}

void XmppRosterImpl::onUnsubscriptionRequest(const Xmpp::Jid& from, const std::string& text) {
    fire("XmppRosterHandler::onUnsubscriptionRequest", &XmppRosterHandler::onUnsubscriptionRequest,
         XmppRosterUnsubscriptionRequestEvent{from.bareText(), text});
}

}  // namespace Orvane::XmppRoster
