#pragma once

#include <algorithm>
#include <deque>
#include <functional>

#include "XmppChatRecords.h"
#include "xmpp/stream/Stream.h"

namespace Orvane::XmppChat {

/// What an account has sent into its chats, and its server has not acknowledged. Each message gets
/// exactly one outcome.
class SentMessages final {
public:
    struct Message {
        XmppChatHandle chat;
        SendMessageSuccessEvent event;
        bool isCommand = false;
    };
    enum class Outcome { Sent, Lost };
    /// `why` is for the log.
    using Tell = std::function<void(Message message, Outcome outcome, const char* why)>;

    explicit SentMessages(Tell tell) : mTell(std::move(tell)) {}

    void send(Xmpp::Stream& stream, Xmpp::Element element, Message message) {
        if (!stream.send(std::move(element))) {
            return mTell(std::move(message), Outcome::Lost, "without a connection");
        }
        add(stream, std::move(message));
    }
    /// For a message that the stream has taken.
    void add(Xmpp::Stream& stream, Message message) {
        if (!stream.session()) {
            return mTell(std::move(message), Outcome::Sent, "without Stream Management support");
        }
        mWaiting.push_back(std::move(message));
        stream.requestAcknowledgement();
    }

    /// The server has told how much it has.
    void takeAcknowledgement(const Xmpp::Stream& stream) {
        // It has all that went before the first that it lacks.
        while (!mWaiting.empty() &&
               !stream.isWaiting(std::string(mWaiting.front().event.messageId.view()))) {
            Message message = std::move(mWaiting.front());
            mWaiting.pop_front();
            mTell(std::move(message), Outcome::Sent, "triggered by onStreamManagementAck");
        }
    }

    /// The peer has it. Nothing happens to one that has its outcome.
    void takeDelivery(std::string_view id) {
        const auto entry = std::find_if(mWaiting.begin(), mWaiting.end(), [&](const Message& one) {
            return one.event.messageId.view() == id;
        });
        if (entry == mWaiting.end()) return;
        Message message = std::move(*entry);
        mWaiting.erase(entry);
        mTell(std::move(message), Outcome::Sent, "triggered by message delivery");
    }

    /// The session is over: what the server lacks is lost.
    void endAll() {
        for (Message& message : std::exchange(mWaiting, {})) {
            mTell(std::move(message), Outcome::Lost, "at the end of the connection");
        }
    }

private:
    const Tell mTell;
    std::deque<Message> mWaiting;  ///< the oldest first
};

}  // namespace Orvane::XmppChat
