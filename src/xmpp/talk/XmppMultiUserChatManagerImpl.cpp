/*
 * Carries one account's visits to chat rooms from the first handle to the last goodbye. `join` or
 * `accept` leads to `enter`, which asks the room and moves it from Outside to Joining; our own
 * presence coming back makes it Inside, and what the room tells of itself makes it Ready. One
 * timer per room repeats the request, gives it up, or later checks that the room still knows us.
 * Records live in `mRooms` by handle, and `leave` destroys them, so no reference to one may be
 * used after a call that can end the room.
 */
#include "XmppMultiUserChatManagerImpl.h"

#include <algorithm>
#include <charconv>

#include "MessageContent.h"
#include "XmppMultiUserChatManagerInterface.h"
#include "base/Random.h"
#include "xmpp/account/DataForm.h"
#include "xmpp/account/Roster.h"
#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppMultiUserChat {
namespace {

using Xmpp::Element;
using Stage = XmppMultiUserChatInfo::Stage;

// The error conditions of XMPP that have a type of their own.
constexpr std::pair<const char*, XmppMultiUserChatErrorType> kErrors[] = {
    {"not-authorized", XmppMultiUserChatError_NotAuthorized},
    {"forbidden", XmppMultiUserChatError_Forbidden},
    {"item-not-found", XmppMultiUserChatError_ItemNotFound},
    {"not-allowed", XmppMultiUserChatError_NotAllowed},
    {"not-acceptable", XmppMultiUserChatError_NotAcceptable},
    {"registration-required", XmppMultiUserChatError_RegistrationRequired},
    {"conflict", XmppMultiUserChatError_Conflict},
    {"service-unavailable", XmppMultiUserChatError_ServiceUnavailable},
    {"resource-constraint", XmppMultiUserChatError_ResourceConstraint}};

// "conflict" gives `XmppMultiUserChatError_Conflict`. A condition that is not in the table, or an
// empty one, gives `XmppMultiUserChatError_Other`.
XmppMultiUserChatErrorType errorTypeOf(const std::string& condition) {
    for (const auto& [name, type] : kErrors) {
        if (name == condition) return type;
    }
    return XmppMultiUserChatError_Other;
}

/// The id of our goodbye. A room that is not there refuses it, which is no answer to the next
/// `join`.
constexpr const char* kGoodbye = "goodbye";

/// Whether a room refuses a message or a request since we are not in it, or since there is none
/// (XEP-0045, 7.4).
bool isForgotten(const std::string& condition) {
    return condition == "not-acceptable" || condition == "item-not-found";
}

/// "message:20", "char:1000", "seconds:60" or "since:0" becomes what a room understands.
Element historyRequest(const std::string& requester) {
    const auto colon = requester.find(':');
    // An element without a name counts as false. `enter` then sends no wish about history, and the
    // room decides how much it tells.
    if (colon == requester.npos) return Element("");
    const std::string key = requester.substr(0, colon);
    std::int64_t value = 0;
    // Reads up to the first character that is no digit. If there is no number, or too large a one,
    // the value stays 0, so "message:" asks for no messages at all.
    std::from_chars(requester.data() + colon + 1, requester.data() + requester.size(), value);
    Element history("history");
    if (key == "since") return history.set("since", Xmpp::toXmppDateTime(value));
    if (key == "message") return history.set("maxstanzas", std::to_string(value));
    if (key == "char") return history.set("maxchars", std::to_string(value));
    if (key == "seconds") return history.set("seconds", std::to_string(value));
    return Element("");
}

/// False when nothing has changed. A room that once told an address need not repeat it.
bool update(XmppMultiUserChatParticipant& known, XmppMultiUserChatParticipant now) {
    if (now.jid.empty()) now.jid = known.jid;
    // Has to follow the line above, or a presence that merely leaves out the address would look
    // like a change.
    if (isSame(known, now)) return false;
    known = std::move(now);
    return true;
}

}  // namespace

XmppMultiUserChatManagerImpl::XmppMultiUserChatManagerImpl(
    XmppAccount::XmppAccountImpl& account, XmppMultiUserChatManagerInterface& module)
    : XmppFeatureEngine(account, module),
      IsComposingManager(module.phone()),
      mAwaited([this](const AwaitedRepeats::Message& message, AwaitedRepeats::Outcome outcome,
                      const char* why) { tellOutcome(message, outcome, why); }),
      mRepeatTimer(mReactor) {}

XmppMultiUserChatManagerImpl::~XmppMultiUserChatManagerImpl() {
    // Undoes the registration made in `follow`, so that discovery no longer calls an object that
    // is going away.
    mAccount.unregisterDiscoObserver(this);
    endAll();
}

void XmppMultiUserChatManagerImpl::follow() {
    XmppFeatureEngine::follow();
    mAccount.registerDiscoObserver(this);
}

// ---- The connection

void XmppMultiUserChatManagerImpl::onSettingsChanged(XmppAccount::XmppAccountImpl& account) {
    // Only remembers the settings. The features told to others follow at the next `onWillConnect`.
    mUsesReceipts = account.settings().enableGroupChatDeliveryReceipts;
    mUsesMarkers = account.settings().enableGroupChatReadReceipts;
}

void XmppMultiUserChatManagerImpl::onWillConnect(XmppAccount::XmppAccountImpl& account) {
    // Comes first, because the flags decide below which features are announced.
    onSettingsChanged(account);
    // Lets go of what belonged to the connection before, so that features and stream handlers are
    // not held twice.
    mSubscriptions.clear();
    const auto announce = [&](const char* feature) {
        mSubscriptions.push_back(account.ownDiscoInfo().addFeature(feature));
    };
    for (const char* feature :
         {kMuc, Xmpp::kChatStates, Xmpp::kDelay, Xmpp::XMLNS_STANZA_ID,
          Xmpp::XMLNS_MESSAGE_CORRECTION, Xmpp::XMLNS_REACTIONS, Xmpp::XMLNS_MESSAGE_RETRACT}) {
        announce(feature);
    }
    if (mUsesMarkers) announce(Xmpp::XMLNS_CHAT_MARKERS);
    if (mUsesReceipts) announce(Xmpp::kReceipts);

    Xmpp::Stream& stream = *account.stream();
    RoomBookmarks::Handler& self = *this;
    // Made anew for each connection, since it works on that connection's stream.
    mBookmarks = std::make_shared<RoomBookmarks>(stream, self);
    mSubscriptions.push_back(
        stream.onPresence(Xmpp::Stream::Order::Rooms,
                          [this](const Element& presence) { return takePresence(presence); }));
    mSubscriptions.push_back(
        stream.onMessage(Xmpp::Stream::Order::Rooms,
                         [this](const Element& message) { return takeMessage(message); }));
}

// `leave` takes the room out of the map, so the loop starts from the beginning each time and does
// not keep an iterator.
void XmppMultiUserChatManagerImpl::endAll() {
    while (!mRooms.empty()) leave(mRooms.begin()->first, "");
    // Forgotten so that the next discovery can set it: `onServiceDiscovered` ignores all services
    // while one is known.
    mService = {};
    mBookmarks.reset();
    mAwaited.endAll();
    mRepeatTimer.cancel();
}

void XmppMultiUserChatManagerImpl::onServiceDiscovered(const Xmpp::Jid& service,
                                                       const Xmpp::DiscoInfo& info) {
    // The first service that fits is kept. It must both support rooms and call itself a text
    // conference, which shuts out gateways and the like.
    if (mService || !info.has(kMuc) || !info.is("conference", "text")) return;
    mService = service;
    LOG_AT(Info, LogSubsystem::XMPP_GROUPCHAT, "Discovered conference service " << service);
    Element rule("item");
    // An allow rule for the service, so that a privacy list that blocks strangers does not hold
    // back what rooms send.
    rule.set("type", "jid").set("value", service.bareText()).set("action", "allow");
    mAccount.privacy().addPrivacyItem(std::move(rule));
    tellService();
}

void XmppMultiUserChatManagerImpl::onServiceDiscoveryCompleted() {
    // If a service was found, the handlers have heard of it already. Otherwise they are told now
    // that there is none.
    if (mService) return;
    LOG_AT(Info, LogSubsystem::XMPP_GROUPCHAT, "No conference service has been discovered");
    tellService();
}

void XmppMultiUserChatManagerImpl::tellService() {
    // A handler that brought this engine into being is not registered before the next turn.
    mModule.post([weak = weak_from_this(), service = mService.bareText()] {
        const auto self = weak.lock();
        if (!self) return;
        self->fire(self->mAccount.handle(), "XmppMultiUserChatHandler::onServiceAvailability",
                   &XmppMultiUserChatHandler::onServiceAvailability,
                   ServiceAvailabilityEvent{!service.empty(), service});
    });
}

void XmppMultiUserChatManagerImpl::whenDiscovered(std::function<void()> work) {
    // The lock keeps the engine alive while the work runs, so work may capture `this`. It may run
    // much later, though, so it must look up rooms by handle again.
    mAccount.discovery().whenComplete([weak = weak_from_this(), work] {
        if (const auto self = weak.lock()) work();
    });
}

bool XmppMultiUserChatManagerImpl::isServed(XmppMultiUserChatHandle handle, const char* operation) {
    if (mService) return true;
    fireError(handle, "Skip " + std::string(operation) +
                          "() since conference service is not available (perhaps wait for "
                          "onServiceAvailability)");
    return false;
}

// ---- Errors

void XmppMultiUserChatManagerImpl::fireError(XmppMultiUserChatHandle room,
                                             const std::string& text) {
    // Without a handler for rooms nobody would hear the error, so the account reports it.
    if (!mModule.hasHandler(mAccount.handle())) {
        return mAccount.fireError("XmppMultiUserChat: " + text);
    }
    fire(room, "XmppMultiUserChatHandler::onMultiUserChatError",
         &XmppMultiUserChatHandler::onMultiUserChatError,
         MultiUserChatErrorEvent{XmppMultiUserChatError_Other, text});
}

bool XmppMultiUserChatManagerImpl::admits(const Info& info, const std::string& operation,
                                          const std::string& more) {
    const char* problem = nullptr;
    // Checked first, since a room without a name is not ready either and would get the wrong
    // explanation.
    if (!info.isNamed()) {
        problem = " not yet joined a room";
    } else if (info.stage != Stage::Ready) {
        problem = " room is not yet ready (perhaps wait for onMultiUserChatReady)";
    }
    // The caller gets both the event and the result, and must not fire an error of its own.
    if (problem) fireError(info.handle, "XmppMultiUserChatManager::" + operation + problem + more);
    return !problem;
}

bool XmppMultiUserChatManagerImpl::isNamed(const Info& info, const std::string& operation) {
    // Weaker than `admits`: the room may still be outside, joining or waiting for its
    // configuration.
    if (info.isNamed()) return true;
    fireError(info.handle, "XmppMultiUserChatManager::" + operation + " not yet joined a room");
    return false;
}

void XmppMultiUserChatManagerImpl::takeError(Info& info, const Element& stanza) {
    const std::string condition = errorCondition(stanza);
    const XmppMultiUserChatErrorType type = errorTypeOf(condition);
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT, "XMPP: handleMUCError: " << condition);
    // The application hears of each error, whether or not the room is left below.
    fire(info.handle, "XmppMultiUserChatHandler::onMultiUserChatError",
         &XmppMultiUserChatHandler::onMultiUserChatError,
         MultiUserChatErrorEvent{type, stanza.child("error").defaultChild("text").text()});
    // With stream management a busy room is no reason to give up the visit, so the handle stays
    // whatever the stage.
    if (type == XmppMultiUserChatError_ResourceConstraint && mAccount.isStreamManagementEnabled()) {
        LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
               "XMPP: handleMUCError: StanzaErrorResourceConstraint error, keeping session alive");
        return;
    }
    // We are out if the room had not let us in yet, or if it answers a message or request as it
    // would a stranger. A refused presence does not count: it may be just a new nickname that was
    // not accepted.
    const bool isOut = !info.isInside() || (!stanza.is("presence") && isForgotten(condition));
    constexpr const char* kHarmless[] = {"conflict", "not-acceptable", "not-allowed", "forbidden"};
    // While we are inside, these refuse one action and not the visit. "conflict" in a ready room
    // means a nickname that is taken, and we stay; the same answer while joining ends the handle.
    if (!isOut && std::count(std::begin(kHarmless), std::end(kHarmless), condition)) return;
    if (isOut) {
        // Set before `leave`, which then sends no goodbye to a room that does not know us.
        info.stage = Stage::Outside;
        mAwaited.end(info.room, "from outside");
    }
    leave(info.handle, "");
}

// ---- Handles and rooms

XmppMultiUserChatInfo* XmppMultiUserChatManagerImpl::find(XmppMultiUserChatHandle room) const {
    const auto entry = mRooms.find(room);
    return entry == mRooms.end() ? nullptr : entry->second.get();
}

XmppMultiUserChatInfo* XmppMultiUserChatManagerImpl::find(const Xmpp::Jid& room) const {
    // Several handles may name the same room. One that is joining or inside is preferred, and only
    // without such a one is the first that is outside returned.
    Info* found = nullptr;
    for (const auto& [handle, info] : mRooms) {
        // An empty address matches nothing. Otherwise it would find the handles that have no room
        // yet.
        if (!room || info->room != room) continue;
        if (info->stage != Stage::Outside) return info.get();
        if (!found) found = info.get();
    }
    return found;
}

XmppMultiUserChatInfo& XmppMultiUserChatManagerImpl::add(XmppMultiUserChatHandle handle) {
    // The record is held by pointer, so a reference to it stays good while other rooms come and
    // go, until this handle is erased.
    return *(mRooms[handle] = std::make_unique<Info>(handle, mReactor));
}

Xmpp::Jid XmppMultiUserChatManagerImpl::addressOf(const std::string& room) const {
    // "lounge" becomes the room of that name at the conference service. With an '@' the address
    // stands as it is, without its resource. An empty result means an invalid name, or that no
    // service is known.
    if (room.find('@') != room.npos) return Xmpp::Jid(room).bare();
    return mService ? Xmpp::Jid(room, mService.domain()) : Xmpp::Jid();
}

void XmppMultiUserChatManagerImpl::tellCreated(const Info& info, const std::string& room) {
    fire(info.handle, "XmppMultiUserChatHandlerInternal::onCreateMultiUserChatResult",
         &XmppMultiUserChatHandlerInternal::onCreateMultiUserChatResult,
         XmppMultiUserChatCreatedResultEvent{info.handle, mAccount.handle(), room});
}

void XmppMultiUserChatManagerImpl::tellAddress(const Info& info) {
    fire(info.handle, "XmppMultiUserChatHandler::onNewRoomHandle",
         &XmppMultiUserChatHandler::onNewRoomHandle,
         NewRoomEvent{mAccount.handle(), info.room.text()});
}

void XmppMultiUserChatManagerImpl::create(XmppMultiUserChatHandle handle, const std::string& room) {
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
           "XmppMultiUserChatManager: create: " << handle << ", room: " << room);
    // Added at once, so that calls with the handle find it even while its name waits for
    // discovery.
    add(handle);
    const auto name = [=, this] {
        // Looked up again, because the handle may have been left in the meantime.
        Info* const info = find(handle);
        if (!info) return;
        // Without a name the room gets a random one, which nobody else is likely to have taken.
        info->room = addressOf(room.empty() ? resip::Random::cryptoHex(16).c_str() : room);
        if (!info->isNamed()) {
            return fireError(handle,
                             "XmppMultiUserChatManager::create with invalid room name: " + room);
        }
        tellCreated(*info, room);
        tellAddress(*info);
    };
    // A name alone is one of the server's own rooms, and where these are may not be known yet.
    room.find('@') == room.npos && !mService ? whenDiscovered(name) : name();
}

void XmppMultiUserChatManagerImpl::create(XmppMultiUserChatHandle handle, bool isInstant) {
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
           "XmppMultiUserChatManager::DEPRECATE_create(): muc: " << handle);
    // The handle has no room yet. `join` with a room name gives it one.
    Info& info = add(handle);
    info.config.isInstant = isInstant;
    tellCreated(info, "");
}

// ---- In

void XmppMultiUserChatManagerImpl::join(XmppMultiUserChatHandle handle, const RoomConfig& config,
                                        const Entry& entry) {
    whenDiscovered([=, this] {
        Info* const info = find(handle);
        if (!info) return;
        if (!info->isNamed()) {
            // If there is no service, that explains the missing name better than the general error
            // below.
            if (!isServed(handle, "join")) return;
            return fireError(handle, "XmppMultiUserChatManager::join with an invalid handle: " +
                                         std::to_string(handle));
        }
        // Must be set before `enter`: the answers to the request are judged by
        // `createIfNotExisting`.
        info->config = config;
        enter(*info, "join", entry);
    });
}

void XmppMultiUserChatManagerImpl::join(XmppMultiUserChatHandle handle, const std::string& room,
                                        const Entry& entry) {
    whenDiscovered([=, this] {
        Info* const info = find(handle);
        if (!info) return;
        // This `join` gives the handle its room, so it must not have one. A handle that already
        // names a room goes through the other `join`.
        if (info->isNamed()) {
            return fireError(handle, "XmppMultiUserChatManager::join with a joined handle: " +
                                         std::to_string(handle));
        }
        const Xmpp::Jid address =
            addressOf(room.empty() ? resip::Random::cryptoHex(16).c_str() : room);
        if (!address) {
            if (!isServed(handle, "join")) return;
            return fireError(handle, "XmppMultiUserChatManager::join with invalid room name: " +
                                         room + "/" + entry.nickname);
        }
        // Any handle that names the room counts here, even one that is outside. The new handle
        // then ends.
        if (find(address)) return refuse(*info, address.text());
        info->room = address;
        // Takes the name away after an unusable nickname, so that the same handle can try again.
        // After a refusal `enter` returns true and `info` is gone, so it must not be touched then.
        if (!enter(*info, "join", entry)) info->room = {};
    });
}

/// For somebody who is in the room already. The second handle ends.
void XmppMultiUserChatManagerImpl::refuse(const Info& info, const std::string& where) {
    // The error comes first, since `leave` destroys `info`.
    fireError(info.handle, "the current user is already in room: " + where);
    leave(info.handle, "");
}

bool XmppMultiUserChatManagerImpl::enter(Info& info, const char* operation, const Entry& entry) {
    // Returns false only for an unusable nickname, with nothing changed. True means that the
    // request is under way, or that the handle was refused and no longer exists, so callers must
    // look it up again.
    const Xmpp::Jid self = info.room.with(entry.nickname);
    if (self.resource().empty()) {
        fireError(info.handle, "XmppMultiUserChatManager::" + std::string(operation) +
                                   " (handle=" + std::to_string(info.handle) +
                                   ") with an invalid nickname: " + entry.nickname);
        return false;
    }
    if (info.stage != Stage::Outside) {
        refuse(info, info.nickname);
        return true;
    }
    // `find` cannot return null, as `info` itself names this room. It prefers a handle in use, so
    // this notices a visit under another one.
    if (find(info.room)->stage != Stage::Outside) {
        refuse(info, info.room.text());
        return true;
    }
    info.stage = Stage::Joining;
    // Taken from the address and not from the entry, so that it compares equal to the resource in
    // the room's presences.
    info.nickname = self.resource();
    info.historyToAdd = entry.historyToAdd;
    Element x("x", kMuc);
    if (!entry.password.empty()) x.add(Element("password").setText(entry.password));
    if (Element history = historyRequest(entry.historyRequester)) x.add(std::move(history));
    // Kept whole, because `knock` may have to send the same request again.
    info.request = Element("presence").set("to", self.text()).add(std::move(x));
    info.triesLeft = 10;
    knock(info);
    return true;
}

// Each request starts the wait for an answer afresh.
void XmppMultiUserChatManagerImpl::knock(Info& info) {
    mAccount.stream()->send(info.request);
    awaitEntry(info);
}

/// XEP-0045, 10.1.1: nobody finds a room while whoever has made it sets it up. That takes a moment,
/// in which all come who were in it when their server was started anew.
bool XmppMultiUserChatManagerImpl::knocksAgain(Info& info, const Element& refusal) {
    const bool maySoonBeOpen = info.stage == Stage::Joining && info.config.createIfNotExisting &&
                               errorCondition(refusal) == "item-not-found";
    // Ten tries left allow ten repeats, so at most eleven requests go out, a second apart or more.
    // The refusal of the last one finds 0 and goes on to `takeError`.
    if (!maySoonBeOpen || info.triesLeft-- == 0) return false;
    // Uses the timer that was waiting for the answer. A room is in one phase at a time, so one
    // timer serves knocking, joining and checking.
    info.visitTimer.expires_from_now(1'000);
    info.visitTimer.async_wait(this, Knocking, &info);
    return true;
}

/// What is no room keeps silent, and so does one whose server has gone.
void XmppMultiUserChatManagerImpl::awaitEntry(Info& info) {
    // One minute.
    info.visitTimer.expires_from_now(60'000);
    info.visitTimer.async_wait(this, Joining, &info);
}

void XmppMultiUserChatManagerImpl::giveUpEntry(Info& info) {
    // While the line is lost nobody can answer, and while nobody looks some servers hold it back.
    if (!mAccount.stream()->isReady() || mAccount.isInactive()) return awaitEntry(info);
    fireError(info.handle, "no answer from room: " + info.room.text());
    // The stage is still Joining, so a goodbye goes out if we are connected, in case the room has
    // let us in after all.
    leave(info.handle, "");
}

/// XEP-0410: a room whose server breaks down forgets who is in it, and one that cannot reach us for
/// a while puts us out. We hear of neither.
void XmppMultiUserChatManagerImpl::awaitCheck(Info& info) {
    // Five minutes.
    info.visitTimer.expires_from_now(300'000);
    info.visitTimer.async_wait(this, Checking, &info);
}

void XmppMultiUserChatManagerImpl::checkVisit(Info& info) {
    // Set before asking, so that the checks go on even if no answer comes. If the visit turns out
    // to be over, the timer goes with the room.
    awaitCheck(info);
    const auto takeAnswer = [](auto& self, Info& asked, const Element& answer) {
        const std::string condition = errorCondition(answer);
        // All other errors come from ourselves, or from a server that cannot reach the room.
        const bool isAboutUs = Xmpp::Jid(answer.attribute("from")) == asked.self();
        // The condition is a forgotten one and the answer no presence, so `takeError` takes us for
        // outside and ends the handle without a goodbye.
        if (isForgotten(condition) && isAboutUs) self.takeError(asked, answer);
    };
    // A ping to our own address in the room: the room answers it itself with an error if we are no
    // longer in it.
    ask(info, "get", Element("ping", "urn:xmpp:ping"), takeAnswer, info.self());
}

void XmppMultiUserChatManagerImpl::configureNewRoom(Info& info) {
    info.isNew = true;
    if (info.config.isInstant) {
        // An empty form that is submitted accepts the room's defaults (XEP-0045). `takeResult`
        // then asks what the room is, which makes it ready.
        askOwner(info, "set", Element("x", XmppAccount::kDataForm).set("type", "submit"),
                 &XmppMultiUserChatManagerImpl::takeResult);
    } else {
        // Holds back the question of what the room is until the application has answered the form
        // with `setConfigurations`.
        info.isConfiguring = true;
        askConfiguration(info);
    }
}

/// Whoever comes first makes a room. Not all servers end it when its form is cancelled.
void XmppMultiUserChatManagerImpl::giveUpNewRoom(Info& info) {
    // Sent before `leave`, while we still own the room. Nothing waits for the answer, as the
    // handle ends here.
    askOwner(info, "set", Element("x", XmppAccount::kDataForm).set("type", "cancel"), {});
    // To the application it looks as if the room had not been found, which is what it asked for by
    // not wanting a new one.
    fire(info.handle, "XmppMultiUserChatHandler::onMultiUserChatError",
         &XmppMultiUserChatHandler::onMultiUserChatError,
         MultiUserChatErrorEvent{XmppMultiUserChatError_ItemNotFound, ""});
    leave(info.handle, "");
}

void XmppMultiUserChatManagerImpl::checkReady(Info& info) {
    // Two things must have arrived, our own presence and what the room is, and in either order.
    // Both paths call this, and the change of stage makes the event fire once per visit.
    if (info.stage != Stage::Inside || !info.state.isReady) return;
    info.stage = Stage::Ready;
    fire(info.handle, "XmppMultiUserChatHandler::onMultiUserChatReady",
         &XmppMultiUserChatHandler::onMultiUserChatReady,
         MultiUserChatReadyEvent{info.features, info.room.local(), info.room.text(), info.isNew});
    addHistory(info);
}

// ---- Out

void XmppMultiUserChatManagerImpl::leave(XmppMultiUserChatHandle handle,
                                         const std::string& reason) {
    const auto entry = mRooms.find(handle);
    if (entry == mRooms.end()) return;
    // Taken out of the map before anything is sent or fired, so that nobody finds the room any
    // more. The record dies when this returns, and with it the references callers hold.
    const std::unique_ptr<Info> info = std::move(entry->second);
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
           "XmppMultiUserChatManager: leave room: " << info->room.local() << " reason: " << reason);
    mRooms.erase(entry);
    // Only a room that has been asked or has let us in needs a goodbye.
    if (info->stage != Stage::Outside && mAccount.isConnected()) {
        Element presence = XmppAccount::presenceOf(XmppRoster::PresenceType_Unavailable, reason);
        presence.set("id", kGoodbye).set("to", info->self().text());
        mAccount.stream()->send(std::move(presence));
    }
    // A handle that never got a room ends silently.
    if (!info->isNamed()) return;
    fire(handle, "XmppMultiUserChatHandler::onLocalUserLeft",
         &XmppMultiUserChatHandler::onLocalUserLeft, LocalUserLeftEvent{reason});
}

// ---- Who is there

bool XmppMultiUserChatManagerImpl::takePresence(const Element& presence) {
    const Xmpp::Jid from(presence.attribute("from"));
    const std::string& type = presence.attribute("type");
    // Done before the room is looked up, since the handle of that visit may already be gone.
    if (type == "unavailable") takeFarewell(from, RoomPresence::read(presence));
    Info* const info = find(from.bare());
    // Passes the presence on to others: it is from no room of ours, or from one we are not
    // visiting.
    if (!info || info->stage == Stage::Outside) return false;
    if (type == "error") {
        // Neither the refusal of an earlier goodbye nor one that is followed by another try may
        // end the present visit.
        if (presence.attribute("id") == kGoodbye || knocksAgain(*info, presence)) return true;
        takeError(*info, presence);
    } else if (type.empty() || type == "unavailable") {
        const RoomPresence told = RoomPresence::read(presence);
        // Either sign is enough: the room's own mark, or the nickname we go by.
        if (told.has(RoomPresence::Self) || from.resource() == info->nickname) {
            takeOwnPresence(*info, told);
        } else if (!from.resource().empty()) {
            takeOccupant(*info, from.resource(), told);
        }
    }
    return true;
}

/// A room repeats what it has taken from somebody before it tells that he is gone. This may be
/// about a visit that we have ended already.
void XmppMultiUserChatManagerImpl::takeFarewell(const Xmpp::Jid& from,
                                                const RoomPresence& presence) {
    // Somebody who changes his name also goes unavailable, but he is still there and his messages
    // may still come.
    if (presence.has(RoomPresence::NicknameChanged)) return;
    // Our own farewell ends the wait for everything from this room, another's only the wait for
    // what he sent.
    mAwaited.end(presence.has(RoomPresence::Self) ? from.bare() : from, "at the end of the visit");
}

void XmppMultiUserChatManagerImpl::takeOwnPresence(Info& info, const RoomPresence& presence) {
    const bool isNicknameChange = presence.has(RoomPresence::NicknameChanged);
    const bool isGone = presence.occupant.presence == XmppRoster::PresenceType_Unavailable;
    if (info.stage == Stage::Joining) {
        if (isGone) return;  // that was the visit before
        // The room tells the others first and ourselves last (XEP-0045), so this presence means
        // that we are in.
        info.stage = Stage::Inside;
        info.isLogged = presence.has(RoomPresence::Logged);
        // Replaces the wait for an answer on the same timer, which would otherwise give up a visit
        // that has succeeded.
        awaitCheck(info);
    }
    // The room has the last word on our name. `self()` builds our address from it.
    info.nickname = presence.occupant.nickname;
    if (presence.has(RoomPresence::RoomCreated)) {
        // Returns at once, since the handle is gone afterwards.
        if (!info.config.createIfNotExisting) return giveUpNewRoom(info);
        configureNewRoom(info);
    }
    if (update(info.me, presence.occupant)) {
        fire(info.handle, "XmppMultiUserChatHandler::onParticipantSelfUpdated",
             &XmppMultiUserChatHandler::onParticipantSelfUpdated,
             ParticipantSelfUpdatedEvent{presence.actor, presence.reason, info.me});
    }
    const auto& me = info.me;
    if (me.isBanned || me.isKicked || me.isRemoved || (isGone && !isNicknameChange)) {
        // The room has put us out already, so `leave` must not send it a goodbye.
        info.stage = Stage::Outside;
        return leave(info.handle, presence.reason);
    }
    // Some versions of prosody forget a room when the only one in it takes another name. Somebody
    // else may have made a new one by now, so that only a question about ourselves tells.
    if (isNicknameChange && info.others.empty()) checkVisit(info);
    // If the room was asked about itself before we entered, its state is known and it becomes
    // ready right here.
    checkReady(info);
    // A new room that waits for its configuration is asked later, by `takeResult`.
    if (!info.isConfiguring) askInfo(info);
}

void XmppMultiUserChatManagerImpl::takeOccupant(Info& info, const std::string& nickname,
                                                const RoomPresence& presence) {
    const XmppMultiUserChatParticipant& occupant = presence.occupant;
    const bool isGone = occupant.presence == XmppRoster::PresenceType_Unavailable;
    const auto known = info.others.find(nickname);
    if (known == info.others.end()) {
        // Somebody unknown who goes was never announced, so there is nothing to take back. While
        // we are unavailable ourselves, nobody is added.
        if (isGone || info.me.presence == XmppRoster::PresenceType_Unavailable) return;
        // Somebody joins us after we were alone, so the room is asked anew. Those who were there
        // before us arrive while we are still joining and cause no question.
        if (info.others.empty() && info.isInside()) askInfo(info);
        info.others[nickname] = occupant;
        return fire(info.handle, "XmppMultiUserChatHandler::onParticipantAdded",
                    &XmppMultiUserChatHandler::onParticipantAdded,
                    ParticipantAddedEvent{nickname, occupant});
    }
    // Comes before the removal, so that the application sees the last state of somebody who was,
    // say, kicked before it hears that he is gone.
    if (update(known->second, occupant)) {
        fire(info.handle, "XmppMultiUserChatHandler::onParticipantUpdated",
             &XmppMultiUserChatHandler::onParticipantUpdated,
             ParticipantUpdatedEvent{nickname, presence.reason, known->second});
    }
    if (!isGone) return;
    // Filled before the entry is erased, as the address comes from it.
    const ParticipantRemovedEvent event{nickname, known->second.jid, presence.reason};
    info.others.erase(known);
    // Otherwise somebody who left while typing would stay among the typists.
    info.typists.erase(nickname);
    fire(info.handle, "XmppMultiUserChatHandler::onParticipantRemoved",
         &XmppMultiUserChatHandler::onParticipantRemoved, event);
}

}  // namespace Orvane::XmppMultiUserChat
