#include "ZMDialogDnsResultManager.h"

#include "SipAccountImpl.h"
#include "sip/transaction/DnsResultDataMessage.h"

namespace Orvane {
namespace SipAccount {

namespace {

constexpr std::uint32_t kPatienceMs = 2000;
constexpr std::uint64_t kBeforeExpirySeconds = 10;
constexpr std::size_t kMostResets = 10;

/// By State.
constexpr const char* kStateNames[] = {
    "Dns_Reset_Initialized_State",
    "Dns_Reset_Primary_Set_State",
    "Dns_Reset_Registered_Primary_State",
    "Dns_Reset_Registered_Secondary_State",
    "Dns_Reset_Probing_State",
};

}  // namespace

ZMDialogDnsResultManager::ZMDialogDnsResultManager(SipAccountImpl& account)
    : mAccount(account), mTimer(account.phone()->getSdkReactor()) {}

void ZMDialogDnsResultManager::enter(State next) {
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "ZMDialogDnsResultManager::changeState(): "
               << this << " account: " << mAccount.handle()
               << " changing state from: " << kStateNames[static_cast<int>(mState)]
               << " to: " << kStateNames[static_cast<int>(next)]);
    mState = next;
    mTimer.cancel();
    mCallId.clear();
}

void ZMDialogDnsResultManager::onDnsResult(const resip::DnsResultDataMessage& message) {
    // Calls and messages go to servers of their own.
    if (mState != State::Learning || message.mMethod != resip::REGISTER) return;
    if (message.mResults.empty()) {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "ZMDialogDnsResultManager::DnsResetInitializedState::onDnsResult(): account: "
                   << mAccount.handle() << " dns update contains no results");
        return;
    }
    mBest = message.mResults.front();
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "ZMDialogDnsResultManager::DnsResetInitializedState::onDnsResult(): account: "
               << mAccount.handle() << " preferred-target: " << mBest);
    enter(State::Decided);
}

void ZMDialogDnsResultManager::onRegistered() {
    if (!mAccount.getSettings().enableDNSResetOnRegistrationRefresh || mState == State::Learning) {
        return;
    }
    const resip::Tuple& server = *mAccount.registration()->server();
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "ZMDialogDnsResultManager::DnsResetPrimarySetState::onAccountStatusChanged(): account: "
               << mAccount.handle() << " last server was " << server);
    if (server == mBest) {
        enter(State::OnBest);
    } else if (mState == State::Decided || mState == State::OnBest) {
        waitToAsk();
    }
}

void ZMDialogDnsResultManager::onStatus(SipAccountStatusChangedEvent::Status status) {
    const bool isOut = status == SipAccountStatusChangedEvent::Status_Unregistering ||
                       status == SipAccountStatusChangedEvent::Status_Unregistered;
    if (!isOut || mState == State::Learning) return;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "ZMDialogDnsResultManager::DnsResetState::onAccountStatusChanged(): account: "
               << mAccount.handle() << " reset state as account is being unregistered state: "
               << kStateNames[static_cast<int>(mState)]);
    enter(State::Decided);
}

void ZMDialogDnsResultManager::startAnew() {
    mResets.clear();
    enter(State::Learning);
}

/// Until shortly before the registration after this one would expire.
void ZMDialogDnsResultManager::waitToAsk() {
    const auto& registration = mAccount.registration()->handle();
    if (!registration.isValid()) {  // it has failed since
        LOG_AT(Err, LogSubsystem::SIP_ACCOUNT,
               "ZMDialogDnsResultManager::DnsResetRegisteredSecondaryState::resetRefreshTimer(): "
               "account: "
                   << mAccount.handle() << " could not get the valid client registration handle");
        return enter(State::Decided);
    }
    enter(State::OnAnother);
    const std::uint64_t seconds =
        std::uint64_t{registration->secondsToExpiry()} + registration->requestedExpires();
    const std::uint64_t wait = seconds > kBeforeExpirySeconds ? seconds - kBeforeExpirySeconds : 1;
    mTimer.expires_from_now(
        static_cast<std::uint32_t>(std::min<std::uint64_t>(wait * 1000, 0x7FFFFFFF)));
    mTimer.async_wait(this, 0, nullptr);
}

bool ZMDialogDnsResultManager::mayReset() const {
    const bool may = !mAccount.phoneHasCalls() && mResets.count() <= kMostResets;
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "ZMDialogDnsResultManager::DnsResetRegisteredSecondaryState::shouldResetDns(): dns "
           "reset enabled for registered account "
               << mAccount.handle() << " historical dns-reset count: " << mResets.count()
               << " preferred target: " << mBest
               << (may ? " should proceed with ping test" : " conditions not met for dns-reset"));
    return may;
}

void ZMDialogDnsResultManager::onTimer(unsigned short, void*) {
    if (mState == State::Asking || !mayReset()) return waitToAsk();
    enter(State::Asking);
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "ZMDialogDnsResultManager::DnsResetProbingState::sendPing(): account: "
               << mAccount.handle() << " sending ping to: " << mBest);
    mCallId = mAccount.stack()->probe(mBest, resip::h_XConnectivityProbeDns, 0);
    mTimer.expires_from_now(kPatienceMs);
    mTimer.async_wait(this, 0, nullptr);
}

/// Whatever the server says shows that it is there.
bool ZMDialogDnsResultManager::onAnswer(const resip::SipMessage& response) {
    if (mState != State::Asking || response.header(resip::h_CallID).value() != mCallId) {
        return false;
    }
    const auto& line = response.header(resip::h_StatusLine);
    LOG_AT(
        Debug, LogSubsystem::SIP_ACCOUNT,
        "ZMDialogDnsResultManager::DnsResetProbingState::"
            << (line.statusCode() < 300 ? "onSuccess" : "onFailure")
            << "(): account: " << mAccount.handle()
            << (response.isFromWire() ? " received response: " : " received internally generated ")
            << line.statusCode() << " \"" << line.reason()
            << "\" to ping request for tid: " << response.getTransactionId());
    if (response.isFromWire() && mayReset()) {
        reset();
    } else {
        waitToAsk();
    }
    return true;
}

void ZMDialogDnsResultManager::reset() {
    const auto describe = [](const resip::Tuple& server, orv::string& address, unsigned& port,
                             IpVersion& version, SipAccountTransportType& transport) {
        address = server.addressText();
        port = server.getPort();
        version = server.isV4() ? IpVersion_V4 : IpVersion_V6;
        transport = toSipAccountTransportType(server.getType());
    };
    SipAccountDnsResetEvent event;
    describe(*mAccount.registration()->server(), event.currentTargetIpAddress,
             event.currentTargetPort, event.currentTargetIpVersion, event.currentTargetTransport);
    describe(mBest, event.preferredTargetIpAddress, event.preferredTargetPort,
             event.preferredTargetIpVersion, event.preferredTargetTransport);

    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "ZMDialogDnsResultManager::DnsResetProbingState::resetDns(): account "
               << mAccount.handle()
               << " reset dns cache as current target: " << *mAccount.registration()->server()
               << " does not match the preferred target: " << mBest);
    mResets.addEvent();
    mAccount.stack()->resetDns(false);
    if (mAccount.getSettings().enableAuthResetUponDNSReset) {
        mAccount.stack()->forgetCredentials();
    }
    mAccount.fireInternal("SipAccountHandlerInternal::onDnsReset",
                          &SipAccountHandlerInternal::onDnsReset, event);
    enter(State::Learning);
    mAccount.requestRegistrationRefresh(0);
}

}  // namespace SipAccount
}  // namespace Orvane
