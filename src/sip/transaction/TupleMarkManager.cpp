#include "TupleMarkManager.h"

#include <algorithm>

#include "base/Clock.h"
#include "sip/message/SipMessage.h"

namespace resip {
namespace {

constexpr std::size_t kMostMarks = 10'000;

constexpr std::uint64_t kGreyMs = 99'000;
constexpr std::uint64_t kBlackMs = 300'000;
constexpr std::uint64_t kWhiteMs = 300'000;
constexpr std::uint32_t kLongestRetryAfter = 3600;

/// 0 when the server says nothing that makes sense.
std::uint64_t retryAfterMs(const SipMessage& response) {
    if (!response.isWellFormed(h_RetryAfter)) return 0;
    return std::min(response.header(h_RetryAfter).number(), kLongestRetryAfter) * 1000ull;
}

}  // namespace

void TupleMarkManager::mark(const Tuple& tuple, Mark mark, std::uint64_t forMs) {
    const std::uint64_t now = Clock::monoMs();
    if (mMarks.size() >= kMostMarks) {
        std::erase_if(mMarks, [&](const auto& entry) { return entry.second.untilMs <= now; });
        if (mMarks.size() >= kMostMarks) mMarks.erase(mMarks.begin());
    }
    mMarks[tuple] = {mark, now + forMs};
}

bool TupleMarkManager::judge(const Tuple& server, const SipMessage& response,
                             const Circumstances& circumstances) {
    using enum Mark;
    judgeHome(server, response, circumstances.isFirstAnswer);
    const std::uint64_t greyMs = std::max<std::uint64_t>(1, circumstances.alternatives) * kGreyMs;
    const bool isRegister = response.method() == REGISTER;
    // Other answers may come from whoever was called: he must not take our only server away.
    const bool maySpare = isRegister || circumstances.alternatives > 0;
    const std::uint64_t retryMs = maySpare ? retryAfterMs(response) : 0;
    int code = response.header(h_StatusLine).statusCode();
    if (code == 407 && !response.exists(h_ProxyAuthenticates)) code = 503;
    switch (code) {
        case 503:
            if (retryMs || circumstances.alternatives) {
                mark(server, Black, retryMs ? retryMs : kBlackMs);
            }
            return true;
        case 408:
            if (response.isFromWire() || !isRegister || !circumstances.isFirstAnswer) return false;
            mark(server, Grey, greyMs);
            return true;
        case 500:
            if (retryMs) {
                mark(server, Black, retryMs);
            } else if (isRegister) {
                mark(server, Grey, greyMs);
            }
            return false;
        case 600:  // to a call: he is busy everywhere, and not the server
            if (isRegister) mark(server, Grey, greyMs);
            return false;
        default:
            mark(server, White, kWhiteMs);
            return false;
    }
}

void TupleMarkManager::judgeHome(const Tuple& server, const SipMessage& response,
                                 bool isFirstAnswer) {
    const bool isRegister = response.method() == REGISTER;
    if (response.isFromWire()) {
        if (mInDoubt == server) mInDoubt.reset();
        const int code = response.header(h_StatusLine).statusCode();
        const bool wantsLogin = code == 401 || code == 407;
        if (isRegister && (code / 100 == 2 || wantsLogin)) mHome = server;
        return;
    }
    // Other requests may go unanswered though the server is well (RFC 4320 4.2).
    const bool isSilent = isFirstAnswer && (isRegister || response.method() == INVITE);
    if (!isSilent || !mHome) return;
    if (mHome == server) {
        mInDoubt = std::exchange(mHome, std::nullopt);
    } else {
        mMarks.erase(*mHome);  // rather one that refuses now and then
    }
}

void TupleMarkManager::clear() {
    mMarks.clear();
    mHome.reset();
    mInDoubt.reset();
}

TupleMarkManager::Mark TupleMarkManager::markOf(const Tuple& tuple) const {
    const auto entry = mMarks.find(tuple);
    const bool holds = entry != mMarks.end() && Clock::monoMs() < entry->second.untilMs;
    return holds ? entry->second.mark : Mark::None;
}

std::uint64_t TupleMarkManager::endOfMark(const Tuple& tuple) const {
    const auto entry = mMarks.find(tuple);
    return entry == mMarks.end() ? 0 : entry->second.untilMs;
}

void TupleMarkManager::followCache(std::uint64_t generation) {
    if (std::exchange(mGeneration, generation) != generation) clear();
}

}  // namespace resip
