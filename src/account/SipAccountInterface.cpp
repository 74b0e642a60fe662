/*
 * Takes account requests from application threads, turns each into work for the phone's reactor,
 * and runs it there against the account found by its handle. The returned codes mostly say only
 * that the work was queued; what fails later is reported through fireError or merely logged. The
 * account map belongs to the worker, so lookups happen inside the posted work and not in the
 * caller. Network events reach each account through the same map, and the last event is kept for
 * comparison with the next. Shutdown has two steps: PreRelease starts an orderly end of each
 * account, and Release forces out those that remain before the module deletes itself.
 */
#include "SipAccountInterface.h"

#include <orvane/Result.h>
#include <orvane/SipAccountEventManager.h>

#include "ProvisioningDocument.h"
#include "SipAccountImpl.h"
#include "base/Timer.h"
#include "dns/IpSynth.h"

namespace Orvane {
namespace SipAccount {
namespace {

constexpr int kSuccess = 0;

// The counter starts at 256, so create() hands out 512, 768, 1024 and so on. The values between
// are never generated here, but createWithHandle accepts them.
constexpr SipAccountHandle kHandleStep = 256;

/// For the log.
std::string localAddresses() try {
    std::string list;
    for (const resip::Data& address : NetworkChangeManagerImpl::getLocalIPs()) {
        list.append(address).append("  ");
    }
    return list;
} catch (const std::exception& error) {
    // A failed lookup becomes the logged text, so a line for the log cannot abort the constructor
    // or the handling of a network change.
    return error.what();
}

// Zero keeps the present value. The timers are static members of resip::Timer, so a new value
// holds for the whole process and not for one account or phone.
void setTimer(resip::Timer::Value& timer, unsigned int ms) {
    if (ms) timer = ms;
}

}  // namespace

SipAccountManager* SipAccountManager::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<SipAccountInterface>(phone, "SipAccountInterface");
}

// The cast gives access to the SDK observer list and the current transport. The constructor uses
// the result at once, so the phone's network manager has to be a NetworkChangeManagerInterface.
SipAccountInterface::SipAccountInterface(PhoneInterface* phone)
    : EventSource2(phone, true, LogSubsystem::SIP_ACCOUNT),
      mPhone(phone),
      mPhoneRef(phone),
      mNetwork(
          dynamic_cast<NetworkChangeManagerInterface*>(NetworkChangeManager::getInterface(phone))) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "SipAccountInterface(): " << this << " Constructor");
    mNetwork->addSdkObserver(this);
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT, "Current network interfaces: " << localAddresses());
}

SipAccountInterface::~SipAccountInterface() {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "~SipAccountInterface(): " << this << " Destructor");
}

// ---- Life. Accounts unregister while the phone waits; those that take too long end as they are.

void SipAccountInterface::PreRelease() {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "SipAccountInterface::PreRelease()");
    // Network events stop first. Otherwise a change arriving during shutdown could refresh or
    // enable an account that is just being taken down.
    mNetwork->removeSdkObserver(this);
    // Walks a copy, because an account that ends calls accountDestroyed(), which erases its entry
    // from mAccounts and would invalidate the iterator of a loop over the original.
    for (const auto& [handle, account] : std::map(mAccounts)) {
        if (!account->isEnabled()) {
            LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
                   "Account with handle " << handle << " is not enabled; proceed to destroy");
        }
        // Starts the end and does not wait for it. The entry leaves mAccounts in
        // accountDestroyed(), and PreReleaseCompleted() reports true once the map is empty.
        destroyImpl(*account);
    }
}

void SipAccountInterface::Release() {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "SipAccountInterface::Release()");
    mNetwork->removeSdkObserver(this);
    for (const auto& [handle, account] : mAccounts) {
        LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
               "SipAccountInterface::Release(): "
                   << this << " initiating a force-clean of the sip account: " << account);
        // Must come before destroy(). This loop walks mAccounts itself and not a copy, so the
        // account may no longer call accountDestroyed() and erase its entry while the loop runs.
        account->disown();
        account->destroy(true);
    }
    // Calls that are on their way to the worker must still find this module.
    sdkReactor()->post(resip::makeStaticReadCallback([this] { delete this; }));
}

// ---- For other modules

SipAccountImpl* SipAccountInterface::getAccountImpl(SipAccountHandle handle) const {
    // Tells only whether the handle is listed. An account that is already ending is still found,
    // which accountFor() rules out with a further check.
    const auto entry = mAccounts.find(handle);
    if (entry != mAccounts.end()) return entry->second;
    LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
           "SipAccountInterface::getAccountImpl (this=" << this << ") invalid handle: " << handle);
    return nullptr;
}

Account* SipAccountInterface::getAccount(SipAccountHandle handle) const {
    return getAccountImpl(handle);
}

// The handles come in ascending order, as the map keeps them, and include accounts that are being
// destroyed but have not yet reported their end.
orv::vector<SipAccountHandle> SipAccountInterface::getAccountHandles() const {
    orv::vector<SipAccountHandle> handles;
    for (const auto& [handle, account] : mAccounts) handles.push_back(handle);
    return handles;
}

// The way to report what goes wrong on the worker, where the application's call has long returned
// and can no longer receive a code.
void SipAccountInterface::fireError(const orv::string& text) {
    LOG_AT(Err, LogSubsystem::SIP_ACCOUNT, "Firing account error: " << text);
    mPhone->fireError("SipAccountInterface", text);
}

// ---- From the application's threads to the worker

template <typename Work>
int SipAccountInterface::post(Work work) {
    // Work runs after this has returned, so it must own what it uses or hold pointers that live
    // long enough. The result says nothing about how the work ends.
    sdkReactor()->post(resip::makeStaticReadCallback(std::move(work)));
    return kSuccess;
}

SipAccountImpl* SipAccountInterface::accountFor(const char* operation, SipAccountHandle handle) {
    SipAccountImpl* const account = getAccountImpl(handle);
    // Being listed is not enough: between the start of destroy() and accountDestroyed() the entry
    // still exists, and new work must not begin on such an account.
    if (account && resip::ReactorBinded::isAlive(account->livenessKey())) return account;
    // With a null operation the caller gets no error, only the warning that getAccountImpl() logs
    // for an unknown handle.
    if (operation) fireError(orv::string("Invalid account handle for ") + operation);
    return nullptr;
}

template <typename Work>
int SipAccountInterface::postTo(SipAccountHandle handle, const char* operation, Work work) {
    // The lookup is inside the posted work for two reasons: mAccounts is not touched from the
    // caller's thread, and a creation posted earlier has had its turn. Only the pointer
    // `operation` is captured, so it has to be a string literal or something else that outlives
    // the call.
    return post([=, this, work = std::move(work)] {
        if (SipAccountImpl* const account = accountFor(operation, handle)) work(*account);
    });
}

// ---- Accounts

SipAccountHandle SipAccountInterface::create(const SipAccountSettings& settings) {
    // The atomic addition yields the new value, so threads that create accounts at the same time
    // get different handles. The handle is returned before the account exists; calls that use it
    // straight away depend on being queued behind the creation.
    return createWithHandle(settings, mLastHandle += kHandleStep);
}

SipAccountHandle SipAccountInterface::create() {
    return createWithHandle(mLastHandle += kHandleStep);
}

SipAccountHandle SipAccountInterface::createWithHandle(const SipAccountSettings& settings,
                                                       SipAccountHandle handle) {
    // The capture copies the settings themselves although they came by reference, so the caller
    // may change or drop its object as soon as this returns. The other functions that post
    // settings or strings do the same.
    post([=, this] { createImpl(handle, settings); });
    return handle;
}

SipAccountHandle SipAccountInterface::createWithHandle(SipAccountHandle handle) {
    // Without settings the account is created unconfigured, and the caller follows with the
    // configure functions and applySettings().
    post([=, this] { createImpl(handle, std::nullopt); });
    return handle;
}

void SipAccountInterface::createImpl(SipAccountHandle handle,
                                     const std::optional<SipAccountSettings>& settings) {
    const orv::string name = "Account " + std::to_string(handle);
    // The caller already has its handle by now. After this error the handle names no account, and
    // later calls with it end in accountFor().
    if (!mPhone->isInitialized()) {
        return fireError("Phone was not initialized. " + name + " was not created.");
    }
    // The first account keeps the handle and stays unchanged. If createWithHandle(512) runs first,
    // the first create(), which also arrives at 512, is refused here.
    if (mAccounts.contains(handle)) return fireError(name + " exists already.");
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountInterface::createImpl" << (settings ? "WithSettings " : " ") << handle);
    // It keeps the state of the accounts from their beginning, for queues that are registered
    // later.
    SipAccountEventManager::getInterface(this);

    // No code in this module deletes the account. destroy() starts its end, and accountDestroyed()
    // takes the pointer out of the map.
    auto* const account = new SipAccountImpl(handle, mPhone->getDeviceUuid().view(), this, mPhone);
    // Listed before it is configured, so that a subscriber that hears of the applied settings can
    // already look the account up by its handle.
    mAccounts[handle] = account;
    if (settings) {
        // TransportNone stands for the default settings, as in configureDefaultAccountSettings().
        // Configuring comes first, then applySettings() puts the result in force.
        account->configure(TransportNone, *settings);
        account->applySettings();
    }
    // A new account starts as if the user had disabled it. It waits for enable(), which lifts this
    // restriction, even when its settings are complete.
    account->addRestriction(Restriction::UserDisabledRestriction, false);
    // Network events report changes only. An account created while there is no network would hear
    // nothing until the next one, so it is told here.
    if (mNetwork->networkTransport() == TransportNone) {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "network change manager reports no transport available. Interfaces: "
                   << localAddresses());
        account->onNoNetwork();
    }
}

int SipAccountInterface::configureDefaultAccountSettings(SipAccountHandle handle,
                                                         const SipAccountSettings& settings) {
    return postTo(handle, "configureDefaultAccountSettings",
                  [=](SipAccountImpl& account) { account.configure(TransportNone, settings); });
}

int SipAccountInterface::configureTransportAccountSettings(SipAccountHandle handle,
                                                           const SipAccountSettings& settings,
                                                           NetworkTransport transport) {
    // Passing TransportNone as the transport ends in the same call as
    // configureDefaultAccountSettings() and so writes the defaults.
    return postTo(handle, "configureTransportAccountSettings",
                  [=](SipAccountImpl& account) { account.configure(transport, settings); });
}

int SipAccountInterface::applySettings(SipAccountHandle handle) {
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "Orvane::SipAccount::SipAccountInterface::applySettings " << handle);
    return postTo(handle, "applySettings",
                  [](SipAccountImpl& account) { account.applySettings(); });
}

int SipAccountInterface::enable(SipAccountHandle handle) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "SipAccountInterface::enable " << handle);
    // Does not use postTo(), because enableImpl() looks at the phone first. On an uninitialized
    // phone the application then hears of that and not of an invalid handle.
    return post([=, this] { enableImpl(handle); });
}

void SipAccountInterface::enableImpl(SipAccountHandle handle) {
    if (!mPhone->isInitialized()) {
        return fireError("Phone was not initialized. Account " + std::to_string(handle) +
                         " could not be enabled.");
    }
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "SipAccountInterface::enableImpl " << handle);
    SipAccountImpl* const account = accountFor("enable", handle);
    if (!account) return;
    // Lifts only the user's own restriction. One that came from the network stays until
    // handleNetworkChangeEvent() removes it.
    account->removeRestriction(Restriction::UserDisabledRestriction, false);
    account->enable();  // also one that could not start the last time
    // Confirms the request and not its outcome: the event is fired without looking at whether the
    // account started or is still held back by another restriction.
    fireEvent({}, "SipAccountHandlerInternal::onAccountEnabled",
              &SipAccountHandlerInternal::onAccountEnabled, handle, handle,
              SipAccountEnabledEvent{mNetwork->networkTransport(), account->getSettings()});
}

int SipAccountInterface::disable(SipAccountHandle handle, bool force) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountInterface::disable " << handle << ", force: " << force);
    return postTo(handle, "disable",
                  [=, this](SipAccountImpl& account) { disableImpl(account, force); });
}

void SipAccountInterface::disableImpl(SipAccountImpl& account, bool force) {
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountInterface::disableImpl " << account.handle() << ", force: " << force);
    // Disabling is a lasting restriction and not a single stop. A later network change removes
    // only NetworkRestriction, so an account that the user disabled does not come back by itself.
    account.addRestriction(Restriction::UserDisabledRestriction, force);
    fireDisabled(account.handle());
}

void SipAccountInterface::fireDisabled(SipAccountHandle handle) {
    fireEvent({}, "SipAccountHandlerInternal::onAccountDisabled",
              &SipAccountHandlerInternal::onAccountDisabled, handle, handle,
              SipAccountDisabledEvent{});
}

int SipAccountInterface::destroy(SipAccountHandle handle) {
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "Orvane::SipAccount::SipAccountInterface::destroy " << handle);
    // The null operation makes destroying an unknown or already ending account silent for the
    // application.
    return postTo(handle, nullptr, [this](SipAccountImpl& account) { destroyImpl(account); });
}

// Used by destroy() and by PreRelease(). An enabled account is disabled first, without force, so
// the application sees onAccountDisabled before onAccountDestroyed.
void SipAccountInterface::destroyImpl(SipAccountImpl& account) {
    if (account.isEnabled()) {
        LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
               "Account with handle " << account.handle()
                                      << " is not disabled; trying to disable now (may delay "
                                         "shutdown)");
        account.disable(false);
        fireDisabled(account.handle());
    }
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "Destroying account " << account.handle());
    account.destroy(false);
}

void SipAccountInterface::accountDestroyed(SipAccountHandle handle) {
    // Only the call that really removes the entry goes on, so a repeated report fires no second
    // onAccountDestroyed.
    if (!mAccounts.erase(handle)) return;
    // The entry is already gone, and adding one logs the size before the removal: with three
    // accounts, erasing one leaves two and the log says 3.
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "SipAccountInterface::accountDestroyed: Removing from account list: "
               << handle << " account list size: " << mAccounts.size() + 1);
    // A handle can be used again through createWithHandle(). A leftover entry would make
    // try_emplace() in setAdornmentHandlerImpl() turn away the new account's handler.
    mAdornmentHandlers.erase(handle);
    fireEvent({}, "SipAccountHandlerInternal::onAccountDestroyed",
              &SipAccountHandlerInternal::onAccountDestroyed, handle, handle,
              SipAccountDestroyedEvent{});
}

int SipAccountInterface::requestRegistrationRefresh(SipAccountHandle handle, unsigned int seconds) {
    return postTo(handle, "requestRegistrationRefresh",
                  [=](SipAccountImpl& account) { account.requestRegistrationRefresh(seconds); });
}

int SipAccountInterface::setUseAlias(SipAccountHandle handle, bool useAlias) {
    return postTo(handle, nullptr, [=](SipAccountImpl& account) { account.setUseAlias(useAlias); });
}

// Types other than System and Folder are passed on as 0.
int SipAccountInterface::setCertStorageLoadType(SipAccountHandle handle, CertLoadStorageType type) {
    return postTo(handle, nullptr, [=](SipAccountImpl& account) {
        // See resip::XWinSecurity.
        account.setCertificateSource(type == CertLoadStorageType_System   ? 1
                                     : type == CertLoadStorageType_Folder ? 16
                                                                          : 0);
    });
}

int SipAccountInterface::setCertStoragePath(SipAccountHandle handle, const orv::string& path) {
    return postTo(handle, nullptr,
                  [=](SipAccountImpl& account) { account.setCertificateFolder(path.view()); });
}

int SipAccountInterface::discardRegistration(SipAccountHandle handle) {
    return postTo(handle, nullptr, [](SipAccountImpl& account) { account.discardRegistration(); });
}

int SipAccountInterface::sendOptionsRequest(SipAccountHandle handle, const orv::string& target) {
    return postTo(handle, nullptr,
                  [=](SipAccountImpl& account) { account.sendOptionsRequest(target); });
}

int SipAccountInterface::setSkipTransportResetOnNetworkChange(SipAccountHandle handle, bool skip) {
    return postTo(handle, nullptr, [=](SipAccountImpl& account) {
        account.setSkipTransportResetOnNetworkChange(skip);
    });
}

// Works in the caller's thread and touches no account. Its result is therefore the decoder's own
// and not just a sign that something was queued.
int SipAccountInterface::decodeProvisioningResponse(const orv::string& document,
                                                    orv::vector<SipAccountSettings>& accounts) {
    return decodeProvisioningDocument(document, accounts);
}

// ---- Handlers

void SipAccountInterface::setCallbackHook(void (*hook)(void*), void* context) {
    // The hook runs once on the worker and is not stored, so `context` has to stay valid until
    // then. A null hook does nothing.
    if (hook) post([=] { hook(context); });
}

int SipAccountInterface::setAdornmentHandler(SipAccountHandle handle,
                                             SipAccountAdornmentHandler* handler) {
    // Setting is posted like other requests. Removing takes another path: it goes through
    // execute(), followed by one non-blocking process() pass before this returns.
    if (handler) return post([=, this] { setAdornmentHandlerImpl(handle, handler); });
    sdkReactor()->execute(
        resip::makeStaticReadCallback([=, this] { setAdornmentHandlerImpl(handle, nullptr); }));
    process(kBlockingModeNonBlocking);
    return kSuccess;
}

void SipAccountInterface::setAdornmentHandlerImpl(SipAccountHandle handle,
                                                  SipAccountAdornmentHandler* handler) {
    // Uses the plain lookup and not accountFor(), so a handler can still be removed from an
    // account that is ending. An unknown handle is logged and otherwise ignored.
    SipAccountImpl* const account = getAccountImpl(handle);
    if (!account) return;
    if (!handler) {
        mAdornmentHandlers.erase(handle);
        account->setAdornment(nullptr);
    } else if (mAdornmentHandlers.try_emplace(handle, handler).second) {
        // Reached only when the handle had no handler. A second one is ignored while the first is
        // set; to replace it, pass null and then the new one. The lambda keeps the bare pointer,
        // so the handler must live until it is removed.
        account->setAdornment([=, this](SipAccountAdornmentEvent& event) {
            // Opens the window in which adornMessage() is accepted. The guard below closes it on
            // return and on an exception alike; a shared_ptr calls its deleter even for a null
            // pointer, which a unique_ptr would not do.
            mAdorned = &event;
            // However the call ends.
            const std::shared_ptr<void> end(nullptr, [this](void*) { mAdorned = nullptr; });
            handler->onAdornMessage(handle, event);
        });
    }
}

int SipAccountInterface::adornMessage(SipAccountHandle, unsigned int messageId,
                                      const orv::vector<SipHeader>& headers) {
    // Valid only from within onAdornMessage() and for the message it was called with. The thread
    // is tested first, so mAdorned is not read outside the worker. The handle plays no part.
    if (!sdkReactor()->isCurrentThread() || !mAdorned || mAdorned->messageId != messageId) {
        return kFailed;
    }
    // Replaces the list and does not add to it: after two calls for one message, only the headers
    // of the second remain.
    mAdorned->headers = headers;
    return kSuccess;
}

// ---- Networks

int SipAccountInterface::setNetworkRestriction(SipAccountHandle handle, NetworkTransport transport,
                                               bool restricted) {
    // A restriction needs a real network. This is refused at once, in the caller's thread, unlike
    // an invalid handle, which is reported later.
    if (transport == TransportNone) return kFailed;
    return postTo(handle, "setNetworkRestriction", [=, this](SipAccountImpl& account) {
        setNetworkRestrictionImpl(account, transport, restricted);
    });
}

void SipAccountInterface::setNetworkRestrictionImpl(SipAccountImpl& account,
                                                    NetworkTransport transport, bool restricted) {
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "SipAccountInterface::setNetworkRestrictionImpl(): handle: "
               << account.handle() << ", transport: " << transport
               << ", restricted: " << restricted);
    // Setting what is already set must not trigger the network change below.
    if (account.isNetworkRestricted(transport) == restricted) return;
    account.setNetworkRestricted(transport, restricted);
    // A restriction on a network that is not in use is only remembered. handleNetworkChangeEvent()
    // asks for it when the phone moves to that network.
    if (transport != mNetwork->networkTransport()) return;
    LOG_AT(
        Debug, LogSubsystem::SIP_ACCOUNT,
        "SipAccountInterface::setNetworkRestrictionImpl(): Triggering network change for handle: "
            << account.handle() << ", transport: " << transport << ", restricted: " << restricted);
    // Repeats the current network as if it had just changed. All accounts receive this event and
    // it becomes the last one stored. Its address lists are empty, so the IP version filter, which
    // needs at least one address, does not swallow it.
    onNetworkChange({transport, {}, {}});
}

int SipAccountInterface::onNetworkChange(const NetworkChangeEvent& event) {
    // A NAT64 prefix belongs to the network where it was learned. IPv6 addresses made with the old
    // one would lead nowhere on the new network.
    resip::resetDns64PrefixCache();
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT, "Current network interfaces: " << localAddresses());
    // A copy again, so that an account leaving mAccounts during the loop does not disturb it.
    for (const auto& [handle, account] : std::map(mAccounts)) {
        handleNetworkChangeEvent(*account, event);
    }
    // Stored after the loop, because each account compares the new event with the one before it.
    mLastNetworkChange = event;
    return 0;
}

void SipAccountInterface::handleNetworkChangeEvent(SipAccountImpl& account,
                                                   const NetworkChangeEvent& event) {
    const auto* previous = mLastNetworkChange ? &*mLastNetworkChange : nullptr;
    if (account.shouldIgnoreNetworkChange(previous, event)) {
        // An ignored change leaves restrictions and transports alone. The account may still renew
        // its registration.
        return account.onIgnoredNetworkChange(event);
    }

    const NetworkTransport network = event.networkTransport;
    if (network == TransportNone) {
        LOG_AT(Info, LogSubsystem::SIP_ACCOUNT, "handleNetworkChangeEvent - no network");
        return account.onNoNetwork();
    }
    const bool restricted = account.isNetworkRestricted(network);
    const char* const kind = restricted ? "restricted" : "unrestricted";
    LOG_AT(Info, LogSubsystem::SIP_ACCOUNT,
           "handleNetworkChangeEvent - " << kind << " network, transport=" << network);
    // Added before the refresh below, so that an account without calls can end here and is not
    // moved to a network that it may not use.
    if (restricted) account.addRestriction(Restriction::NetworkRestriction, false);
    // With a restriction it is still enabled when calls keep it from ending.
    if (account.isEnabled()) {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "handleNetworkChangeEvent - refreshing on " << kind
                                                           << " network, transport=" << network);
        account.handleNetworkChange(event);
    }
    if (restricted) return;
    // Example: a restricted Wi-Fi adds NetworkRestriction; the next event names an unrestricted
    // mobile network and removes it here. If the user has disabled the account too, that
    // restriction remains. An account with no restriction is started again only if its last start
    // failed.
    if (account.isRestricted()) {
        account.removeRestriction(Restriction::NetworkRestriction, true);
    } else if (account.hasFailedToStart()) {
        account.enable();
    }
}

// ---- The timers of SIP transactions

void SipAccountInterface::setT1(unsigned int ms) {
    // Changes T1 alone. The other timers are separate values and are not scaled with it, so a
    // caller that wants them in proportion sets them, too.
    setTimer(resip::Timer::T1, ms);
}
void SipAccountInterface::setT2(unsigned int ms) {
    setTimer(resip::Timer::T2, ms);
}
void SipAccountInterface::setT4(unsigned int ms) {
    setTimer(resip::Timer::T4, ms);
}
void SipAccountInterface::setTD(unsigned int ms) {
    setTimer(resip::Timer::TD, ms);
}
void SipAccountInterface::setTF(unsigned int ms) {
    setTimer(resip::Timer::TF, ms);
}
// Covers INVITE transactions: TB limits the client's wait for a response, TH the server's wait for
// the ACK. Other requests have their own limit in TF.
void SipAccountInterface::setSipTransactionTimeout(unsigned int ms) {
    setTimer(resip::Timer::TB, ms);
    setTimer(resip::Timer::TH, ms);
}
// Like the other getters, reads the shared value, which code outside this module may have changed.
unsigned int SipAccountInterface::getT1() {
    return resip::Timer::T1;
}
unsigned int SipAccountInterface::getT2() {
    return resip::Timer::T2;
}
unsigned int SipAccountInterface::getT4() {
    return resip::Timer::T4;
}
unsigned int SipAccountInterface::getTD() {
    return resip::Timer::TD;
}
unsigned int SipAccountInterface::getTF() {
    return resip::Timer::TF;
}

}  // namespace SipAccount
}  // namespace Orvane
