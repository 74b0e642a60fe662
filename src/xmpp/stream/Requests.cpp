#include "Requests.h"

#include "Stream.h"
#include "base/Clock.h"

namespace Orvane::Xmpp {

void Requests::add(const Element& iq, Jid to, OnAnswer onAnswer, bool isSent,
                   std::chrono::milliseconds patience) {
    const std::string& id = iq.attribute("id");
    mWaiting[id] = {std::move(to), std::move(onAnswer)};
    if (isSent && patience == patience.zero()) return;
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
    while (!mDeadlines.empty() && mDeadlines.begin()->first <= now) {
        fail(mDeadlines.extract(mDeadlines.begin()).mapped());
    }
    arm();
}

}  // namespace Orvane::Xmpp
