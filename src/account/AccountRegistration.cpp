/*
 * Keeps an account registered: sends the REGISTER, judges each answer, and decides when to try
 * again and what the application hears. `begin` sends the request, and the dialog layer comes back
 * through `onSuccess`, `onFailure`, `onRemoved` or `onRegistrationConnectionTerminated`. `mState`
 * says what is under way, and `mRegistration` is the handle of the live registration, emptied by a
 * failure and set again by the next success. A failure goes from `onFailure` through `waitAfter`
 * to `settle`, which starts the timer or gives up, and the timer leads back to `tryAgain`. A
 * success may first need another REGISTER, to leave outbound or to correct the contact, before it
 * counts as registered.
 */
#include "AccountRegistration.h"

#include <orvane/IpHelpers.h>

#include "Account.h"
#include "AccountProfile.h"
#include "AccountStack.h"
#include "ContactBinding.h"
#include "RegistrationOwner.h"
#include "SipAccountOwner.h"
#include "Whereabouts.h"
#include "base/Clock.h"
#include "base/DnsUtil.h"
#include "base/Random.h"
#include "phone/PhoneInterface.h"

namespace Orvane {
namespace SipAccount {

using resip::ClientRegistrationHandle;
using resip::Data;
using resip::NameAddr;
using resip::SipMessage;
using resip::TransportFailure;

namespace {

/// So many failures to reach the server go by before anybody is told.
constexpr int kSilentRouteFailures = 3;

/// A connection that ends sooner says nothing good of its server. Balancers cut silent ones, some
/// after half a minute.
constexpr std::uint64_t kLastingMs = 10'000;

/// Whatever a registrar asks for.
constexpr unsigned kLongestRetryAfter = 3600;

/// The system gives up a dead connection some seconds before or after a request is given up.
constexpr std::uint64_t kSameSilenceMs = 10'000;

/// Servers ban an address after some wrong passwords within ten minutes, and lock an account after
/// some more. So the pauses grow.
constexpr unsigned kPauseAfterRefusal = 300;

int statusOf(const SipMessage& response) {
    return response.header(resip::h_StatusLine).statusCode();
}

/// The name has addresses, but nothing can be sent there.
bool isUnreachable(TransportFailure failure) {
    // Relies on the order of the enumerators: all those after FlowGone, up to and including
    // NoRoute, count. A new kind of failure has to be placed with that in mind.
    return failure > TransportFailure::FlowGone && failure <= TransportFailure::NoRoute;
}

/// The server saw an IPv4 address, though it was reached over IPv6.
bool isBehindNat64(const SipMessage& response) {
    // Takes the first Via without looking whether there is one. `onSuccess` has checked the Vias
    // before it asks.
    return !response.getSource().isV4() &&
           resip::DnsUtil::isIpv4Text(response.header(resip::h_Vias).front().received());
}

// Looks in Require as well as in Supported. A header that is absent or malformed is passed over,
// so that a bad one does not end in an exception.
bool hasOptionTag(const SipMessage& response, std::string_view tag) {
    for (const auto header : {resip::h_Requires, resip::h_Supporteds}) {
        if (!response.isWellFormed(header)) continue;
        for (const auto& value : response.header(header)) {
            if (value == tag) return true;
        }
    }
    return false;
}

/// Then only its answers tell how others reach us.
bool isBehindNat(const resip::Tuple& server) {
    // To a server on the private network or on this machine, the own address is good as it stands.
    if (server.isAnyAddress() || server.isPrivate() || server.isLoopback()) return false;
    // A machine can have several addresses. The one that counts is the one the system would use
    // towards this server; if it cannot be read, no NAT is assumed.
    const auto own = resip::GenericIPAddress::parse(
        IpHelpers::getPreferredLocalIpAddress(server.addressText()).view());
    return own && own->isPrivate();
}

/// Some registrars do not repeat it.
resip::Uri withTransport(resip::Uri uri, resip::TransportType transport) {
    // The old parameter goes in either case. UDP is what a SIP URI means without one, so only
    // other transports are written.
    uri.removeParam("transport");
    if (transport != resip::TransportType::UDP) {
        uri.setParam("transport", resip::transportParameter(transport));
    }
    return uri;
}

}  // namespace

// The switch has no default, so a compiler can point out an enumerator that is missing. The last
// line is reached only by a value outside the enum.
std::ostream& operator<<(std::ostream& out, AccountRegState state) {
    switch (state) {
        case AccountRegState::NotRegistered:
            return out << "NotRegistered";
        case AccountRegState::Registering:
            return out << "Registering";
        case AccountRegState::Registered:
            return out << "Registered";
        case AccountRegState::Unregistering:
            return out << "Unregistering";
        case AccountRegState::DoingRportReReg:
            return out << "DoingRportReReg";
        case AccountRegState::WaitingToRegister:
            return out << "WaitingToRegister";
        case AccountRegState::Refreshing:
            return out << "Refreshing";
        case AccountRegState::DoingOutboundReReg:
            return out << "DoingOutboundReReg";
    }
    return out << "Unknown!";
}

// The account comes from the stack, and the timer from the account's phone, so the members have to
// be declared in this order.
AccountRegistration::AccountRegistration(AccountStack& stack, RegistrationOwner& owner)
    : mStack(stack),
      mAccount(mStack.account()),
      mOwner(owner),
      mTimer(mAccount.phone()->getSdkReactor()) {
    resetBackoff();
}

// Logs and stores the state but tells the application nothing. That takes a status event besides,
// from `report`, `settle` or `reportRegistered`.
void AccountRegistration::enter(AccountRegState next) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "AccountRegState transition from " << mState << " to " << next
                                              << " for mHandle=" << mAccount.handle() << " ("
                                              << mStack.addressOfRecord() << ")");
    mState = next;
}

void AccountRegistration::report(Status::Status status, Status::Reason reason) {
    mOwner.fireStatus(makeStatus(status, reason), status == Status::Status_Registering);
}

// ---- What the account asks for

std::shared_ptr<SipMessage> AccountRegistration::makeRequest() const {
    // Builds a new request each time from the profile as it is now, so changes such as
    // `switchOffOutbound` take effect with the next one. The application's headers go in last.
    // What is thrown here is caught in `begin`.
    auto request = mStack.dum()->makeRegistration(mStack.profile()->getDefaultFrom());
    request->overrideTimerF(mAccount.getSettings().overrideMsecsTimerF);
    mOwner.adornOutgoingMessage(*request);
    return request;
}

// An `expires` of 0 leaves the period that the profile has put into the request.
void AccountRegistration::begin(std::uint32_t expires) {
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::sendRegisterOrProbeIfRequiredImpl(): mHandle="
               << mAccount.handle() << " mEnabled=" << mAccount.isEnabled());
    const IpVersion version = mStack.transports().ipVersionInUse();
    const bool isOpen = version == IpVersion_Auto || version == IpVersion_Auto_PreferV6;
    try {
        const auto request = makeRequest();
        if (expires) request->header(resip::h_Expires).setNumber(expires);
        // Probes are worth their time only if the settings leave the IP version open and the
        // transports offer a choice. Otherwise the request goes out directly.
        if (isOpen && mStack.transports().hasChoice()) {
            mStack.probes().sendAfterProbes(request);
        } else {
            mStack.dum()->send(request);
        }
    } catch (const resip::BaseException& error) {
        LOG_AT(Err, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::sendRegisterOrProbeIfRequiredImpl(): dum exception: "
                   << error << " mHandle=" << mAccount.handle());
        // No timer is started here, so the account stays unregistered until something calls
        // `begin` again.
        mAccount.fireError(("the settings allow no REGISTER: " + error.message()).c_str());
        enter(AccountRegState::NotRegistered);
        report(Status::Status_Failure);
    }
}

void AccountRegistration::beginWithoutRegistrar() {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "SipAccountImpl::handleNoRegistrarConfiguration()");
    // With no registrar to wait for, the account counts as registered at once. The lookup that
    // follows only finds out where the server is.
    report(Status::Status_Registered);
    const auto profile = mStack.profile();
    mServerLookup = std::make_unique<ServerLookup>(
        mStack.sip().dnsStub(), mStack.transports(),
        profile->getOutboundProxy().value_or(profile->getDefaultFrom().uri()),
        [this](const resip::Tuple& server, bool isSilent) {
            LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
                   "SipAccountImpl::handleNoRegistrarConfiguration()"
                   ": useRegistrar disabled, server IP "
                       << server.addressText());
            // Keeps one error per outage. The first silence finds the flag false and is reported,
            // which sets it; further silences are not; an answer clears it, and the next silence
            // is reported again.
            mLacksDns = mLacksDns && isSilent;
            if (isSilent) reportLackOfDns();
            // The any address means that nothing was found. A server known from before is then
            // kept.
            if (!server.isAnyAddress()) mServer = server;
            mOwner.onRegistered(server, {}, {});
            // Only over UDP does the address seen by the server matter here, and without a
            // REGISTER no answer would tell it. So a ping is sent to get one.
            const bool isDatagram = server.getType() == resip::TransportType::UDP;
            if (isDatagram && isBehindNat(server))
                mStack.probe(server, resip::h_XConnectivityProbePing, 1);
        });
}

void AccountRegistration::reportLackOfDns() {
    if (std::exchange(mLacksDns, true)) return;
    LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT, "DNS probe did not detect active DNS servers");
    mAccount.fireError("No active DNS servers");
}

// Renews a live registration. With `seconds` it does so only if less than that and a minute is
// left: for 300, one with 350 seconds left is renewed and one with 400 is not. 0 renews it in any
// case.
void AccountRegistration::refresh(unsigned seconds) {
    if (!mRegistration.isValid()) {
        // Nothing is there to renew, but a retry that is still waiting for its timer is made now.
        if (mState == AccountRegState::WaitingToRegister) tryAgain();
        return;
    }
    // Another REGISTER follows the removal anyway, and one in between would disturb the exchange.
    if (isReplacingBinding()) return;
    if (seconds && mRegistration->secondsToExpiry() >= seconds + 60ull) return;
    mIsCutOff = false;
    enter(AccountRegState::Refreshing);
    resetBackoff();
    report(Status::Status_Refreshing);
    mRegistration->requestRefresh();
}

// Forgets what was learned on the former network: the registration, the pauses, the failures
// counted and the corrections made. It moves the state and reports it but sends no REGISTER; that
// is left to the caller.
void AccountRegistration::startAnew() {
    stopTimer();
    discard();
    resetBackoff();
    mRouteFailures = 0;
    mHasCorrected = false;
    mHasTidied = false;
    mReconnects.reset();
    if (mState == AccountRegState::WaitingToRegister) {
        enter(AccountRegState::Registering);
        report(Status::Status_Registering, Status::Reason_New_Network);
    } else if (mState == AccountRegState::Registered || mState == AccountRegState::Refreshing) {
        // An account that is refreshing already stays so, but the application still hears of the
        // new network as the reason.
        if (mState == AccountRegState::Registered) enter(AccountRegState::Refreshing);
        report(Status::Status_Refreshing, Status::Reason_New_Network);
    }
}

void AccountRegistration::discard() {
    if (mRegistration.isValid()) {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT, "Discarding existing client registration");
        // The handle is emptied before `stop` runs, so that whatever is called from there finds no
        // live registration.
        std::exchange(mRegistration, {})->stop();
    } else {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "Discarding existing registration - currently not registered");
        // Without a handle a first REGISTER may still be waiting for its answer, and the dialog
        // layer has to drop that.
        mStack.dum()->stopRegistration();
    }
}

// Asks the registrar to remove the bindings; `onRemoved` hears the answer. Without a live
// registration only the state and the timer change.
void AccountRegistration::end() {
    enter(AccountRegState::Unregistering);
    stopTimer();
    if (!mRegistration.isValid()) return;
    try {
        mRegistration->end();
    } catch (const resip::UsageUseException&) {
        // The first call is still at work, so the second one needs no more than a line in the log.
        LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT, "Tried to do ClientRegistration::end(..) twice");
    }
}

// ---- Failures and waits

void AccountRegistration::resetBackoff() {
    mBackoff.reset(mAccount.getSettings().minimumRegistrationIntervalSeconds);
}

// Each call moves the backoff on, so it is to be called once for a failure.
unsigned AccountRegistration::nextWait() {
    const unsigned seconds =
        mBackoff.next(mAccount.getSettings().maximumRegistrationIntervalSeconds);
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT, "Failure Re-Registration Interval: " << seconds);
    return seconds;
}

void AccountRegistration::startTimer(Step next, unsigned seconds) {
    // Up to a tenth more: when a server comes back, its clients shall not come all at once.
    const std::uint64_t ms = seconds * 1000ull;
    // For 30 seconds the spread is 0 to 3000 ms, which makes 30 to 33 seconds. The 1 keeps the
    // divisor from being 0 when there is no wait.
    const std::uint64_t spread = resip::Random::getCryptoRandom() % (ms / 10 + 1);
    // The timer takes 32 bits. A longer wait is held at the largest value instead of wrapping
    // round to a short one.
    const std::uint64_t interval = std::min<std::uint64_t>(ms + spread, 0xFFFFFFFF);
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "Start registration retry timer with interval " << interval
                                                           << " for mHandle=" << mAccount.handle());
    mTimer.expires_from_now(static_cast<std::uint32_t>(interval));
    // The step travels as the timer's id and comes back in `onTimer`.
    mTimer.async_wait(this, static_cast<unsigned short>(next), nullptr);
}

void AccountRegistration::stopTimer() {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "Stop registration retry timer mHandle=" << mAccount.handle());
    mTimer.cancel();
}

void AccountRegistration::onTimer(unsigned short next, void*) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "onTimer(RETRY_TIMER_ID) mHandle=" << mAccount.handle());
    // The account may have been disabled, or lost its registrar, while the timer ran.
    if (!mAccount.isEnabled() || !mAccount.getSettings().useRegistrar) return;
    if (static_cast<Step>(next) == Step::TryAgain) return tryAgain();
    // What is left is Step::Refresh, which keeps the registration and renews it. If that has gone
    // meanwhile, its failure has been settled elsewhere.
    if (mRegistration.isValid()) mRegistration->requestRefresh();
}

void AccountRegistration::tryAgain() {
    stopTimer();
    if (mRegistration.isValid()) {  // another request has failed, and not a REGISTER
        // `handle5xx` starts the timer without dropping the registration, which is how a valid
        // handle can be met here.
        mOwner.reconnect();
        return;
    }
    // Whatever is still under way goes first, so that two REGISTERs do not run side by side.
    discard();
    enter(AccountRegState::Registering);
    report(Status::Status_Registering);
    begin();
}

bool AccountRegistration::reRegistersOn(const SipMessage& response) const {
    // CSeq names the request that was answered, so a 503 to an INVITE does not match an entry for
    // REGISTER.
    const std::string_view method = response.header(resip::h_CSeq).methodText();
    for (const auto& type : mAccount.getSettings().reRegisterOnResponseTypes) {
        if (type.method == method && static_cast<int>(type.responseCode) == statusOf(response)) {
            return true;
        }
    }
    return false;
}

std::optional<unsigned> AccountRegistration::waitAfter(const SipMessage& response) {
    // Seconds to wait, or nothing to give up. A response that did not come from the wire was made
    // by the stack, and its failure code says more than its status.
    if (!response.isFromWire()) return waitAfterSilence(response);
    const auto seconds = waitAfterAnswer(response);
    // Zero until a first success. Up to then a refusal is final, as with a password that was wrong
    // from the start; later it only brings a long pause.
    if (seconds || !mAnsweredAtMs) return seconds;
    // It has accepted this account before. One whose database is away calls every password wrong,
    // or every user unknown; and who is to move to another server is refused by the old one first.
    const unsigned most = mAccount.getSettings().maximumRegistrationIntervalSeconds;
    // The first pause is 300 seconds, which may be more than the settings allow: with a maximum of
    // 120 it is 120.
    return std::min(mRefusals.next(most), most);
}

std::optional<unsigned> AccountRegistration::waitAfterAnswer(const SipMessage& response) {
    const int code = statusOf(response);
    // It wants a longer period each time, or has dropped the contact that it accepts.
    const bool isFickle = code == 423 || code < 300;
    // A 407 that brings a challenge means that the credentials were not accepted, so repeating
    // them is no use, even if the settings list the code.
    const bool isChallenge = code == 407 && response.exists(resip::h_ProxyAuthenticates);
    if (isChallenge || (!isFickle && !reRegistersOn(response))) return std::nullopt;

    const unsigned least = std::max(1u, mAccount.getSettings().minimumRegistrationIntervalSeconds);
    // Taken before Retry-After is looked at, so that this failure counts in the backoff even when
    // the server names the time.
    const unsigned next = nextWait();
    if (response.isWellFormed(resip::h_RetryAfter)) {
        // Earlier the stack would not send anything to that server.
        const unsigned most = std::max(least, kLongestRetryAfter);
        // With a minimum of 60, a Retry-After of 5 becomes 60 and one of 7200 becomes 3600.
        return std::clamp(response.header(resip::h_RetryAfter).number(), least, most);
    }
    if (code != 504 && code != 407) return next;
    // After a 504 or 407 another host may do better. So the cache is emptied for a new lookup, and
    // the next attempt comes after the shortest wait.
    resetBackoff();
    mStack.sip().clearDnsCache();
    return least;
}

std::optional<unsigned> AccountRegistration::waitAfterSilence(const SipMessage& response) {
    // For failures that a repetition may not cure: tried again only if the settings list the
    // status that the stack gave them.
    const auto nextIfWanted = [&]() -> std::optional<unsigned> {
        if (!reRegistersOn(response)) return std::nullopt;
        return nextWait();
    };
    // Another server is left to try, so the wait is short and the backoff is not moved on.
    if (response.exists(resip::h_XAlternativesAvailable)) {
        return std::max(1u, mAccount.getSettings().minimumRegistrationIntervalSeconds);
    }
    switch (response.failure()) {
        case TransportFailure::NoAnswer:
            // A connection on which nothing came back may be dead without the system knowing it.
            // Closing it, and forgetting the flow, makes the next request open a new one.
            mStack.transports().closeConnections();
            mStack.profile()->clearClientOutboundFlowTuple();
            return nextIfWanted();
        case TransportFailure::NoDnsRecords:
            LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
                   "DNS server query resulted in empty response, clearing DNS cache");
            // The name servers of another network, as of one that we have left, do not know the
            // names of a home.
            mStack.resetDns(false);
            return nextWait();
        case TransportFailure::NoDnsAnswer:
            // The name servers may be those of a network that we have left.
            LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
                   "Possible DNS has not stabilized after network change, re-initializing DNS");
            reportLackOfDns();
            mStack.resetDns(false);
            return nextIfWanted();
        // These come from certificates and TLS settings, which seldom change by waiting.
        case TransportFailure::CertificateNameMismatch:
        case TransportFailure::CertificateValidationFailure:
        case TransportFailure::ProtocolMismatch:
        case TransportFailure::NoSharedCipher:
        case TransportFailure::ClientCertificateRequired:
            return nextIfWanted();
        // Whatever else failed on the way, an unreachable server included, is tried again without
        // asking the settings.
        default:
            return nextWait();
    }
}

/// The one place that decides what follows a failure: how long to wait, and what the application
/// hears.
void AccountRegistration::settle(const SipMessage& response, std::optional<unsigned> seconds) {
    mStack.unfreezeDns();
    enter(seconds ? AccountRegState::WaitingToRegister : AccountRegState::NotRegistered);
    if (seconds) {
        LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
               "Retry registration due to "
                   << (response.isFromWire() ? "503/408 from wire"
                                             : "internally-generated 408/503 from stack")
                   << " in " << *seconds << " seconds mHandle=" << mAccount.handle());
        startTimer(Step::TryAgain, *seconds);
        // Short troubles of the network are nobody's business.
        if (isUnreachable(response.failure()) && ++mRouteFailures <= kSilentRouteFailures) {
            LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
                   "SipAccountImpl::onRequestRetry() mHandle="
                       << mAccount.handle()
                       << " holding off on updating the UI on transport error retry count="
                       << mRouteFailures);
            return;
        }
    } else {
        LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
               "Failing the registration, no retry will be attempted");
    }
    // Without a retry, a refusal by the server ends as Unregistered, and so does whatever comes
    // while the account is being disabled. Failure is left for an enabled account whose request
    // the stack itself gave up.
    const bool isOurs = !response.isFromWire() && mAccount.isEnabled();
    Status event = makeStatus(seconds  ? Status::Status_WaitingToRegister
                              : isOurs ? Status::Status_Failure
                                       : Status::Status_Unregistered,
                              reasonOf(response, seconds.has_value()));
    event.signalingStatusCode = statusOf(response);
    // 0 tells the application that no retry follows.
    event.failureRetryAfterSecs = seconds.value_or(0);
    event.signalingResponseText = response.header(resip::h_StatusLine).reason();
    event.tlsInfo = mStack.tlsInfo();
    mOwner.fireStatus(event, false);
}

AccountRegistration::Status::Reason AccountRegistration::reasonOf(const SipMessage& response,
                                                                  bool isRetried) const {
    // Goes from the particular to the general, and the first match wins. The state of the network
    // is asked only when neither the failure nor a retried answer of the server explains enough.
    const TransportFailure failure = response.failure();
    // Nobody answered at this address, but the name leads to others too. That is reported as a
    // matter of DNS.
    const bool isSilentServer =
        failure == TransportFailure::NoAnswer && response.exists(resip::h_XAlternativesAvailable);
    if (failure == TransportFailure::ProtocolMismatch) {
        return Status::Reason_Transport_Protocol_Mismatch;
    }
    if (failure == TransportFailure::NoSharedCipher) return Status::Reason_TLS_Cipher_Mismatch;
    if (failure == TransportFailure::NoDnsRecords || isSilentServer) {
        return Status::Reason_Dns_Lookup;
    }
    if (isUnreachable(failure)) return Status::Reason_No_Route_To_Host;
    if (response.isFromWire() && isRetried) return Status::Reason_Server_Response;
    const auto ofNetwork = mOwner.networkStatusReason();
    if (ofNetwork != Status::Reason_None) return ofNetwork;
    const bool isRefused = response.isFromWire() ||
                           failure == TransportFailure::CertificateNameMismatch ||
                           failure == TransportFailure::CertificateValidationFailure ||
                           failure == TransportFailure::ClientCertificateRequired;
    // A server that stayed silent and is tried again gives Local_Timeout. A refused certificate
    // gives Server_Response, and so does what is not tried again.
    return isRetried && !isRefused ? Status::Reason_Local_Timeout : Status::Reason_Server_Response;
}

bool AccountRegistration::handle5xx(const SipMessage& response) {
    // Takes responses to other requests as well as to REGISTER. True means that a registration
    // follows; false leaves the response to the caller.
    if (!response.isResponse()) return false;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::handle5xx() mHandle=" << mAccount.handle() << " got " << response);
    if (isTooLate("5xx handling")) return false;
    if (!mAccount.getSettings().useRegistrar || !reRegistersOn(response)) return false;
    // Of the responses that the stack makes itself, only a missing answer speaks of a server in
    // trouble.
    if (!response.isFromWire() && response.failure() != TransportFailure::NoAnswer) return false;
    if (mRegistration.isValid() && isReplacingBinding()) return true;  // a REGISTER follows anyway
    const auto seconds = response.isFromWire() ? waitAfterAnswer(response) : nextWait();
    // The registration stays valid while the timer runs, so `tryAgain` will have the owner
    // reconnect instead of starting a new one.
    if (seconds) settle(response, seconds);
    return seconds.has_value();
}

/// RFC 5626 11.1: the first hop does not know outbound.
bool AccountRegistration::registerWithoutOutbound(const SipMessage& response) {
    // 439 is the answer of a registrar whose first hop lacks outbound. Once that is switched off
    // the second condition fails, so a further 439 cannot lead here in a circle.
    if (statusOf(response) != 439 || !mStack.profile()->getClientOutboundEnabled()) return false;
    switchOffOutbound(*mStack.profile(), mAccount.getSettings());
    enter(AccountRegState::Registering);
    begin();
    return true;
}

void AccountRegistration::onFailure(ClientRegistrationHandle, const SipMessage& response) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::onFailure mHandle=" << mAccount.handle() << " handling: " << response);
    mRegistration = {};  // it ends with this call, whatever was still to come
    // An account that is being disabled gets no retry, but its end is still reported.
    if (isTooLate("retry")) return settle(response, std::nullopt);
    if (registerWithoutOutbound(response)) return;
    // The server has refused a request that was to replace or remove bindings, which says nothing
    // against a plain registration. That is tried at once, and only once, since the flag is
    // cleared in the same step.
    if (std::exchange(mIsMoving, false) && response.isFromWire()) return tryAgain();
    // The server was not reached at all, so what is known of the way to it, the NAT64 prefix
    // included, may be out of date.
    if (!response.isFromWire()) {
        mOwner.loseTouch();
        mStack.findNat64Anew();
    }
    settle(response, waitAfter(response));
}

void AccountRegistration::onRegistrationConnectionTerminated(
    ClientRegistrationHandle registration) {
    LOG_AT(
        Debug, LogSubsystem::SIP_ACCOUNT,
        "SipAccountImpl::onRegistrationConnectionTerminated() for mHandle=" << mAccount.handle());
    const SipAccountSettings& settings = mAccount.getSettings();
    const bool isStream = settings.sipTransportType == SipAccountTransport_TCP ||
                          settings.sipTransportType == SipAccountTransport_TLS;
    if (!mRegistration.isValid() || isForeign(registration)) return;
    // Kept for `leaveDeadZone`, which needs both signs, the lost connection and the silence, and
    // cannot know which comes first.
    mIsCutOff = true;
    if (!isStream || !settings.autoRetryOnTransportDisconnect) return leaveDeadZone();
    // At once, but a server that hangs up after each answer shall not keep us at it.
    const bool hasLasted = resip::Clock::monoMs() - mAnsweredAtMs >= kLastingMs;
    // The first loss is followed by a refresh at once. If the new connection ends 4 seconds after
    // its answer, the next refresh waits by the backoff; if it ends after 15 seconds, it is again
    // at once and the backoff starts over.
    if (mReconnects && !hasLasted) {
        return startTimer(Step::Refresh,
                          mReconnects->next(settings.maximumRegistrationIntervalSeconds));
    }
    mReconnects.emplace().reset(settings.minimumRegistrationIntervalSeconds);
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::onRegistrationConnectionTerminated() refreshing mHandle="
               << mAccount.handle());
    mRegistration->requestRefresh();
}

void AccountRegistration::onSilence() {
    // Noted even if the connection still stands, because its loss may follow within seconds.
    mSilentAtMs = resip::Clock::monoMs();
    leaveDeadZone();
}

void AccountRegistration::leaveDeadZone() {
    // Silence at 100 s and a lost connection at 107 s belong together, while a loss at 112 s does
    // not. In the other order no limit applies: a loss counts until the next refresh or success.
    const bool isSilent = mSilentAtMs && resip::Clock::monoMs() - mSilentAtMs < kSameSilenceMs;
    if (!mIsCutOff || !isSilent || isTooLate("refresh")) return;
    mSilentAtMs = 0;  // a server that hangs up after each answer shall not keep us at it
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "silence has ended the connection, registering anew mHandle=" << mAccount.handle());
    mOwner.loseTouch();
    // 0 because the time that the binding has left does not matter here: the server can no longer
    // reach us on the old connection.
    refresh(0);
}

bool AccountRegistration::isTooLate(const char* what) const {
    if (mAccount.isEnabled()) return false;
    LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
           "Ignoring registration "
               << what
               << " because SipAccountImpl is in disabling state mHandle=" << mAccount.handle());
    return true;
}

bool AccountRegistration::isForeign(const ClientRegistrationHandle& registration) const {
    // While no registration is held, a valid handle is accepted, since it may be that of the first
    // one.
    return !registration.isValid() || (mRegistration.isValid() && registration != mRegistration);
}

// ---- Success

void AccountRegistration::onSuccess(ClientRegistrationHandle registration,
                                    const SipMessage& response) {
    // All down to the pauses after a refusal is reset even if the account is being disabled: the
    // server has answered, whatever becomes of it.
    stopTimer();
    resetBackoff();
    mLacksDns = false;
    mIsMoving = false;
    mIsCutOff = false;
    mAnsweredAtMs = resip::Clock::monoMs();
    mRefusals.reset(kPauseAfterRefusal);
    if (isTooLate("success")) return;
    // The first Via is read below, here and in `isBehindNat64`, and must be there.
    if (!response.isWellFormed(resip::h_Vias)) return;
    if (isBehindNat64(response) && mStack.nat64Source().empty()) {
        mStack.findNat64Anew();
    }
    mOwner.onAccepted(response);
    // `handle5xx` may have put the account into waiting while its registration lived on. The
    // application then sees Registering before Registered, as after other waits.
    if (mState == AccountRegState::WaitingToRegister) {
        enter(AccountRegState::Registering);
        report(Status::Status_Registering);
    }
    // Must be set before the next steps, which work on it.
    mRegistration = registration;
    // If this or `correctContact` returns true, another REGISTER is on its way and its success
    // comes through here again. Until then nothing is reported.
    if (leaveOutbound(response)) return;
    const auto& own = mRegistration->myContacts();
    const ContactBinding binding(response, own.empty() ? NameAddr() : own.front(),
                                 mAccount.getSettings());
    if (correctContact(binding)) return;
    // Cleared only after a success that needed no correction. So no two successes in a row are
    // corrected, and a registrar that keeps giving another address cannot hold the account in a
    // circle.
    mHasCorrected = false;
    removeFormerBindings(binding);

    const NameAddr contact = binding.accepted();
    if (!contact.uri().empty()) {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "Matching contact binding found: " << contact.uri());
        // Later requests shall carry the contact that the registrar has accepted, with the
        // transport over which it answered.
        mStack.profile()->setOverrideHostAndPort(
            withTransport(contact.uri(), response.getSource().getType()));
    } else {
        LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::onSuccess(): account: "
                   << mAccount.handle()
                   << " could not isolate our contact binding in successful registration");
        mStack.overrideContactBehindNat64(response.getSource());
    }
    mServer = response.getSource();
    mLocalHost = response.header(resip::h_Vias).front().sentByHost();
    // The address that stands in for NAT64 belongs to no interface of this machine, so the system
    // is asked for the real one.
    if (mLocalHost == mStack.nat64Source()) {
        mLocalHost = IpHelpers::getPreferredLocalIpAddress(mServer->addressText()).view();
    }
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::onSuccess: mSipServerIpFromLastReg = "
               << *mServer << ", localContact = " << contact.uri()
               << ", overrideSourceIpForNAT64 = " << mStack.nat64Source()
               << " response-interface: " << mLocalHost << " mHandle=" << mAccount.handle());
    mStack.failover().onRegistered();
    // Passed over when the account was registered all along. After `refresh` the state is
    // Refreshing, so that success is reported.
    if (mState != AccountRegState::Registered) {
        enter(AccountRegState::Registered);
        reportRegistered(response, contact);
        mStack.transportHold().onRegistered(response.getReceivedTransport(), mLocalHost,
                                            mOwner.networkTransport());
    }
    mOwner.onRegistered(*mServer, contact,
                        isDisguised(response) ? binding.leftBehind() : ContactBinding::List());
}

/// Without a network nobody could tell the registrar to remove them.
void AccountRegistration::removeFormerBindings(const ContactBinding& binding) {
    const auto former = binding.leftBehind();
    // The second part runs only if there is something to remove, so an empty list does not use up
    // the one attempt. `startAnew` allows another.
    if (former.empty() || std::exchange(mHasTidied, true)) return;
    mIsMoving = true;
    // First the bindings are handed over, then the refresh takes them along in its request.
    mRegistration->removeToo(former);
    mRegistration->requestRefresh();
}

bool AccountRegistration::leaveOutbound(const SipMessage& response) {
    const auto profile = mStack.profile();
    // A registrar that knows outbound names it in its answer. True from here means that a REGISTER
    // with a changed contact is under way.
    if (!profile->getClientOutboundEnabled() || hasOptionTag(response, "outbound")) return false;
    const auto& own = mRegistration->myContacts();
    // Without an own contact there is nothing to rewrite. This is asked before the profile is
    // touched, so outbound then stays on.
    if (own.empty()) return false;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "Outbound enabled locally, but server does not support it; re-registering with no "
           "outbound support");
    switchOffOutbound(*profile, mAccount.getSettings());
    NameAddr contact = own.front();
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "using local binding: " << contact);
    resip::Uri uri = contact.uri();
    // "ob" and "reg-id" are marks of outbound, and the registrar would get them again with the
    // copied contact.
    uri.removeParam("ob");
    contact.setUri(uri);
    contact.removeParam("reg-id");
    // `switchOffOutbound` has emptied the id if nothing else needs it. So this has to come after
    // that call.
    if (profile->getInstanceId().empty()) contact.removeParam("+sip.instance");
    replaceBinding(std::move(contact), AccountRegState::DoingOutboundReReg);
    return true;
}

/// Behind a NAT the registrar must have the address that it saw, and not the one that we know.
bool AccountRegistration::correctContact(const ContactBinding& binding) {
    auto contact = mHasCorrected ? std::nullopt : binding.correction();
    if (!contact) return false;
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "Matching contact binding not found but rport parameter exists");
    mHasCorrected = true;
    // For a new registration, should the replacement fail.
    resip::Uri seen = contact->uri();
    if (!seen.hasParam("transport")) seen.setFlag("addTransport");
    mStack.profile()->setOverrideHostAndPort(seen);
    // Peers will now address requests to the public address, and the stack has to take that for
    // its own.
    mStack.sip().addAlias(contact->uri().host(), contact->uri().port());
    mRegistration->removeToo(binding.leftBehind());
    // The removal travels with this correction, so `removeFormerBindings` shall not ask for it a
    // second time.
    mHasTidied = true;
    replaceBinding(std::move(*contact), AccountRegState::DoingRportReReg);
    return true;
}

/// The first binding is removed before the next one is made: some registrars keep no two.
void AccountRegistration::replaceBinding(NameAddr contact, AccountRegState reason) {
    resip::Uri uri = contact.uri();
    if (!uri.hasParam("transport") && !uri.host().empty()) uri.setFlag("addTransport");
    contact.setUri(uri);
    // It belongs to the old binding, and copied it would bring the old period along.
    contact.removeParam("expires");
    // A registered account hands the change over in one step. One that is still registering goes
    // the long way: remove, wait for `onRemoved`, then add the contact kept in `mNextContact`.
    if (mState == AccountRegState::Registered || mState == AccountRegState::Refreshing) {
        mIsMoving = true;
        return mRegistration->replaceBinding(contact);  // no call shall be lost meanwhile
    }
    mNextContact = std::move(contact);
    // The state must be set before the request goes out, because `onRemoved` tells by it whether a
    // new binding follows.
    enter(reason);
    mRegistration->removeMyBindings(false);
}

bool AccountRegistration::isReplacingBinding() const {
    return mState == AccountRegState::DoingRportReReg ||
           mState == AccountRegState::DoingOutboundReReg;
}

void AccountRegistration::reportRegistered(const SipMessage& response, const NameAddr& contact) {
    const resip::Tuple& server = response.getSource();
    Status event = makeStatus(Status::Status_Registered);
    event.signalingStatusCode = statusOf(response);
    event.signalingResponseText = response.getReason();
    // If no binding of ours was found in the answer, the address stays empty and the account still
    // counts as registered.
    event.accountBindingIpAddress = contact.uri().empty() ? Data() : contact.uri().getAOR(false);
    event.rinstance = mStack.profile()->getFixedRinstance();
    event.transportType = toSipAccountTransportType(server.getType());
    event.tlsInfo = mStack.tlsInfo();
    event.ipVersionInUse = server.isV4() ? IpVersion_V4 : IpVersion_V6;
    event.serverIpAddress = server.addressText();
    event.serverPort = server.getPort();
    event.localIpAddress = IpHelpers::getPreferredLocalIpAddress(event.serverIpAddress);
    const auto* transport = response.getReceivedTransport();
    // If the transport is not among ours, the port keeps its initial value.
    if (const auto* own = mStack.transports().find(transport)) {
        event.localPort = own->port();
    }
    event.localContactBinding = contact.uri().text();
    event.responseTimeMs = mRegistration->getAppDialogSet()->getResponseTime();
    event.callId = response.header(resip::h_CallID).value();
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "args.accountBindingIpAddress = " << event.accountBindingIpAddress << " callId="
                                             << event.callId << " localIP=" << event.localIpAddress
                                             << " localPort=" << event.localPort);
    mOwner.fireStatus(event, false);
}

void AccountRegistration::onRemoved(ClientRegistrationHandle registration,
                                    const SipMessage& response) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::onRemoved() mHandle=" << mAccount.handle() << " got " << response);
    // A late answer for a registration that has been replaced must not end the present one.
    if (isForeign(registration)) {
        LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::onRemoved(): ignoring callback with handle mismatch");
        return;
    }
    if (isReplacingBinding()) {
        enter(AccountRegState::Registering);
        // Second half of `replaceBinding`. The contact is moved out, so that it is used once.
        registration->addBinding(std::exchange(mNextContact, {}));
        return;
    }
    enter(AccountRegState::NotRegistered);
    Status event = makeStatus(Status::Status_Unregistered, mOwner.networkStatusReason());
    event.signalingStatusCode = statusOf(response);
    event.signalingResponseText = response.getReason();
    // The removal was asked for. The owner gets the event instead of having it fired here, so it
    // decides when the application hears of it.
    mOwner.onBindingsRemoved(event);
}

}  // namespace SipAccount
}  // namespace Orvane
