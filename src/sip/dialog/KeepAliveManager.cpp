/*
 * Pings each registered flow with a double CRLF at intervals and closes the connection of one that
 * stays silent. `add` makes an entry and starts a chain of delayed Ping commands: `ping` sends the
 * bytes and posts its successor, and `checkPong` looks whether `receivedPong` has cleared the mark
 * in between. Posted commands are not cancelled here; they carry target and serial, and one that
 * finds no entry or another serial does nothing, which ends its chain.
 */
#include "KeepAliveManager.h"

#include "DialogUsageManager.h"
#include "base/Clock.h"
#include "sip/transaction/SipStack.h"

namespace resip {
namespace {

constexpr std::uint64_t kPongMs = 10'000;

/// A little early: many routers forget a flow after the very half a minute that is usual here.
constexpr std::uint64_t pauseMs(int seconds) {
    // Nine tenths of the interval, in milliseconds: 30 seconds give 27,000.
    return seconds * 900ull;
}

std::pair<Tuple, std::uint64_t> keyOf(const Tuple& flow) {
    return {flow, flow.flowKey()};
}

}  // namespace

class KeepAliveManager::Ping final : public DumCommand {
public:
    Ping(std::weak_ptr<KeepAliveManager*> manager, const Tuple& target, unsigned serial,
         bool forPong)
        : mManager(std::move(manager)), mTarget(target), mSerial(serial), mForPong(forPong) {}
    void executeCommand() override {
        // A command may come due after the manager is gone. `mSelf` has died with it then, and the
        // lock gives null.
        const auto manager = mManager.lock();
        if (!manager) return;
        if (mForPong) {
            (*manager)->checkPong(mTarget, mSerial);
        } else {
            (*manager)->ping(mTarget, mSerial);
        }
    }
    std::ostream& encodeBrief(std::ostream& out) const override {
        return out << "keep-alive for " << mTarget;
    }

private:
    const std::weak_ptr<KeepAliveManager*> mManager;
    const Tuple mTarget;
    const unsigned mSerial;
    const bool mForPong;
};

void KeepAliveManager::schedule(const Tuple& target, const Flow& flow, std::uint64_t ms,
                                bool forPong) {
    mDum->stack().postMS(std::make_unique<Ping>(mSelf, target, flow.serial, forPong),
                         static_cast<std::uint32_t>(ms), mDum);
}

void KeepAliveManager::add(const Tuple& target, int seconds, bool expectPong) {
    if (seconds <= 0 || !mDum) return;
    // A flow that is already known keeps its first interval and pong setting, and its running
    // chain; just the user count grows.
    const auto [entry, isNew] =
        mFlows.try_emplace(keyOf(target), Flow{seconds, expectPong, 0, ++mSerial, 0});
    ++entry->second.users;
    if (isNew) schedule(target, entry->second, pauseMs(seconds), false);
}

void KeepAliveManager::remove(const Tuple& target) {
    const auto entry = mFlows.find(keyOf(target));
    if (entry != mFlows.end() && --entry->second.users == 0) mFlows.erase(entry);
}

void KeepAliveManager::receivedPong(const Tuple& flow) {
    const auto entry = mFlows.find(keyOf(flow));
    if (entry != mFlows.end()) entry->second.unansweredSinceMs = 0;
}

void KeepAliveManager::ping(const Tuple& target, unsigned serial) {
    const auto entry = mFlows.find(keyOf(target));
    if (entry == mFlows.end() || entry->second.serial != serial) return;
    Flow& flow = entry->second;
    mDum->stack().sendRaw(target, "\r\n\r\n");
    // Later pings without a pong do not move the mark, so they cannot put off the check.
    if (flow.expectPong && !flow.unansweredSinceMs) {
        flow.unansweredSinceMs = Clock::monoMs();
        schedule(target, flow, kPongMs, true);
    }
    schedule(target, flow, pauseMs(flow.seconds), false);
}

void KeepAliveManager::checkPong(const Tuple& target, unsigned serial) {
    const auto entry = mFlows.find(keyOf(target));
    if (entry == mFlows.end() || entry->second.serial != serial) return;
    const std::uint64_t since = entry->second.unansweredSinceMs;
    // With an interval of 5 seconds, a ping at 1,000 ms is answered and the next, at 5,500, sets a
    // new mark. The first check, at 11,000, is before 15,500 and leaves the matter to the second.
    if (!since || Clock::monoMs() < since + kPongMs) return;  // that one was answered
    mFlows.erase(entry);
    // Else whatever is sent next would take the same dead way.
    mDum->stack().closeConnection(target);
}

}  // namespace resip
