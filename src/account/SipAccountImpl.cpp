/*
 * Runs one SIP account through its life. Settings wait in mConfigured until applySettings() puts
 * them into force, with a restart where one is needed. enable() builds the stack, start() hangs
 * the registration and the features on it, and beginRegistration() sets the registration going.
 * The end has two steps: beginShutdown() asks the registration and the dialog layer to finish, and
 * finishShutdown() frees the stack when that is done or the timer runs out. mState tells how far
 * this has come, and mAfterShutdown what follows: rest, a new start or deletion.
 */
#include "SipAccountImpl.h"

#include <orvane/IpHelpers.h>
#include <orvane/Result.h>

#include "AccountLog.h"
#include "AccountProfile.h"
#include "AccountRecords.h"
#include "AppDialogSetFactory.h"
#include "SettingsChange.h"
#include "SettingsCheck.h"
#include "SipAccountImplDisabler.h"
#include "sip/message/SipHelpers.h"

namespace Orvane {
namespace SipAccount {

using resip::SipMessage;
using Status = SipAccountStatusChangedEvent;

namespace {

constexpr int kSuccess = 0;

// How long the dialog layer may take to finish before the stack is freed regardless.
constexpr std::uint32_t kShutdownPatienceMs = 5000;

/// A server that has said nothing yet may not be the right one: new settings shall not wait for it.
constexpr std::uint32_t kRestartPatienceMs = 1000;

template <typename Map>
const SipAccountSettings* settingsFor(const Map& map, NetworkTransport network) {
    // Settings made for this very network win, then the default ones under TransportNone. With
    // entries for TransportNone and TransportWiFi, a third network gets the default. Null means
    // that not even a default exists. The pointer leads into the map and is good as long as the
    // entry is.
    auto entry = map.find(network);
    if (entry == map.end()) entry = map.find(TransportNone);
    return entry == map.end() ? nullptr : &entry->second;
}

/// The tunnel carries datagrams to a server that registers its accounts by itself.
void correctSettingsForMarvoltTunnel(SipAccountSettings& settings) {
    // Corrects in place and before applySettings() compares, so that the settings compared, kept
    // and reported are the ones really used.
    const TunnelConfig& tunnel = settings.tunnelConfig;
    if (!tunnel.useTunnel || tunnel.tunnelType != TunnelType_MarvoltTunnel) return;
    if (settings.sipTransportType != SipAccountTransport_UDP) {
        LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
               "Marvolt Tunnel only support sipTransportType with value SipAccountTransport_UDP. "
               "Auto correcting this");
        settings.sipTransportType = SipAccountTransport_UDP;
    }
    if (settings.useRegistrar) {
        LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
               "Marvolt Tunnel only support useRegistrar = false. Auto correcting this");
        settings.useRegistrar = false;
    }
}

}  // namespace

std::ostream& operator<<(std::ostream& out, Restriction restriction) {
    switch (restriction) {
        case Restriction::UserDisabledRestriction:
            return out << "UserDisabledRestriction";
        case Restriction::NetworkRestriction:
            return out << "NetworkRestriction";
        case Restriction::BackgroundingRestriction:
            return out << "BackgroundingRestriction";
        case Restriction::AppDisabledRestriction:
            return out << "AppDisabledRestriction";
    }
    return out << "Unknown!";
}

SipAccountImpl::SipAccountImpl(SipAccountHandle handle, const resip::Data& instanceId,
                               SipAccountOwner* owner, PhoneInterface* phone)
    : mPhone(phone),
      mNetwork(NetworkChangeManager::getInterface(phone)),
      mOwner(owner),
      mHandle(handle),
      mInstanceId(instanceId),
      mShutdownTimer(phone->getSdkReactor()) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::SipAccountImpl(): Constructor: " << this << " mHandle: " << mHandle
                                                             << " mInterface: " << mOwner
                                                             << " mPhone: " << mPhone);
}

SipAccountImpl::~SipAccountImpl() {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::~SipAccountImpl(): Destructor: " << this << " mHandle: " << mHandle
                                                             << " mInterface: " << mOwner
                                                             << " mPhone: " << mPhone);
    // Features may still hold copies of the disabler, which must not reach for an account that is
    // gone.
    if (const auto disabler = mDisabler.lock()) disabler->detach();
    // Must come before the forced shutdown: finishShutdown() would otherwise enable the dying
    // account again, or ask for its release a second time.
    mAfterShutdown = AfterShutdown::Stay;
    if (!isShutDown()) forceShutDown();
    forEachFeature(&SipAccountAwareFeature::release);
    if (mOwner) mOwner->accountDestroyed(mHandle);
}

// ---- Settings

void SipAccountImpl::configure(NetworkTransport network, const SipAccountSettings& settings) {
    // Takes effect with the next applySettings(); until then a second call for the same network
    // replaces the first.
    mConfigured[network] = settings;
}

int SipAccountImpl::applySettings() {
    // The default is what settingsFor() falls back on. Without it, the result that is dereferenced
    // below could be null.
    if (!mConfigured.contains(TransportNone)) {
        fireError("you must call configureDefaultAccountSettings() before applySettings()");
        return kFailed;
    }
    const SslCipherOptions ciphers = mPhone->sslCipherOptions();
    for (auto& [network, settings] : mConfigured) {
        // Open choices are filled in from the phone's options first. The comparison below then
        // sees the concrete version and ciphers, and a change of the phone's options counts as a
        // change of settings.
        if (settings.sslVersion == TLS_DEFAULT) {
            settings.sslVersion =
                static_cast<SSLVersion>(ciphers.getTLSVersion(SslCipherUsage_SIP));
        }
        if (settings.cipherSuite.empty()) {
            settings.cipherSuite = ciphers.getCiphers(SslCipherUsage_SIP);
        }
        correctSettingsForMarvoltTunnel(settings);
    }
    const NetworkTransport network = networkTransport();
    const SipAccountSettings& next = *settingsFor(mConfigured, network);
    // On the first call there are no settings in force yet. An empty default gives getSettings()
    // something to compare with; an entry that exists is left as it is.
    mSettings.try_emplace(TransportNone);
    // An account that is enabled but not in service may be so because of its settings, so here a
    // difference that would not otherwise need a restart is worth one. During calls that restart
    // waits for allCallsEnded(), whereas one that needsRestart() demands does not wait.
    const bool mayHelp = isEnabled() && !isInService() && !isSame(getSettings(), next);
    if (mayHelp && hasCalls()) mRestartsAfterCalls = true;
    if (needsRestart(getSettings(), next) || (mayHelp && !hasCalls())) {
        LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
               "SipAccountSettings for transport " << network << ", mHandle=" << mHandle << ":"
                                                   << InLines(next));
        if (isEnabled()) {
            LOG_AT(
                Info, LogSubsystem::SIP_ACCOUNT,
                "SipAccountImpl::applySettings is about to call SipAccountImpl::disable() mHandle="
                    << mHandle);
            // Runs while the old settings are still in force, since the shutdown has to end what
            // was begun with them. The new start comes from finishShutdown(), which finds the new
            // ones.
            restart();
        }
    }
    // Leaves mConfigured empty, so the default settings must be configured again before the next
    // applySettings().
    mSettings = std::exchange(mConfigured, {});
    // The new settings may have another source address, and that decides whether the account can
    // do without a network.
    if (network == TransportNone) onNoNetwork();
    // Asked afresh, since the steps above may have begun a shutdown or started the account.
    if (isEnabled()) {
        renewCertificate();
        mStack->onStatus(mLastStatus);  // it may have to ping the server now
    }

    const SipAccountConfiguredEvent event{network, mSettings};
    if (mOwner) mOwner->notifyAccountConfigured(mHandle, event);
    fireInternal("SipAccountHandlerInternal::onAccountConfigured",
                 &SipAccountHandlerInternal::onAccountConfigured, event);
    return kSuccess;
}

/// Offices renew certificates before they expire, while the account is registered.
void SipAccountImpl::renewCertificate() {
    try {
        mStack->transports().setCertificate(getSettings());
    } catch (const resip::BaseException& error) {
        // A certificate that cannot be used is reported, but it neither ends the account nor stops
        // applySettings() halfway.
        fireError(error.message().c_str());
    }
}

const SipAccountSettings& SipAccountImpl::getSettings() const {
    static const SipAccountSettings none;
    // The choice follows the network of the moment, so two calls can give different settings. The
    // reference leads into mSettings: do not keep it across applySettings().
    if (const auto* settings = settingsFor(mSettings, networkTransport())) return *settings;
    LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::getSettings() called but settings not setup yet (perhaps account not "
           "initialized?");
    return none;
}

// ---- Restrictions

void SipAccountImpl::addRestriction(Restriction restriction, bool force) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::addRestriction mHandle=" << mHandle << " " << restriction << " : "
                                                     << force);
    // Noted even when the disable is put off or forced, so that enable() refuses from now on.
    const bool isNew = mRestrictions.insert(restriction).second;
    if (force) {
        LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "SipAccountImpl::addRestriction forcing disable");
        disable(true);
        return;
    }
    // A restriction that was there before has had its disable already, or a feature is still
    // delaying it.
    if (!isNew || isDisabling()) return;

    auto disabler = mDisabler.lock();
    // The account holds the disabler weakly: it lives as long as a feature keeps a copy. A further
    // restriction meanwhile hands out the same one, so that one disable is pending and not two.
    if (!disabler) {
        disabler = std::make_shared<SipAccountImplDisabler>(*this);
        mDisabler = disabler;
    }
    // Goes through a copy, since a feature may detach itself while it is asked. The first one that
    // refuses ends the round, and those after it are not asked now.
    for (SipAccountAwareFeature* feature : std::vector(mFeatures)) {
        if (feature->canDisable(disabler)) continue;
        LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::addRestriction deferring disable for " << disabler.use_count() - 1
                                                                       << " module(s)");
        return;
    }
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::addRestriction is about to call SipAccountImpl::disable()");
    // Nobody objected, so the disable happens right here; the disabler is cut off first, lest its
    // end bring about another.
    disabler->detach();
    mDisabler.reset();
    // Features hear of the change while the account is still up, and learn that it will answer by
    // disabling itself.
    if (restriction == Restriction::NetworkRestriction) {
        forEachFeature(&SipAccountAwareFeature::onAccountNetworkChangeInitiated,
                       SipNetworkChangeInitiatedEvent{networkTransport(), true});
    }
    disable(false);
}

void SipAccountImpl::removeRestriction(Restriction restriction, bool enableWhenClear) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::removeRestriction mHandle=" << mHandle << " " << restriction);
    if (!mRestrictions.erase(restriction)) {
        LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::removeRestriction mHandle="
                   << mHandle << " tried to remove account restriction " << restriction
                   << " but it doesn't exist");
        return;
    }
    // The last restriction to go is the one that enables: if the network returns while the user's
    // own restriction stands, the account stays down.
    if (!enableWhenClear || isEnabled() || isRestricted()) return;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::removeRestriction mHandle="
               << mHandle << " is about to call SipAccountImpl::enable()");
    enable();
}

void SipAccountImpl::onNoNetwork() {
    // An account that is bound to loopback works without a network, so a restriction left from
    // earlier settings is lifted.
    if (needsNetwork()) {
        addRestriction(Restriction::NetworkRestriction, false);
    } else {
        removeRestriction(Restriction::NetworkRestriction, true);
    }
}

void SipAccountImpl::setNetworkRestricted(NetworkTransport network, bool restricted) {
    if (restricted) {
        mRestrictedNetworks.insert(network);
    } else {
        mRestrictedNetworks.erase(network);
    }
}

NetworkTransport SipAccountImpl::networkTransport() const {
    return mNetwork->networkTransport();
}

/// Who sends from 127.0.0.1 talks to this machine alone.
bool SipAccountImpl::needsNetwork() const {
    const auto source = resip::GenericIPAddress::parse(getSettings().sourceAddress.view());
    // A source address that is missing or cannot be read counts as needing a network.
    return !source || !source->isLoopback();
}

Status::Reason SipAccountImpl::networkStatusReason() const {
    const NetworkTransport network = networkTransport();
    // Looked at first, since having no network explains more than a ban on one.
    if (network == TransportNone && needsNetwork()) return Status::Reason_No_Network;
    return isNetworkRestricted(network) ? Status::Reason_Restricted_Network : Status::Reason_None;
}

const char* SipAccountImpl::networkObstacle() const {
    if (!mRestrictions.contains(Restriction::NetworkRestriction)) return nullptr;
    return networkTransport() == TransportNone ? "There is no network"
                                               : "The account must not use this network";
}

// ---- Life

int SipAccountImpl::enable() {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "SipAccountImpl::enable() mHandle=" << mHandle);
    if (isDisabling()) {
        LOG_AT(Err, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::enable called while disable in progress.  Queuing re-enable.");
        // The old stack is still there, so the wish is kept for finishShutdown(). A queued
        // deletion is stronger and stays. The success returned here means queued, not enabled.
        if (mAfterShutdown == AfterShutdown::Stay) mAfterShutdown = AfterShutdown::Enable;
        return kSuccess;
    }
    if (isEnabled()) return kSuccess;
    if (isRestricted()) {
        // Whoever disabled the account by hand needs no status for it; for other restrictions the
        // application is told that the account is unregistered, with the reason if the network is
        // to blame.
        if (!mRestrictions.contains(Restriction::UserDisabledRestriction)) {
            fireStatus(makeStatus(Status::Status_Unregistered, networkStatusReason()));
        }
        return kFailed;
    }
    PhoneInterface::logBuildInfo();
    if (mOwner) mOwner->notifyAccountPreEnabled(mHandle, {});
    mState = State::Enabled;
    mHasFailedToStart = false;
    // Work put off until the end of calls belonged to the previous stack; the new one starts with
    // fresh lookups and the present settings.
    mResetsDnsAfterCalls = false;
    mRestartsAfterCalls = false;

    fireStatus(makeStatus(Status::Status_Registering));

    // For the whole process: the account that is enabled last decides.
    resip::Uri::resetUserEscaping();
    for (const char c : getSettings().otherNonEscapedCharsInUri) {
        resip::Uri::setUserCharNotEscaped(c);
    }

    std::unique_ptr<resip::BaseSecurity> security;
    try {
        // Has a try block of its own because a failure here is reported as unregistered, while one
        // in the block below is reported as a failure.
        security = AccountStack::makeSecurity(*this, {mCertificateSources, mCertificateFolder});
    } catch (const std::exception& error) {
        return failToStart("SipAccountImpl::enable: runtime error exception: ", error,
                           Status::Status_Unregistered);
    }
    try {
        // Settings that no message could carry are refused before a transport is opened.
        requireWritable(getSettings());
        mStack = std::make_unique<AccountStack>(*this, std::move(security));
        fillProfile();
    } catch (const resip::Transport::Exception& error) {
        // This handler must stand before the general one, which would otherwise take its
        // exceptions too.
        return failToStart("enable(): Error initializing transports: ", error,
                           Status::Status_Failure);
    } catch (const std::exception& error) {
        return failToStart("SipAccountImpl::enable: runtime error exception: ", error,
                           Status::Status_Failure);
    }
    start();
    return kSuccess;
}

int SipAccountImpl::failToStart(const char* what, const std::exception& why,
                                Status::Status status) {
    LOG_AT(Err, LogSubsystem::SIP_ACCOUNT, what << why.what() << " mHandle=" << mHandle);
    // Goes straight back without finishShutdown(), since neither the registration nor the handlers
    // of the features have been set up at this point. The state is set before the events, so that
    // whoever asks on hearing them finds the account down.
    mState = State::Released;
    mHasFailedToStart = true;
    mStack.reset();
    // The application has no use for our files and lines.
    const auto* const ours = dynamic_cast<const resip::BaseException*>(&why);
    // The error goes out before the status, so the cause is known when the status changes.
    fireError(ours ? ours->message().c_str() : why.what());
    fireStatus(makeStatus(status));
    return kFailed;
}

void SipAccountImpl::start() {
    // Registration and features are in place before run(), so that nothing which arrives finds its
    // handler absent.
    mRegistration = std::make_unique<AccountRegistration>(*mStack, *this);
    mStack->dum()->setClientRegistrationHandler(mRegistration.get());
    addFeatures();
    mStack->run();
    LOG_AT(
        Info, LogSubsystem::SIP_ACCOUNT,
        "SipAccountImpl::initRegistration(): mHandle=" << mHandle << " mEnabled=" << isEnabled());
    beginRegistration(false);
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "MasterProfile:" << InLines(*mStack->profile()));
    mPhone->getSdkReactor()->interrupt();
}

void SipAccountImpl::fillProfile() {
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT, "SipAccountImpl::populateMasterProfile()");
    const auto profile = mStack->profile();
    fillMasterProfile(*profile, getSettings(), mInstanceId, mRinstance);
    // Features add to what the settings have put in, so they come second. The names of the server
    // are read last, from the finished profile.
    forEachFeature(&SipAccountAwareFeature::adornMasterProfile, *profile);
    mStack->serverHosts().setNames(*profile);
}

void SipAccountImpl::beginRegistration(bool isForNetworkChange) {
    mStack->findNat64([=, this] {
        // The search for the prefix may answer after enable() has returned, so the state has to be
        // checked here and not before.
        if (!isEnabled()) return;  // it has ended meanwhile
        mStack->decorateMessages();
        if (getSettings().useRegistrar) {
            mRegistration->begin(isForNetworkChange ? expiryAfterNetworkChanges() : 0);
        } else {
            mRegistration->beginWithoutRegistrar();
        }
    });
}

void SipAccountImpl::addFeatures() {
    forEachFeature(&SipAccountAwareFeature::registerSdkPagerMessageHandler,
                   mStack->pagerHandlers());
    auto factory = std::make_unique<AppDialogSetFactory>(mStack->backlog());
    // Features fill the factory while it is still ours; the next line gives it to the dialog
    // layer.
    forEachFeature(&SipAccountAwareFeature::registerSdkDialogSetFactory, *factory);
    mStack->dum()->setAppDialogSetFactory(std::move(factory));
    forEachFeature(&SipAccountAwareFeature::addHandlers, mStack->dum(),
                   std::string(mStack->nat64Source()));
}

int SipAccountImpl::disable(bool force) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::disable(" << force << ") mHandle=" << mHandle);
    if (mAfterShutdown == AfterShutdown::Enable) {
        LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
               "SipAccountImpl::disable canceling queued re-enable");
        // Must stand before the check below, since a new start can be queued precisely while the
        // account is no longer enabled. A queued deletion is kept.
        mAfterShutdown = AfterShutdown::Stay;
    }
    if (!isEnabled()) return kSuccess;
    beginShutdown();
    fireStatus(makeStatus(Status::Status_Unregistering));
    // There is nobody to unregister from, so the application need not wait for the final status.
    // finishShutdown() offers the same one again, and fireStatus() drops it as no change.
    if (!getSettings().useRegistrar) fireStatus(mFinalStatus);
    return kSuccess;
}

void SipAccountImpl::restart() {
    // Must be read before disable() changes the state.
    const bool isKnown = isInService();
    disable(false);
    // Must follow disable(), which would turn a queued start back into rest.
    mAfterShutdown = AfterShutdown::Enable;
    // Replaces the 5000 ms that beginShutdown() has just set by 1000 ms.
    if (!isKnown) awaitShutdown(kRestartPatienceMs);
}

void SipAccountImpl::beginShutdown() {
    // Set first, so that a feature which calls back from the steps below finds the account
    // disabling and cannot begin a second shutdown.
    mState = State::Disabling;
    // Holds unless onBindingsRemoved() brings a more exact status before the end.
    mFinalStatus = makeStatus(Status::Status_Unregistered);
    // Features must let go of the dialog layer before it begins to shut down.
    forEachFeature(&SipAccountAwareFeature::onDumBeingDestroyed);
    mStack->probes().cancel();
    mRegistration->end();
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "SipAccountImpl::disable initiating dum shutdown");
    mStack->dum()->shutdown(this);
    awaitShutdown(kShutdownPatienceMs);
}

void SipAccountImpl::awaitShutdown(std::uint32_t patienceMs) {
    mShutdownTimer.expires_from_now(patienceMs);
    mShutdownTimer.async_wait(this, 0, nullptr);
}

void SipAccountImpl::onBindingsRemoved(const SipAccountStatusChangedEvent& status) {
    // While disabling, the removal is the expected answer, and its status is merely kept for the
    // end. While enabled, it comes unasked and itself begins the shutdown.
    const bool isUnexpected = isEnabled();
    if (isUnexpected) beginShutdown();
    // Must follow beginShutdown(), which would overwrite it with the plain status.
    mFinalStatus = status;
    if (isUnexpected) fireStatus(status);
}

void SipAccountImpl::onDumCanBeDeleted() {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::onDumCanBeDeleted() mHandle=" << mHandle);
    // Later, since the dialog layer is still in the call; and not if the timer was faster.
    mPhone->getSdkReactor()->post(resip::makeReadCallback(
        +[](SipAccountImpl* account) {
            // Were the timer faster, the account could be enabled again by now, and its new stack
            // must survive this late call.
            if (account->isDisabling()) account->finishShutdown();
        },
        this));
}

void SipAccountImpl::onTimer(unsigned short, void*) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "onTimer(DISABLE_TIMER_ID) mHandle=" << mHandle);
    forceShutDown();
}

void SipAccountImpl::forceShutDown() {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "SipAccountImpl::forceShutDown() mHandle=" << mHandle);
    finishShutdown();
}

void SipAccountImpl::finishShutdown() {
    // The dialog layer, the timer and the destructor all lead here; the first one does the work.
    if (isShutDown()) return;
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "SipAccountImpl::deleteDum() mHandle=" << mHandle);
    if (isEnabled()) {  // and deleted by force
        // beginShutdown() has not run in this case, so its notice to the features and its final
        // status are made up for here.
        forEachFeature(&SipAccountAwareFeature::onDumBeingDestroyed);
        mFinalStatus = makeStatus(Status::Status_Unregistered);
    }
    mState = State::Released;
    mShutdownTimer.cancel();
    mStack->dum()->forceShutdown(this);
    // The registration was built on the stack and must go before it.
    mRegistration.reset();
    mStack.reset();
    mWhereabouts = {};
    forEachFeature(&SipAccountAwareFeature::onAccountShutdown);
    // Silent if the application knows this status already, as after disable() without a registrar.
    fireStatus(mFinalStatus, true);
    // The wish is cleared before it is carried out, so that the account enabled here does not
    // start yet again after its own shutdown.
    switch (std::exchange(mAfterShutdown, AfterShutdown::Stay)) {
        case AfterShutdown::Stay:
            break;
        case AfterShutdown::Enable:
            enable();
            break;
        case AfterShutdown::Destroy:
            // Left to the reactor, since the callers up the stack are still at work in this
            // object.
            releaseOnReactor(mPhone->getSdkReactor());
            break;
    }
}

void SipAccountImpl::destroy(bool force) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::destroy(force=" << force << ") mHandle=" << mHandle);
    // With force the destructor does the shutdown. Otherwise an account that is still up is just
    // marked: it goes when a shutdown ends, and this call does not begin one.
    if (force || isShutDown()) {
        releaseOnReactor(mPhone->getSdkReactor());
    } else {
        mAfterShutdown = AfterShutdown::Destroy;
    }
}

// ---- Features

void SipAccountImpl::registerAccountAwareFeature(SipAccountAwareFeature* feature) {
    // Features take part in building the profile, the factory and the handlers during enable(), so
    // one that came later would have missed them.
    if (isEnabled()) {
        fireError(
            "Tried to add account aware feature after account was already enabled. Make sure that "
            "ALL module::getInterface calls are done during initialization prior to enabling any "
            "accounts.");
        return;
    }
    mFeatures.push_back(feature);
}

void SipAccountImpl::unregisterAccountAwareFeature(SipAccountAwareFeature* feature) {
    const auto entry = std::find(mFeatures.begin(), mFeatures.end(), feature);
    if (entry != mFeatures.end()) mFeatures.erase(entry);
}

void SipAccountImpl::setDefaultInviteHandler(resip::InviteSessionHandler* handler) {
    // Reaches the present stack alone, so it has to be set again after the next enable().
    if (mStack) mStack->inviteHandlers().setDefaultHandler(handler);
}

void SipAccountImpl::onRedirectReceived(resip::AppDialogSetHandle dialogs,
                                        const SipMessage& response) {
    forEachFeature(&SipAccountAwareFeature::onRedirectReceived, response, dialogs);
}

bool SipAccountImpl::onTryingNextTarget(resip::AppDialogSetHandle dialogs, SipMessage& request,
                                        const resip::NameAddr& target) {
    if (request.method() == resip::REGISTER) {
        // A REGISTER is the account's own affair: it goes to the new target without asking the
        // features.
        request.setForceTarget(target.uri());
        return true;
    }
    const auto features = mFeatures;
    // The first feature that refuses decides and the rest are not asked; without features the
    // target is accepted.
    return std::all_of(features.begin(), features.end(), [&](SipAccountAwareFeature* feature) {
        return feature->onTryingNextTarget(target, request, dialogs);
    });
}

void SipAccountImpl::onTunnelStarted(const resip::Tuple& transport) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::onTunnelStarted transportTuple=" << transport);
}

void SipAccountImpl::onTunnelStopped(const resip::Tuple& transport, int failureReason,
                                     int signalingCode, const resip::Data& signalingText) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::onTunnelStopped transportTuple="
               << transport << ", failureReason=" << failureReason
               << ", signalingCode=" << signalingCode << ", signalingText=" << signalingText);
}

void SipAccountImpl::onTunnelReconnecting(const resip::Tuple& transport, int reason) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::onTunnelReconnecting transportTuple="
               << transport << ", reconnectingReason" << reason);
}

// ---- Events

void SipAccountImpl::fireError(const orv::string& text) {
    if (mOwner) {
        mOwner->events().fireEvent({}, "SipAccountHandler::onError", &SipAccountHandler::onError,
                                   mHandle, mHandle, ErrorEvent{text});
    }
}

void SipAccountImpl::fireStatus(const SipAccountStatusChangedEvent& event, bool onlyChanges) {
    // Compares the status alone: the same status with another reason is dropped too when only
    // changes are wanted.
    if (onlyChanges && event.accountStatus == mLastStatus) return;
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::fireAccountStatusEvent(): account: " << mHandle << " status: "
                                                                 << int{event.accountStatus});
    mLastStatus = event.accountStatus;
    // The first "Registering" of enable() comes before there is a stack, and the last status after
    // it has gone.
    if (mStack && mRegistration) mStack->onStatus(event.accountStatus);
    if (mOwner) {
        mOwner->events().fireEvent({}, "SipAccountHandler::onAccountStatusChanged",
                                   &SipAccountHandler::onAccountStatusChanged, mHandle, mHandle,
                                   event);
    }
}

// ---- Registration

void SipAccountImpl::requestRegistrationRefresh(unsigned seconds) {
    if (isEnabled()) mRegistration->refresh(seconds);
}

void SipAccountImpl::discardRegistration() {
    // Works during a shutdown as well, unlike a refresh, since the registration lives until
    // finishShutdown().
    if (mRegistration) mRegistration->discard();
}

bool SipAccountImpl::handle5xx(const SipMessage& response) {
    return isEnabled() && mRegistration->handle5xx(response);
}

int SipAccountImpl::sendOptionsRequest(const orv::string& target) {
    resip::Uri uri;
    if (!isEnabled() || !SipHelpers::parseUri(target, uri)) return kFailed;
    const auto& dum = mStack->dum();
    dum->send(dum->makeOutOfDialogRequest(resip::NameAddr(uri), resip::OPTIONS));
    // Means that the request was handed over, not that somebody answered.
    return kSuccess;
}

resip::Data SipAccountImpl::localAddressTowards(const resip::Tuple& server) const {
    const orv::string& given = getSettings().sourceAddress;
    // A configured source address is taken as it stands. Otherwise the server decides which local
    // address is preferred, and without a server the general preference does.
    if (!given.empty()) return given.view();
    return (server.isAnyAddress() ? IpHelpers::getPreferredLocalIpAddress()
                                  : IpHelpers::getPreferredLocalIpAddress(server.addressText()))
        .view();
}

void SipAccountImpl::onRegistered(const resip::Tuple& server, const resip::NameAddr& contact,
                                  const Whereabouts::Contacts& left) {
    const Continuity continuity =
        mWhereabouts.settle(server, contact, localAddressTowards(server), left);
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::onRegistered(): " << continuity << " mHandle=" << mHandle);
    mStack->serverHosts().setNames(*mStack->profile());  // the server may have named a route
    // Needs the names set just before, as each name gets its own search.
    mStack->serverHosts().lookUp();
    forEachFeature(&SipAccountAwareFeature::onRegistrationSuccess,
                   SipRegistrationSuccessEvent{server, contact, mStack->nat64Source(), continuity});
}

std::optional<resip::Nat64Prefix> SipAccountImpl::nat64Prefix() const {
    return mStack ? mStack->nat64Prefix() : std::nullopt;
}

void SipAccountImpl::getStunServerFromSrv(StunClient::Callback found) {
    // The callback is answered even without a stack, with an empty result, so the caller does not
    // wait in vain.
    if (!mStack) return found({});
    mStack->stunClient().resolveStunServer(getSettings().domain.view(), std::move(found));
}

// ---- Calls

bool SipAccountImpl::hasCalls() const {
    const SipAccountCalls* const calls = mOwner ? mOwner->calls() : nullptr;
    // Without an owner or its calls, the account counts as having none.
    return calls && calls->getActiveCallCount(mHandle) > 0;
}

bool SipAccountImpl::phoneHasCalls() const {
    const SipAccountCalls* const calls = mOwner ? mOwner->calls() : nullptr;
    return calls && calls->getTotalActiveCallCount() > 0;
}

void SipAccountImpl::newCallStarted() {
    // Lasts until allCallsEnded() lifts it.
    if (mStack && getSettings().useRegistrar) mStack->freezeDns();
}

void SipAccountImpl::allCallsEnded() {
    if (!mStack) return;
    mStack->unfreezeDns();
    if (std::exchange(mResetsDnsAfterCalls, false)) {
        LOG_AT(
            Debug, LogSubsystem::SIP_ACCOUNT,
            "Resetting DNS -- this operation was previously deferred during a network change due "
            "to an active call. SIP registration will also refresh");
        // The lookups and the failover start over before the refresh, so that the REGISTER can
        // pick its server from new results.
        mStack->resetDns(false);
        mStack->failover().startAnew();
        requestRegistrationRefresh(0);
    }
    // Called outside the condition below, since the hold has to learn of the end of the calls
    // whatever else is decided.
    const bool hasWaited = mStack->transportHold().onCallsEnded();
    // The exchange stands to the left so that the wish is cleared even if the account has come
    // into service meanwhile; a later loss of service must not revive it.
    const bool mayHelp = std::exchange(mRestartsAfterCalls, false) && !isInService();
    const bool mayMove = hasWaited && networkTransport() == TransportWiFi;
    // One restart serves both reasons, and an account that is down or going down gets none.
    if (isEnabled() && (mayHelp || mayMove)) restart();
}

}  // namespace SipAccount
}  // namespace Orvane
