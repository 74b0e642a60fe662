#pragma once

#include <orvane/XmppMultiUserChatHandler.h>

#include <deque>
#include <functional>
#include <set>

#include "xmpp/stream/Stream.h"

namespace Orvane::XmppMultiUserChat {

/// What an account has said in its rooms, and has not heard there itself. A room repeats to
/// everybody what it takes, to the writer too; nobody else knows whether a message has reached it.
/// Each message gets exactly one outcome.
class AwaitedRepeats final {
public:
    struct Message {
        XmppMultiUserChatHandle room;
        SendMessageSuccessEvent event;
        bool isCommand;
        Xmpp::Jid writer;  ///< who we were in the room
        std::string text;
        int minutes = 0;  ///< that the room has had for it
    };
    enum class Outcome { Sent, Lost };
    /// `why` is for the log.
    using Tell = std::function<void(const Message& message, Outcome outcome, const char* why)>;

    explicit AwaitedRepeats(Tell tell) : mTell(std::move(tell)) {}

    bool isEmpty() const { return mMessages.empty(); }
    void send(Xmpp::Stream& stream, Xmpp::Element element, Message message);
    /// From a room, or about it: this may be a repeat or a refusal.
    void take(const Xmpp::Element& message, const Xmpp::Jid& from);
    /// Nothing more will be repeated to this occupant, or in this room.
    void end(const Xmpp::Jid& writer, const char* why);
    void endAll();
    /// Call it once a minute. Returns the rooms that keep silent.
    std::set<XmppMultiUserChatHandle> grow(const Xmpp::Stream& stream);

private:
    using Entry = std::deque<Message>::iterator;
    Entry find(const Xmpp::Element& message, const Xmpp::Jid& from);
    void settle(Entry entry, Outcome outcome, const char* why);
    template <typename Condition>
    void loseIf(Condition condition, const char* why);

    const Tell mTell;
    std::deque<Message> mMessages;  ///< the oldest first
};

}  // namespace Orvane::XmppMultiUserChat
