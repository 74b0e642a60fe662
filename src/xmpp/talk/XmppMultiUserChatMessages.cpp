// XmppMultiUserChatManagerImpl: what is said in rooms, and who is typing.

#include <algorithm>

#include "MessageContent.h"
#include "XmppMultiUserChatManagerImpl.h"
#include "XmppMultiUserChatManagerInterface.h"
#include "base/Random.h"
#include "chat/CpmHelper.h"
#include "xmpp/account/DataForm.h"
#include "xmpp/account/OrvXepIMCommand.h"
#include "xmpp/account/OrvXepMessageCorrection.h"
#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppMultiUserChat {
namespace {

using Xmpp::Element;

// Ids with fewer characters than this are taken for counters and not for random ids, and
// takeContent makes them longer.
constexpr std::size_t kShortId = 20;

std::string newMessageId() {
    return resip::Random::cryptoHex(16).c_str();
}

/// XEP-0359: a room takes out only ids that claim to be its own, and puts its own behind those that
/// the writer has made up.
std::string idByRoom(const Element& message, const Xmpp::Jid& room) {
    // Ids by others, such as the archive of a user's own server, are passed over: `by` must be
    // exactly the room's address.
    for (const Element& child : message.children()) {
        if (child.is("stanza-id", Xmpp::XMLNS_STANZA_ID) &&
            Xmpp::Jid(child.attribute("by")) == room) {
            return Xmpp::idIn(child, "stanza", LogSubsystem::XMPP_GROUPCHAT);
        }
    }
    // Without an id by the room, the stanzaId of the event stays empty.
    return {};
}

/// XEP-0045, 8.1. The room checks who may change it in what it tells to all, and hands private
/// messages on as they are.
bool isSubject(const Element& message) {
    // A subject next to a body or a thread is an ordinary message with a title and must not change
    // the topic of the room.
    return message.attribute("type") == "groupchat" && message.child("subject") &&
           !message.child("body") && !message.child("thread");
}

}  // namespace

// ---- What comes

bool XmppMultiUserChatManagerImpl::takeMessage(const Element& message) {
    // True means that the message belonged to a room and is done with; false leaves it to others.
    // The order of the steps matters: an invitation can be for a room that has no Info yet, so it
    // is looked at before find().
    const Xmpp::Jid from(message.attribute("from"));
    const bool isError = message.attribute("type") == "error";
    const bool isFromRoom = from.resource().empty();
    if (takeInvitation(message)) return true;
    // Done before the checks below, so that a repeat or an error for something we have sent is
    // noticed even if this method then returns false.
    mAwaited.take(message, from);
    Info* const info = find(from.bare());
    if (!info || info->stage == Info::Stage::Outside) return false;
    // Others in the room can send errors, too. Those are not about our visit, but a chat with one
    // of them hears in this way that he does not get a message.
    if (isError && !isFromRoom && from != info->self()) return false;
    // What gets here as an error is from the room itself or from our own occupant address. The
    // branches below run from the special to the general, and the last one takes whatever is left
    // as content.
    if (isError) {
        takeError(*info, message);
    } else if (const Element& decline = message.child("x", kMucUser).child("decline");
               isFromRoom && decline) {
        fire(info->handle, "XmppMultiUserChatHandler::onMultiUserChatInvitationDeclined",
             &XmppMultiUserChatHandler::onMultiUserChatInvitationDeclined,
             MultiUserChatInvitationDeclinedEvent{decline.attribute("from"),
                                                  decline.defaultChild("reason").text()});
    } else if (isFromRoom && message.child("x", XmppAccount::kDataForm)) {
        LOG_AT(Info, LogSubsystem::XMPP_GROUPCHAT, "XMPP: handleMUCRequest: " << message.toXml());
    } else if (isSubject(message)) {
        // Kept away from takeContent, so a new subject causes its own event and no message event.
        takeSubject(*info, from, message.defaultChild("subject").text());
    } else {
        // XEP-0045, 10.2.1: it has been set up anew, and may have another name.
        const bool isChanged = isFromRoom && message.child("x", kMucUser).child("status");
        if (isChanged && info->state.isReady) askInfo(*info);
        takeContent(*info, message, from);
    }
    // Also true if nothing in the message caused an event: once a room we are in has taken it,
    // nobody else should.
    return true;
}

// Besides telling the new subject, this changes how later messages are read: once isHistoryOver is
// set, originOf ignores a date in the room's name on messages of ordinary participants. The
// nickname in the event is empty if the room itself has set the subject.
void XmppMultiUserChatManagerImpl::takeSubject(Info& info, const Xmpp::Jid& from,
                                               const std::string& subject) {
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT, "XMPP: handleMUCSubject: " << subject);
    info.isHistoryOver = true;  // XEP-0045, 7.1: the subject follows it
    info.state.subject = subject;
    fire(info.handle, "XmppMultiUserChatHandler::onMultiUserChatSubjectChanged",
         &XmppMultiUserChatHandler::onMultiUserChatSubjectChanged,
         MultiUserChatSubjectChangedEvent{from.resource(), subject});
}

/// Who has written a message, and when, as far as it can be believed.
struct XmppMultiUserChatManagerImpl::Origin {
    // The writer's real address, as far as it is known; empty in rooms that hide it from us.
    std::string jid;
    // Has no value if the message bears no date that originOf accepts.
    std::optional<Xmpp::XmppDateTime> sent;
};

/// Everybody can put a date and an author into his message, and the room hands them on. The room's
/// own date counts in the history. All others count for owners and admins alone, who repeat in a
/// new room what was said elsewhere.
XmppMultiUserChatManagerImpl::Origin XmppMultiUserChatManagerImpl::originOf(
    const Info& info, const Element& message, const Xmpp::Jid& from) const {
    // We are not looked up among the others but by our nickname, with the affiliation from
    // info.me. A message by the room itself has no resource, is found in neither place, and so
    // counts as None.
    const auto occupant = info.others.find(from.resource());
    const bool isKnown = occupant != info.others.end();
    const bool isOwn = from.resource() == info.nickname;
    const auto affiliation = isOwn     ? info.me.affiliation
                             : isKnown ? occupant->second.affiliation
                                       : XmppMultiUserChatAffiliation_None;
    const bool isTrusted = affiliation == XmppMultiUserChatAffiliation_Owner ||
                           affiliation == XmppMultiUserChatAffiliation_Admin;
    Origin origin;
    if (isKnown) origin.jid = occupant->second.jid;
    // Reads both the present form of the date and the older one. If several dates of the room are
    // accepted, the last one stands.
    for (const Element& delay : message.children()) {
        if (!delay.is("delay", Xmpp::kDelay) && !delay.is("x", "jabber:x:delay")) continue;
        const auto sent = Xmpp::parseXmppDateTime(delay.attribute("stamp"));
        const Xmpp::Jid by(delay.attribute("from"));
        // A date without `from` counts as the room's own. The bare address is compared, so the
        // room's address with a nickname behind it does, too.
        if (!delay.attribute("from").empty() && by.bare() != info.room) {
            if (!isTrusted) continue;
            // A server dates in this way what it has kept while the line was broken.
            const bool isKept = info.isHistoryOver && mAccount.stream()->isOwn(delay);
            // An owner repeats what was said elsewhere: his own address, put into origin.jid
            // above, gives way to that of the author in the date, and the search ends. A date of
            // our own server after the history takes the other way: it sets the time, leaves the
            // writer alone and lets the search go on.
            if (!isKept) return {by.bareText(), sent};
            origin.sent = sent;
            continue;
        }
        // For an ordinary participant a date in the room's name counts while the history runs and
        // is skipped after it, since by then he may have written it himself.
        if (!isTrusted && info.isHistoryOver) continue;
        origin.sent = sent;
        // The date may name the author by his place in the room. His address is used just where
        // the sender's own is not known.
        const auto author = info.others.find(by.resource());
        if (origin.jid.empty() && author != info.others.end()) origin.jid = author->second.jid;
    }
    return origin;
}

// Typing states, commands and receipts come first, because such messages often have no text and
// would be dropped by the check for content. A command ends the work early; otherwise at most one
// event about content follows, for a reaction, a retraction or a text, in this order.
void XmppMultiUserChatManagerImpl::takeContent(Info& info, const Element& message,
                                               const Xmpp::Jid& from) {
    const Origin origin = originOf(info, message, from);
    const std::string& id = message.attribute("id");
    takeState(info, message, from);
    if (const auto command = XmppAccount::OrvXepIMCommand::read(message)) {
        XmppIMCommand::MultiUserChatIMCommandReceivedEvent event;
        event.room = info.room.text();
        event.nickname = from.resource();
        event.type = command->type;
        event.payload = command->payload;
        Xmpp::stampEvent(event, origin.sent);
        // The return keeps a command from being confirmed with a receipt or reported as a message
        // as well.
        return mModule.commands().fire(
            mAccount.handle(),
            "XmppMultiUserChatIMCommandHandler::onMultiUserChatIMCommandReceived",
            &XmppIMCommand::XmppMultiUserChatIMCommandHandler::onMultiUserChatIMCommandReceived,
            info.handle, event);
    }
    takeReceipts(info, message, from, origin);

    const std::string& plain = message.defaultChild("body").text();
    const std::string html = Xmpp::readHtml(message);
    const Element& reactions = message.child("reactions", Xmpp::XMLNS_REACTIONS);
    const std::string& reactionTo = Xmpp::idIn(reactions, "reaction", LogSubsystem::XMPP_GROUPCHAT);
    const std::string& retracted = Xmpp::idIn(message.child("retract", Xmpp::XMLNS_MESSAGE_RETRACT),
                                              "message retraction", LogSubsystem::XMPP_GROUPCHAT);
    // Mere typing states and receipts end here; they have had their effect above.
    if (plain.empty() && html.empty() && reactionTo.empty() && retracted.empty()) return;
    // This is just logged. The event still goes out, with an empty messageId.
    if (id.empty()) {
        LOG_AT(Err, LogSubsystem::XMPP_GROUPCHAT,
               "XmppMultiUserChatManagerImpl::handleMUCMessage(): from="
                   << from << " got empty message ID");
    }

    // Whoever has sent something is no longer typing. takeState does not look at the state in a
    // message with a body, so this is where typing ends.
    if (const auto typist = info.typists.find(from.resource()); typist != info.typists.end()) {
        onMessageReceived(typist->second.get());
    }
    // Fills what the three kinds of events have in common. It takes the event by value and hands
    // it back, so one body serves all three types.
    const auto fill = [&](auto event) {
        event.message = mModule.newMessageHandle();
        // A counter such as 7 may come from several writers, so it gets the sender's address: 7
        // from Ann becomes 7@room@host/Ann. An empty id stays empty, and one of kShortId or more
        // characters is kept as it is. notifyRead relies on this form.
        event.messageId = id;
        // Some programs count their messages: 1, 2, 3.
        if (!id.empty() && id.size() < kShortId) event.messageId = id + "@" + from.text();
        event.nickname = from.resource();
        event.jid = origin.jid;
        // Messages from one occupant to us alone come from the same room address and differ just
        // in their type.
        event.isPrivate = message.attribute("type") != "groupchat";
        Xmpp::stampEvent(event, origin.sent);
        return event;
    };
    if (!reactionTo.empty()) {
        auto event = fill(MultiUserChatNewReactionEvent());
        event.target = reactionTo;
        // Other children are skipped. If none is left, the event goes out with an empty list,
        // which by XEP-0444 takes the earlier reactions back.
        for (const Element& reaction : reactions.children()) {
            if (reaction.is("reaction")) event.reactions.push_back(reaction.text());
        }
        fire(info.handle, "XmppMultiUserChatHandler::onMultiUserChatNewReaction",
             &XmppMultiUserChatHandler::onMultiUserChatNewReaction, event);
    } else if (!retracted.empty()) {
        auto event = fill(MultiUserChatNewMessageRetractionEvent());
        event.target = retracted;
        fire(info.handle, "XmppMultiUserChatHandler::onMultiUserChatNewMessageRetraction",
             &XmppMultiUserChatHandler::onMultiUserChatNewMessageRetraction, event);
    } else {
        auto event = fill(MultiUserChatNewMessageEvent());
        // Two ids with different makers: this one was given by the room, originId by the program
        // of the writer.
        event.stanzaId = idByRoom(message, info.room);
        event.originId = Xmpp::idIn(message.child("origin-id", Xmpp::XMLNS_ORIGIN_ID), "origin",
                                    LogSubsystem::XMPP_GROUPCHAT);
        event.plain = plain;
        event.html = html;
        event.replaces = XmppAccount::OrvXepMessageCorrection::read(message).id;
        fire(info.handle, "XmppMultiUserChatHandler::onMultiUserChatNewMessage",
             &XmppMultiUserChatHandler::onMultiUserChatNewMessage, event);
    }
}

// Answers a request for a receipt and reports receipts and read markers of others. These are
// separate checks and not a chain, so one message can do all of it.
void XmppMultiUserChatManagerImpl::takeReceipts(const Info& info, const Element& message,
                                                const Xmpp::Jid& from, const Origin& origin) {
    // The room repeats our messages to us, with the request that sendContent has put in. Without
    // this line we would confirm our own messages.
    if (from == info.self()) return;
    const auto confirmation = [&](auto event, const Element& receipt) {
        event.messageId = receipt.attribute("id");
        event.from = from.text();
        Xmpp::stampEvent(event, origin.sent);
        return event;
    };
    const std::string& id = message.attribute("id");
    // A receipt refers to the message by its id, so a request without one cannot be answered.
    if (mUsesReceipts && message.child("request", Xmpp::kReceipts) && !id.empty()) {
        LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
               "XmppMultiUserChatManagerImpl::handleMUCMessage: delivery request received for "
               "message id "
                   << id);
        // The answer goes to the whole room like any message there. It has no id and is not
        // awaited, so its loss is not noticed.
        Element answer = messageTo(info);
        answer.add(Element("received", Xmpp::kReceipts).set("id", id));
        mAccount.stream()->send(std::move(answer));
    }
    if (const Element& receipt = message.child("received", Xmpp::kReceipts);
        mUsesReceipts && receipt) {
        LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
               "XmppMultiUserChatManagerImpl::handleMUCMessage: delivery confirmation received for "
               "message id "
                   << receipt.attribute("id"));
        fire(info.handle, "XmppMultiUserChatHandler::onMessageDelivered",
             &XmppMultiUserChatHandler::onMessageDelivered,
             confirmation(MessageDeliveredEvent(), receipt));
    }
    if (const Element& marker = message.child("displayed", Xmpp::XMLNS_CHAT_MARKERS);
        mUsesMarkers && marker) {
        fire(info.handle, "XmppMultiUserChatHandler::onMessageRead",
             &XmppMultiUserChatHandler::onMessageRead, confirmation(MessageReadEvent(), marker));
    }
}

// ---- What goes

Element XmppMultiUserChatManagerImpl::messageTo(const Info& info) const {
    // The common head of what we send to a room. It has no id yet; callers that await a repeat
    // must set one.
    return Element("message").set("type", "groupchat").set("to", info.room.text());
}

// For messages refused before they are sent, and for those that tellOutcome finds lost.
void XmppMultiUserChatManagerImpl::fail(XmppMultiUserChatHandle room,
                                        XmppMultiUserChatMessageHandle message) {
    fire(room, "XmppMultiUserChatHandler::onSendMessageFailure",
         &XmppMultiUserChatHandler::onSendMessageFailure, SendMessageFailureEvent{message});
}

/// `content` becomes the inside of a message with this id.
void XmppMultiUserChatManagerImpl::sendContent(Info& info, const char* operation,
                                               const SendMessageSuccessEvent& event,
                                               const std::string& body,
                                               std::vector<Element> content) {
    // Tells the typing state machine that the composing has ended in a message. `info` stands for
    // the user himself here, as in sendIsComposingMessage.
    onMessageSent(&info);
    const std::string id(event.messageId.view());
    Element message = messageTo(info);
    // The body is there even if it is empty, as it is for reactions and retractions.
    message.set("id", id).add(Element("body").setText(body));
    if (mUsesReceipts) message.add(Element("request", Xmpp::kReceipts));
    if (mUsesMarkers) message.add(Element("markable", Xmpp::XMLNS_CHAT_MARKERS));
    for (Element& element : content) message.add(std::move(element));
    if (info.usesStates) message.add(Element("active", Xmpp::kChatStates));
    // Set even if the element was left out. sendState compares with it, so an "active" right after
    // a message is not sent a second time.
    info.lastState = "active";
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
           "XmppMultiUserChatManagerImpl::" << operation << "(): handle=" << event.message
                                            << ", messageId=" << id);
    // Success is not told here: tellOutcome does it later, with the event stored in this entry.
    // The `false` marks the entry as no IM command.
    awaitRepeat({info.handle, event, false, info.self(), body}, std::move(message));
}

// The timer is started just for the first waiting message, and so before send() fills the list.
// Setting it again for later ones would put off the check for those that already wait.
void XmppMultiUserChatManagerImpl::awaitRepeat(AwaitedRepeats::Message message, Element element) {
    if (mAwaited.isEmpty()) startRepeatTimer();
    mAwaited.send(*mAccount.stream(), std::move(element), std::move(message));
}

// Fires once. checkRepeats starts it again as long as something is waiting.
void XmppMultiUserChatManagerImpl::startRepeatTimer() {
    mRepeatTimer.expires_from_now(60'000);
    mRepeatTimer.async_wait(this, Repeating, nullptr);
}

/// A room that keeps silent may have forgotten that we are in it.
void XmppMultiUserChatManagerImpl::checkRepeats() {
    // The list keeps handles and not pointers, so a room may be gone by now; hence the check of
    // find().
    for (const XmppMultiUserChatHandle room : mAwaited.grow(*mAccount.stream())) {
        if (Info* const info = find(room)) checkVisit(*info);
    }
    // With an empty list the timer rests until awaitRepeat starts it.
    if (!mAwaited.isEmpty()) startRepeatTimer();
}

// Ends the wait for one message in one of four ways, by outcome and by isCommand. A lost command
// is told as an error of the room with its handle in the text, such as "IM command 12 was not
// sent"; a lost message goes through fail().
void XmppMultiUserChatManagerImpl::tellOutcome(const AwaitedRepeats::Message& message,
                                               AwaitedRepeats::Outcome outcome, const char* why) {
    const SendMessageSuccessEvent& event = message.event;
    const bool isSent = outcome == AwaitedRepeats::Outcome::Sent;
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
           (isSent ? "onSendMessageSuccess " : "onSendMessageFailure ")
               << why << ": message=" << event.message << ", id=" << event.messageId);
    if (!isSent && message.isCommand) {
        fireError(message.room, "IM command " + std::to_string(event.message) + " was not sent");
    } else if (!isSent) {
        fail(message.room, event.message);
    } else if (message.isCommand) {
        // Commands have handlers of their own in the module, so their success does not go through
        // fire() of this class.
        mModule.commands().fire(
            mAccount.handle(), "XmppMultiUserChatIMCommandHandler::onMultiUserChatIMCommandSent",
            &XmppIMCommand::XmppMultiUserChatIMCommandHandler::onMultiUserChatIMCommandSent,
            message.room, XmppIMCommand::MultiUserChatIMCommandSentEvent{event.message});
    } else {
        fire(message.room, "XmppMultiUserChatHandler::onSendMessageSuccess",
             &XmppMultiUserChatHandler::onSendMessageSuccess, event);
    }
}

void XmppMultiUserChatManagerImpl::sendMessage(Info& info, XmppMultiUserChatMessageHandle message,
                                               const std::string& plain, const std::string& html,
                                               const std::string& replaces) {
    if (!admits(info, "sendMessage")) return;
    if (plain.empty() && html.empty()) return fail(info.handle, message);
    // The same id goes into the message and into its origin-id. A room may change the first, and
    // the second still shows which message it was.
    const std::string id = newMessageId();
    std::vector<Element> content;
    if (!replaces.empty()) {
        content.push_back(XmppAccount::OrvXepMessageCorrection{replaces}.write());
    }
    content.push_back(Element("origin-id", Xmpp::XMLNS_ORIGIN_ID).set("id", id));
    // Three cases: no HTML adds nothing, good HTML is added, and HTML that cannot be written
    // causes an error event while the message still goes out with its plain text.
    if (auto element = html.empty() ? std::nullopt : Xmpp::writeHtml(html)) {
        content.push_back(std::move(*element));
    } else if (!html.empty()) {
        fireError(info.handle, "invalid xhtml content: " + html);
    }
    // The id and `replaces` travel in the success event, so the application learns both once the
    // message has come back.
    sendContent(info, "sendMessage", {message, id, replaces}, plain, std::move(content));
}

// A correction is an ordinary message with one more element, so sendMessage does the work. An
// empty `replaces` must be stopped here, because sendMessage would take it for a new message.
void XmppMultiUserChatManagerImpl::replaceMessage(Info& info,
                                                  XmppMultiUserChatMessageHandle message,
                                                  const std::string& replaces,
                                                  const std::string& plain,
                                                  const std::string& html) {
    if (!isNamed(info, "replaceMessage")) return;
    if (!replaces.empty()) return sendMessage(info, message, plain, html, replaces);
    fireError(info.handle, "XmppMultiUserChatManager::replaceMessage message ID to replace empty");
}

void XmppMultiUserChatManagerImpl::sendReaction(Info& info, XmppMultiUserChatMessageHandle message,
                                                const std::string& target,
                                                const std::vector<std::string>& reactions) {
    if (!admits(info, "sendReaction")) return;
    if (target.empty()) return fail(info.handle, message);
    // There is no text, so servers might not keep the message; the hint from storeOffline asks
    // them to. `replaces` stays empty in the event.
    sendContent(info, "sendReaction", {message, newMessageId(), {}}, "",
                {Xmpp::reactionsTo(target, reactions), Xmpp::storeOffline()});
}

// Goes the same way as a reaction. The target is checked first, since a retraction without an id
// would refer to nothing.
void XmppMultiUserChatManagerImpl::sendRetraction(Info& info,
                                                  XmppMultiUserChatMessageHandle message,
                                                  const std::string& target) {
    if (!admits(info, "sendMessageRetraction")) return;
    if (target.empty()) return fail(info.handle, message);
    sendContent(info, "sendMessageRetraction", {message, newMessageId(), {}}, "",
                {Xmpp::retractionOf(target), Xmpp::storeOffline()});
}

// Does not use sendContent: a command asks for no receipt, carries no chat state and leaves the
// typing state as it is. It is awaited like a message, but marked as a command, so that
// tellOutcome reports it to the command handlers.
void XmppMultiUserChatManagerImpl::sendIMCommand(Info& info, XmppMultiUserChatMessageHandle command,
                                                 int type, const std::string& payload) {
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT, "XmppMultiUserChatManager: sendIMCommand");
    if (!admits(info, "sendIMCommand")) return;
    Element message = messageTo(info);
    const std::string id = newMessageId();
    message.set("id", id).add(Element("body"));
    message.add(XmppAccount::OrvXepIMCommand{type, payload}.write());
    awaitRepeat({info.handle, {command, id, {}}, true, info.self(), ""}, std::move(message));
}

// Undoes the lengthening of short ids in takeContent. In the room room@host, 7@room@host/Ann is
// cut at "@room@host/" and gives 7. An id without that part is not found, and substr then keeps it
// whole.
void XmppMultiUserChatManagerImpl::notifyRead(Info& info, const std::string& id) {
    if (!isNamed(info, "notifyMessageRead")) return;
    if (!mUsesMarkers) {
        LOG_AT(Warning, LogSubsystem::XMPP_GROUPCHAT,
               "XmppMultiUserChatManagerImpl::notifyMessageRead: enableGroupChatReadReceipts "
               "disabled in account settings");
    }
    // Its writer knows a short id as he gave it.
    const std::string given = id.substr(0, id.find("@" + info.room.text() + "/"));
    Element message = messageTo(info);
    message.add(Element("displayed", Xmpp::XMLNS_CHAT_MARKERS).set("id", given));
    // Sent without an id and without waiting for the repeat, so no outcome is told.
    mAccount.stream()->send(std::move(message));
}

/// Tells the room what was said elsewhere.
void XmppMultiUserChatManagerImpl::addHistory(const Info& info) {
    // The items go out in the order of the list, without ids and without waiting, so they cause no
    // success or failure events.
    for (const XmppMultiUserChatHistoryItem& item : info.historyToAdd) {
        const Xmpp::Jid from(item.from.view());
        if (!from || (item.plain.empty() && item.html.empty())) continue;
        Element delay("delay", Xmpp::kDelay);
        // Names the first author and not us. On the other side originOf reads such a foreign date
        // and accepts it from owners and admins.
        delay.set("from", from.text());
        delay.set("stamp", Xmpp::toXmppDateTime(static_cast<std::int64_t>(item.timestamp)));
        Element message = messageTo(info);
        message.add(Element("body").setText(std::string(item.plain))).add(std::move(delay));
        if (auto html =
                item.html.empty() ? std::nullopt : Xmpp::writeHtml(std::string(item.html))) {
            // HTML that cannot be written is left out without an error event, unlike in
            // sendMessage; the body goes out all the same.
            message.add(std::move(*html));
        }
        mAccount.stream()->send(std::move(message));
    }
}

// ---- Who is typing

void XmppMultiUserChatManagerImpl::takeState(Info& info, const Element& message,
                                             const Xmpp::Jid& from) {
    // A message with nothing but these elements shows a program that sends no chat states, so we
    // stop sending most of ours. The next typing state from anybody turns them on again.
    const bool isPlain =
        std::all_of(message.children().begin(), message.children().end(), [](const Element& child) {
            return child.is("body") || child.is("subject") || child.is("thread");
        });
    if (isPlain) info.usesStates = false;
    const bool isActive = static_cast<bool>(message.child("composing", Xmpp::kChatStates));
    const bool isIdle =
        message.child("paused", Xmpp::kChatStates) || message.child("inactive", Xmpp::kChatStates);
    // With a text the state does not matter, because takeContent ends the typing then. States
    // other than the three above have no effect here.
    if (!message.defaultChild("body").text().empty() || (!isActive && !isIdle)) return;
    info.usesStates = true;
    const std::string& nickname = from.resource();
    // Somebody who is not in the room gets no typist. Our own nickname is let through, although it
    // is looked up outside `others`.
    if (nickname != info.nickname && !info.others.contains(nickname)) return;
    // One typist for each nickname, made at his first state and used again later. The state
    // machine gets a plain pointer to it, and the unique_ptr keeps the object in place when the
    // map changes.
    std::unique_ptr<Typist>& typist = info.typists[nickname];
    if (!typist) typist = std::make_unique<Typist>(info.handle, from);
    // Puts the chat state into the form the shared state machine knows: composing becomes Active
    // with 120, paused and inactive become Idle with 0. What the application hears comes from
    // onIsComposingStateChanged.
    processIsComposingDocument(typist.get(), {isActive ? IsComposing::IsComposingState_Active
                                                       : IsComposing::IsComposingState_Idle,
                                              {},
                                              isActive ? 120 : 0,
                                              CPM::CpmHelper::getLocalTime()});
}

// Called back by the state machine for somebody else's typing. The cast holds because takeState
// gives it nothing but Typist objects.
void XmppMultiUserChatManagerImpl::onIsComposingStateChanged(IsComposing::IsComposingInfo* info,
                                                             int state, const resip::Mime&,
                                                             const std::tm&) {
    const auto& typist = static_cast<const Typist&>(*info);  // rooms have no state of their own
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
           "XmppMultiUserChatManager: onIsComposingMessage handle="
               << typist.room << " nick=" << typist.who.resource() << " typing=" << state
               << (state == IsComposing::IsComposingState_Active ? "(active)" : "(idle)"));
    fire(typist.room, "XmppMultiUserChatHandler::onParticipantChatStateReceived",
         &XmppMultiUserChatHandler::onParticipantChatStateReceived,
         ParticipantChatStateEvent{typist.who.resource(), typist.who.text(),
                                   static_cast<IsComposing::IsComposingState>(state)});
}

// Sends nothing itself. The state machine decides whether the state changes and then calls
// sendIsComposingMessage.
void XmppMultiUserChatManagerImpl::setComposing(Info& info, int refreshInterval, int idleInterval) {
    if (!admits(info, "setIsComposingMessage", " handle=" + std::to_string(info.handle))) return;
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
           "XmppMultiUserChatManager: setIsComposingMessage handle="
               << info.handle << " refresh=" << refreshInterval << " idle=" << idleInterval
               << " state=" << (info.isComposerIdle() ? "idle" : "active"));
    setIsComposing(&info, {}, CPM::CpmHelper::getLocalTime(), refreshInterval, idleInterval);
}

void XmppMultiUserChatManagerImpl::sendIsComposingMessage(IsComposing::IsComposingInfo* composer,
                                                          int state, const resip::Mime&, int,
                                                          const std::tm&) {
    Info& info = static_cast<Info&>(*composer);  // only the user himself composes here
    if (state == IsComposing::IsComposingState_Active) {
        // The first key after a rest gives "active" and then "composing". While isActive stays
        // set, further calls send just "composing".
        if (!info.isActive) sendState(info, "active");
        info.isActive = true;
        sendState(info, "composing");
        // An earlier pause may have left this timer running; it would report "inactive" in the
        // middle of typing.
        info.inactivityTimer.cancel();
    } else {
        sendState(info, "paused");
        // If the pause lasts, the end of onTimer sends "inactive" and clears isActive, so the next
        // typing starts with "active" again.
        info.inactivityTimer.expires_from_now(60'000);
        info.inactivityTimer.async_wait(this, Inactivity, &info);
    }
}

void XmppMultiUserChatManagerImpl::sendState(Info& info, const std::string& state) {
    // Unchanged states are dropped, except "composing", which must be renewed. After "active", the
    // row active, composing, composing, paused sends the last three. With usesStates off, the two
    // "composing" still go out and "paused" does not.
    const bool isNews = info.usesStates && state != info.lastState;
    if ((!isNews && state != "composing") || !mAccount.stream()) return;
    // Set just for what is really sent. A state dropped for want of a stream is still news later.
    info.lastState = state;
    mAccount.stream()->send(messageTo(info).add(Element(state, Xmpp::kChatStates)));
}

void XmppMultiUserChatManagerImpl::onTimer(unsigned short id, void* data) {
    // Ids below Inactivity belong to the base class, so new timers of this class need ids from
    // there on.
    if (id < Inactivity) return IsComposingManager::onTimer(id, data);
    // This timer belongs to no room and comes with a null pointer, so it must be handled before
    // the cast below.
    if (id == Repeating) return checkRepeats();
    Info& info = *static_cast<Info*>(data);  // its timers go with it
    if (id == Joining) return giveUpEntry(info);
    if (id == Knocking) return knock(info);
    if (id == Checking) return checkVisit(info);
    // What is left is Inactivity. A new timer id needs its own line above, or it would end up here
    // and mark the user as inactive.
    if (info.isActive) sendState(info, "inactive");
    info.isActive = false;
}

}  // namespace Orvane::XmppMultiUserChat
