/*
 * Settles how long a call may go without a refresh, which side sends it, and when the call counts
 * as dead. For a request of ours, addTo writes the offer and agree reads the reply, while a 422
 * goes through raise, which lifts the floor that the next addTo uses. For a peer's request, answer
 * settles interval and refresher and writes both into the response. They share mIntervalMs, where
 * 0 means no timer and any other value is offered again in later requests.
 */
#include "SessionTimer.h"

#include <algorithm>

namespace resip {
namespace {

constexpr std::uint32_t kLeastSeconds = 90;
constexpr std::uint32_t kMostSeconds = 7 * 24 * 3600;
constexpr std::uint64_t kMarginMs = 32'000;

bool lists(const SipMessage& message, std::string_view tag) {
    if (!message.isWellFormed(h_Supporteds)) return false;
    const auto& tags = message.header(h_Supporteds);
    return std::any_of(tags.begin(), tags.end(), [&](const TokenValue& one) { return one == tag; });
}

}  // namespace

bool SessionTimer::isSupported(const MasterProfile& master) {
    const auto tags = master.supportedOptionTags(INVITE);
    return std::find(tags.begin(), tags.end(), "timer") != tags.end();
}

void SessionTimer::addTo(SipMessage& request, const MasterProfile& master,
                         const UserProfile& profile) {
    if (!isSupported(master)) return;
    const bool isWanted = profile.getDefaultSessionTimerMode() == 0;
    // Only raise lifts the floor above 90, so after a 422 the headers go out even when the profile
    // wants no timer.
    const bool isDemanded = mLeastSeconds > kLeastSeconds;  // of what a proxy had asked for
    if (!isOn() && !isWanted && !isDemanded) return;
    // RFC 4028 7.1: in every such request. Whoever misses it takes us for a phone without timer.
    if (!lists(request, "timer")) request.header(h_Supporteds).push_back(TokenValue("timer"));
    const auto agreed = static_cast<std::uint32_t>(mIntervalMs / 1000);
    // An agreed interval goes before the profile's, and the floor before both: 600 agreed with a
    // floor of 1800 gives 1800.
    const std::uint32_t seconds =
        std::max({agreed ? agreed : profile.getDefaultSessionTime(), mLeastSeconds});
    request.header(h_SessionExpires) = UIntValue(seconds);
    // Whoever refreshes goes on doing so.
    request.header(h_SessionExpires).setParam("refresher", !isOn() || mWeRefresh ? "uac" : "uas");
    request.header(h_MinSE).setNumber(mLeastSeconds);
    // Kept for agree, which falls back on it when Session-Expires is missing. If it was never set
    // it is 0, and that fallback leaves the timer off.
    if (isWanted) mWantedSeconds = seconds;
}

void SessionTimer::answer(SipMessage& response, const SipMessage& request,
                          const MasterProfile& master, const UserProfile& profile) {
    const auto agreed = static_cast<std::uint32_t>(mIntervalMs / 1000);
    // Cleared only after the old value was read, so the early returns below leave the timer off.
    mIntervalMs = 0;
    if (!isSupported(master)) return;
    std::uint32_t seconds = agreed ? agreed : profile.getDefaultSessionTime();
    Data refresher = "uas";
    const bool peerCan = lists(request, "timer");
    if (request.isWellFormed(h_SessionExpires)) {
        seconds = request.header(h_SessionExpires).number();
        refresher = request.header(h_SessionExpires).param("refresher");
        if (refresher.empty()) refresher = peerCan ? "uac" : "uas";
    } else if (!agreed && profile.getDefaultSessionTimerMode() != 0) {
        // Servers also leave it out of a request that only tells who is there, and hang up when the
        // signs of life end. So what was agreed on stays, and from then on they come from us.
        return;
    } else if (request.isWellFormed(h_MinSE)) {
        seconds = std::max(seconds, request.header(h_MinSE).number());
    }
    seconds = std::clamp(seconds, kLeastSeconds, kMostSeconds);
    response.header(h_SessionExpires) = UIntValue(seconds);
    response.header(h_SessionExpires).setParam("refresher", refresher);
    if (peerCan) response.header(h_Requires).push_back(TokenValue("timer"));
    mIntervalMs = seconds * 1000ull;
    // The request came from the peer, so we are the uas here.
    mWeRefresh = refresher == "uas";
}

void SessionTimer::agree(const SipMessage& message, bool weAsked) {
    mIntervalMs = 0;
    mIsRaised = false;
    if (!message.isWellFormed(h_SessionExpires)) {
        // RFC 4028 7.2: the timer is ours alone then.
        mIntervalMs = mWantedSeconds * 1000ull;
        mWeRefresh = true;
        return;
    }
    const std::uint32_t seconds = message.header(h_SessionExpires).number();
    mIntervalMs = std::clamp(seconds, kLeastSeconds, kMostSeconds) * 1000ull;
    // A missing refresher counts as uac. We refresh when the role is ours: uac with weAsked true,
    // or uas with it false.
    const bool uacRefreshes = message.header(h_SessionExpires).param("refresher") != "uas";
    mWeRefresh = uacRefreshes == weAsked;
}

bool SessionTimer::raise(const SipMessage& response) {
    // Taking the flag first lets any other response end the attempt. A 422 asking for 1800 gives
    // true; if the next asks for 3600, the floor still rises but the result is false.
    const bool wasRaised = std::exchange(mIsRaised, false);
    const bool isTooSmall = response.header(h_StatusLine).statusCode() == 422;
    if (!isTooSmall || !response.isWellFormed(h_MinSE)) return false;
    const std::uint32_t least = response.header(h_MinSE).number();
    if (least <= mLeastSeconds || least > kMostSeconds) return false;
    mLeastSeconds = least;
    mIsRaised = !wasRaised;
    return mIsRaised;
}

// The margin is a third of the interval, at most 32 s: 90 s ends after 60 s, 1800 s after 1768 s.
// With no timer the result is 0.
std::uint64_t SessionTimer::expiresAfterMs() const noexcept {
    return mIntervalMs - std::min(kMarginMs, mIntervalMs / 3);
}

}  // namespace resip
