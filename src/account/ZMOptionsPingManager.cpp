#include "ZMOptionsPingManager.h"

#include "SipAccountImpl.h"
#include "base/Clock.h"
#include "base/Random.h"

namespace Orvane {
namespace SipAccount {
namespace {

constexpr std::uint32_t kLongestFirstWaitMs = 32'768;
/// A server that says no must not be asked, and registered at, without a pause.
constexpr std::uint32_t kShortestIntervalMs = 1000;
/// Repeats fill shorter silences: those are lost packets.
constexpr std::uint64_t kAbsenceMs = 3000;
/// Smaller steps of the system's time are corrections.
constexpr std::int64_t kPauseMs = 60'000;

std::int64_t wallAheadMs() {
    return static_cast<std::int64_t>(resip::Clock::wallMs() - resip::Clock::monoMs());
}

}  // namespace

ZMOptionsPingManager::ZMOptionsPingManager(SipAccountImpl& account)
    : mAccount(account), mTimer(account.phone()->getSdkReactor()) {}

void ZMOptionsPingManager::onStatus(SipAccountStatusChangedEvent::Status status) {
    mTimer.cancel();
    if (status != SipAccountStatusChangedEvent::Status_Registered || interval() == 0) {
        LOG_AT(
            Info, LogSubsystem::SIP_ACCOUNT,
            "ZMOptionsPingManager::onAccountStatusChanged disabled account " << mAccount.handle());
        return;
    }
    mWallAheadMs = wallAheadMs();
    // At any time soon: many accounts may have registered at once.
    waitFor(resip::Random::getCryptoRandom() % std::min(interval(), kLongestFirstWaitMs) + 1);
}

std::uint32_t ZMOptionsPingManager::interval() const {
    const SipAccountSettings& settings = mAccount.getSettings();
    if (!settings.useOptionsPing || settings.optionsPingInterval == 0) return 0;
    return std::max(settings.optionsPingInterval, kShortestIntervalMs);
}

void ZMOptionsPingManager::waitFor(std::uint32_t ms) {
    mTimer.expires_from_now(ms);
    mTimer.async_wait(this, 0, nullptr);
}

void ZMOptionsPingManager::onTimer(unsigned short, void*) {
    if (interval() == 0) return;  // new settings, which need no restart
    waitFor(interval());
    const auto& server = mAccount.registration()->server();
    if (!server) {
        LOG_AT(Err, LogSubsystem::SIP_ACCOUNT,
               "ZMOptionsPingManager::enableAccount "
                   << mAccount.handle() << " could not get the IP address of last registration");
        return;
    }
    // No clock of a virtual machine goes on while it is paused, and then its system's time is set.
    // The server has forgotten us meanwhile, and would answer a ping all the same.
    const std::int64_t before = std::exchange(mWallAheadMs, wallAheadMs());
    if (std::abs(mWallAheadMs - before) > kPauseMs) {
        mAccount.loseTouch();
        return mAccount.requestRegistrationRefresh(0);
    }
    if (!mCallId.empty()) {
        LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
               "ZMOptionsPingManager::sendPing " << mAccount.handle() << " to " << *server
                                                 << " there is currently a ping in flight");
        return;
    }
    mSentMs = resip::Clock::monoMs();
    mCallId = mAccount.stack()->probe(*server, resip::h_XConnectivityProbePing, 1);
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "ZMOptionsPingManager::sendPing " << mAccount.handle() << " to " << *server
                                             << " with call-id " << mCallId);
}

bool ZMOptionsPingManager::takes(const char* name, const resip::SipMessage& response) {
    if (mCallId.empty() || response.header(resip::h_CallID).value() != mCallId) return false;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "ZMOptionsPingManager::" << name << ' ' << mAccount.handle() << "   " << mCallId);
    mCallId.clear();
    return true;
}

bool ZMOptionsPingManager::onSuccess(resip::ClientOutOfDialogReqHandle,
                                     const resip::SipMessage& response) {
    if (!takes("onSuccess", response)) return false;
    // After a restart it may have forgotten who is registered, and answers the repeats all the
    // same.
    if (resip::Clock::monoMs() - mSentMs >= kAbsenceMs) {
        mAccount.requestRegistrationRefresh(0);
    } else if (isDisguised(response)) {
        // As when the registration's time ends: only a failure is news.
        const auto registration = mAccount.registration()->handle();
        if (registration.isValid()) registration->requestRefresh();
    }
    return true;
}

bool ZMOptionsPingManager::onFailure(resip::ClientOutOfDialogReqHandle,
                                     const resip::SipMessage& response) {
    if (!takes("onFailure", response)) return false;
    const int code = response.header(resip::h_StatusLine).statusCode();
    // 483 to 485 say that the first hop is there, and only what follows is not.
    const bool isThere = code >= 483 && code <= 485;
    if (!response.isFromWire()) mAccount.loseTouch();
    if (!isThere) mAccount.requestRegistrationRefresh(0);
    return true;
}

}  // namespace SipAccount
}  // namespace Orvane
