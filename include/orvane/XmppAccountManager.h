#pragma once

#include <orvane/NetworkChangeManager.h>
#include <orvane/Result.h>
#include <orvane/XmppAccountHandler.h>
#include <orvane/XmppAccountSettings.h>
#include <orvane/XmppDataForm.h>
#include <orvane/XmppPresence.h>

namespace Orvane {

class Phone;

namespace XmppAccount {

/// The XMPP accounts of a phone.
///
///     const auto account = accounts->create(settings);
///     accounts->setHandler(account, &handler);
///     accounts->enable(account);
///
/// Any thread may call. Calls return at once, with 0, and are carried out in their order on the
/// phone's own thread. An account that does not exist is reported to the phone's error handler.
class ORVANE_API XmppAccountManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;
    /// What `process` returns once the phone ends.
    static constexpr int kAccountModuleDisabled = -1;

    /// Null for a null phone and for one that ends.
    static XmppAccountManager* getInterface(Phone* phone);
    /// "xmppaccount"
    static const orv::string& getServiceId();

    // ---- Accounts

    /// A new account, disabled.
    virtual XmppAccountHandle create(const XmppAccountSettings& settings) = 0;
    virtual XmppAccountHandle create() = 0;
    /// New settings, in force after `applySettings`.
    virtual int configureDefaultAccountSettings(XmppAccountHandle account,
                                                const XmppAccountSettings& settings) = 0;
    /// An enabled account connects anew if it has to.
    virtual int applySettings(XmppAccountHandle account) = 0;
    /// Replaces the handler; an account connects only when it has one. To remove it, pass null, on
    /// the thread that calls `process`: the events so far are delivered, and the handler is out of
    /// use when this returns.
    virtual int setHandler(XmppAccountHandle account, XmppAccountHandler* handler) = 0;

    // ---- Presence. It ends with the connection: publish it again at each Status_Connected. Until
    // then contacts see the account as available, unless `publishInitialPresenceAsAvailable` is
    // false.
    //
    // Whoever becomes unavailable or invisible leaves all rooms: join them again. While he is
    // unavailable, he hears nothing new of his contacts, and what they write waits for him.

    virtual int publishPresence(
        XmppAccountHandle account, XmppRoster::PresenceType presenceType,
        const orv::string& presenceStatusText,
        const XmppRoster::UserActivityGeneralType& userActivityGeneralType,
        const XmppRoster::UserActivitySpecificType& userActivitySpecificType,
        const orv::string& userActivityText) = 0;
    virtual int publishCannedPresence(XmppAccountHandle account,
                                      XmppRoster::XmppCannedStatus status,
                                      const orv::string& note) = 0;

    // ---- Connection

    /// Connects two seconds later, and stays connected as well as it can.
    virtual int enable(XmppAccountHandle account) = 0;
    virtual int disable(XmppAccountHandle account) = 0;
    /// Only an account that is disabled; else its handler hears `NotDisconnected`.
    virtual int destroy(XmppAccountHandle account) = 0;
    /// Keeps the account off networks of this kind. kFailed for TransportNone.
    virtual int setNetworkRestriction(XmppAccountHandle account, NetworkTransport transport,
                                      bool restricted) = 0;

    /// Contacts stay silent about their presence, if the server has privacy lists. What they did
    /// meanwhile is not told afterwards: they are seen as before until they change again.
    virtual int blockIncomingPresence(XmppAccountHandle account, bool block) = 0;
    /// Tells the server that nobody looks: it may hold back what can wait. In force until it is
    /// called again, through all connections.
    virtual int setInactive(XmppAccountHandle account, bool inactive) = 0;
    virtual int setHibernationState(XmppAccountHandle account, bool active) = 0;

    // ---- What servers offer

    /// Asks for the clock of `jid`, or with "" that of the server.
    virtual int getEntityTime(XmppAccountHandle account, const orv::string& jid) = 0;
    /// Push notifications by `node`.
    virtual int enableNotification(XmppAccountHandle account, const orv::string& node,
                                   const XmppDataForm& dataform) = 0;
    virtual int disableNotification(XmppAccountHandle account, const orv::string& node) = 0;
    /// Names and values that the server keeps for the account.
    virtual int getPrivateStorageData(XmppAccountHandle account) = 0;
    virtual int setPrivateStorageData(XmppAccountHandle account,
                                      const orv::vector<XmppStorageData>& data) = 0;

    // ----

    /// Runs the handlers of all XMPP features: see Phone::process.
    virtual int process(int timeout) = 0;

    /// "xmpp:" and the account's address; "" for one that is not known.
    virtual orv::string getRemoteSyncAccountAddress(XmppAccountHandle account) = 0;
    /// 0 when no account has that address.
    virtual XmppAccountHandle getAccountHandleFromRemoteSyncAddress(orv::string address) = 0;

    /// Sends one element or several. `onError` when the text is not well-formed, or when there is
    /// no connection.
    virtual int send(XmppAccountHandle account, const orv::string& xml) = 0;

    /// Adds the accounts of a JSON document to `settings`:
    ///
    ///     {"xmppAccount": [{"xmppAccountSettings": {"username": "al", "domain": "example.org"}}]}
    ///
    /// What is missing, or of another kind than its field, keeps the default. kFailed if there is
    /// no such list.
    virtual int decodeProvisioningResponse(const orv::string& document,
                                           orv::vector<XmppAccountSettings>& settings) = 0;

protected:
    virtual ~XmppAccountManager() = default;
};

/// What programs that know more of the library can do with accounts.
class ORVANE_API XmppAccountManagerInternal : public XmppAccountManager {
public:
    static XmppAccountManagerInternal* getInternalInterface(Phone* phone);

    using XmppAccountManager::create;

    /// Calls `hook` after every event that is queued, on the phone's own thread. Null: no more.
    virtual void setCallbackHook(void (*hook)(void*), void* context) = 0;
    /// For a handle that the caller chose. One that exists gets the new settings.
    virtual void create(XmppAccountHandle account, const XmppAccountSettings& settings) = 0;
    /// Kept for programs that call it; does nothing.
    virtual void simulateNetworkLoss(XmppAccountHandle account) = 0;
    virtual void simulateNetworkRestriction(XmppAccountHandle account, bool restricted) = 0;
    virtual void setAccountSettingsInternal(XmppAccountHandle account,
                                            const XmppAccountSettingsInternal& settings) = 0;
};

}  // namespace XmppAccount
}  // namespace Orvane
