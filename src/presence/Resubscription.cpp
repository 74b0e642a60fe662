/*
 * Keeps the settings of watched subscriptions and starts those that have ended again. An end
 * either drops the subscription or puts it in mWaiting, with a timer or, when its account went
 * away, without one. The timer, the account's return or a sign of life from the contact then leads
 * to resubscribe, which rebuilds the subscription under the same handle and ends the wait.
 */
#include "Resubscription.h"

#include <algorithm>

#include "base/Random.h"

namespace Orvane {
namespace SipPresence {
namespace {

constexpr std::uint64_t kSoonMs = 500;

/// About five minutes, so that not all come back at once.
std::uint64_t someMinutesMs() {
    // A remainder from 0 to 4999 gives 297.5 to 302.499 seconds.
    return 297'500 + resip::Random::getCryptoRandom() % 5000;
}

std::uint64_t delayMs(const SipEvent::SubscriptionEndedEvent& event) {
    // In SIP, 481 means that the other side does not know the subscription. If it had been active,
    // it was merely lost, and a quick new start is enough.
    if (event.statusCode == 481 && !event.endedBeforeActive) return kSoonMs;
    const bool namesTime =
        event.endedByNotify && (event.reason == "probation" || event.reason == "giveup");
    // A retry time of zero counts as none. The 64-bit factor keeps the product from overflowing 32
    // bits.
    return namesTime && event.retryTime ? event.retryTime * std::uint64_t{1000} : someMinutesMs();
}

std::uint64_t within(const SipPresenceSubscriptionSettings& settings, std::uint64_t ms) {
    const std::uint64_t least = settings.minTimeBeforeResubscribeInSeconds;
    const std::uint64_t most = settings.maxTimeBeforeResubscribeInSeconds;
    const std::uint64_t seconds = ms / 1000;
    // With limits of 10 and 60 seconds, 500 ms becomes 10000 and 300000 becomes 60000. Between the
    // limits the milliseconds stay, and with them the random spread.
    return seconds < least ? least * 1000 : seconds > most ? most * 1000 : ms;
}

}  // namespace

void Resubscription::setSettings(SipEventSubscriptionHandle subscription,
                                 const SipPresenceSubscriptionSettings& settings) {
    // Replaces the settings alone, so isList survives, whichever of the two was set first.
    mWatched[subscription].settings = settings;
    SipEvent::SipEventSubscriptionSettings all;
    all.eventPackage = "presence";
    all.expiresSeconds = settings.expiresSeconds;
    all.supportedMimeTypes.push_back({"application", "pidf+xml"});
    mEvents.applySubscriptionSettingsImpl(subscription, all);
}

void Resubscription::onEnded(SipAccountHandle account, SipEventSubscriptionHandle subscription,
                             const SipEvent::SubscriptionEndedEvent& event) {
    if (event.subscriptionType != SipEvent::SipSubscriptionType_Outgoing) return;
    if (event.endedByNotify && (event.reason == "deactivated" || event.reason == "timeout")) return;
    const auto watched = mWatched.find(subscription);
    if (watched == mWatched.end()) return;
    const SipPresenceSubscriptionSettings& settings = watched->second.settings;
    const auto& codes = settings.retryWithTheseResponseCodesOnly;
    // Without a code it was accepted, and no state ever came.
    const bool isRefused = !event.endedByNotify && event.statusCode != 0;
    if (isRefused &&
        std::find(codes.begin(), codes.end(), static_cast<int>(event.statusCode)) == codes.end()) {
        // Forgetting destroys the entry that settings and codes refer to, so nothing may use them
        // afterwards.
        return forget(subscription);
    }
    Waiting& waiting = mWaiting[subscription];
    // Overwrites an earlier wait of the same subscription together with its timer.
    waiting = {subscription, account, event.remoteAddress, nullptr};
    resubscribeIn(within(settings, delayMs(event)), waiting);
}

void Resubscription::resubscribeIn(std::uint64_t ms, Waiting& waiting) {
    waiting.timer = std::make_unique<resip::DeadlineTimer>(mReactor);
    waiting.timer->expires_from_now(
        static_cast<std::uint32_t>(std::min<std::uint64_t>(ms, UINT32_MAX)));
    // The pointer stays valid because a std::map does not move its entries, and the timer lives
    // inside the entry it points to.
    waiting.timer->async_wait(this, 0, &waiting);
}

void Resubscription::onCutOff(SipAccountHandle account, SipEventSubscriptionHandle subscription,
                              const orv::string& remoteAddress) {
    if (mWatched.contains(subscription)) {
        // No timer: the entry rests until onAccountBack gives it one.
        mWaiting[subscription] = {subscription, account, remoteAddress, nullptr};
    }
}

void Resubscription::onAccountBack(SipAccountHandle account) {
    std::uint32_t turn = 0;
    for (auto& [subscription, waiting] : mWaiting) {
        // Entries with a timer already have their own time to start. The others get successive
        // turns, so they do not all start at once.
        if (waiting.account != account || waiting.timer) continue;
        resubscribeIn(SipEvent::turnMs(turn++), waiting);
    }
}

void Resubscription::onWatcher(SipAccountHandle account, const orv::string& address) {
    const auto waiting = std::find_if(mWaiting.begin(), mWaiting.end(), [&](const auto& entry) {
        return entry.second.account == account && entry.second.remoteAddress == address;
    });
    // Starts at once, even if a timer is still running for this contact.
    if (waiting != mWaiting.end()) resubscribe(waiting->first);
}

void Resubscription::resubscribe(SipEventSubscriptionHandle subscription) {
    const auto waiting = mWaiting.find(subscription);
    if (waiting == mWaiting.end()) return;
    if (!mEvents.recreateSubscription(waiting->second.account, subscription)) {
        // Without a timer the entry counts as waiting for its account, so onAccountBack will try
        // it again.
        waiting->second.timer.reset();
        return;
    }
    // A copy, since setSettings writes to the very entry that these settings come from.
    const Watched watched = mWatched[subscription];
    setSettings(subscription, watched.settings);
    mEvents.addParticipantImpl(subscription, waiting->second.remoteAddress, watched.isList);
    // Starts only after the settings and the participant are in place. The waiting entry goes
    // last, as its address is needed until then.
    mEvents.start(subscription);
    mWaiting.erase(waiting);
}

void Resubscription::forget(SipEventSubscriptionHandle subscription) {
    mWaiting.erase(subscription);
    mWatched.erase(subscription);
}

void Resubscription::forgetAccount(SipAccountHandle account) {
    std::erase_if(mWaiting, [&](const auto& entry) {
        const bool isOver = entry.second.account == account;
        // Only the waiting entry knows the account, so the watched one is removed along with it.
        // It lies in another map, so the walk through mWaiting is not disturbed.
        if (isOver) mWatched.erase(entry.first);
        return isOver;
    });
}

}  // namespace SipPresence
}  // namespace Orvane
