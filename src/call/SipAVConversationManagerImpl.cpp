/*
 * Keeps the call settings of one account and builds its conversation manager when the account's
 * handlers are added, to drop it again at shutdown. Whether that bridge exists is what the other
 * methods go by: settings are stored in any case and passed on if it is there, and the account's
 * callbacks are forwarded to it. The count of calls holds up disabling: canDisable keeps the
 * disabler while there are calls, and onCallEnded lets go of it when the count is back at zero.
 */
#include "SipAVConversationManagerImpl.h"

#include <orvane/NetworkChangeManager.h>

#include "CallProfile.h"
#include "account/AppDialogSetFactory.h"
#include "base/Random.h"
#include "media/devices/MediaManagerInterface.h"
#include "media/stack/MediaStackImpl.h"
#include "sip/dialog/Profile.h"
#include "sip/message/PidfLo.h"
#include "sip/message/SipHelpers.h"

namespace Orvane {
namespace SipConversation {
namespace {

using resip::SipMessage;

/// Takes what no other feature claims, but no subscription.
class MyAppDialogFactoryDelegate final : public SipAccount::AppDialogFactoryDelegate {
public:
    explicit MyAppDialogFactoryDelegate(const SipAVConversationManagerImpl& calls)
        : mCalls(calls) {}
    bool isMyMessage(const SipMessage& request) override {
        // The bridge is asked for anew with each request, since it comes with addHandlers and goes
        // with onAccountShutdown, while this delegate stays the same.
        return mCalls.bridge() && request.method() != resip::SUBSCRIBE;
    }
    std::unique_ptr<resip::AppDialogSet> createAppDialogSet(resip::DialogUsageManager&,
                                                            const SipMessage& request) override {
        // No check here: this counts on isMyMessage having just said yes, which it does only with
        // a bridge.
        return mCalls.bridge()->createAppDialogSet(request);
    }

private:
    const SipAVConversationManagerImpl& mCalls;
};

}  // namespace

SipAVConversationManagerImpl::SipAVConversationManagerImpl(
    SipAVConversationManagerInterface* module, SipAccount::Account& account)
    : FeatureEngine(module, account),
      mNetwork(NetworkChangeManager::getInterface(account.phone())) {}

SipAVConversationManagerImpl::~SipAVConversationManagerImpl() {
    // The same teardown as at a shutdown, for an engine that goes while its bridge still stands.
    // Called from a destructor, the virtual method is the one of this class.
    if (mBridge) onAccountShutdown();
    if (mCallsInProgress == 0) return;
    LOG_AT(Err, LogSubsystem::SIP_CALL,
           "SipAVConversationManagerImpl::~SipAVConversationManagerImpl ending with non-zero call "
           "count, mCallsInProgress="
               << mCallsInProgress);
}

SipConversationHandle SipAVConversationManagerImpl::nextHandle() {
    return SipAVConversationManagerInterface::nextHandle();
}

// ---- Settings

const SipConversationSettings& SipAVConversationManagerImpl::settings() const {
    // A network without settings of its own gets those of TransportNone. With entries for
    // TransportNone and one other network, a third network falls back to the first. The at() finds
    // its entry because the map starts with it and nothing here erases it.
    const auto entry = mSettings.find(mNetwork->networkTransport());
    return entry == mSettings.end() ? mSettings.at(TransportNone) : entry->second;
}

void SipAVConversationManagerImpl::setDefaultSettings(const SipConversationSettings& settings,
                                                      NetworkTransport transport) {
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           "SipAVConversationManagerImpl::setDefaultSettings (account handle="
               << mAccount.handle() << "): " << InLines(settings)
               << "\nNetworkTransport: " << transport);
    // Stored before the bridge hears of it, as fillProfile reads from this map. The ports below
    // come from these settings even if they are for another network than the present one; the rest
    // of the profile goes by settings().
    mSettings[transport] = settings;
    mLatest = transport;
    if (!mBridge) return;
    mUserAgent->setPortRanges(settings);
    mBridge->updateProfile();
    findStunServer();
}

void SipAVConversationManagerImpl::setAnswerMode(const AnswerModeSettings& mode,
                                                 NetworkTransport transport) {
    // Changes an entry but does not make one: a network that still lives on the fallback keeps
    // doing so.
    const auto entry = mSettings.find(transport);
    if (entry == mSettings.end()) {
        LOG_AT(Debug, LogSubsystem::SIP_CALL,
               "SipAVConversationManagerImpl::setAnswerMode(): no conversation settings found for "
               "transport: "
                   << transport);
        return;
    }
    // Goes the whole way through setDefaultSettings with a copy, so that a live bridge learns of
    // the mode. That also makes this transport the latest, whose ports count.
    SipConversationSettings settings = entry->second;
    settings.answerMode = mode;
    setDefaultSettings(settings, transport);
}

void SipAVConversationManagerImpl::setVideoNackEnabled(bool enabled) {
    mVideoNackEnabled = enabled;
    if (mBridge) mBridge->updateProfile();
}

void SipAVConversationManagerImpl::fillProfile(recon::ConversationProfile& profile) const {
    fillCallProfile(profile, mAccount,
                    {settings(), mOverrideSourceIp, mStunServer, mDtmfPreference.wantsRtpEvents(),
                     mVideoNackEnabled, mDtlsSrtpEnabled});
}

// ---- With the account

void SipAVConversationManagerImpl::adornMasterProfile(resip::MasterProfile& profile) {
    for (const resip::MethodTypes method :
         {resip::INVITE, resip::ACK, resip::CANCEL, resip::BYE, resip::REFER, resip::INFO,
          resip::NOTIFY, resip::OPTIONS}) {
        profile.addSupportedMethod(method);
    }
    profile.addSupportedMimeType(resip::OPTIONS, resip::Mime("application", "sdp"));
    // Read once, from the settings for the network at this moment. PrackMode_Required gives 3 for
    // calls we make and 0 for calls we take; PrackMode_SupportUasAndUac gives 2 for both;
    // PrackMode_Disabled gives 0 for both and leaves UPDATE and PRACK out of the supported
    // methods.
    const PrackMode prack = settings().prackMode;
    if (prack != PrackMode_Disabled) {
        profile.addSupportedMethod(resip::UPDATE);
        profile.addSupportedMethod(resip::PRACK);
    }
    // 0: never; 2: offered; 3: wanted.
    profile.setUacReliableProvisionalMode(prack == PrackMode_Disabled   ? 0
                                          : prack == PrackMode_Required ? 3
                                                                        : 2);
    profile.setUasReliableProvisionalMode(prack == PrackMode_SupportUasAndUac ? 2 : 0);
}

void SipAVConversationManagerImpl::registerSdkDialogSetFactory(
    SipAccount::AppDialogSetFactory& factory) {
    factory.addDelegate(std::make_shared<MyAppDialogFactoryDelegate>(*this), true);
}

void SipAVConversationManagerImpl::addHandlers(
    const std::shared_ptr<resip::DialogUsageManager>& dum, const std::string& overrideSourceIp) {
    FeatureEngine::addHandlers(dum, overrideSourceIp);
    // Without a module there is no media manager to ask, so no bridge is built and the account
    // goes on as one without calls.
    if (!mModule) return;
    mOverrideSourceIp = overrideSourceIp;
    Media::MediaManagerInterface& media = mModule->media();
    media.ensureStarted();
    // The user agent comes first and gets its ports at once, because the bridge is built on a
    // reference to it. The at() below holds even if the application has set nothing: mLatest
    // starts as TransportNone, which has an entry.
    mUserAgent = std::make_unique<ReconUserAgent>(mAccount, dum, media.getMediaStackPtr());
    mUserAgent->setPortRanges(mSettings.at(mLatest));
    mBridge = std::make_unique<ReconConversationManagerImpl>(*this, *mUserAgent,
                                                             media.getMediaStackPtr());
    mAccount.setDefaultInviteHandler(mBridge.get());
}

void SipAVConversationManagerImpl::onRegistrationSuccess(
    const SipAccount::SipRegistrationSuccessEvent& event) {
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           "onRegistrationSuccess - updateConversationProfileLocalIp for best route to server: "
               << event.server << " localContact: " << event.localContact
               << " overrideSourceIpForNAT64: " << event.overrideSourceIp
               << " binding-populated: " << !event.localContact.uri().host().empty()
               << " ignore-binding: " << mIgnoresBinding);
    if (!mBridge) return;
    // Set before the bridge is told, since fillProfile hands this address on. The STUN server is
    // looked up again because the present network, and with it the settings, may be another one
    // now.
    mOverrideSourceIp = event.overrideSourceIp;
    mBridge->onRegistered(event);
    findStunServer();
}

void SipAVConversationManagerImpl::findStunServer() {
    if (settings().natTraversalServerSource != NatTraversalServerSource_SRV) return;
    // The answer may come when the account is disabled, hence the second look at the bridge. An
    // empty answer is stored as well and replaces a server found earlier.
    mAccount.getStunServerFromSrv([this](const StunClient::Server& server) {
        mStunServer = server;
        LOG_AT(Debug, LogSubsystem::SIP_CALL,
               "NatTraversalServerSource_SRV discovery "
                   << (server.host.empty() ? "no results" : "success"));
        if (mBridge) mBridge->updateProfile();
    });
}

void SipAVConversationManagerImpl::onRedirectReceived(const SipMessage& response,
                                                      resip::AppDialogSetHandle dialogs) {
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           "onRedirectReceived(AppDialogSetHandle): " << dialogs.getId());
    if (mBridge) mBridge->onRedirectReceived(dialogs, response);
}

bool SipAVConversationManagerImpl::onTryingNextTarget(const resip::NameAddr& target, SipMessage&,
                                                      resip::AppDialogSetHandle dialogs) {
    // The bridge is merely informed: its view does not change the result, which is true without a
    // bridge too.
    if (mBridge) mBridge->onTryingNextTarget(dialogs, target);
    return true;
}

void SipAVConversationManagerImpl::onDumBeingDestroyed() {
    // Calls are ended while the bridge still stands; dropping it is left to onAccountShutdown.
    if (mBridge) mBridge->endCalls();
    FeatureEngine::onDumBeingDestroyed();
}

void SipAVConversationManagerImpl::onAccountShutdown() {
    // The bridge goes before the user agent it refers to. The STUN server is forgotten, so the
    // next enable does not start with one from the last.
    mBridge.reset();
    mUserAgent.reset();
    mStunServer = {};
}

// ---- How many there are

void SipAVConversationManagerImpl::countStartCall() {
    if (mModule) mModule->addCalls(1);
    // The account hears of the first call alone: with two calls started in a row the count goes to
    // 1, which is told, and then to 2, which is not.
    if (++mCallsInProgress == 1) mAccount.newCallStarted();
}

void SipAVConversationManagerImpl::countEndCall() {
    if (mModule) mModule->addCalls(-1);
    // Says nothing to the account yet. That is left to onCallEnded, which has to come after this,
    // or it would still find the call counted.
    --mCallsInProgress;
}

void SipAVConversationManagerImpl::onCallEnded() {
    // Of two calls, the first to end leaves the count at 1 and returns here; the second brings it
    // to 0 and goes on.
    if (mCallsInProgress > 0) return;
    mAccount.allCallsEnded();
    mDisabler.reset();  // may end the account
}

bool SipAVConversationManagerImpl::canDisable(
    const std::shared_ptr<SipAccount::SipAccountImplDisabler>& disabler) {
    if (mCallsInProgress == 0) return true;
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "SipAVConversationManagerImpl::canDisable requesting deferred disable, mCallsInProgress="
               << mCallsInProgress);
    // Kept until onCallEnded finds no more calls. Asked again meanwhile, it keeps the newer
    // disabler in place of the older.
    mDisabler = disabler;
    return false;
}

// ---- What goes out

void SipAVConversationManagerImpl::adorn(SipConversationHandle call, SipMessage& message) {
    // Spares the work of preparing an event when no handler would see it.
    if (!mModule || !mModule->hasAdornmentHandler(mAccount.handle())) return;
    mAccount.adorn(message, [&](SipAccount::SipAccountAdornmentEvent& event) {
        event.method = message.header(resip::h_CSeq).methodText();
        // A response has no request line, so its event keeps an empty target.
        if (message.isRequest()) event.target = message.header(resip::h_RequestLine).uri().text();
        mModule->adorn(mAccount.handle(), call, event);
    });
}

void SipAVConversationManagerImpl::addLocation(SipMessage& invite, const Geolocation& location,
                                               bool isAnonymous) const {
    constexpr resip::ExtensionHeader kGeolocation{"Geolocation"};
    const SipAccount::SipAccountSettings& settings = mAccount.getSettings();
    const resip::Data domain = isAnonymous ? "anonymous.invalid" : settings.domain.view();
    const resip::Data user = isAnonymous ? "anonymous" : settings.username.view();
    resip::PidfLo body("pres:" + user + "@" + domain, location.latitude, location.longitude);
    const resip::Data id = resip::Random::cryptoHex(6) + "@" + domain;
    // Body and header must carry the same id for the receiver to match them. An id x@d becomes
    // <x@d> in the body and <cid:x@d> in the header. A Geolocation header that is already there
    // stays as it is, though the body is added all the same.
    body.contentId = "<" + id + ">";
    SipHelpers::addContentsToMessage(invite, body);
    if (!invite.exists(kGeolocation)) invite.setHeader(kGeolocation, "<cid:" + id + ">");
}

}  // namespace SipConversation
}  // namespace Orvane
