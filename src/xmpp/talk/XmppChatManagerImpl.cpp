/*
 * Runs an account's chats with single persons: turns application calls into message stanzas, and
 * incoming stanzas into events. onWillConnect() copies the settings into flags and subscribes
 * takeMessage(), which finds or makes the chat and hands the stanza on, its chat state last. What
 * goes out is framed by messageTo(), and content then passes through sendContent(). mChats owns
 * the chats by handle, mStarted finds the started ones by bare address, mSent holds messages until
 * the server has them, and mEnded keeps the ids of ended chats for late errors.
 */
#include "XmppChatManagerImpl.h"

#include <algorithm>
#include <functional>

#include "MessageContent.h"
#include "XmppChatManagerInterface.h"
#include "base/Random.h"
#include "chat/CpmHelper.h"
#include "xmpp/account/OrvXepIMCommand.h"
#include "xmpp/account/OrvXepMessageCorrection.h"
#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppChat {
namespace {

using Xmpp::Element;

using Xmpp::kChatStates;
using Xmpp::kReceipts;

constexpr const char* kEvents = "jabber:x:event";
constexpr const char* kPublished = "http://jabber.org/protocol/pubsub#event";
// Used both ways: sendContent() asks the peer for all four, and takeEvents() looks for the same
// names in his requests.
constexpr const char* kEventNames[] = {"offline", "delivered", "displayed", "composing"};
constexpr const char* kMarkers[] = {"markable", "received", "displayed", "acknowledged"};

// What is kept of each stranger until the application ends his chat.
constexpr std::size_t kLargestMessage = 8 << 10;

// With up to 100 ids in each RecentMessages, a late error is compared with 10,000 messages at the
// most.
constexpr std::size_t kMostEnded = 100;

/// A message as an error will name it. It need not repeat a large one.
Element forRefusal(Element message) {
    // The limit is 8 << 10, that is 8192. A message cut down has no children left, so reject()
    // then returns the error without the refused content.
    if (message.size() <= kLargestMessage) return message;
    Element brief("message");
    return brief.set("from", message.attribute("from")).set("id", message.attribute("id"));
}

/// The message of ours that this one is about, by its id. "" for what somebody writes himself.
std::string subjectOf(const Element& message) {
    // An error bears the id of the stanza that it refuses, so here the attribute names a message
    // of ours. On other messages it names the message itself, and the subject stands in a child.
    if (message.attribute("type") == "error") return message.attribute("id");
    if (message.child("body")) return "";
    if (const Element& receipt = message.child("received", kReceipts)) {
        return receipt.attribute("id");
    }
    for (const char* name : {"displayed", "acknowledged"}) {
        const Element& marker = message.child(name, Xmpp::XMLNS_CHAT_MARKERS);
        if (marker) return marker.attribute("id");
    }
    return message.child("x", kEvents).child("id").text();
}

/// When a message was sent if it waited for us, else now.
template <typename Event>
void stamp(Event& event, const Element& message) {
    Xmpp::stampEvent(
        event, Xmpp::parseXmppDateTime(message.child("delay", Xmpp::kDelay).attribute("stamp")));
}

}  // namespace

/// What there is to read in a message.
struct XmppChatManagerImpl::Content {
    // Members are initialized in the order of their declaration, not of this list. `originId` must
    // therefore stay declared before `id`, which falls back to it when the stanza has no id of its
    // own.
    explicit Content(const Element& message)
        : body(message.defaultChild("body").text()),
          html(Xmpp::readHtml(message)),
          retracted(idOf(message, "retract", Xmpp::XMLNS_MESSAGE_RETRACT, "message retraction")),
          reactionTo(idOf(message, "reactions", Xmpp::XMLNS_REACTIONS, "reaction")),
          originId(idOf(message, "origin-id", Xmpp::XMLNS_ORIGIN_ID, "origin")),
          id(message.attribute("id").empty() ? originId : message.attribute("id")) {
        for (const Element& reaction :
             message.child("reactions", Xmpp::XMLNS_REACTIONS).children()) {
            if (reaction.is("reaction")) reactions.push_back(reaction.text());
        }
    }

    // A target with an empty list of reactions still counts as content: that is how a peer takes
    // his reactions back. A subject alone does not count.
    bool isEmpty() const {
        return body.empty() && html.empty() && reactionTo.empty() && retracted.empty();
    }

    const std::string body, html;
    const std::string retracted;   ///< the id of a message that he withdraws
    const std::string reactionTo;  ///< the id of a message that he reacts to
    orv::vector<orv::string> reactions;
    const std::string originId, id;

private:
    static std::string idOf(const Element& message, const char* child, const char* ns,
                            const char* kind) {
        return Xmpp::idIn(message.child(child, ns), kind, LogSubsystem::XMPP_CHAT);
    }
};

XmppChatManagerImpl::XmppChatManagerImpl(XmppAccount::XmppAccountImpl& account,
                                         XmppChatManagerInterface& module)
    : XmppFeatureEngine(account, module),
      IsComposingManager(module.phone()),
      mSent([this](SentMessages::Message message, SentMessages::Outcome outcome, const char* why) {
          tellOutcome(std::move(message), outcome, why);
      }) {
    mAccount.roster().addObserver(this);
}

XmppChatManagerImpl::~XmppChatManagerImpl() {
    // Presence must not reach chats that are being taken down. endAll() then says the goodbyes and
    // gives the waiting messages their outcome, which destroying the members would not do.
    mAccount.roster().removeObserver(this);
    endAll();
}

// ---- The connection

void XmppChatManagerImpl::onWillConnect(XmppAccount::XmppAccountImpl& account) {
    const auto& settings = account.settings();
    // Legacy mode rules the other two out: with all three settings on, only mIsLegacy becomes
    // true. Sending and receiving both go by these flags, so a change of settings takes effect
    // there with the next connection.
    mIsLegacy = settings.legacyChatXepSupport;
    mUsesReceipts = !mIsLegacy && settings.enableChatDeliveryReceipts;
    mUsesMarkers = !mIsLegacy && settings.enableChatReadReceipts;

    // The old subscriptions are let go first, so that the list holds just those for this stream
    // and these settings.
    mSubscriptions.clear();
    const auto announce = [&](const char* feature) {
        mSubscriptions.push_back(account.ownDiscoInfo().addFeature(feature));
    };
    const auto announceReceipts = [&](const char* name, const char* feature) {
        announce(feature);
        LOG_AT(Info, LogSubsystem::XMPP_CHAT, name << " is enabled");
    };
    announce(kChatStates);
    announce(Xmpp::kDelay);
    // Legacy and read receipts share one feature, but mUsesMarkers is false in legacy mode, so it
    // is announced once at most.
    if (mIsLegacy) announceReceipts("LegacyReceipts", Xmpp::XMLNS_CHAT_MARKERS);
    if (mUsesMarkers) announceReceipts("ReadReceipts", Xmpp::XMLNS_CHAT_MARKERS);
    if (mUsesReceipts) announceReceipts("DeliveryReceipts", kReceipts);
    for (const char* feature : {Xmpp::XMLNS_ORIGIN_ID, Xmpp::XMLNS_MESSAGE_CORRECTION,
                                Xmpp::XMLNS_REACTIONS, Xmpp::XMLNS_MESSAGE_RETRACT}) {
        announce(feature);
    }
    if (settings.supportChatMessageStyling) announce(Xmpp::XMLNS_STYLING);
    mSubscriptions.push_back(account.stream()->onMessage(
        Xmpp::Stream::Order::Chats, [this](Element& message) { return takeMessage(message); }));
}

// end() takes its chat out of mChats, which moves begin() on and so ends the loop. The messages
// come after the chats: an application may hear of a loss under the handle of a chat that has
// ended already.
void XmppChatManagerImpl::endAll() {
    while (!mChats.empty()) end(mChats.begin()->first, ChatEndReason_UserTerminatedLocally);
    mSent.endAll();
}

void XmppChatManagerImpl::onStreamManagementAck(XmppAccount::XmppAccountImpl& account) {
    mSent.takeAcknowledgement(*account.stream());
}

// Receives the one outcome that mSent gives each message. Commands go to the command handlers, or
// become an error text when they are lost; other messages go to the chat handlers under the handle
// that the application knows.
void XmppChatManagerImpl::tellOutcome(SentMessages::Message message, SentMessages::Outcome outcome,
                                      const char* why) {
    SendMessageSuccessEvent& event = message.event;
    const bool isSent = outcome == SentMessages::Outcome::Sent;
    LOG_AT(Debug, LogSubsystem::XMPP_CHAT,
           (isSent ? "onSendMessageSuccess " : "onSendMessageFailure ")
               << why << ": message=" << event.message << ", id=" << event.messageId);
    if (!isSent && message.isCommand) {
        fireError(message.chat, "IM command " + std::to_string(event.message) + " was not sent");
    } else if (!isSent) {
        fail(message.chat, event.message);
    } else if (message.isCommand) {
        mModule.commands().fire(mAccount.handle(), "XmppChatIMCommandHandler::onChatIMCommandSent",
                                &XmppIMCommand::XmppChatIMCommandHandler::onChatIMCommandSent,
                                message.chat, XmppIMCommand::ChatIMCommandSentEvent{event.message});
    } else {
        fire(message.chat, "XmppChatHandler::onSendMessageSuccess",
             &XmppChatHandler::onSendMessageSuccess, std::move(event));
    }
}

void XmppChatManagerImpl::fail(XmppChatHandle chat, XmppChatMessageHandle message) {
    fire(chat, "XmppChatHandler::onSendMessageFailure", &XmppChatHandler::onSendMessageFailure,
         SendMessageFailureEvent{message});
}

void XmppChatManagerImpl::fireError(XmppChatHandle chat, const std::string& text) {
    // Without a handler for chats nobody would hear of the error, so the account reports it.
    if (!mModule.hasHandler(mAccount.handle())) return mAccount.fireError("XmppChat: " + text);
    fire(chat, "XmppChatHandler::onError", &XmppChatHandler::onError, ErrorEvent{text});
}

// ---- The life of a chat

XmppChatInfo* XmppChatManagerImpl::find(XmppChatHandle chat) const {
    const auto entry = mChats.find(chat);
    return entry == mChats.end() ? nullptr : entry->second.get();
}

void XmppChatManagerImpl::createChat(XmppChatHandle chat) {
    // The chat has its own place on the heap, so the address that its timers are given stays the
    // same until end() destroys it.
    mChats[chat] = std::make_unique<XmppChatInfo>(chat, mReactor);
}

void XmppChatManagerImpl::addParticipant(XmppChatInfo& chat, const std::string& address) {
    chat.participants.emplace_back(address);
}

// More than a question: a refusal is also reported through fireError(), so callers simply return.
bool XmppChatManagerImpl::isValid(const XmppChatInfo& chat) {
    if (!chat.isStarted) {
        fireError(chat.handle,
                  "chat " + std::to_string(chat.handle) + " is either ended or not yet started");
        return false;
    }
    if (!isConnected()) {
        fireError(chat.handle, "account " + std::to_string(mAccount.handle()) +
                                   " is not connected for chat " + std::to_string(chat.handle));
        return false;
    }
    return true;
}

void XmppChatManagerImpl::start(XmppChatInfo& chat) {
    if (chat.participants.empty()) {
        return fireError(chat.handle, "Cannot start chat session. No participants have been added");
    }
    // The first participant is the peer; further ones are not written to.
    if (!chat.participants[0]) return fireError(chat.handle, "The participant has no address");
    // A second begin() would replace the thread and announce the chat again.
    if (chat.isStarted || !isConnected()) return;
    begin(chat, ChatType_Outgoing, chat.participants[0]);
    setActive(chat);
    // Features belong to a device, so they are asked for with a full address alone. Without one
    // the chat goes on all the same.
    if (!chat.peer.resource().empty()) return discover(chat);
    LOG_AT(Warning, LogSubsystem::XMPP_CHAT,
           "XmppChatManagerImpl::startChat - target address is not full JID, resource part is "
           "missing: "
               << chat.peer);
}

// `peer` may later move between the devices of one person, but its bare address must stay the
// same: end() finds the entry in mStarted by it. One address may have several handles there.
void XmppChatManagerImpl::begin(XmppChatInfo& chat, ChatType type, const Xmpp::Jid& peer) {
    chat.isStarted = true;
    chat.peer = peer;
    chat.thread = "orvane" + Xmpp::Stream::newId();
    mStarted.emplace(peer.bare(), chat.handle);
    fire(chat.handle, "XmppChatHandler::onNewChat", &XmppChatHandler::onNewChat,
         NewChatEvent{mAccount.handle(), type, peer.bareText()});
}

// `handle` has to be a copy: callers pass the chat's own field, which is gone after the erase. The
// goodbye and the rescue of `outgoing` need the chat and so come before that; the event at the end
// uses nothing but the copy.
void XmppChatManagerImpl::end(XmppChatHandle handle, ChatEndReason reason) {
    XmppChatInfo* const chat = find(handle);
    if (!chat) return;
    const bool isTold = reason == ChatEndReason_UserTerminatedRemotely;
    // The peer gets no answer to his own goodbye. While we are invisible he hears ours only if a
    // state went to him earlier, which `lastState` shows.
    if (isValid(*chat) && !isTold && mAccount.isConnected() &&
        (tellsOfItself() || !chat->lastState.empty())) {
        sendState(*chat, "gone");
    }
    mStarted.erase({chat->peer.bare(), handle});
    // takeLateError() searches these. Chats in which nothing was sent are left out, as no error
    // can be matched to them, and the 101st entry drops the oldest.
    if (!chat->outgoing.isEmpty()) mEnded.emplace_back(handle, std::move(chat->outgoing));
    if (mEnded.size() > kMostEnded) mEnded.pop_front();
    mChats.erase(handle);
    fire(handle, "XmppChatHandler::onChatEnded", &XmppChatHandler::onChatEnded,
         ChatEndedEvent{mAccount.handle(), handle, reason});
}

// Nothing but a chat state goes out: chatFor() has already started a chat that came in.
void XmppChatManagerImpl::accept(XmppChatInfo& chat) {
    if (isValid(chat)) setActive(chat);
}

void XmppChatManagerImpl::reject(XmppChatInfo& chat) {
    // `lastReceived` begins as an empty element, so a chat whose peer has not yet sent content has
    // nothing to refuse.
    if (!isValid(chat) || !chat.lastReceived) return;
    Element refusal = Xmpp::errorTo(chat.lastReceived, "service-unavailable");
    for (const Element& child : chat.lastReceived.children()) refusal.add(child);
    mAccount.stream()->send(std::move(refusal));
}

// Tells whether the handle is known. A chat that was created but not started counts as valid here,
// unlike in isValid().
void XmppChatManagerImpl::validate(XmppChatHandle chat) {
    fire(chat, "XmppChatHandler::onValidateChatHandleResult",
         &XmppChatHandler::onValidateChatHandleResult,
         ValidateChatHandleEvent{mAccount.handle(), find(chat) != nullptr});
}

void XmppChatManagerImpl::discover(XmppChatInfo& chat) {
    // The timer runs beside the request and reports a timeout unless a good answer cancels it. An
    // error as the answer cancels nothing, so that case ends in onChatDiscoError, too.
    chat.discoveryTimer.expires_from_now(30'000);
    chat.discoveryTimer.async_wait(this, Discovery, &chat);
    Element iq("iq");
    iq.set("type", "get").set("to", chat.peer.text()).add(Element("query", Xmpp::kDiscoInfo));
    // Takes the handle and not the chat, which may end before the answer comes; find() then gives
    // null. The address is copied because the chat may have moved to another device meanwhile.
    const auto onAnswer = [weak = weak_from_this(), handle = chat.handle,
                           peer = chat.peer](const Element& answer) {
        const auto self = weak.lock();
        XmppChatInfo* const asked = self ? self->find(handle) : nullptr;
        if (!asked || !errorCondition(answer).empty()) return;
        asked->discoveryTimer.cancel();
        ChatDiscoEvent event;
        event.jid = peer.text();
        LOG_AT(Debug, LogSubsystem::XMPP_CHAT, "Searching capabilities of: " << peer);
        const auto info = Xmpp::DiscoInfo::read(answer);
        event.supportsCorrection = info.has(Xmpp::XMLNS_MESSAGE_CORRECTION);
        self->warnOfMissing(info, event.jid);
        self->fire(handle, "XmppChatHandler::onChatDiscoCompleted",
                   &XmppChatHandler::onChatDiscoCompleted, event);
    };
    mAccount.stream()->ask(std::move(iq), onAnswer);
}

// For the log alone. The conditions match the announcements in onWillConnect(), so a feature is
// missed only if our own settings turn it on.
void XmppChatManagerImpl::warnOfMissing(const Xmpp::DiscoInfo& info, const orv::string& peer) {
    const XmppAccount::XmppAccountSettings& settings = mAccount.settings();
    const bool isLegacy = settings.legacyChatXepSupport;
    const auto check = [&](bool isEnabled, const char* name, const char* feature) {
        if (!isEnabled || info.has(feature)) return;
        LOG_AT(
            Warning, LogSubsystem::XMPP_CHAT,
            name << " is enabled, but remote " << peer << " doesn't support feature " << feature);
    };
    check(isLegacy, "LegacyReceipts", Xmpp::XMLNS_CHAT_MARKERS);
    check(!isLegacy && settings.enableChatReadReceipts, "ReadReceipts", Xmpp::XMLNS_CHAT_MARKERS);
    check(!isLegacy && settings.enableChatDeliveryReceipts, "DeliveryReceipts", Xmpp::kReceipts);
}

// ---- What comes

bool XmppChatManagerImpl::takeMessage(Element& message) {
    // True means that the message has been dealt with here. False leaves it to others: a stanza
    // without a sender, the talk of a room, or something for which chatFor() has no chat.
    const Xmpp::Jid from(message.attribute("from"));
    if (!from || message.attribute("type") == "groupchat") return false;
    // The chat of such a message is no longer in mChats, and chatFor() could pick another one with
    // the same person for it.
    if (message.attribute("type") == "error" && takeLateError(message)) return true;
    XmppChatInfo* const chat = chatFor(message, from);
    if (!chat) return false;
    LOG_AT(Debug, LogSubsystem::XMPP_CHAT,
           "XmppChatManagerImpl::handleMessage(): threadId="
               << message.child("thread").text() << ", messageId=" << message.attribute("id"));
    if (message.attribute("type") == "error") {
        takeError(*chat, message);
        return true;
    }
    // Our answers take over the peer's thread through messageTo(). If none is left after keptId(),
    // the one that the chat has stays in place.
    const std::string thread = Xmpp::keptId(message.child("thread").text());
    if (!thread.empty()) chat->thread = thread;
    // Has to come before takeContent(), which may use up the wish for "delivered" that this very
    // message brings.
    takeEvents(*chat, message);
    bool hasContent = false;
    // An instruction between applications is no chat message.
    if (auto command = XmppAccount::OrvXepIMCommand::read(message)) {
        chat->peer = from;
        takeCommand(*chat, message, command->type, std::move(command->payload));
    } else {
        takeReceipts(*chat, message);
        hasContent = takeContent(*chat, message);
    }
    // `chat` may dangle after takeState(), so it is looked up again by its handle. The message is
    // moved away last, when nothing reads it any more.
    const XmppChatHandle handle = chat->handle;
    takeState(*chat, message);  // it may end the chat
    XmppChatInfo* const left = hasContent ? find(handle) : nullptr;
    if (left) left->lastReceived = forRefusal(std::move(message));
    return true;
}

XmppChatInfo* XmppChatManagerImpl::chatFor(const Element& message, const Xmpp::Jid& from) {
    const bool isError = message.attribute("type") == "error";
    const std::string subject = subjectOf(message);
    XmppChatInfo* found = nullptr;
    // An application may have several with one person, and all people of a room have its address.
    for (XmppChatInfo* const chat : chatsWith(from)) {
        // The chat that sent the subject wins at once, whatever the thread says.
        if (!subject.empty() && chat->outgoing.handleOf(subject)) return chat;
        // The first chat is the fallback, and one with the same thread replaces it. With threads a
        // and b, a message of thread b goes to the second chat and one of thread c to the first.
        // Errors do not go by thread.
        const bool isMeant = !isError && chat->thread == message.child("thread").text();
        if (!found || isMeant) found = chat;
    }
    // An error finds a chat or is left alone; it does not open a new one.
    if (found || isError) return found;
    // Servers keep the goodbyes to somebody who is away until he comes, and tell all devices of an
    // account what one of them has published.
    const bool isNotice = message.child("gone", kChatStates) || message.child("event", kPublished);
    if (isNotice && !message.child("body")) return nullptr;

    const XmppChatHandle handle = mModule.newChatHandle();
    createChat(handle);
    found = find(handle);
    begin(*found, ChatType_Incoming, from);
    // It may be a mere receipt. With people in rooms there is no other way than through `from`.
    if (mAccount.roster().find(from)) found->peer = from.bare();
    return found;
}

std::vector<XmppChatInfo*> XmppChatManagerImpl::chatsWith(const Xmpp::Jid& peer) const {
    std::vector<XmppChatInfo*> chats;
    const Xmpp::Jid bare = peer.bare();
    // The entries are sorted by address and then by handle, so the chats with one person lie side
    // by side, and 0 comes before the handles in use. find() succeeds for them, since begin() adds
    // an entry and end() removes it together with the chat.
    for (auto entry = mStarted.lower_bound({bare, 0});
         entry != mStarted.end() && entry->first == bare; ++entry) {
        chats.push_back(find(entry->second));
    }
    return chats;
}

/// Somebody who comes to another device, or leaves the one that he wrote on, is answered on all of
/// them again.
void XmppChatManagerImpl::onPresence(const Xmpp::Jid& from) {
    const auto& online = mAccount.roster().find(from)->online;
    const auto device = online.find(from.resource());
    const auto type = device == online.end() ? XmppRoster::PresenceType_Unavailable
                                             : XmppAccount::presenceTypeOf(device->second);
    // Other types, such as away, count as absence.
    const bool isThere =
        type == XmppRoster::PresenceType_Available || type == XmppRoster::PresenceType_Chat;
    for (XmppChatInfo* const chat : chatsWith(from)) {
        const bool isWhereHeWrote = chat->peer == from;
        // Nothing changes if the device that he wrote on is there, or if some other one is not. If
        // another one comes, or his own leaves, the chat goes back to its first participant, or to
        // the bare address when it has none.
        if (isWhereHeWrote == isThere) continue;
        chat->peer = chat->participants.empty() ? from.bare() : chat->participants[0];
    }
}

void XmppChatManagerImpl::takeError(XmppChatInfo& chat, const Element& message) {
    LOG_AT(Debug, LogSubsystem::XMPP_CHAT,
           "XmppChatManagerImpl::handleMessage() error: " << message.toXml());
    // From now on sendContent() no longer asks him for events, and sendEvent() sends him none.
    if (errorCondition(message) == "feature-not-implemented") chat.peerRefusesEvents = true;
    tellError(chat.handle, chat.outgoing.handleOf(message.attribute("id")), message);
}

/// Servers may try for minutes before they give up, and people end a chat when they sign off.
bool XmppChatManagerImpl::takeLateError(const Element& message) {
    for (const auto& [chat, outgoing] : mEnded) {
        const XmppChatMessageHandle refused = outgoing.handleOf(message.attribute("id"));
        // 0 means that this chat did not send it, or that the id has dropped out of its last 100.
        if (!refused) continue;
        tellError(chat, refused, message);
        return true;
    }
    return false;
}

void XmppChatManagerImpl::tellError(XmppChatHandle chat, XmppChatMessageHandle refused,
                                    const Element& message) {
    const std::string& type = message.child("error").attribute("type");
    // An error of type "continue" is a mere warning, and the message still counts. Without an id
    // or a type there is no telling what has failed.
    if (message.attribute("id").empty() || type.empty() || type == "continue") return;
    // The server gives up a device that has gone without a word, and the reader has it on another.
    // What he refuses himself comes from a device.
    const bool isServers = Xmpp::Jid(message.attribute("from")).resource().empty();
    if (isServers && mDelivered.find(message.attribute("id"))) return;
    // It had the message, though its own word is still to come, which would seem to put this right.
    mSent.takeDelivery(message.attribute("id"));
    // If the message was still waiting, onSendMessageSuccess has just been fired, so the error
    // comes second and a later acknowledgement cannot follow it with a success.
    fire(
        chat, "XmppChatHandler::onMessageDeliveryError", &XmppChatHandler::onMessageDeliveryError,
        MessageDeliveryErrorEvent{refused, MessageDeliveryStatus_Error, message.attribute("from")});
}

/// Whoever is invisible would show that he is there, with each receipt and with each goodbye to
/// somebody to whom he has said nothing.
bool XmppChatManagerImpl::tellsOfItself() const {
    return !mAccount.privacy().isInvisible();
}

void XmppChatManagerImpl::takeReceipts(XmppChatInfo& chat, const Element& message) {
    const std::string& id = message.attribute("id");
    const bool isAsked = mUsesReceipts && message.child("request", kReceipts) && !id.empty();
    if (isAsked && tellsOfItself()) {
        Element answer = messageTo(chat);
        // The receipt goes to the device that asked. `chat.peer` may still be another one, as
        // takeContent() moves it only later.
        answer.set("to", message.attribute("from"));
        answer.add(Element("received", kReceipts).set("id", id));
        mAccount.stream()->send(std::move(answer));
    }
    // Receipts count under the same flag under which sendContent() asks for them.
    if (const Element& receipt = message.child("received", kReceipts); mUsesReceipts && receipt) {
        takeDelivery(chat, message, receipt.attribute("id"));
    }
    // Legacy peers say "acknowledged" where others say "displayed"; sendMarker() writes by the
    // same rule.
    const Element& marker =
        message.child(mIsLegacy ? "acknowledged" : "displayed", Xmpp::XMLNS_CHAT_MARKERS);
    if (marker && (mIsLegacy || mUsesMarkers)) {
        MessageReadEvent event;
        event.messageId = marker.attribute("id");
        event.threadId = message.child("thread").text();
        event.from = message.attribute("from");
        stamp(event, message);
        fire(chat.handle, "XmppChatHandler::onMessageRead", &XmppChatHandler::onMessageRead, event);
    }
}

/// What the peer has, the server had, though its own word may still be under way or lost.
void XmppChatManagerImpl::takeDelivery(const XmppChatInfo& chat, const Element& message,
                                       const std::string& id) {
    // Settling the message first puts onSendMessageSuccess before onMessageDelivered. mDelivered
    // lets tellError() pass over a server's later error about the same id.
    mSent.takeDelivery(id);
    if (!Xmpp::keptId(id).empty()) mDelivered.set(id, {});
    MessageDeliveredEvent event;
    // 0 if the id is not among the last 100 that this chat sent; the event still names the id
    // itself.
    event.message = chat.outgoing.handleOf(id);
    event.messageId = id;
    event.threadId = message.child("thread").text();
    event.from = message.attribute("from");
    stamp(event, message);
    fire(chat.handle, "XmppChatHandler::onMessageDelivered", &XmppChatHandler::onMessageDelivered,
         event);
}

void XmppChatManagerImpl::takeEvents(XmppChatInfo& chat, const Element& message) {
    const Element& events = message.child("x", kEvents);
    const bool hasText =
        !message.defaultChild("body").text().empty() || message.child("html", Xmpp::kXhtmlIm);
    if (!hasText && !events) return;  // he types on, and still wants to know
    // Without an id they are a request, which reactions and retractions carry, too.
    if (hasText || !events.child("id")) {
        // A new message replaces the wishes of the one before, even when it brings none. `eventId`
        // is then empty as well.
        chat.wantedEvents.clear();
        chat.eventId = events ? message.attribute("id") : "";
        for (const char* name : kEventNames) {
            if (events.child(name)) chat.wantedEvents.emplace_back(name);
        }
        return;
    }
    // With an id and no text it is a report on a message of ours. One stanza may report both
    // delivery and display, so the two checks do not exclude each other.
    const std::string id = events.child("id").text();
    const XmppChatMessageHandle sent = chat.outgoing.handleOf(id);
    if (events.child("delivered")) {
        LOG_AT(Debug, LogSubsystem::XMPP_CHAT,
               "message delivery confirmation from " << message.attribute("from") << ", id=" << id);
        takeDelivery(chat, message, id);
    }
    if (events.child("displayed")) {
        LOG_AT(
            Debug, LogSubsystem::XMPP_CHAT,
            "message displayed confirmation from " << message.attribute("from") << ", id=" << id);
        fire(
            chat.handle, "XmppChatHandler::onMessageDisplayed",
            &XmppChatHandler::onMessageDisplayed,
            MessageDisplayedEvent{sent, MessageDisplayStatus_Displayed, message.attribute("from")});
    }
}

void XmppChatManagerImpl::takeState(XmppChatInfo& chat, const Element& message) {
    const auto& children = message.children();
    // There are three results. A state shows that the peer knows them; a message of body, subject
    // and thread alone shows that he does not; anything else, such as a lone receipt, leaves the
    // old belief in place.
    const bool isPlain = std::all_of(children.begin(), children.end(), [](const Element& child) {
        return child.is("body") || child.is("subject") || child.is("thread");
    });
    const bool hasState = std::any_of(children.begin(), children.end(), [](const Element& child) {
        return child.ns() == kChatStates;
    });
    // Some only tell when they type.
    if (isPlain || hasState) chat.peerKnowsStates = hasState;
    if (!chat.peerKnowsStates || !message.defaultChild("body").text().empty()) return;
    // What he did while we were away is over, and we may well answer him.
    if (message.child("delay", Xmpp::kDelay)) return;
    if (message.child("composing", kChatStates)) {
        processIsComposingDocument(
            &chat, {IsComposing::IsComposingState_Active, {}, 120, CPM::CpmHelper::getLocalTime()});
    } else if (message.child("paused", kChatStates) || message.child("inactive", kChatStates)) {
        processIsComposingDocument(
            &chat, {IsComposing::IsComposingState_Idle, {}, 0, CPM::CpmHelper::getLocalTime()});
    } else if (message.child("gone", kChatStates)) {
        // Destroys `chat`, which must not be touched after this, neither here nor in the caller.
        end(chat.handle, ChatEndReason_UserTerminatedRemotely);
    }
}

// True only for content that is new. After a repeat, or a stanza with nothing to read,
// takeMessage() keeps the earlier `lastReceived` for reject().
bool XmppChatManagerImpl::takeContent(XmppChatInfo& chat, const Element& message) {
    const Content content(message);
    if (content.isEmpty()) return false;
    // He sits there. What his devices tell by themselves says nothing of the kind.
    chat.peer = Xmpp::Jid(message.attribute("from"));

    // The message is still told to the application, but it cannot be recognized if it comes again.
    if (content.id.empty()) {
        LOG_AT(Warning, LogSubsystem::XMPP_CHAT,
               "XmppChatManagerImpl::handleMessage(): from=" << message.attribute("from")
                                                             << " got empty message ID");
    }
    // std::erase gives the number removed, so the event goes out only if it was asked for, and
    // notifyDelivered() finds nothing left to send. As the check for repeats comes later, a
    // repeated message is confirmed again.
    if (mIsLegacy && tellsOfItself() && std::erase(chat.wantedEvents, "delivered")) {
        sendEvent(chat, "delivered", content.id);
    }
    if (isRepeated(message, content)) return false;
    const XmppChatMessageHandle handle = mModule.newMessageHandle();
    // Kept for the notify methods, which are given a handle and must send an id.
    chat.incoming.add(handle, content.id);
    onMessageReceived(&chat);
    tellContent(chat, handle, message, content);
    return true;
}

/// After a broken line the server sends again what we could not acknowledge. The text counts as
/// well: some peers number their messages anew each time they start.
bool XmppChatManagerImpl::isRepeated(const Element& message, const Content& content) {
    if (content.id.empty()) return false;
    // The line breaks keep the parts apart: sender a with id 12 does not look like sender a1 with
    // id 2.
    const std::string copy = message.attribute("from") + '\n' + content.id + '\n' +
                             std::to_string(std::hash<std::string>()(content.body));
    // Only a delayed message can be a repeat. The same sender, id and text without a delay pass as
    // new and merely set the key again.
    if (message.child("delay", Xmpp::kDelay) && mTaken.find(copy)) return true;
    mTaken.set(copy, {});
    return false;
}

void XmppChatManagerImpl::tellContent(const XmppChatInfo& chat, XmppChatMessageHandle handle,
                                      const Element& message, const Content& content) {
    // The three kinds of event have these fields in common, so a generic lambda fills whichever it
    // is given. The sender is read from `peer`, which takeContent() has set from this message.
    const auto fill = [&](auto event) {
        event.account = mAccount.handle();
        event.message = handle;
        event.messageId = content.id;
        event.threadId = message.child("thread").text();
        event.from = chat.peer.bareText();
        stamp(event, message);
        return event;
    };
    // A message gives one event, in this order: a reaction hides a retraction, and both hide a
    // text that comes along, such as a fallback for programs that know neither.
    if (!content.reactionTo.empty()) {
        auto event = fill(NewReactionEvent());
        event.target = content.reactionTo;
        event.reactions = content.reactions;
        fire(chat.handle, "XmppChatHandler::onNewReaction", &XmppChatHandler::onNewReaction, event);
    } else if (!content.retracted.empty()) {
        auto event = fill(NewMessageRetractionEvent());
        event.target = content.retracted;
        fire(chat.handle, "XmppChatHandler::onNewMessageRetraction",
             &XmppChatHandler::onNewMessageRetraction, event);
    } else {
        auto event = fill(NewMessageEvent());
        event.originId = content.originId;
        event.to = Xmpp::Jid(message.attribute("to")).bareText();
        event.messageContent = content.body;
        event.htmlText = content.html;
        event.subject = message.defaultChild("subject").text();
        event.replaces = XmppAccount::OrvXepMessageCorrection::read(message).id;
        fire(chat.handle, "XmppChatHandler::onNewMessage", &XmppChatHandler::onNewMessage,
             std::move(event));
    }
}

void XmppChatManagerImpl::takeCommand(const XmppChatInfo& chat, const Element& message, int type,
                                      std::string payload) {
    XmppIMCommand::ChatIMCommandReceivedEvent event;
    event.from = Xmpp::Jid(message.attribute("from")).bareText();
    event.type = type;
    // Without a payload of its own the command is taken to carry it as XHTML, which
    // sendIMCommand() can send as well.
    event.payload = payload.empty() ? Xmpp::readHtml(message) : std::move(payload);
    stamp(event, message);
    mModule.commands().fire(mAccount.handle(), "XmppChatIMCommandHandler::onChatIMCommandReceived",
                            &XmppIMCommand::XmppChatIMCommandHandler::onChatIMCommandReceived,
                            chat.handle, event);
}

// ---- What goes

Element XmppChatManagerImpl::messageTo(const XmppChatInfo& chat) const {
    // The frame that the messages of a chat share. `peer` may name one device or just the person,
    // and the stanza goes where it points at this moment.
    Element message("message");
    message.set("type", "chat").set("to", chat.peer.text());
    if (!chat.thread.empty()) message.add(Element("thread").setText(chat.thread));
    return message;
}

void XmppChatManagerImpl::sendContent(XmppChatInfo& chat, const char* operation, Element message,
                                      NewMessageEvent event) {
    // One id serves as stanza id, as origin id and as the key in `outgoing` and mSent, so
    // receipts, errors and acknowledgements all lead back to this message.
    const std::string id = resip::Random::cryptoHex(16).c_str();
    message.set("id", id);
    message.add(Element("origin-id", Xmpp::XMLNS_ORIGIN_ID).set("id", id));
    if (mUsesReceipts) message.add(Element("request", kReceipts));
    if (mUsesMarkers) message.add(Element(kMarkers[0], Xmpp::XMLNS_CHAT_MARKERS));
    if (!chat.peerRefusesEvents) {
        Element events("x", kEvents);
        for (const char* name : kEventNames) events.add(Element(name));
        message.add(std::move(events));
    }
    if (chat.peerKnowsStates) message.add(Element("active", kChatStates));
    // Nothing has been recorded yet, so a stanza that the stream does not take leaves just the
    // failure event behind.
    if (!mAccount.stream()->send(std::move(message))) return fail(chat.handle, event.message);
    LOG_AT(Debug, LogSubsystem::XMPP_CHAT,
           "XmppChatManagerImpl::" << operation << "(): handle=" << event.message
                                   << ", threadId=" << chat.thread << ", messageId=" << id);
    chat.outgoing.add(event.message, id);
    onMessageSent(&chat);
    // A peer who knows states got "active" with the message itself. Noting it here keeps
    // setActive() from sending it a second time.
    chat.lastState = "active";
    setActive(chat);

    event.account = mAccount.handle();
    event.messageId = id;
    event.threadId = chat.thread;
    event.from = mAccount.stream()->address().bareText();
    event.to = chat.peer.bareText();
    event.isOutbound = true;
    stamp(event, Element(""));
    // Has to be made before `event` is moved away.
    SendMessageSuccessEvent success{event.message, event.messageId, event.threadId, event.replaces};
    // Must come before mSent.add(), which without stream management reports success at once: the
    // application would hear of the success before the message.
    fire(chat.handle, "XmppChatHandler::onNewOutboundMessage",
         &XmppChatHandler::onNewOutboundMessage, std::move(event));
    mSent.add(*mAccount.stream(), {chat.handle, std::move(success)});
}

void XmppChatManagerImpl::sendMessage(XmppChatInfo& chat, XmppChatMessageHandle handle,
                                      const Text& text) {
    if (!isValid(chat)) return;
    // A subject alone is not enough to send.
    if (text.body.empty() && text.html.empty()) return fail(chat.handle, handle);
    Element message = messageTo(chat);
    if (!text.subject.empty()) message.add(Element("subject").setText(text.subject));
    if (!text.body.empty()) message.add(Element("body").setText(text.body));
    if (!text.html.empty()) {
        // XHTML that cannot be parsed does not stop the message: the error is fired, that part is
        // left out, and the rest goes.
        if (auto html = Xmpp::writeHtml(text.html)) {
            message.add(std::move(*html));
        } else {
            fireError(chat.handle, "invalid xhtml content: " + text.html);
        }
    }
    if (!text.replaces.empty()) {
        message.add(XmppAccount::OrvXepMessageCorrection{text.replaces}.write());
    }
    NewMessageEvent event;
    event.message = handle;
    event.messageContent = text.body;
    event.htmlText = text.html;
    event.subject = text.subject;
    event.replaces = text.replaces;
    sendContent(chat, "sendMessage", std::move(message), std::move(event));
}

void XmppChatManagerImpl::sendReaction(XmppChatInfo& chat, XmppChatMessageHandle handle,
                                       const std::string& target,
                                       const std::vector<std::string>& reactions) {
    if (!isValid(chat)) return;
    // The target is required, but an empty list of reactions is not refused: it takes back the
    // earlier ones.
    if (target.empty()) return fail(chat.handle, handle);
    NewMessageEvent event;
    event.message = handle;
    Element message = messageTo(chat);
    // Servers need not keep a message without a body for somebody who is offline, hence the hint.
    message.add(Xmpp::reactionsTo(target, reactions)).add(Xmpp::storeOffline());
    sendContent(chat, "sendReaction", std::move(message), std::move(event));
}

void XmppChatManagerImpl::sendRetraction(XmppChatInfo& chat, XmppChatMessageHandle handle,
                                         const std::string& target) {
    if (!isValid(chat)) return;
    if (target.empty()) return fail(chat.handle, handle);
    // The outbound event will bear the handle, ids and addresses, but neither a text nor the
    // target.
    NewMessageEvent event;
    event.message = handle;
    Element message = messageTo(chat);
    message.add(Xmpp::retractionOf(target)).add(Xmpp::storeOffline());
    sendContent(chat, "sendMessageRetraction", std::move(message), std::move(event));
}

// Goes past sendContent(): no receipts are asked for, `outgoing` does not get the id, and
// onNewOutboundMessage is not fired. What the application hears is the outcome from mSent.
void XmppChatManagerImpl::sendIMCommand(XmppChatInfo& chat, XmppChatMessageHandle command, int type,
                                        const std::string& payload, const std::string& html) {
    if (!isValid(chat)) return;
    Element message = messageTo(chat);
    const std::string id = Xmpp::Stream::newId();
    message.set("id", id).add(XmppAccount::OrvXepIMCommand{type, payload}.write());
    if (auto element = html.empty() ? std::nullopt : Xmpp::writeHtml(html)) {
        message.add(std::move(*element));
    } else if (!html.empty()) {
        fireError(chat.handle, "invalid xhtml content: " + html);
    }
    // send() itself reports a loss if the stream does not take the stanza, so there is no check
    // here. The last value marks a command, by which tellOutcome() chooses the handlers.
    mSent.send(*mAccount.stream(), std::move(message),
               {chat.handle, {command, id, chat.thread, {}}, true});
}

// ---- What the peer is told of his messages

void XmppChatManagerImpl::sendEvent(XmppChatInfo& chat, const std::string& name, std::string id) {
    if (chat.peerRefusesEvents) return;
    chat.lastEvent = name;
    Element events("x", kEvents);
    // There is no element for "cancel": an events element with nothing but an id takes "composing"
    // back.
    if (name != "cancel") events.add(Element(name));
    // Without an id, or when the handle has dropped out of `incoming`, this refers to the message
    // that brought the last wishes.
    events.add(Element("id").setText(id.empty() ? chat.eventId : std::move(id)));
    mAccount.stream()->send(messageTo(chat).add(std::move(events)).add(Xmpp::storeOffline()));
}

/// Whether peers are told by message handles; else the log says that they are not.
bool XmppChatManagerImpl::isLegacyFor(const char* operation) const {
    if (!mIsLegacy) {
        LOG_AT(Warning, LogSubsystem::XMPP_CHAT,
               "XmppChatManagerImpl::" << operation
                                       << ": legacyChatXepSupport disabled in account settings!");
    }
    return mIsLegacy;
}

// Meant for content that came while we were invisible. Otherwise takeContent() has sent the event
// already and taken the wish off the list, and this ends without sending.
void XmppChatManagerImpl::notifyDelivered(XmppChatInfo& chat, XmppChatMessageHandle message) {
    if (!isValid(chat) || !isLegacyFor("notifyMessageDelivered")) return;
    if (!std::erase(chat.wantedEvents, "delivered")) return;
    sendEvent(chat, "delivered", chat.incoming.idOf(message));
}

// Works outside legacy mode, too. The wish is removed, so a second call for the same message sends
// nothing.
void XmppChatManagerImpl::notifyDisplayed(XmppChatInfo& chat, XmppChatMessageHandle message) {
    if (!isValid(chat) || !std::erase(chat.wantedEvents, "displayed")) return;
    sendEvent(chat, "displayed", chat.incoming.idOf(message));
}

void XmppChatManagerImpl::sendMarker(Element message, const std::string& thread,
                                     const std::string& id) {
    if (!mIsLegacy && !mUsesMarkers) {
        LOG_AT(Warning, LogSubsystem::XMPP_CHAT,
               "XmppChatManagerImpl::notifyMessageRead: enableChatReadReceipts disabled in account "
               "settings");
    }
    message.set("type", "chat");
    if (!thread.empty()) message.add(Element("thread").setText(thread));
    message.add(
        Element(mIsLegacy ? "acknowledged" : "displayed", Xmpp::XMLNS_CHAT_MARKERS).set("id", id));
    if (mIsLegacy) message.add(Xmpp::storeOffline());
    mAccount.stream()->send(std::move(message));
}

// For legacy mode alone, with the chat's present thread. The overloads below take thread and id
// from the caller and work in either mode.
void XmppChatManagerImpl::notifyRead(XmppChatInfo& chat, XmppChatMessageHandle message) {
    if (!isValid(chat) || !isLegacyFor("notifyMessageRead")) return;
    notifyRead(chat, chat.thread, chat.incoming.idOf(message));
}

void XmppChatManagerImpl::notifyRead(XmppChatInfo& chat, const std::string& thread,
                                     const std::string& id) {
    if (isValid(chat)) sendMarker(Element("message").set("to", chat.peer.text()), thread, id);
}

// Needs no chat, so its errors bear the handle 0 and it checks the connection and the address
// itself.
void XmppChatManagerImpl::notifyRead(const std::string& peer, const std::string& thread,
                                     const std::string& id) {
    const Xmpp::Jid address(peer);
    if (!isConnected()) {
        fireError(0, "XmppChatManager::notifyMessageRead() called with account=" +
                         std::to_string(mAccount.handle()) + " is not connected");
    } else if (!address) {
        fireError(0, "XmppChatManager::notifyMessageRead() called with invalid peerJid: " + peer);
    } else {
        sendMarker(Element("message").set("to", address.text()), thread, id);
    }
}

// ---- Who is typing, and who is there

void XmppChatManagerImpl::sendState(XmppChatInfo& chat, const std::string& state) {
    // A state goes out when it changes: after "active", another "active" is dropped. "composing"
    // is sent even when unchanged, and even to a peer who has shown no states.
    const bool isNews = chat.peerKnowsStates && state != chat.lastState;
    if (!isNews && state != "composing") return;
    chat.lastState = state;
    mAccount.stream()->send(messageTo(chat).add(Element(state, kChatStates)));
}

// The countdown starts anew even if the state was no news, so it runs from the latest activity.
void XmppChatManagerImpl::setActive(XmppChatInfo& chat) {
    sendState(chat, "active");
    chat.isActive = true;
    awaitInactivity(chat);
}

void XmppChatManagerImpl::awaitInactivity(XmppChatInfo& chat) {
    chat.inactivityTimer.expires_from_now(60'000);
    chat.inactivityTimer.async_wait(this, Inactivity, &chat);
}

void XmppChatManagerImpl::setComposing(XmppChatInfo& chat, int refreshInterval, int idleInterval) {
    if (!isValid(chat)) return;
    setIsComposing(&chat, {}, CPM::CpmHelper::getLocalTime(), refreshInterval, idleInterval);
}

void XmppChatManagerImpl::sendIsComposingMessage(IsComposing::IsComposingInfo* info, int state,
                                                 const resip::Mime&, int, const std::tm&) {
    // The manager knows just the base type. The cast holds because this class hands it
    // XmppChatInfo objects alone.
    auto& chat = static_cast<XmppChatInfo&>(*info);
    if (!isValid(chat)) return;
    if (state == IsComposing::IsComposingState_Active) {
        // After a pause long enough for "inactive", the peer hears "active" first and "composing"
        // next.
        if (!chat.isActive) setActive(chat);
        const auto& wanted = chat.wantedEvents;
        const bool isWanted = std::find(wanted.begin(), wanted.end(), "composing") != wanted.end();
        // `lastEvent` stays "composing" until a cancel or another event replaces it, so the event
        // is not repeated while he types on.
        if (isWanted && chat.lastEvent != "composing") {
            sendEvent(chat, "composing", {});
        }
        sendState(chat, "composing");
        // Has to come after setActive(), which starts this timer: nobody becomes inactive while he
        // is typing.
        chat.inactivityTimer.cancel();
    } else {
        // Takes back only what was sent; a peer who did not ask for "composing" gets no cancel.
        if (chat.lastEvent == "composing") sendEvent(chat, "cancel", {});
        sendState(chat, "paused");
        awaitInactivity(chat);
    }
}

void XmppChatManagerImpl::onIsComposingStateChanged(IsComposing::IsComposingInfo* info, int state,
                                                    const resip::Mime&, const std::tm&) {
    fire(static_cast<XmppChatInfo*>(info)->handle, "XmppChatHandler::onIsComposingMessage",
         &XmppChatHandler::onIsComposingMessage,
         IsComposingMessageEvent{static_cast<IsComposing::IsComposingState>(state)});
}

void XmppChatManagerImpl::onTimer(unsigned short id, void* data) {
    // The other ids belong to the composing manager, whose data need not be a chat. The cast below
    // is therefore made only after this check.
    if (id != Inactivity && id != Discovery) return IsComposingManager::onTimer(id, data);
    auto& chat = *static_cast<XmppChatInfo*>(data);  // its timers go with it
    if (id == Discovery) {
        fire(chat.handle, "XmppChatHandler::onChatDiscoError", &XmppChatHandler::onChatDiscoError,
             ChatDiscoErrorEvent{chat.peer.bareText(), ChatDiscoErrorReason_Timeout});
    } else if (chat.isActive && isConnected()) {
        // Sent once: `isActive` stays false until setActive() is called, which also starts the
        // timer again.
        sendState(chat, "inactive");
        chat.isActive = false;
    }
}

}  // namespace Orvane::XmppChat
