#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "Element.h"
#include "Jid.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane::Xmpp {

/// The requests of one stream that wait for an answer.
class Requests final : private resip::DeadlineTimerHandler {
public:
    using OnAnswer = std::function<void(const Element&)>;
    using Send = std::function<bool(const Element&)>;

    Requests(resip::Reactor* worker, Send send) : mSend(std::move(send)), mTimer(worker) {}

    /// `to` is who has to answer. One that cannot be sent is answered with an error in a later
    /// turn. A `patience` of 0 has no end; after another one the answer may still be on a slow
    /// line, and is waited for as long as the server is not through with what it has said by then.
    void add(const Element& iq, Jid to, OnAnswer onAnswer, bool isSent,
             std::chrono::milliseconds patience);
    /// False when nobody asked, or asked somebody else. `isFrom` compares whom the answer comes
    /// from with who was asked.
    template <typename IsFrom>
    bool answer(const Element& iq, IsFrom isFrom) {
        const auto entry = mWaiting.find(iq.attribute("id"));
        if (entry == mWaiting.end() || !isFrom(entry->second.to)) return false;
        const OnAnswer onAnswer = std::move(entry->second.onAnswer);
        mWaiting.erase(entry);
        onAnswer(iq);
        return true;
    }
    /// Everybody who waits gets an error.
    void failAll();

private:
    struct Request {
        Jid to;
        OnAnswer onAnswer;
    };

    void fail(const std::string& id);
    void giveUp(std::vector<std::string> late);
    void arm();
    void onTimer(unsigned short, void*) override;

    std::unordered_map<std::string, Request> mWaiting;
    std::multimap<std::uint64_t, std::string> mDeadlines;  ///< by time; ids, also of the answered
    std::string mPing;                                     ///< the id of the last one
    const Send mSend;
    resip::DeadlineTimer mTimer;
};

}  // namespace Orvane::Xmpp
