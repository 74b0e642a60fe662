/*
 * Builds and drives the SIP stack of one account. makeSecurity() turns the account's TLS settings
 * into a security object, which the constructor takes over before it opens the transports and
 * hangs the handlers and features on the dialog usage manager. Nothing is processed until run()
 * registers the object with the phone's reactor; from then on process() moves network data through
 * the stack and hands the resulting messages to the usage manager, and timeTillNext() says how
 * long the next round can wait. The NAT64 methods share one discovered prefix, which decides both
 * the contact in the profile and the decorator for outbound messages.
 */
#include "AccountStack.h"

#include <openssl/ssl.h>

#include "AccountProfile.h"
#include "Backlog.h"
#include "BroadsoftCallControlMonitor.h"
#include "ServerDetour.h"
#include "ServerWatch.h"
#include "SipAccountImpl.h"
#include "ZMMessageDecorator.h"
#include "net/DscpSocketFunction.h"
#include "phone/events/EventCause.h"
#include "security/XWinSecurity.h"
#include "sip/dialog/ClientAuthManager.h"
#include "sip/dialog/KeepAliveManager.h"

namespace Orvane {
namespace SipAccount {

using resip::Data;

namespace {

constexpr int kSipPort = 5060;

// Host and port go out as a pair, in the override contact and in the message decorator. Both must
// name the same pair, or the contact and the rewritten messages would disagree.
constexpr const char* kNat64Source = "192.168.0.1";
constexpr int kNat64Port = 50000;

/// Tells the account's observers how its registrar takes the credentials.
class OrvClientAuthManager final : public resip::ClientAuthManager {
public:
    explicit OrvClientAuthManager(SipAccountImpl& account) : mAccount(account) {}

    // The base class decides first, so the event carries its verdict, and that verdict is returned
    // unchanged. Only answers to REGISTER are reported: a challenge to an INVITE is handled the
    // same way but fires no event.
    bool handle(resip::UserProfile& profile, resip::SipMessage& request,
                const resip::SipMessage& response) override {
        const bool handled = ClientAuthManager::handle(profile, request, response);
        if (response.method() == resip::REGISTER) {
            // The address the answer came from, which need not be the host named in the settings.
            const resip::Tuple& server = response.getSource();
            SipAccountClientAuthEvent event;
            event.handled = handled;
            event.responseCode = response.header(resip::h_StatusLine).statusCode();
            event.serverIpAddress = server.addressText();
            event.serverPort = server.getPort();
            mAccount.fireInternal("SipAccountHandlerInternal::onClientAuth",
                                  &SipAccountHandlerInternal::onClientAuth, event);
        }
        return handled;
    }
    bool isOurServer(std::string_view host) const override { return mAccount.isServerHost(host); }

private:
    void onWithheld(const resip::SipMessage& request) override {
        mAccount.fireError("the server asks for the password inside a dialog that " +
                           request.header(resip::h_To).uri().getAOR(false) +
                           " began, and could ask in his name: only he can change or end it");
    }
    void onMd5Forbidden() override {
        mAccount.fireError(
            "the server wants the password as an MD5 digest, which the settings of OpenSSL on this "
            "machine forbid");
    }

    SipAccountImpl& mAccount;
};

// Turns the numeric version of the settings into the type the TLS layer takes. TLS 1.0 and 1.1 are
// raised to 1.2 with a warning. A value that is not listed here, a newly added one included, ends
// in NoSSL.
resip::SecurityTypes::SSLType getSSLType(int version) {
    switch (version) {
        case TLS_V1_0:
        case TLS_V1_1:
            LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
                   "SipAccountImpl::getSSLType: explicit TLS "
                       << (version == TLS_V1_0 ? "1.0" : "1.1")
                       << " selection is no longer supported; using TLS 1.2");
            return resip::SecurityTypes::TLSv1_2;
        case TLS_DEFAULT:
        case SSL_V2:
        case SSL_V3:
        case TLS_V1_2:
        case TLS_V1_3:
        case SSL_HIGHEST:
        case TLS_NON_DEPRECATED:
            // The plain cast relies on both enumerations giving these constants the same numbers.
            // Whoever changes one must change the other.
            return static_cast<resip::SecurityTypes::SSLType>(version);
        default:
            return resip::SecurityTypes::NoSSL;  // the account does without TLS
    }
}

std::vector<Data> toData(const orv::vector<orv::string>& texts) {
    std::vector<Data> result;
    for (const auto& text : texts) result.emplace_back(text.view());
    return result;
}

// Compares the whole name, case included. "TLSv1" and "TLSv1.0" both give TLS_V1_0, while a name
// outside the table, such as "DTLSv1.2", gives SSL_NONE.
SSLVersion sslVersionFromProtocolName(std::string_view name) {
    static constexpr std::pair<std::string_view, SSLVersion> kNames[] = {
        {"SSLv2", SSL_V2},     {"SSLv3", SSL_V3},     {"TLSv1", TLS_V1_0},  {"TLSv1.0", TLS_V1_0},
        {"TLSv1.1", TLS_V1_1}, {"TLSv1.2", TLS_V1_2}, {"TLSv1.3", TLS_V1_3}};
    for (const auto& [known, version] : kNames) {
        if (name == known) return version;
    }
    return SSL_NONE;
}

// Runs inside the constructor's initializer list, before the stack exists, so it reads from the
// account alone and takes nothing from AccountStack.
resip::SipStackOptions optionsFor(const SipAccountImpl& account,
                                  std::unique_ptr<resip::BaseSecurity> security) {
    const auto dns = dnsSettingsOf(account.getSettings());
    resip::SipStackOptions options;
    options.nameServers = dns.nameServers;
    options.useSystemNameServers = dns.includeSystemDnsServers;
    options.lookUpIpv6 = dns.enableIpv6;
    options.sockets.onCreated =
        Utils::getDscpSocketFunction(static_cast<int>(account.getSettings().sipQosSettings));
    // A bare pointer into the phone's reactor: the reactor has to outlive the stack that wakes it.
    options.wakeUp = &account.phone()->getSdkReactor()->interruptor();
    options.security = std::move(security);
    return options;
}

}  // namespace

// A value set on the account wins, and the phone's defaults fill the gaps. If the account says
// TLS_DEFAULT and the phone's default is TLS 1.1, getSSLType() still makes it 1.2, because the
// default takes the same path as an explicit choice.
std::unique_ptr<resip::BaseSecurity> AccountStack::makeSecurity(const SipAccountImpl& account,
                                                                const Certificates& certificates) {
    const SipAccountSettings& settings = account.getSettings();
    const SslCipherOptions defaults = account.phone()->sslCipherOptions();
    const int version = settings.sslVersion == TLS_DEFAULT
                            ? static_cast<int>(defaults.getTLSVersion(SslCipherUsage_SIP))
                            : static_cast<int>(settings.sslVersion);
    const orv::string ciphers = settings.cipherSuite.empty()
                                    ? defaults.getCiphers(SslCipherUsage_SIP)
                                    : settings.cipherSuite;
    auto security = std::make_unique<resip::XWinSecurity>(certificates.folder, certificates.sources,
                                                          ciphers.view(), getSSLType(version));
    if (settings.enableLegacyServerConnect) {
        // Lets OpenSSL connect to servers that do not support secure renegotiation, which OpenSSL
        // 3 refuses by default. It has to be set on the context before connections are made from
        // it.
        SSL_CTX_set_options(security->getContext(), SSL_OP_LEGACY_SERVER_CONNECT);
    }
    // Keeps the identity in the form name@domain when the settings have no domain.
    const std::string_view domain =
        settings.domain.empty() ? std::string_view("unknown") : settings.domain.view();
    security->setIdentity(Data(settings.username.view()) + "@" + domain, {});
    security->setVerificationBypass(settings.ignoreCertVerification);
    security->setAdditionalPeerNames(toData(settings.additionalCertPeerNames));
    security->setAcceptedPublicKeys(toData(settings.acceptedCertPublicKeys));
    security->setRequiredPublicKeys(toData(settings.requiredCertPublicKeys));
    return security;
}

// C++ initializes members in the order of their declaration in the class, whatever the order here.
// mSip must therefore be declared ahead of mDum, mTransports, mServerHosts and mStunClient, which
// are built from it, and mTransports ahead of mServerHosts.
AccountStack::AccountStack(SipAccountImpl& account, std::unique_ptr<resip::BaseSecurity> security)
    : mAccount(account),
      mSip(optionsFor(account, std::move(security))),
      mDum(std::make_shared<resip::DialogUsageManager>(mSip)),
      mTransports(mSip, account.udpPorts()),
      mServerHosts(mSip.dnsStub(), mTransports),
      mProbes(account),
      mNotifies(account),
      mPing(account),
      mFailover(account),
      mStunClient(mSip.dnsStub()) {
    const SipAccountSettings& settings = account.getSettings();
    mTransports.open(settings);
    // The false matches what resetDns() passes when it keeps the cache.
    mSip.dnsStub()->reInit(dnsSettingsOf(settings), false);  // for its default ports
    auto auth = std::make_unique<OrvClientAuthManager>(account);
    // The usage manager becomes the owner in the next step. The plain pointer is taken before the
    // move, for forgetCredentials(), and is good only while mDum keeps this manager.
    mAuth = auth.get();
    mDum->setClientAuthManager(std::move(auth));
    mDum->setRedirectHandler(&account);
    // One monitor is entered as both an incoming and an outgoing feature, so a single object sees
    // both directions of a call.
    const auto callControl = std::make_shared<BroadsoftCallControlMonitor>(*mDum);
    mDum->addIncomingFeature(callControl);
    mDum->addOutgoingFeature(callControl);
    mBacklog = std::make_shared<Backlog>(*mDum, account);
    mDum->addIncomingFeature(mBacklog);
    mDum->addIncomingFeature(std::make_shared<ServerWatch>(*mDum, account));
    mDum->addOutgoingFeature(std::make_shared<ServerDetour>(*mDum, account));
    if (settings.keepAliveMode == KeepAliveMode_NoKeepAlives) {
        LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT, "SIP keep-alives NOT enabled");
    } else {
        mDum->setKeepAliveManager(std::make_unique<resip::KeepAliveManager>());
    }
    mDum->addOutOfDialogHandler(resip::NOTIFY, &mNotifies);
    // All three deal with OPTIONS. The Call-ID that probe() returns is a way to tell whose request
    // an answer belongs to.
    for (resip::OutOfDialogHandler* prober :
         std::initializer_list<resip::OutOfDialogHandler*>{&mProbes, &mPing, &mFailover}) {
        mDum->addOutOfDialogHandler(resip::OPTIONS, prober);
    }
    mDum->setDialogDnsResultHandler(&mFailover);
    mDum->setInviteSessionHandlerSelector(&mInviteHandlers);
    mDum->setServerPagerMessageHandler(&mPagerHandlers);
    mDum->setClientPagerMessageHandler(&mPagerHandlers);
}

AccountStack::~AccountStack() {
    // Without run() there is nothing to unregister. After it, the reactor would otherwise keep a
    // pointer to a destroyed object. The body runs before the members are destroyed, so they are
    // still whole when the reactor lets go.
    if (mRuns) mAccount.phone()->getSdkReactor()->unregisterEventHandler(this);
}

// With the setting off or no IPv6 transport, `done` runs at once, before this call returns.
// Callers must be ready for that as well as for a later call.
void AccountStack::findNat64(std::function<void()> done) {
    if (!mAccount.getSettings().enableNat64Support || !mTransports.hasIpv6()) return done();
    // Ends the former lookup before the next one is built. Assignment alone would construct the
    // new one while the old still exists.
    mNat64Lookup.reset();
    mNat64Lookup = std::make_unique<Nat64Lookup>(mSip.dnsStub(), std::move(done));
}

// The prefix comes from the shared discovery, not from this account's lookup. The two conditions
// keep an account without NAT64 support from picking up a prefix found for another.
std::optional<resip::Nat64Prefix> AccountStack::nat64Prefix() const {
    if (!mAccount.getSettings().enableNat64Support || !mTransports.hasIpv6()) return std::nullopt;
    return resip::Nat64Discovery::known().prefix();
}

Data AccountStack::nat64Source() const {
    return nat64Prefix() ? Data(kNat64Source) : Data();
}

// Looks again if a prefix is in use or the last discovery timed out. A discovery that ended
// without a prefix is left alone. After a timeout without an IPv6 transport, findNat64() calls
// back at once, and the messages are decorated without a prefix.
void AccountStack::findNat64Anew() {
    const bool isUnknown =
        mAccount.getSettings().enableNat64Support && resip::isDns64DiscoveryTimedOut();
    if (!nat64Prefix() && !isUnknown) return;
    // Both checks above must come first, since they read what this clears.
    resip::resetDns64PrefixCache();
    findNat64([this] { decorateMessages(); });
}

void AccountStack::overrideContactBehindNat64(const resip::Tuple& server) {
    const auto prefix = nat64Prefix();
    if (!prefix || !prefix->matches(server)) {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "Contact has not been found, atleast unset the override host and port to prevent "
               "use of stale local contacts");
        // An override set for an earlier server would otherwise stay in the profile.
        return profile()->unsetOverrideHostAndPort();
    }
    resip::Uri uri;
    uri.setHost(kNat64Source);
    uri.setPort(kNat64Port);
    uri.setFlag("addTransport");
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT, "setOverrideHostAndPort for NAT64 to " << uri);
    profile()->setOverrideHostAndPort(uri);
}

// The alias goes before NAT64: if it applies, `nat64` stays empty even when a prefix is known.
// Over UDP the alias is ignored, so the prefix is looked at. A decorator is installed even if
// neither applies, which replaces the former one. It holds a copy of the prefix, so a change of
// prefix needs another call.
void AccountStack::decorateMessages() {
    const bool usesAlias =
        mAccount.usesAlias() && mAccount.getSettings().sipTransportType != SipAccountTransport_UDP;
    std::optional<ZMMessageDecorator::Nat64> nat64;
    if (usesAlias) {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::populateMasterProfile(): account: "
                   << mAccount.handle() << " useAlias driving outbound decorator");
    } else if (const auto prefix = nat64Prefix()) {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::setMessageDecoratorForNAT64IfRequired(): NAT64 driving outbound "
               "decorator for host "
                   << kNat64Source);
        nat64 = ZMMessageDecorator::Nat64{*prefix, kNat64Source, kNat64Port};
    }
    profile()->setOutboundDecorator(std::make_shared<ZMMessageDecorator>(usesAlias, nat64));
}

Account& AccountStack::account() const noexcept {
    return mAccount;
}

void AccountStack::run() {
    // Tells the destructor that there is a registration to undo.
    mRuns = true;
    mAccount.phone()->getSdkReactor()->registerEventHandler(this);
}

// The stack goes first, as it produces the messages that the loop then drains. Exceptions end here
// and do not reach the reactor. One thrown while a message is handled leaves the rest of the queue
// for the next round.
void AccountStack::process(resip::FdSet& fds) {
    try {
        mSip.process(fds);
        while (mDum->hasMessages()) {
            // Made anew in each pass, so it lasts for one step of the usage manager and not for
            // the whole queue.
            const EventCause cause;  // the backlog knows it
            mDum->process();
        }
    } catch (const resip::BaseException& error) {
        LOG_AT(Err, LogSubsystem::SIP_ACCOUNT,
               "Caught a resip::BaseException: " << error << " mHandle=" << mAccount.handle());
    } catch (const std::exception& error) {
        LOG_AT(Err, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::process -- Caught an unknown exception: "
                   << error.what() << " mHandle=" << mAccount.handle());
    }
}

// Queued messages ask for another round at once. If process() broke off with two messages left,
// this gives 0 rather than the time of the stack's next timer.
std::uint32_t AccountStack::timeTillNext() {
    return mDum->hasMessages() ? 0 : mSip.getTimeTillNextProcessMS();
}

void AccountStack::freezeDns() {
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT, "Freezing SIP DNS cache");
    // unfreezeDns() must use the same key, or it would not name this freeze.
    mSip.dnsStub()->freezeCache(kFreezeKey);
}

void AccountStack::unfreezeDns() {
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT, "Un-freezing SIP DNS cache");
    mSip.dnsStub()->unfreezeCache(kFreezeKey);
}

// With `keepCache` only the servers are read anew. Without it the cache is cleared before the new
// setup is tried, so the cached answers are gone even if that setup fails and the old servers
// remain.
void AccountStack::resetDns(bool keepCache) {
    if (!keepCache) mSip.clearDnsCache();
    try {
        mSip.dnsStub()->reInit(dnsSettingsOf(mAccount.getSettings()), !keepCache);
    } catch (const resip::BaseException& error) {
        // The old servers stay in use; the next failure or network change tries again.
        LOG_AT(Err, LogSubsystem::SIP_ACCOUNT,
               "DNS cannot be set up anew: " << error << " mHandle=" << mAccount.handle());
    }
}

// Sends an OPTIONS request to one particular server and returns its Call-ID, by which the caller
// can recognize the answer. `mark` is an extra header that labels the request. By the rules of
// SIP, a `maxForwards` of 0 keeps a proxy from passing it on.
Data AccountStack::probe(const resip::Tuple& server, resip::ExtensionHeader mark,
                         std::uint32_t maxForwards) {
    resip::Uri uri;
    // Port 5060 is left out of the URI, while 5070, or 5061 for TLS, is written into it.
    uri.setHost(server.addressText());
    // Without it a server on a port of its own would pass the request on, to nobody.
    if (server.getPort() != kSipPort) uri.setPort(server.getPort());
    const auto request = mDum->makeOutOfDialogRequest(resip::NameAddr(uri), resip::OPTIONS);
    request->header(resip::h_MaxForwards).setNumber(maxForwards);
    request->addHeader(mark, "0");
    // Sends the request to exactly this address and transport, instead of to wherever the URI
    // would resolve.
    request->setForceTarget(server);
    const Data callId(request->header(resip::h_CallID).value());
    mDum->send(request);
    return callId;
}

void AccountStack::forgetCredentials() {
    const auto& registration = mAccount.registration()->handle();
    // The credentials are kept by dialog set, which is reached through the registration's handle.
    // With an invalid handle there is no such id to ask for, and nothing is cleared.
    if (registration.isValid()) mAuth->clearState(registration->getAppDialogSet()->dialogSetId());
}

void AccountStack::onStatus(SipAccountStatusChangedEvent::Status status) {
    mPing.onStatus(status);
    mFailover.onStatus(status);
}

// Describes the latest connection the security object has recorded, which need not be the one to
// the registrar. Without a security object the fields keep their defaults.
SipTLSConnectionInfo AccountStack::tlsInfo() const {
    SipTLSConnectionInfo info;
    if (!mSip.security()) return info;
    const resip::TlsConnectionInfo& last = mSip.security()->lastConnection();
    info.certificateStatus = last.certificateStatus;
    info.issuer = last.issuer;
    info.server = last.server;
    for (const Data& name : last.peerNames) info.peerNames.push_back(name);
    info.protocol = last.protocol;
    info.cipher = last.cipher;
    info.compression = last.compression;
    info.publicKey = last.publicKey;
    // Derived from the protocol's name: "TLSv1.3" becomes TLS_V1_3, and an unknown name SSL_NONE
    // while `protocol` still holds the text.
    info.sslVersion = sslVersionFromProtocolName(last.protocol);
    return info;
}

// Taken from the default From of the master profile, without its port: an address with port 5070
// gives just user and host.
Data AccountStack::addressOfRecord() const {
    return mDum->getMasterProfile()->getDefaultFrom().uri().getAorNoPort();
}

}  // namespace SipAccount
}  // namespace Orvane
