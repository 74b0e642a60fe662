#include "AccountRegistration.h"

#include <orvane/IpHelpers.h>

#include "AccountProfile.h"
#include "ContactBinding.h"
#include "SipAccountImpl.h"
#include "base/DnsUtil.h"
#include "base/Random.h"

namespace Orvane {
namespace SipAccount {

using resip::ClientRegistrationHandle;
using resip::Data;
using resip::NameAddr;
using resip::SipMessage;

namespace {

/// So many failures to reach the server go by before anybody is told.
constexpr int kSilentRouteFailures = 3;

/// Whatever a registrar asks for.
constexpr unsigned kLongestRetryAfter = 3600;

/// What the stack says went wrong (RFC 3261 20.43 leaves 39x to such).
enum StackWarning { kNoDnsRecords = 395, kNoDnsAnswer = 396, kNoRoute = 397, kDnsTimeout = 398 };

int statusOf(const SipMessage& response) {
    return response.header(resip::h_StatusLine).statusCode();
}

int warningOf(const SipMessage& response) {
    return response.isWellFormed(resip::h_Warnings)
               ? response.header(resip::h_Warnings).front().code()
               : 0;
}

/// The server saw an IPv4 address, though it was reached over IPv6.
bool isBehindNat64(const SipMessage& response) {
    return !response.getSource().isV4() &&
           resip::DnsUtil::isIpv4Text(response.header(resip::h_Vias).front().received());
}

bool hasOptionTag(const SipMessage& response, std::string_view tag) {
    for (const auto header : {resip::h_Requires, resip::h_Supporteds}) {
        if (!response.isWellFormed(header)) continue;
        for (const auto& value : response.header(header)) {
            if (value == tag) return true;
        }
    }
    return false;
}

}  // namespace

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

AccountRegistration::AccountRegistration(SipAccountImpl& account)
    : mAccount(account), mRetryTimer(account.phone()->getSdkReactor()) {
    resetBackoff();
}

void AccountRegistration::enter(AccountRegState next) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "AccountRegState transition from " << mState << " to " << next
                                              << " for mHandle=" << mAccount.handle() << " ("
                                              << mAccount.stack()->addressOfRecord() << ")");
    mState = next;
}

void AccountRegistration::report(Status::Status status, Status::Reason reason) {
    mAccount.fireStatus(makeStatus(status, reason), status == Status::Status_Registering);
}

// ---- What the account asks for

std::shared_ptr<SipMessage> AccountRegistration::makeRequest() const {
    AccountStack& stack = *mAccount.stack();
    auto request = stack.dum()->makeRegistration(stack.profile()->getDefaultFrom());
    request->overrideTimerF(mAccount.getSettings().overrideMsecsTimerF);
    mAccount.adornOutgoingMessage(*request);
    return request;
}

void AccountRegistration::begin(std::uint32_t expires) {
    AccountStack& stack = *mAccount.stack();
    const IpVersion version = stack.transports().ipVersionInUse();
    const bool isOpen = version == IpVersion_Auto || version == IpVersion_Auto_PreferV6;
    try {
        const auto request = makeRequest();
        if (expires) request->header(resip::h_Expires).setNumber(expires);
        if (isOpen && stack.transports().hasChoice()) {
            stack.probes().sendAfterProbes(request);
        } else {
            stack.dum()->send(request);
        }
    } catch (const resip::BaseException& error) {
        LOG_AT(Err, LogSubsystem::SIP_ACCOUNT,
               "no REGISTER: " << error << " mHandle=" << mAccount.handle());
        retryIn(nextWait());
    }
}

void AccountRegistration::beginWithoutRegistrar() {
    report(Status::Status_Registered);
    AccountStack& stack = *mAccount.stack();
    const auto profile = stack.profile();
    const resip::Uri proxy = profile->getOutboundProxy();
    mServerLookup =
        std::make_unique<ServerLookup>(stack.sip().dnsStub(), stack.transports(),
                                       proxy.empty() ? profile->getDefaultFrom().uri() : proxy,
                                       [this](const resip::Tuple& server) {
                                           if (!server.isAnyAddress()) mServer = server;
                                           mAccount.onRegistered(server, {});
                                       });
}

void AccountRegistration::refresh(unsigned seconds) {
    if (!mRegistration.isValid() || isReplacingBinding()) return;
    if (seconds && mRegistration->secondsToExpiry() >= seconds + 60ull) return;
    enter(AccountRegState::Refreshing);
    resetBackoff();
    report(Status::Status_Refreshing);
    mRegistration->requestRefresh();
}

void AccountRegistration::startAnew() {
    mRetryTimer.cancel();
    discard();
    resetBackoff();
    mRouteFailures = 0;
    mHasCorrected = false;
    if (mState == AccountRegState::WaitingToRegister) {
        enter(AccountRegState::Registering);
        report(Status::Status_Registering, Status::Reason_New_Network);
    } else if (mState == AccountRegState::Registered || mState == AccountRegState::Refreshing) {
        if (mState == AccountRegState::Registered) enter(AccountRegState::Refreshing);
        report(Status::Status_Refreshing, Status::Reason_New_Network);
    }
}

void AccountRegistration::discard() {
    if (mRegistration.isValid()) {
        std::exchange(mRegistration, {})->stop();
    } else {
        mAccount.stack()->dum()->stopRegistration();
    }
}

void AccountRegistration::end() {
    enter(AccountRegState::Unregistering);
    mRetryTimer.cancel();
    if (!mRegistration.isValid()) return;
    try {
        mRegistration->end();
    } catch (const resip::UsageUseException&) {
        LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT, "Tried to do ClientRegistration::end(..) twice");
    }
}

// ---- Failures and waits

void AccountRegistration::resetBackoff() {
    mBackoff.reset(mAccount.getSettings().minimumRegistrationIntervalSeconds);
}

unsigned AccountRegistration::nextWait() {
    return mBackoff.next(mAccount.getSettings().maximumRegistrationIntervalSeconds);
}

void AccountRegistration::retryIn(unsigned seconds) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "Retry registration in " << seconds << " seconds mHandle=" << mAccount.handle());
    // Up to a tenth more: when a server comes back, its clients shall not come all at once.
    const std::uint64_t ms = seconds * 1000ull;
    const std::uint64_t spread = resip::Random::getCryptoRandom() % (ms / 10 + 1);
    mRetryTimer.expires_from_now(
        static_cast<std::uint32_t>(std::min<std::uint64_t>(ms + spread, 0xFFFFFFFF)));
    mRetryTimer.async_wait(this, 0, nullptr);
}

void AccountRegistration::onTimer(unsigned short, void*) {
    if (!mAccount.isEnabled() || !mAccount.getSettings().useRegistrar) return;
    if (mRegistration.isValid()) {  // another request has failed, and not a REGISTER
        mAccount.refreshForNetworkChange(mAccount.networkTransport());
        return;
    }
    discard();
    enter(AccountRegState::Registering);
    report(Status::Status_Registering);
    begin();
}

bool AccountRegistration::reRegistersOn(const SipMessage& response) const {
    const std::string_view method = response.header(resip::h_CSeq).methodText();
    for (const auto& type : mAccount.getSettings().reRegisterOnResponseTypes) {
        if (type.method == method && static_cast<int>(type.responseCode) == statusOf(response)) {
            return true;
        }
    }
    return false;
}

bool AccountRegistration::handle5xx(const SipMessage& response) {
    const SipAccountSettings& settings = mAccount.getSettings();
    if (!response.isResponse() || !mAccount.isEnabled() || !settings.useRegistrar) return false;
    if (!reRegistersOn(response)) return false;
    const int code = statusOf(response);
    if (!response.isFromWire() && code != 408) return false;
    if (code == 407 && response.exists(resip::h_ProxyAuthenticates)) return false;
    if (mRegistration.isValid() && isReplacingBinding()) return true;  // a REGISTER follows anyway

    const unsigned least = std::max(1u, settings.minimumRegistrationIntervalSeconds);
    unsigned seconds = nextWait();
    if (response.isWellFormed(resip::h_RetryAfter)) {
        // Earlier the stack would not send anything to that server.
        const unsigned most = std::max(least, kLongestRetryAfter);
        seconds = std::clamp(response.header(resip::h_RetryAfter).number(), least, most);
    } else if (code == 504 || code == 407) {
        seconds = least;
        resetBackoff();
        mAccount.stack()->sip().clearDnsCache();
    }
    mAccount.stack()->unfreezeDns();
    enter(AccountRegState::WaitingToRegister);
    retryIn(seconds);

    Status event = makeStatus(Status::Status_WaitingToRegister, response.isFromWire()
                                                                    ? Status::Reason_Server_Response
                                                                    : Status::Reason_Local_Timeout);
    event.signalingStatusCode = code;
    event.failureRetryAfterSecs = seconds;
    event.signalingResponseText = response.getReason();
    event.tlsInfo = mAccount.stack()->tlsInfo();
    mAccount.fireStatus(event);
    return true;
}

/// RFC 5626 11.1: the first hop does not know outbound.
bool AccountRegistration::registerWithoutOutbound(const SipMessage& response) {
    AccountStack& stack = *mAccount.stack();
    if (statusOf(response) != 439 || !stack.profile()->getClientOutboundEnabled()) return false;
    switchOffOutbound(*stack.profile(), mAccount.getSettings());
    enter(AccountRegState::Registering);
    begin();
    return true;
}

void AccountRegistration::onFailure(ClientRegistrationHandle, const SipMessage& response) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::onFailure mHandle=" << mAccount.handle() << " handling: " << response);
    mRegistration = {};  // it ends with this call, whatever was still to come
    if (mAccount.isEnabled() && registerWithoutOutbound(response)) return;
    if (handle5xx(response)) return;
    mAccount.stack()->unfreezeDns();

    Status event = makeStatus(Status::Status_Unregistered, mAccount.networkStatusReason());
    event.signalingStatusCode = statusOf(response);
    event.signalingResponseText = response.header(resip::h_StatusLine).reason();
    event.tlsInfo = mAccount.stack()->tlsInfo();
    const bool isOfStack = !response.isFromWire() && mAccount.isEnabled();
    if (isOfStack) {
        const std::string_view phrase = response.header(resip::h_StatusLine).reason();
        if (phrase == "Transport Protocol Mismatch") {
            event.reason = Status::Reason_Transport_Protocol_Mismatch;
        } else if (phrase == "No Shared TLS Cipher") {
            event.reason = Status::Reason_TLS_Cipher_Mismatch;
        } else if (warningOf(response) == kNoDnsRecords) {
            event.reason = Status::Reason_Dns_Lookup;
        } else if (warningOf(response) == kNoRoute) {
            event.reason = Status::Reason_No_Route_To_Host;
        }
    }
    if (event.reason == Status::Reason_None) event.reason = Status::Reason_Server_Response;

    if (isOfStack && reRegistersOn(response)) {
        event.accountStatus = Status::Status_WaitingToRegister;
        event.failureRetryAfterSecs = nextWait();
        enter(AccountRegState::WaitingToRegister);
        retryIn(event.failureRetryAfterSecs);
    } else {
        event.accountStatus = isOfStack ? Status::Status_Failure : Status::Status_Unregistered;
        enter(AccountRegState::NotRegistered);
    }
    mAccount.fireStatus(event);
}

/// Seconds until the stack shall send the REGISTER again; -1: not at all.
int AccountRegistration::waitAfter(const SipMessage& response) {
    AccountStack& stack = *mAccount.stack();
    const auto next = [this] { return static_cast<int>(nextWait()); };
    if (response.exists(resip::h_XAlternativesAvailable)) {
        return std::max(1u, mAccount.getSettings().minimumRegistrationIntervalSeconds);
    }
    switch (statusOf(response)) {
        case 408:
            stack.transports().closeConnections();
            stack.profile()->clearClientOutboundFlowTuple();
            return reRegistersOn(response) ? next() : -1;
        case 503:
            switch (warningOf(response)) {
                case kNoDnsRecords:
                    stack.sip().clearDnsCache();
                    return next();
                case kNoDnsAnswer:
                    // The name servers may be those of a network that we have left.
                    if (!std::exchange(mLacksDns, true)) {
                        mAccount.fireError("No active DNS servers");
                    }
                    stack.resetDns(false);
                    return reRegistersOn(response) ? next() : -1;
                case kNoRoute:
                case kDnsTimeout:
                    return next();
                default:
                    return -1;
            }
        default:
            return next();
    }
}

int AccountRegistration::onRequestRetry(ClientRegistrationHandle registration, int,
                                        const SipMessage& response) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::onRequestRetry() mHandle="
               << mAccount.handle() << " handling internally generated message: " << response);
    if (isForeign(registration) || !mAccount.isEnabled()) return -1;
    mAccount.findNat64Anew();
    const int seconds = waitAfter(response);
    mAccount.stack()->unfreezeDns();
    if (seconds < 0) return -1;
    enter(AccountRegState::WaitingToRegister);

    const int warning = statusOf(response) == 503 ? warningOf(response) : 0;
    if (warning == kNoRoute && ++mRouteFailures <= kSilentRouteFailures) return seconds;

    Status event = makeStatus(Status::Status_WaitingToRegister, mAccount.networkStatusReason());
    if (event.reason == Status::Reason_None) event.reason = Status::Reason_Local_Timeout;
    const bool hasAlternatives = response.exists(resip::h_XAlternativesAvailable);
    if (warning == kNoDnsRecords || (hasAlternatives && statusOf(response) == 408)) {
        event.reason = Status::Reason_Dns_Lookup;
    } else if (warning == kNoRoute) {
        event.reason = Status::Reason_No_Route_To_Host;
    }
    event.signalingStatusCode = statusOf(response);
    event.failureRetryAfterSecs = seconds;
    event.signalingResponseText = response.getReason();
    mAccount.fireStatus(event);
    return seconds;
}

void AccountRegistration::onRegistrationRetry() {
    if (!mAccount.isEnabled()) return;
    if (!mRegistration.isValid()) {
        enter(AccountRegState::Registering);
        report(Status::Status_Registering);
    }
}

void AccountRegistration::onRegistrationConnectionTerminated(
    ClientRegistrationHandle registration) {
    const SipAccountSettings& settings = mAccount.getSettings();
    const bool isStream = settings.sipTransportType == SipAccountTransport_TCP ||
                          settings.sipTransportType == SipAccountTransport_TLS;
    if (!mRegistration.isValid() || isForeign(registration) || !isStream ||
        !settings.autoRetryOnTransportDisconnect) {
        return;
    }
    mRegistration->requestRefresh();
}

bool AccountRegistration::isForeign(const ClientRegistrationHandle& registration) const {
    return !registration.isValid() || (mRegistration.isValid() && registration != mRegistration);
}

// ---- Success

void AccountRegistration::onSuccess(ClientRegistrationHandle registration,
                                    const SipMessage& response) {
    mRetryTimer.cancel();
    resetBackoff();
    mLacksDns = false;
    if (!mAccount.isEnabled()) return;
    if (!response.exists(resip::h_Contacts) || !response.isWellFormed(resip::h_Vias)) return;
    if (isBehindNat64(response) && mAccount.getNat64SourceOverride().empty()) {
        mAccount.findNat64Anew();
    }
    mAccount.forEachFeature(&SipAccountAwareFeature::onRegistrationDialogSuccess,
                            SipRegistrationDialogSuccessEvent{response});
    if (mState == AccountRegState::WaitingToRegister) {
        enter(AccountRegState::Registering);
        report(Status::Status_Registering);
    }
    mRegistration = registration;
    if (leaveOutbound(response)) return;
    const auto& own = mRegistration->myContacts();
    const ContactBinding binding(response, own.empty() ? NameAddr() : own.front(),
                                 mAccount.getSettings());
    if (correctContact(binding)) return;
    mHasCorrected = false;

    const NameAddr contact = binding.accepted();
    if (!contact.uri().empty()) {
        mAccount.stack()->profile()->setOverrideHostAndPort(contact.uri());
    } else {
        LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::onSuccess(): account: "
                   << mAccount.handle()
                   << " could not isolate our contact binding in successful registration");
        mAccount.overrideContactBehindNat64(response.getSource());
    }
    mServer = response.getSource();
    mLocalHost = response.header(resip::h_Vias).front().sentByHost();
    if (mLocalHost == mAccount.getNat64SourceOverride()) {
        mLocalHost = IpHelpers::getPreferredLocalIpAddress(mServer->addressText()).view();
    }
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::onSuccess: mSipServerIpFromLastReg = "
               << *mServer << ", localContact = " << contact.uri()
               << ", response-interface: " << mLocalHost << " mHandle=" << mAccount.handle());
    mAccount.stack()->failover().onRegistered();
    if (mState != AccountRegState::Registered) {
        enter(AccountRegState::Registered);
        reportRegistered(response, contact);
        mAccount.stack()->transportHold().onRegistered(response.getReceivedTransport(), mLocalHost,
                                                       mAccount.networkTransport());
    }
    mAccount.onRegistered(*mServer, contact);
}

bool AccountRegistration::leaveOutbound(const SipMessage& response) {
    const auto profile = mAccount.stack()->profile();
    if (!profile->getClientOutboundEnabled() || hasOptionTag(response, "outbound")) return false;
    const auto& own = mRegistration->myContacts();
    if (own.empty()) return false;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "Outbound enabled locally, but server does not support it; re-registering with no "
           "outbound support");
    switchOffOutbound(*profile, mAccount.getSettings());
    NameAddr contact = own.front();
    resip::Uri uri = contact.uri();
    uri.removeParam("ob");
    contact.setUri(uri);
    contact.removeParam("reg-id");
    if (profile->getInstanceId().empty()) contact.removeParam("+sip.instance");
    replaceBinding(std::move(contact), AccountRegState::DoingOutboundReReg);
    return true;
}

/// Behind a NAT the registrar must have the address that it saw, and not the one that we know.
bool AccountRegistration::correctContact(const ContactBinding& binding) {
    auto contact = mHasCorrected ? std::nullopt : binding.correction();
    if (!contact) return false;
    mHasCorrected = true;
    // For a new registration, should the replacement fail.
    mAccount.stack()->profile()->setOverrideHostAndPort(contact->uri());
    mAccount.stack()->sip().addAlias(contact->uri().host(), contact->uri().port());
    replaceBinding(std::move(*contact), AccountRegState::DoingRportReReg);
    return true;
}

void AccountRegistration::replaceBinding(NameAddr contact, AccountRegState reason) {
    resip::Uri uri = contact.uri();
    if (!uri.hasParam("transport") && !uri.host().empty()) uri.setFlag("addTransport");
    contact.setUri(uri);
    contact.removeParam("expires");
    mNextContact = std::move(contact);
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
    event.accountBindingIpAddress = contact.uri().empty() ? Data() : contact.uri().getAOR(false);
    event.rinstance = mAccount.stack()->profile()->getFixedRinstance();
    event.transportType = toSipAccountTransportType(server.getType());
    event.tlsInfo = mAccount.stack()->tlsInfo();
    event.ipVersionInUse = server.isV4() ? IpVersion_V4 : IpVersion_V6;
    event.serverIpAddress = server.addressText();
    event.serverPort = server.getPort();
    event.localIpAddress = IpHelpers::getPreferredLocalIpAddress(event.serverIpAddress);
    const auto* transport = response.getReceivedTransport();
    if (const auto* own = mAccount.stack()->transports().find(transport)) {
        event.localPort = own->port();
    }
    event.localContactBinding = contact.uri().text();
    event.responseTimeMs = mRegistration->getAppDialogSet()->getResponseTime();
    event.callId = response.header(resip::h_CallID).value();
    mAccount.fireStatus(event);
}

void AccountRegistration::onRemoved(ClientRegistrationHandle registration,
                                    const SipMessage& response) {
    if (isForeign(registration)) return;
    if (isReplacingBinding()) {
        enter(AccountRegState::Registering);
        registration->addBinding(std::exchange(mNextContact, {}));
        return;
    }
    enter(AccountRegState::NotRegistered);
    Status event = makeStatus(Status::Status_Unregistered, mAccount.networkStatusReason());
    event.signalingStatusCode = statusOf(response);
    event.signalingResponseText = response.getReason();
    mAccount.onBindingsRemoved(event);
}

}  // namespace SipAccount
}  // namespace Orvane
