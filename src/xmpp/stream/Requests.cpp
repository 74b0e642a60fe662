#include "Requests.h"

#include "Stream.h"
#include "base/Clock.h"

namespace Orvane::Xmpp {
namespace {

constexpr std::uint64_t kPatienceMs = 60'000;

}  // namespace

void Requests::add(const Element& iq, Jid to, OnAnswer onAnswer, bool isSent) {
    const std::string& id = iq.attribute("id");
    mWaiting[id] = {std::move(to), std::move(onAnswer)};
    if (isSent) {
        mDeadlines.push_back({resip::Clock::monoMs() + kPatienceMs, id});
    } else {
        mDeadlines.push_front({0, id});
    }
    if (!isSent || mDeadlines.size() == 1) arm();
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
    while (!mDeadlines.empty() && !mWaiting.contains(mDeadlines.front().id)) mDeadlines.pop_front();
    if (mDeadlines.empty()) return mTimer.cancel();
    const auto now = resip::Clock::monoMs();
    const auto due = mDeadlines.front().time;
    mTimer.expires_from_now(due > now ? static_cast<std::uint32_t>(due - now) : 0);
    mTimer.async_wait(this, 0, nullptr);
}

void Requests::onTimer(unsigned short, void*) {
    const auto now = resip::Clock::monoMs();
    while (!mDeadlines.empty() && mDeadlines.front().time <= now) {
        const std::string id = std::move(mDeadlines.front().id);
        mDeadlines.pop_front();
        fail(id);
    }
    arm();
}

}  // namespace Orvane::Xmpp
