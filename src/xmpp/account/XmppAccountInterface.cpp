/*
 * Carries the application's calls over to the phone's worker, where accounts are looked up by
 * handle and do the work themselves. Such a call goes through postTo(), which returns at once;
 * accountFor() finds the account later and reports a handle it does not know. Network changes
 * become a restriction on each account, beside the one that enable() and disable() control. Events
 * wait in one shared queue that wakes the application. At the end PreRelease() ends the accounts,
 * and Release() ends those that are left and has the module delete itself.
 */
#include "XmppAccountInterface.h"

#include "XmppAccountImpl.h"
#include "XmppRecords.h"
#include "base/json/ReadSettings.h"
#include "security/XWinSecurity.h"

namespace Orvane {
namespace XmppAccount {

// The phone makes the module at the first request and gives the same one afterwards, so whoever
// asks shares the same accounts and the same queue.
XmppAccountManager* XmppAccountManager::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<XmppAccountInterface>(phone, "XmppAccountInterface");
}

XmppAccountManagerInternal* XmppAccountManagerInternal::getInternalInterface(Phone* phone) {
    return XmppAccountInterface::of(phone);
}

const orv::string& XmppAccountManager::getServiceId() {
    static const orv::string id = "xmppaccount";
    return id;
}

/// The queue of all XMPP events, which may have a hook.
class XmppAccountInterface::CallbackFifo final : public CallbackFifoHolder,
                                                 public std::enable_shared_from_this<CallbackFifo> {
public:
    explicit CallbackFifo(PhoneInterface* phone) : mPhone(phone) {}

    /// Of the worker, like `onQueued`.
    std::function<void()> hook;

private:
    // The hook runs for each event, the wake-up only for the first of a batch. Five events queued
    // before the posted call runs make five calls of the hook and one onCallbackQueued().
    void onQueued() override {
        if (hook) hook();
        if (std::exchange(mIsTelling, true)) return;
        // What comes in one piece often makes several events. The application wakes up once for it.
        mPhone->getSdkReactor()->post(resip::makeStaticReadCallback(
            [self = shared_from_this(), kept = std::make_shared<PhoneRef>(mPhone)] {
                // Cleared before the application is told: an event queued from here on posts a
                // wake-up of its own. Cleared afterwards, one that came in during the call would
                // wake nobody. The captured shared pointer keeps this queue alive until the posted
                // call has run, even if the module is gone by then.
                self->mIsTelling = false;
                EventSourcePhone& phone = *self->mPhone;
                phone.onCallbackQueued();
            }));
    }

    PhoneInterface* const mPhone;
    // True from the posting of a wake-up until it starts to run. Only the worker touches it, so it
    // needs no lock.
    bool mIsTelling = false;
};

// The base class wants the queue before this class has any members, so the queue is made here and
// passed to the private constructor. That one gives a copy of the pointer to the base first and
// moves it into mFifo only later.
XmppAccountInterface::XmppAccountInterface(PhoneInterface* phone)
    : XmppAccountInterface(phone, std::make_shared<CallbackFifo>(phone)) {}

XmppAccountInterface::XmppAccountInterface(PhoneInterface* phone,
                                           std::shared_ptr<CallbackFifo> fifo)
    : EventSource2(phone->getSdkReactor(), fifo, true, LogSubsystem::XMPP_ACCOUNT),
      mPhone(phone),
      mPhoneRef(phone),
      mFifo(std::move(fifo)),
      mNetwork(
          dynamic_cast<NetworkChangeManagerInterface*>(NetworkChangeManager::getInterface(phone))) {
    // From here on onNetworkChange() may be called, so this comes last, when all members are in
    // place. Both PreRelease() and Release() undo it.
    mNetwork->addSdkObserver(this);
}

XmppAccountInterface::~XmppAccountInterface() = default;

// ---- Life

void XmppAccountInterface::PreRelease() {
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "XmppAccountInterface::PreRelease()");
    mNetwork->removeSdkObserver(this);
    // The map is emptied before the first account ends. Whatever runs during destroy() finds no
    // account here any more, and PreReleaseCompleted() is true as soon as this returns. The
    // exchanged map holds the accounts until the loop is over.
    for (const auto& [handle, account] : std::exchange(mAccounts, {})) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "XmppAccountInterface::PreRelease(): xmpp account: "
                   << handle
                   << (account->isEnabled() ? " is still enabled, proceed to disable"
                                            : " is disabled, proceed to destroy"));
        // Called on the account directly, not through destroyImpl(), which would refuse one that
        // is still enabled.
        account->destroy();
    }
}

void XmppAccountInterface::Release() {
    mNetwork->removeSdkObserver(this);
    // After PreRelease() the map is empty and this does nothing. It matters when accounts are
    // still there, since they hold a reference to this module and must end before it is deleted.
    for (const auto& [handle, account] : std::exchange(mAccounts, {})) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "XmppAccountInterface::PreRelease(): initiating a force-clean on xmpp account: "
                   << handle);
        account->destroy();
    }
    // A wake-up on its way can keep the queue alive longer than the module, and the hook's context
    // belongs to someone else, so the queue must not hold on to it.
    mFifo->hook = nullptr;
    // Calls that are on their way to the worker must still find this module.
    post([this] { delete this; });
}

// ---- For other modules

std::shared_ptr<XmppAccountImpl> XmppAccountInterface::getImpl(XmppAccountHandle account) const {
    const auto entry = mAccounts.find(account);
    return entry == mAccounts.end() ? nullptr : entry->second;
}

// A copy of the handles as they are now. An account may be gone by the time its handle is used, so
// check what getImpl() gives.
std::vector<XmppAccountHandle> XmppAccountInterface::getAccountHandles() const {
    std::vector<XmppAccountHandle> handles;
    for (const auto& [handle, account] : mAccounts) handles.push_back(handle);
    return handles;
}

// Runs on the worker, after the application's call has returned 0. That result therefore says
// nothing about the handle: an account destroyed in the meantime shows up only as the error
// reported here, and the work is dropped.
std::shared_ptr<XmppAccountImpl> XmppAccountInterface::accountFor(XmppAccountHandle account,
                                                                  const char* operation) {
    auto impl = getImpl(account);
    if (!impl) {
        fireError("Invalid account handle for " + std::string(operation) + " " +
                  std::to_string(account));
    }
    return impl;
}

void XmppAccountInterface::fireError(const orv::string& text) {
    LOG_AT(Err, LogSubsystem::XMPP_ACCOUNT, "Firing XmppAccountInterface error: " << text);
    mPhone->fireError("XmppAccountInterface", text);
}

std::shared_ptr<resip::BaseSecurity> XmppAccountInterface::security(int version,
                                                                    const orv::string& ciphers) {
    const resip::Data cipherList(ciphers.view());
    // The map holds weak pointers, so a TLS context lives only as long as someone uses it. A new
    // key gets an empty entry, which fails to lock just like an expired one, and both are filled
    // below. Two accounts with the same version and cipher list share one context; a different
    // list gets its own.
    auto& shared = mSecurity[{version, cipherList}];
    auto security = shared.lock();
    if (!security) {
        security = std::make_shared<resip::XWinSecurity>(
            "", resip::XWinSecurity::FromSystem, cipherList,
            static_cast<resip::SecurityTypes::SSLType>(version));
        security->preload();
        shared = security;
    }
    return security;
}

void XmppAccountInterface::accountConfigured(const XmppAccountImpl& account) {
    const XmppAccountSettings& settings = account.settings();
    // Noted before the event goes out, so that a handler which asks for the account's address on
    // hearing it finds the new one.
    noteAddress(account.handle(), settings);
    fireEvent({}, "XmppAccountHandlerInternal::onAccountConfigured",
              &XmppAccountHandlerInternal::onAccountConfigured, account.handle(), account.handle(),
              XmppAccountConfiguredEvent{settings});
}

// ---- Accounts

XmppAccountHandle XmppAccountInterface::create(const XmppAccountSettings& settings) {
    // One counter for the whole process, atomic because create() may be called on several threads.
    // The first account gets 257, the next 258, whichever phone they are on. 0 stays free to mean
    // no account, as in getAccountHandleFromRemoteSyncAddress().
    static std::atomic<XmppAccountHandle> next{257};  // the same account in all phones' logs
    const XmppAccountHandle account = next++;
    create(account, settings);
    return account;
}

XmppAccountHandle XmppAccountInterface::create() {
    return create(XmppAccountSettings());
}

void XmppAccountInterface::create(XmppAccountHandle account, const XmppAccountSettings& settings) {
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "XmppAccountInterface::create(): "
               << this << " account: " << account << " uid: " << settings.username
               << " domain: " << settings.domain
               << " ignoreCert: " << (settings.ignoreCertVerification ? "true" : "false"));
    // The settings are copied into the closure, so the caller's may go away at once. The handle is
    // usable before the account exists, as long as what is done with it is posted later than this.
    post([=, this] { createImpl(account, settings); });
}

void XmppAccountInterface::createImpl(XmppAccountHandle account,
                                      const XmppAccountSettings& settings) {
    // An account added now would come after PreRelease() has emptied the map, and
    // PreReleaseCompleted() would turn false again.
    if (mPhone->isReleasing()) return;
    // The internal create() lets the caller choose the handle, so it may be taken already. Then
    // the account stays and the call only changes its settings, in force at once.
    if (const auto known = getImpl(account)) {
        known->pendingSettings() = settings;
        return known->applySettings();
    }
    const auto impl = std::make_shared<XmppAccountImpl>(account, settings, *this);
    mAccounts[account] = impl;
    // An account from create() without settings has neither name nor domain, so there is nothing
    // to announce yet and no address to note.
    if (!settings.username.empty() || !settings.domain.empty()) accountConfigured(*impl);
    // Before it is enabled this only notes whether there is a network.
    applyNetwork(*impl, mNetwork->networkTransport());
}

int XmppAccountInterface::configureDefaultAccountSettings(XmppAccountHandle account,
                                                          const XmppAccountSettings& settings) {
    // Only stores the settings as pending. The account goes on with the old ones until
    // applySettings() is called.
    return postTo(account, "configureDefaultAccountSettings",
                  [=](XmppAccountImpl& impl) { impl.pendingSettings() = settings; });
}

int XmppAccountInterface::applySettings(XmppAccountHandle account) {
    return postTo(account, "applySettings", [](XmppAccountImpl& impl) { impl.applySettings(); });
}

int XmppAccountInterface::setHandler(XmppAccountHandle account, XmppAccountHandler* handler) {
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "XmppAccountInterface setHandler " << account << " -> " << handler);
    return mHandlers.set(account, handler, [=, this] {
        LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
               "XmppAccountInterface setHandlerImpl " << account << " -> " << handler);
        // Taking a handler away is accepted even when the account no longer exists. Setting one
        // needs an account, and accountFor() reports when there is none.
        return !handler || accountFor(account, "setHandler") != nullptr;
    });
}

int XmppAccountInterface::enable(XmppAccountHandle account) {
    // Each account starts with this restriction, so a new one does nothing until it is lifted
    // here. With NetworkRestriction still in place it stays off even then.
    return postTo(account, "enable",
                  [](XmppAccountImpl& impl) { impl.removeRestriction(UserDisabledRestriction); });
}

int XmppAccountInterface::disable(XmppAccountHandle account) {
    return postTo(account, "disable",
                  [](XmppAccountImpl& impl) { impl.addRestriction(UserDisabledRestriction); });
}

int XmppAccountInterface::destroy(XmppAccountHandle account) {
    return postTo(account, "destroy", [this](XmppAccountImpl& impl) { destroyImpl(impl); });
}

void XmppAccountInterface::destroyImpl(XmppAccountImpl& account) {
    // An enabled account is refused and told so through its error event; it stays in the map, and
    // disable() has to come first.
    if (account.isEnabled()) return account.fireErrorCode(NotDisconnected);
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
           "XmppAccountInterface::destroyImpl(): destroying xmpp account: " << account.handle());
    account.destroy();
    // The map may hold the last lasting pointer to the account. The reference is still good on the
    // next line because the closure in postTo() keeps a shared pointer until this returns.
    mAccounts.erase(account.handle());
    forgetAddress(account.handle());
}

// ---- Networks

int XmppAccountInterface::setNetworkRestriction(XmppAccountHandle account,
                                                NetworkTransport transport, bool restricted) {
    // Having no network is no transport to allow or forbid; applyNetwork() restricts the account
    // then in any case. This is refused at once, on the caller's thread.
    if (transport == TransportNone) return kFailed;
    return postTo(account, "setNetworkRestriction", [=, this](XmppAccountImpl& impl) {
        auto& transports = impl.restrictedTransports();
        // Without a change nothing may be applied: lifting NetworkRestriction counts as a new
        // network for the account even when it was not restricted.
        if (transports.contains(transport) == restricted) return;
        restricted ? void(transports.insert(transport)) : void(transports.erase(transport));
        // A rule for a transport that is not in use now is only remembered. It takes effect when
        // onNetworkChange() brings that transport.
        if (transport == mNetwork->networkTransport()) applyNetwork(impl, transport);
    });
}

int XmppAccountInterface::onNetworkChange(const NetworkChangeEvent& event) {
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "handleNetworkChangeEvent transport = " << event.networkTransport);
    // The loop goes over a copy, so that the map may change while accounts react, and the copied
    // pointers keep each account alive until the end.
    for (const auto& [handle, account] : std::map(mAccounts)) {
        // The lost addresses come first, so that the account knows them to be gone when it hears
        // of the new network.
        account->leaveAddresses(event.interfacesDown);
        applyNetwork(*account, event.networkTransport);
    }
    return 0;
}

// Turns the transport into one yes or no for the account. No network and a transport in the
// account's restricted set come out the same; anything else lifts the restriction, even if there
// was none, since the network may be a different one.
void XmppAccountInterface::applyNetwork(XmppAccountImpl& account, NetworkTransport transport) {
    if (transport == TransportNone) {
        LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT, "handleNetworkChangeEvent - no network");
        account.addRestriction(NetworkRestriction);
    } else if (account.restrictedTransports().contains(transport)) {
        LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
               "handleNetworkChangeEvent - restricted network, transport=" << transport);
        account.addRestriction(NetworkRestriction);
    } else {
        LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
               "handleNetworkChangeEvent - unrestricted network");
        account.removeRestriction(NetworkRestriction);
    }
}

// ---- What accounts do

int XmppAccountInterface::publishPresence(
    XmppAccountHandle account, XmppRoster::PresenceType presenceType,
    const orv::string& presenceStatusText,
    const XmppRoster::UserActivityGeneralType& userActivityGeneralType,
    const XmppRoster::UserActivitySpecificType& userActivitySpecificType,
    const orv::string& userActivityText) {
    // The capture copies the arguments, also those that come as references, because the closure
    // runs after the caller has returned. The other calls below do the same.
    return postTo(account, "publishPresence", [=](XmppAccountImpl& impl) {
        impl.publishPresence(presenceType, presenceStatusText, userActivityGeneralType,
                             userActivitySpecificType, userActivityText);
    });
}

int XmppAccountInterface::publishCannedPresence(XmppAccountHandle account,
                                                XmppRoster::XmppCannedStatus status,
                                                const orv::string& note) {
    return postTo(account, "publishCannedPresence",
                  [=](XmppAccountImpl& impl) { impl.publishCannedPresence(status, note); });
}

int XmppAccountInterface::blockIncomingPresence(XmppAccountHandle account, bool block) {
    return postTo(account, "blockIncomingPresence",
                  [=](XmppAccountImpl& impl) { impl.blockIncomingPresence(block); });
}

int XmppAccountInterface::setInactive(XmppAccountHandle account, bool inactive) {
    return postTo(account, "setInactive",
                  [=](XmppAccountImpl& impl) { impl.setInactive(inactive); });
}

int XmppAccountInterface::setHibernationState(XmppAccountHandle account, bool active) {
    return postTo(account, "setHibernationState",
                  [=](XmppAccountImpl& impl) { impl.setHibernationState(active); });
}

int XmppAccountInterface::getEntityTime(XmppAccountHandle account, const orv::string& jid) {
    return postTo(account, "getEntityTime",
                  [=](XmppAccountImpl& impl) { impl.getEntityTime(jid); });
}

int XmppAccountInterface::enableNotification(XmppAccountHandle account, const orv::string& node,
                                             const XmppDataForm& dataform) {
    return postTo(account, "enableNotification",
                  [=](XmppAccountImpl& impl) { impl.enableNotification(node, dataform); });
}

int XmppAccountInterface::disableNotification(XmppAccountHandle account, const orv::string& node) {
    return postTo(account, "disableNotification",
                  [=](XmppAccountImpl& impl) { impl.disableNotification(node); });
}

int XmppAccountInterface::getPrivateStorageData(XmppAccountHandle account) {
    return postTo(account, "getPrivateStorageData",
                  [](XmppAccountImpl& impl) { impl.getPrivateStorageData(); });
}

int XmppAccountInterface::setPrivateStorageData(XmppAccountHandle account,
                                                const orv::vector<XmppStorageData>& data) {
    return postTo(account, "setPrivateStorageData",
                  [=](XmppAccountImpl& impl) { impl.setPrivateStorageData(data); });
}

int XmppAccountInterface::send(XmppAccountHandle account, const orv::string& xml) {
    return postTo(account, "send", [=](XmppAccountImpl& impl) { impl.sendRaw(xml); });
}

// ---- Addresses

void XmppAccountInterface::noteAddress(XmppAccountHandle account,
                                       const XmppAccountSettings& settings) {
    std::lock_guard lock(mAddressMutex);
    // Username u and domain d give "xmpp:u@d". New settings replace the account's earlier entry.
    // One of the two parts may be empty, since createImpl() asks for only one of them.
    mAddresses[account] =
        "xmpp:" + std::string(settings.username) + "@" + std::string(settings.domain);
}

void XmppAccountInterface::forgetAddress(XmppAccountHandle account) {
    std::lock_guard lock(mAddressMutex);
    mAddresses.erase(account);
}

// Answers directly on the caller's thread, which is why addresses have a map and a lock of their
// own apart from the accounts. The result is a copy, empty when no address is noted.
orv::string XmppAccountInterface::getRemoteSyncAccountAddress(XmppAccountHandle account) {
    std::lock_guard lock(mAddressMutex);
    const auto entry = mAddresses.find(account);
    return entry == mAddresses.end() ? orv::string() : entry->second;
}

XmppAccountHandle XmppAccountInterface::getAccountHandleFromRemoteSyncAddress(orv::string address) {
    std::lock_guard lock(mAddressMutex);
    // The whole text must match, with the "xmpp:" in front and in the same case. If two accounts
    // have the same address, the lower handle wins, as the map is in that order: of 257 and 259 it
    // is 257.
    for (const auto& [account, known] : mAddresses) {
        if (known.view() == address.view()) return account;
    }
    return 0;
}

int XmppAccountInterface::decodeProvisioningResponse(const orv::string& document,
                                                     orv::vector<XmppAccountSettings>& settings) {
    return Json::readSettings(document, "xmppAccount", "xmppAccountSettings", settings);
}

// ---- For programs that know more of the library

void XmppAccountInterface::setCallbackHook(void (*hook)(void*), void* context) {
    // Posted because the worker calls the hook, so it must not change under it. The old hook may
    // still run until then. The context is kept as a bare pointer and has to live until the hook
    // has been replaced or removed there.
    post([=, this] {
        mFifo->hook = nullptr;
        if (hook) mFifo->hook = [=] { hook(context); };
    });
}

void XmppAccountInterface::simulateNetworkLoss(XmppAccountHandle account) {
    postTo(account, "simulateNetworkLoss", [](XmppAccountImpl&) {});
}

void XmppAccountInterface::simulateNetworkRestriction(XmppAccountHandle account, bool restricted) {
    // This is the same restriction that applyNetwork() sets and lifts, so the next real network
    // change decides it anew.
    postTo(account, "simulateNetworkRestriction", [=](XmppAccountImpl& impl) {
        restricted ? impl.addRestriction(NetworkRestriction)
                   : impl.removeRestriction(NetworkRestriction);
    });
}

void XmppAccountInterface::setAccountSettingsInternal(XmppAccountHandle account,
                                                      const XmppAccountSettingsInternal& settings) {
    // Does not use postTo(), since an unknown handle is reported here with a text of its own. The
    // settings are only stored; this alone does not make the account connect anew.
    post([=, this] {
        if (const auto impl = getImpl(account)) return impl->setInternalSettings(settings);
        fireError(
            "Orvane::XmppAccount::XmppAccountInterface::setAccountSettingsInternalImpl"
            " invalid account handle=" +
            std::to_string(account));
    });
}

}  // namespace XmppAccount
}  // namespace Orvane
