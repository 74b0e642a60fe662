#pragma once

#include <orvane/XmppAccountManager.h>

#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "XmppAccountHandlerInternal.h"
#include "phone/PhoneInterface.h"
#include "phone/events/AppHandlers.h"
#include "phone/network/NetworkChangeManagerInterface.h"

namespace resip {
class BaseSecurity;
}

namespace Orvane {
namespace XmppAccount {

class XmppAccountImpl;

/// The module behind XmppAccountManager, and what the other XMPP modules stand on: they find
/// accounts here, and their events wait in this module's queue. An EventHandler of your own over
/// `callbackFifo()` does that:
///
///     EventHandler<XmppChatHandler, XmppAccountHandle> mEvents{accounts.sdkReactor(),
///         accounts.callbackFifo(), true, LogSubsystem::XMPP_CHAT};
class XmppAccountInterface final
    : public EventSource2<EventHandler<XmppAccountHandler, XmppAccountHandle>>,
      public XmppAccountManagerInternal,
      public PhoneModule,
      public EventSyncHandler<NetworkChangeHandler> {
public:
    explicit XmppAccountInterface(PhoneInterface* phone);

    /// The module behind a manager.
    static XmppAccountInterface* from(XmppAccountManager* manager) {
        return dynamic_cast<XmppAccountInterface*>(manager);
    }
    static XmppAccountInterface* of(Phone* phone) {
        return from(XmppAccountManager::getInterface(phone));
    }

    // ---- For other modules

    PhoneInterface* getPhone() const { return mPhone; }
    /// Worker only. Null when there is no such account.
    std::shared_ptr<XmppAccountImpl> getImpl(XmppAccountHandle account) const;
    /// Worker only.
    std::vector<XmppAccountHandle> getAccountHandles() const;
    /// Any thread: runs `work` on the worker.
    template <typename Work>
    int post(Work work) {
        sdkReactor()->post(resip::makeStaticReadCallback(std::move(work)));
        return 0;
    }
    /// Any thread: runs `work(account)` on the worker. An account that does not exist is reported
    /// as "Invalid account handle for " and `operation`.
    template <typename Work>
    int postTo(XmppAccountHandle account, const char* operation, Work work) {
        LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
               "Orvane::XmppAccount::XmppAccountInterface::" << operation << " " << account);
        return post([=, this, work = std::move(work)]() mutable {
            if (const auto impl = accountFor(account, operation)) work(*impl);
        });
    }
    /// Reports what went wrong with a call, to the phone's error handlers.
    void fireError(const orv::string& text);
    /// Any thread. For `getRemoteSyncAccountAddress`, also of accounts that live on another phone.
    void noteAddress(XmppAccountHandle account, const XmppAccountSettings& settings);
    void forgetAddress(XmppAccountHandle account);

    // ---- For accounts

    /// Whether the application listens to the account.
    bool hasHandler(XmppAccountHandle account) const { return mHandlers.contains(account); }
    /// Its settings are in force now.
    void accountConfigured(const XmppAccountImpl& account);
    /// TLS for this version and these ciphers, shared by all accounts that want the same.
    std::shared_ptr<resip::BaseSecurity> security(int version, const orv::string& ciphers);

    // ---- XmppAccountManager

    XmppAccountHandle create(const XmppAccountSettings& settings) override;
    XmppAccountHandle create() override;
    int configureDefaultAccountSettings(XmppAccountHandle account,
                                        const XmppAccountSettings& settings) override;
    int applySettings(XmppAccountHandle account) override;
    int setHandler(XmppAccountHandle account, XmppAccountHandler* handler) override;
    int publishPresence(XmppAccountHandle account, XmppRoster::PresenceType presenceType,
                        const orv::string& presenceStatusText,
                        const XmppRoster::UserActivityGeneralType& userActivityGeneralType,
                        const XmppRoster::UserActivitySpecificType& userActivitySpecificType,
                        const orv::string& userActivityText) override;
    int publishCannedPresence(XmppAccountHandle account, XmppRoster::XmppCannedStatus status,
                              const orv::string& note) override;
    int enable(XmppAccountHandle account) override;
    int disable(XmppAccountHandle account) override;
    int destroy(XmppAccountHandle account) override;
    int setNetworkRestriction(XmppAccountHandle account, NetworkTransport transport,
                              bool restricted) override;
    int blockIncomingPresence(XmppAccountHandle account, bool block) override;
    int setInactive(XmppAccountHandle account, bool inactive) override;
    int setHibernationState(XmppAccountHandle account, bool active) override;
    int getEntityTime(XmppAccountHandle account, const orv::string& jid) override;
    int enableNotification(XmppAccountHandle account, const orv::string& node,
                           const XmppDataForm& dataform) override;
    int disableNotification(XmppAccountHandle account, const orv::string& node) override;
    int getPrivateStorageData(XmppAccountHandle account) override;
    int setPrivateStorageData(XmppAccountHandle account,
                              const orv::vector<XmppStorageData>& data) override;
    int process(int timeout) override { return EventSource2::process(timeout); }
    orv::string getRemoteSyncAccountAddress(XmppAccountHandle account) override;
    XmppAccountHandle getAccountHandleFromRemoteSyncAddress(orv::string address) override;
    int send(XmppAccountHandle account, const orv::string& xml) override;
    int decodeProvisioningResponse(const orv::string& document,
                                   orv::vector<XmppAccountSettings>& settings) override;

    // ---- XmppAccountManagerInternal

    void setCallbackHook(void (*hook)(void*), void* context) override;
    void create(XmppAccountHandle account, const XmppAccountSettings& settings) override;
    void simulateNetworkLoss(XmppAccountHandle account) override;
    void simulateNetworkRestriction(XmppAccountHandle account, bool restricted) override;
    void setAccountSettingsInternal(XmppAccountHandle account,
                                    const XmppAccountSettingsInternal& settings) override;

    // ---- PhoneModule

    void PreRelease() override;
    bool PreReleaseCompleted() override { return mAccounts.empty(); }
    void Release() override;

private:
    class CallbackFifo;
    XmppAccountInterface(PhoneInterface* phone, std::shared_ptr<CallbackFifo> fifo);
    ~XmppAccountInterface() override;

    std::shared_ptr<XmppAccountImpl> accountFor(XmppAccountHandle account, const char* operation);
    void createImpl(XmppAccountHandle account, const XmppAccountSettings& settings);
    void destroyImpl(XmppAccountImpl& account);
    int onNetworkChange(const NetworkChangeEvent& event) override;
    void applyNetwork(XmppAccountImpl& account, NetworkTransport transport);

    PhoneInterface* const mPhone;
    const PhoneRef mPhoneRef;
    const std::shared_ptr<CallbackFifo> mFifo;
    NetworkChangeManagerInterface* const mNetwork;

    // Of the worker.
    std::map<XmppAccountHandle, std::shared_ptr<XmppAccountImpl>> mAccounts;
    AppHandlers<XmppAccountHandler, XmppAccountHandle> mHandlers{*this, *this};
    std::map<std::pair<int, resip::Data>, std::weak_ptr<resip::BaseSecurity>> mSecurity;

    mutable std::mutex mAddressMutex;  ///< the application's threads against the worker
    std::map<XmppAccountHandle, orv::string> mAddresses;
};

}  // namespace XmppAccount
}  // namespace Orvane
