/*
 * Keeps the account's contacts and the presence of their devices, fed by the answer to a fetch, by
 * the server's pushes and by incoming presences. A change is stored first and then told to the
 * observers, so that they can look it up in the roster. A stream must be attached before the
 * roster is fetched. Detaching drops presence but keeps the contacts. Contacts whose server cannot
 * be reached are probed by a timer, at growing intervals, until they answer or are given up.
 */
#include "Roster.h"

#include <algorithm>

#include "base/LogSubsystem.h"

namespace Orvane::XmppAccount {
namespace {

constexpr const char* kRoster = "jabber:iq:roster";

// Each change of a contact tells of all his devices anew. One with thousands, which a server of his
// own can make up, would keep the worker from everything else.
constexpr std::size_t kMostDevices = 50;
// That is 8192. A larger presence is stored with its type alone, see `note`.
constexpr std::size_t kLargestPresence = 8 << 10;

// The wait doubles after each round of probes: 5, 10, 20, 40, 80 and 160 seconds, then 300 for
// good, as 320 would be above the limit.
constexpr std::uint32_t kFirstAskMs = 5'000;
constexpr std::uint32_t kLongestAskMs = 5 * 60'000;

// Leaves `online` empty, since a roster element says nothing of devices. Whoever replaces an item
// has to carry the old presences over, as `takePush` does.
Roster::Item read(const Xmpp::Element& element) {
    Roster::Item item;
    item.name = element.attribute("name");
    item.subscription = element.attribute("subscription");
    item.isAsked = element.attribute("ask") == "subscribe";
    for (const Xmpp::Element& group : element.children()) {
        if (group.is("group")) item.groups.push_back(group.text());
    }
    return item;
}

// With "to" or "both" the contact's presence is sent to us; with "from" or "none" it is not.
bool isVisible(const Roster::Item& item) {
    return item.subscription == "to" || item.subscription == "both";
}

/// False for one device too many: nothing has changed.
bool note(Roster::Item& item, const Xmpp::Element& presence, const std::string& resource) {
    if (presence.attribute("type") != "unavailable") {
        // The limit holds for new devices only. With 50 known, a 51st is refused, but a change of
        // one of the 50 still gets in.
        if (item.online.size() >= kMostDevices && !item.online.contains(resource)) return false;
        const bool isLarge = presence.size() > kLargestPresence;
        // Somebody away stays away, but his status text and all extensions of the presence are
        // dropped.
        item.online.insert_or_assign(resource,
                                     isLarge ? presenceOf(presenceTypeOf(presence), "") : presence);
    } else if (resource.empty()) {
        // Without a resource it speaks for the whole contact, not for one device.
        item.online.clear();
    } else {
        item.online.erase(resource);
    }
    return true;
}

}  // namespace

const Roster::Item* Roster::find(const Xmpp::Jid& contact) const {
    const auto entry = mItems.find(contact.bare());
    return entry == mItems.end() ? nullptr : &entry->second;
}

void Roster::addObserver(RosterObserver* observer) {
    mObservers.push_back(observer);
}

void Roster::removeObserver(RosterObserver* observer) {
    std::erase(mObservers, observer);
}

template <typename Method, typename... Args>
void Roster::tell(Method method, const Args&... args) {
    // Walks a copy, as an observer may add or remove others while it is called. One added
    // meanwhile is not told this time.
    for (RosterObserver* observer : std::vector(mObservers)) {
        // One that was told before may have taken it away.
        if (std::count(mObservers.begin(), mObservers.end(), observer)) {
            (observer->*method)(args...);
        }
    }
}

void Roster::attach(Xmpp::Stream& stream) {
    // Attaching twice must not leave the handlers of the former stream registered.
    detach();
    mStream = &stream;
    // Has to stay the first subscription: `fetch` ties its answer to the front of the list.
    mSubscriptions.push_back(
        stream.serve("query", kRoster, [this](const Xmpp::Element& iq) { return takePush(iq); }));
    mSubscriptions.push_back(stream.onPresence(
        Xmpp::Stream::Order::Everybody,
        [this](const Xmpp::Element& presence) { return takePresence(presence); }));
}

// Observers are not told of this. The contacts themselves stay in place, with nobody online.
void Roster::detach() {
    // Ends the handlers and also lets the weak pointer held by a running `fetch` expire.
    mSubscriptions.clear();
    mStream = nullptr;
    mIsFetched = false;
    mUnreachable.clear();
    mAskTimer.cancel();
    mSelf = {};
    for (auto& [contact, item] : mItems) item.online.clear();
}

void Roster::forget() {
    if (mItems.empty()) return;
    mItems.clear();
    tell(&RosterObserver::onRoster);
}

void Roster::forgetPresence() {
    mSelf.online.clear();  // our own presence comes back, and then observers hear of it
    for (auto& [contact, item] : mItems) forgetPresence(contact, item);
}

// Tells only of contacts who were online, with the bare address, as all their devices go at once.
void Roster::forgetPresence(const Xmpp::Jid& contact, Item& item) {
    if (item.online.empty()) return;
    item.online.clear();
    tell(&RosterObserver::onPresence, contact);
}

void Roster::takeUnreachable(const Xmpp::Jid& contact, Item& item) {
    forgetPresence(contact, item);
    // For a contact already in the list this only sets the flag again and leaves the timer as it
    // is. A new one starts the waiting afresh at 5 seconds, for all who are in the list.
    if (!isVisible(item) || !mUnreachable.insert_or_assign(contact, true).second) return;
    mAskDelayMs = kFirstAskMs;
    askLater();
}

void Roster::askLater() {
    mAskTimer.expires_from_now(mAskDelayMs);
    mAskTimer.async_wait(this, 0, nullptr);
}

/// Once the servers have found each other again, neither tells who is there: whoever does not
/// change his status would stay offline for us. Some servers say nothing of those who are not
/// there, so who is neither seen nor out of reach for minutes is offline.
void Roster::onTimer(unsigned short, void*) {
    constexpr std::uint32_t kVerdictMs = 2 * 60'000;
    std::erase_if(mUnreachable, [this](const auto& contact) {
        const Item* const item = find(contact.first);
        // The flag is true if an error has come back since the last probe. The delay is still the
        // wait that has just ended: 80 seconds are below the verdict of 120, so a silent contact
        // is first given up after the wait of 160.
        return !item || !isVisible(*item) || (!contact.second && mAskDelayMs >= kVerdictMs);
    });
    // The timer rests from here until `takeUnreachable` starts it again.
    if (mUnreachable.empty()) return;
    for (auto& [contact, hasFailed] : mUnreachable) {
        // Lowered before the probe goes out, so that only an error that comes after it can raise
        // the flag again.
        hasFailed = false;
        mStream->send(Xmpp::Element("presence").set("type", "probe").set("to", contact.text()));
    }
    mAskDelayMs = std::min(2 * mAskDelayMs, kLongestAskMs);
    askLater();
}

// Needs `attach` first, which provides both the stream and the subscription used below.
void Roster::fetch(std::function<void()> onFetched) {
    Xmpp::Element iq("iq");
    iq.set("type", "get").add(Xmpp::Element("query", kRoster));
    // The subscription ends with the stream, and the answer then finds nobody.
    const std::weak_ptr<void> life = mSubscriptions.front();
    mStream->ask(std::move(iq), [this, life, onFetched = std::move(onFetched)](const auto& answer) {
        if (life.expired()) return;
        const std::string condition = errorCondition(answer);
        if (condition.empty()) {
            readAll(answer.child("query", kRoster));
        } else {
            // After an error the contacts known from before stay, and `mIsFetched` is left as it
            // was.
            LOG_AT(Warning, LogSubsystem::XMPP_ROSTER, "No roster: " << condition);
        }
        onFetched();
    });
}

void Roster::readAll(const Xmpp::Element& query) {
    mItems.clear();
    for (const Xmpp::Element& item : query.children()) {
        const Xmpp::Jid contact = Xmpp::Jid(item.attribute("jid")).bare();
        // Items without a usable address are skipped. All keys are bare addresses, which the
        // lookups by `bare()` rely on.
        if (contact) mItems[contact] = read(item);
    }
    mIsFetched = true;
    tell(&RosterObserver::onRoster);
}

bool Roster::takePush(const Xmpp::Element& iq) {
    // RFC 6121, 2.1.6: servers hand on what strangers say of our roster.
    const Xmpp::Jid from(iq.attribute("from"));
    if (iq.attribute("type") != "set" || (from && from != mStream->address().bare())) return false;
    // Answered once for the whole push, even if elements in it are then skipped.
    mStream->send(Xmpp::answerTo(iq));
    for (const Xmpp::Element& element : iq.child("query", kRoster).children()) {
        const Xmpp::Jid contact = Xmpp::Jid(element.attribute("jid")).bare();
        if (!contact) continue;
        const auto entry = mItems.find(contact);
        if (element.attribute("subscription") == "remove") {
            if (entry == mItems.end()) continue;
            // `contact` is a copy of its own and not the key in the map, so it can still be told
            // after the erasure.
            mItems.erase(entry);
            tell(&RosterObserver::onItemRemoved, contact);
        } else if (entry == mItems.end()) {
            mItems[contact] = read(element);
            tell(&RosterObserver::onItemAdded, contact);
        } else {
            Item item = read(element);
            // Whom we may no longer see has gone for us. Not every server says so.
            const bool hasGone = isVisible(entry->second) && !isVisible(item);
            // Must come before the assignment below, which would destroy the old presences. From
            // "both" to "from" the contact has gone and they are dropped; from "to" to "both" they
            // are kept.
            if (!hasGone) item.online = std::move(entry->second.online);
            entry->second = std::move(item);
            tell(&RosterObserver::onItemUpdated, contact);
            if (hasGone) tell(&RosterObserver::onPresence, contact);
        }
    }
    return true;
}

bool Roster::takePresence(const Xmpp::Element& presence) {
    const Xmpp::Jid from(presence.attribute("from"));
    const std::string& type = presence.attribute("type");
    const std::string& text = presence.defaultChild("status").text();
    if (type == "subscribe") {
        tell(&RosterObserver::onSubscriptionRequest, from.bare(), text);
    } else if (type == "unsubscribe") {
        tell(&RosterObserver::onUnsubscriptionRequest, from.bare(), text);
    } else if (type.empty() || type == "unavailable") {
        // Either kind of presence shows that his server is within reach again, so the probes for
        // him end.
        mUnreachable.erase(from.bare());
        // A presence without a sender is taken as the account's own.
        if (!from || from.bare() == mStream->address().bare()) {
            if (note(mSelf, presence, from.resource())) {
                tell(&RosterObserver::onSelfPresence, from);
            }
        } else if (const auto entry = mItems.find(from.bare()); entry != mItems.end()) {
            if (note(entry->second, presence, from.resource())) {
                tell(&RosterObserver::onPresence, from);
            }
        }
    } else if (errorCondition(presence).starts_with("remote-server-")) {
        // Our own presence does not reach his server, which cannot tell either that he leaves.
        const auto entry = mItems.find(from.bare());
        if (entry != mItems.end()) takeUnreachable(entry->first, entry->second);
    }
    return false;  // others want to look, too
}

// The type goes before the show element, which is read only when there is no type. Other types,
// such as "subscribe", are Invalid, while an unknown show counts as Available.
XmppRoster::PresenceType presenceTypeOf(const Xmpp::Element& presence) {
    using namespace XmppRoster;
    const std::string& type = presence.attribute("type");
    if (type == "unavailable") return PresenceType_Unavailable;
    if (type == "probe") return PresenceType_Probe;
    if (type == "error") return PresenceType_Error;
    if (!type.empty()) return PresenceType_Invalid;
    const std::string& show = presence.child("show").text();
    if (show == "chat") return PresenceType_Chat;
    if (show == "away") return PresenceType_Away;
    if (show == "dnd") return PresenceType_DoNotDisturb;
    if (show == "xa") return PresenceType_ExtendedAway;
    return PresenceType_Available;
}

// Available needs neither a type nor a show element: a bare presence already says it.
Xmpp::Element presenceOf(XmppRoster::PresenceType type, const std::string& text) {
    using namespace XmppRoster;
    Xmpp::Element presence("presence");
    const auto show = [&](const char* name) { presence.add(Xmpp::Element("show").setText(name)); };
    if (type == PresenceType_Unavailable) presence.set("type", "unavailable");
    if (type == PresenceType_Chat) show("chat");
    if (type == PresenceType_Away) show("away");
    if (type == PresenceType_DoNotDisturb) show("dnd");
    if (type == PresenceType_ExtendedAway) show("xa");
    if (!text.empty()) presence.add(Xmpp::Element("status").setText(text));
    return presence;
}

}  // namespace Orvane::XmppAccount
