/*
 * Keeps callbacks by id and, apart from them, deadlines by time, with one timer for the earliest.
 * An answer removes only the callback, so a deadline is checked against mWaiting when its time
 * comes. A sent request that is late does not fail at once: a ping goes out behind it, and the
 * error follows when the ping is answered or runs out.
 */
#include "Requests.h"

#include "Stream.h"
#include "base/Clock.h"

namespace Orvane::Xmpp {

void Requests::add(const Element& iq, Jid to, OnAnswer onAnswer, bool isSent,
                   std::chrono::milliseconds patience) {
    const std::string& id = iq.attribute("id");
    mWaiting[id] = {std::move(to), std::move(onAnswer)};
    if (isSent && patience == patience.zero()) return;
    // 0 marks a request that was not sent. It sorts before real times, so the timer fires at once,
    // and onTimer() reads the mark back from the key.
    const std::uint64_t due =
        isSent ? resip::Clock::monoMs() + static_cast<std::uint64_t>(patience.count()) : 0;
    const auto deadline = mDeadlines.emplace(due, id);
    if (deadline == mDeadlines.begin()) arm();
}

void Requests::failAll() {
    mTimer.cancel();
    mDeadlines.clear();
    while (!mWaiting.empty()) fail(std::string(mWaiting.begin()->first));
}

void Requests::fail(const std::string& id) {
    const auto entry = mWaiting.find(id);
    if (entry == mWaiting.end()) return;  // answered long ago
    // Moved out and erased before the call, as the callback may add requests and so change the
    // map.
    const Request request = std::move(entry->second);
    mWaiting.erase(entry);
    Element answer = errorTo(Element("iq").set("id", id), "remote-server-timeout", "wait");
    request.onAnswer(answer.set("from", request.to.text()));
}

void Requests::arm() {
    // Most are answered, and their deadlines need no timer.
    while (!mDeadlines.empty() && !mWaiting.contains(mDeadlines.begin()->second)) {
        mDeadlines.erase(mDeadlines.begin());
    }
    if (mDeadlines.empty()) return mTimer.cancel();
    const auto now = resip::Clock::monoMs();
    const auto due = mDeadlines.begin()->first;
    mTimer.expires_from_now(due > now ? static_cast<std::uint32_t>(due - now) : 0);
    mTimer.async_wait(this, 0, nullptr);
}

void Requests::onTimer(unsigned short, void*) {
    const auto now = resip::Clock::monoMs();
    std::vector<std::string> late;
    while (!mDeadlines.empty() && mDeadlines.begin()->first <= now) {
        // The extracted node keeps the id alive while fail() runs callbacks that may change
        // mDeadlines.
        const auto deadline = mDeadlines.extract(mDeadlines.begin());
        const std::string& id = deadline.mapped();
        const bool isSent = deadline.key() != 0;
        if (!isSent || id == mPing) {
            fail(id);
        } else if (mWaiting.contains(id)) {
            late.push_back(id);
        }
    }
    if (!late.empty()) giveUp(std::move(late));
    arm();
}

/// Servers answer in turn: what is not here before the answer to a ping has not been said.
void Requests::giveUp(std::vector<std::string> late) {
    constexpr std::uint64_t kPauseMs = 1000;
    constexpr std::chrono::minutes kLongest{10};
    if (mWaiting.contains(mPing)) {
        const auto due = resip::Clock::monoMs() + kPauseMs;
        // These may have been sent after the ping that is under way, whose answer would then prove
        // nothing about them. They come up again in a second.
        for (std::string& id : late) mDeadlines.emplace(due, std::move(id));
        return;
    }
    mPing = Stream::newId();
    Element ping("iq");
    ping.set("type", "get").set("id", mPing).add(Element("ping", "urn:xmpp:ping"));
    const bool isSent = mSend(ping);
    const auto onAnswer = [this, late = std::move(late)](const Element&) {
        for (const std::string& id : late) fail(id);
    };
    add(ping, {}, onAnswer, isSent, kLongest);
}

}  // namespace Orvane::Xmpp
