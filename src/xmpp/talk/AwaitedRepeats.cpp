/*
 * Holds what was sent to rooms until it comes back, is refused or is given up. `send` queues a
 * message once the stream has taken it, and `take` settles the one that an incoming stanza
 * matches. `end`, `endAll` and `grow` give up those that fit a condition. An entry leaves the
 * queue before its outcome is told, so it is not told twice.
 */
#include "AwaitedRepeats.h"

#include <algorithm>

#include "MessageContent.h"
#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppMultiUserChat {
namespace {

using Xmpp::Element;

/// Servers try for some minutes to reach the one that has the room, and deliver late.
constexpr int kMostMinutes = 5;

}  // namespace

void AwaitedRepeats::send(Xmpp::Stream& stream, Element element, Message message) {
    if (!stream.send(std::move(element))) {
        return mTell(message, Outcome::Lost, "without a connection");
    }
    mMessages.push_back(std::move(message));
    stream.requestAcknowledgement();
}

void AwaitedRepeats::take(const Element& message, const Xmpp::Jid& from) {
    const Entry entry = find(message, from);
    if (entry == mMessages.end()) return;
    if (message.attribute("type") == "error") {
        settle(entry, Outcome::Lost, "triggered by an error");
    } else {
        settle(entry, Outcome::Sent, "triggered by incoming message");
    }
}

AwaitedRepeats::Entry AwaitedRepeats::find(const Element& message, const Xmpp::Jid& from) {
    const std::string& origin = message.child("origin-id", Xmpp::XMLNS_ORIGIN_ID).attribute("id");
    const std::string& id = origin.empty() ? message.attribute("id") : origin;
    // Only the room is compared here, not the nickname, so an error from the bare room address
    // matches too.
    const Entry known = std::find_if(mMessages.begin(), mMessages.end(), [&](const Message& one) {
        return one.event.messageId.view() == id && one.writer.bare() == from.bare();
    });
    const Element& body = message.child("body");
    // Guessing by text is left to live room messages without an origin id. A delayed one may be
    // old history that happens to say the same.
    const bool isFresh = message.attribute("type") == "groupchat" && origin.empty() &&
                         !message.child("delay", Xmpp::kDelay);
    if (known != mMessages.end() || !isFresh || !body) return known;
    // Some rooms give each message an id of their own, and gateways leave nothing but the text.
    return std::find_if(mMessages.begin(), mMessages.end(), [&](const Message& one) {
        // Here the nickname counts as well. Of two equal texts the one sent first is settled
        // first.
        return one.writer == from && one.text == body.text();
    });
}

void AwaitedRepeats::settle(Entry entry, Outcome outcome, const char* why) {
    // Moved out before `erase` ends the entry's life. The callback comes last, when the queue is
    // whole again.
    const Message message = std::move(*entry);
    mMessages.erase(entry);
    mTell(message, outcome, why);
}

template <typename Condition>
void AwaitedRepeats::loseIf(Condition condition, const char* why) {
    // The queue is emptied first, so the loop runs over a container that the callback cannot
    // change. Survivors go back in their old order.
    for (Message& message : std::exchange(mMessages, {})) {
        if (condition(message)) {
            mTell(message, Outcome::Lost, why);
        } else {
            mMessages.push_back(std::move(message));
        }
    }
}

void AwaitedRepeats::end(const Xmpp::Jid& writer, const char* why) {
    // "room@host/nick" ends the messages of that occupant, while "room@host" ends those of
    // everyone we were in that room.
    loseIf([&](const Message& one) { return one.writer == writer || one.writer.bare() == writer; },
           why);
}

void AwaitedRepeats::endAll() {
    loseIf([](const Message&) { return true; }, "at the end of the connection");
}

std::set<XmppMultiUserChatHandle> AwaitedRepeats::grow(const Xmpp::Stream& stream) {
    std::set<XmppMultiUserChatHandle> silent;
    if (!stream.isReady()) return silent;  // it is not the rooms' fault
    for (Message& message : mMessages) {
        // Our own server lacks this one, and all that came after it.
        if (stream.isWaiting(std::string(message.event.messageId.view()))) break;
        // Minutes count only once our server has the message. Starting from 0, it survives the
        // fifth counted call and is lost in the sixth, where 6 > 5; its room is still among those
        // returned.
        ++message.minutes;
        silent.insert(message.room);
    }
    loseIf([](const Message& one) { return one.minutes > kMostMinutes; }, "without an answer");
    return silent;
}

}  // namespace Orvane::XmppMultiUserChat
