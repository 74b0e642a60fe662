#include "Usage.h"

#include <algorithm>

#include "DumCore.h"
#include "base/Clock.h"
#include "base/Random.h"

namespace resip {
namespace {

/// A wait that was started anew goes on for nothing, but no longer than this: peers cannot heap
/// them up.
constexpr std::uint64_t kLongestWaitMs = 60'000;

}  // namespace

/// The end of a wait, or of a part of it.
class Usage::Wait final : public DumCommand {
public:
    Wait(Usage& usage, int timer, std::uint64_t dueMs)
        : mUsage(usage),
          mTimers(usage.mTimers),
          mTimer(timer),
          mSerial((*usage.mTimers)[timer]),
          mDueMs(dueMs) {}

    void executeCommand() override {
        const auto timers = mTimers.lock();
        if (!timers || (*timers)[mTimer] != mSerial || mUsage.isFinished()) return;
        Clock::monoMs() < mDueMs ? mUsage.wait(mTimer, mDueMs) : mUsage.onTimer(mTimer);
    }
    std::ostream& encodeBrief(std::ostream& out) const override { return out << "Wait " << mTimer; }

private:
    Usage& mUsage;  ///< while there are timers
    const std::weak_ptr<Timers> mTimers;
    const int mTimer;
    const unsigned mSerial;
    const std::uint64_t mDueMs;
};

Usage::Usage(DialogSet& set) : mSet(set), mTimers(std::make_shared<std::map<int, unsigned>>()) {}

Usage::~Usage() {
    core().forget(*this);
}

DumCore& Usage::core() const {
    return mSet.core();
}

void Usage::sendRequest(const std::shared_ptr<SipMessage>& request) {
    core().sendRequest(request, *this);
}

void Usage::sendResponse(const std::shared_ptr<SipMessage>& response) {
    core().sendResponse(response);
}

void Usage::startTimer(int timer, std::uint64_t ms) {
    ++(*mTimers)[timer];
    wait(timer, Clock::monoMs() + ms);
}

void Usage::wait(int timer, std::uint64_t dueMs) {
    const std::uint64_t now = Clock::monoMs();
    const std::uint64_t step = std::min(std::max(dueMs, now) - now, kLongestWaitMs);
    core().postLater(std::make_unique<Wait>(*this, timer, dueMs), static_cast<std::uint32_t>(step));
}

void Usage::stopTimer(int timer) {
    ++(*mTimers)[timer];
}

std::uint64_t Usage::refreshAfterMs(std::uint32_t seconds) {
    // Hundreds of contacts are subscribed to at once. Servers shut out whoever sends so many
    // requests in a moment, and would do it again at each refresh.
    if (seconds > 50) return seconds * (700ull + Random::getCryptoRandom() % 200);
    return (seconds > 5 ? seconds - 5 : 1) * 1000ull;
}

void Usage::finish() {
    mFinished = true;
    core().mayBeOver(mSet);
}

}  // namespace resip
