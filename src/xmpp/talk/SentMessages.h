#pragma once

#include <algorithm>
#include <deque>
#include <functional>

#include "base/Clock.h"
#include "reactor/DeadlineTimer.h"
#include "xmpp/stream/Stream.h"

namespace Orvane::Xmpp {

/// What an account has sent into its chats, or into its rooms, and has not heard of again. Each
/// message gets exactly one outcome. `Success` is the event that tells the good one.
template <typename Success>
class SentMessages final : private resip::DeadlineTimerHandler {
public:
    struct Message {
        unsigned int chat;  ///< or room
        Success event;
        bool isCommand = false;
    };
    enum class Outcome { Sent, Lost };
    /// `why` is for the log.
    using Tell = std::function<void(Message message, Outcome outcome, const char* why)>;

    /// `patienceMs`: how long others may still refuse what the server has.
    SentMessages(resip::Reactor* worker, std::uint32_t patienceMs, Tell tell)
        : mPatienceMs(patienceMs), mTell(std::move(tell)), mTimer(worker) {}

    void send(Stream& stream, Element element, Message message) {
        if (!stream.send(std::move(element))) {
            return mTell(std::move(message), Outcome::Lost, "without a connection");
        }
        add(stream, std::move(message));
    }
    /// For a message that the stream has taken.
    void add(Stream& stream, Message message) {
        if (!stream.session()) {
            return mTell(std::move(message), Outcome::Sent, "without Stream Management support");
        }
        mWaiting.push_back({std::move(message)});
        stream.requestAcknowledgement();
    }

    /// The server has told how much it has.
    void takeAcknowledgement(const Stream& stream) {
        const std::uint64_t due = resip::Clock::monoMs() + mPatienceMs;
        // It has all that went before the first that it lacks.
        auto next = std::partition_point(mWaiting.begin(), mWaiting.end(),
                                         [](const Entry& entry) { return entry.isWithServer(); });
        for (; next != mWaiting.end() && !stream.isWaiting(next->id()); ++next) next->dueMs = due;
        tellDue();
    }

    /// Somebody else has answered for a message. Nothing happens to one that has its outcome.
    void settle(std::string_view id, Outcome outcome, const char* why) {
        const auto entry = std::find_if(mWaiting.begin(), mWaiting.end(), [&](const Entry& one) {
            return one.message.event.messageId.view() == id;
        });
        if (entry == mWaiting.end()) return;
        Message message = std::move(entry->message);
        mWaiting.erase(entry);
        mTell(std::move(message), outcome, why);
    }

    /// The session is over: what the server lacks is lost.
    void settleAll() {
        mTimer.cancel();
        for (Entry& entry : std::exchange(mWaiting, {})) {
            const Outcome outcome = entry.isWithServer() ? Outcome::Sent : Outcome::Lost;
            mTell(std::move(entry.message), outcome, "at the end of the connection");
        }
    }

private:
    struct Entry {
        bool isWithServer() const { return dueMs != 0; }
        std::string id() const { return std::string(message.event.messageId.view()); }

        Message message;
        std::uint64_t dueMs = 0;  ///< when nobody can refuse it any more
    };

    void onTimer(unsigned short, void*) override { tellDue(); }
    void tellDue() {
        const std::uint64_t now = resip::Clock::monoMs();
        while (!mWaiting.empty() && mWaiting.front().isWithServer()) {
            if (const std::uint64_t due = mWaiting.front().dueMs; due > now) {
                mTimer.expires_from_now(static_cast<std::uint32_t>(due - now));
                return mTimer.async_wait(this, 0, nullptr);
            }
            Message message = std::move(mWaiting.front().message);
            mWaiting.pop_front();
            mTell(std::move(message), Outcome::Sent, "triggered by onStreamManagementAck");
        }
    }

    const std::uint32_t mPatienceMs;
    const Tell mTell;
    std::deque<Entry> mWaiting;  ///< the oldest first
    resip::DeadlineTimer mTimer;
};

}  // namespace Orvane::Xmpp
