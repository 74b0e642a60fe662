#pragma once

#include "XmppAccountJsonRecords.h"
#include "services/remote/JsonProxy.h"
#include "xmpp/account/XmppAccountInterface.h"

namespace Orvane::XmppAccount {

/// XmppAccountManager on another phone. Its queue is that of all XMPP managers there.
class XmppAccountJsonProxyInterface final
    : public JsonApi::JsonProxy<XmppAccountManagerJsonProxy, XmppAccountHandler> {
public:
    explicit XmppAccountJsonProxyInterface(PhoneInterface* phone);

    /// The module behind the manager. Null for a phone that is null or ends.
    static XmppAccountJsonProxyInterface* of(Phone* phone) {
        return dynamic_cast<XmppAccountJsonProxyInterface*>(
            XmppAccountManagerJsonProxy::getInterface(phone));
    }

    XmppAccountHandle create(const XmppAccountSettings& plain) override;
    XmppAccountHandle create() override;
    int configureDefaultAccountSettings(XmppAccountHandle account,
                                        const XmppAccountSettings& plain) override;
    int applySettings(XmppAccountHandle account) override { return REQUEST(account); }
    int setHandler(XmppAccountHandle account, XmppAccountHandler* handler) override;
    int publishPresence(XmppAccountHandle account, XmppRoster::PresenceType presenceType,
                        const orv::string& presenceStatusText,
                        const XmppRoster::UserActivityGeneralType& userActivityGeneralType,
                        const XmppRoster::UserActivitySpecificType& userActivitySpecificType,
                        const orv::string& userActivityText) override;
    int publishCannedPresence(XmppAccountHandle account, XmppRoster::XmppCannedStatus status,
                              const orv::string& note) override;
    int enable(XmppAccountHandle account) override { return REQUEST(account); }
    int disable(XmppAccountHandle account) override { return REQUEST(account); }
    int destroy(XmppAccountHandle account) override;
    int setNetworkRestriction(XmppAccountHandle account, NetworkTransport transport,
                              bool restricted) override {
        return REQUEST(account, transport, restricted);
    }
    int blockIncomingPresence(XmppAccountHandle account, bool block) override {
        return REQUEST(account, block);
    }
    int setInactive(XmppAccountHandle account, bool inactive) override {
        return REQUEST(account, inactive);
    }
    int setHibernationState(XmppAccountHandle account, bool active) override {
        return REQUEST(account, active);
    }
    int getEntityTime(XmppAccountHandle account, const orv::string& jid) override {
        return REQUEST(account, jid);
    }
    int enableNotification(XmppAccountHandle account, const orv::string& node,
                           const XmppDataForm& dataform) override {
        return REQUEST(account, node, dataform);
    }
    int disableNotification(XmppAccountHandle account, const orv::string& node) override {
        return REQUEST(account, node);
    }
    int getPrivateStorageData(XmppAccountHandle account) override { return REQUEST(account); }
    int setPrivateStorageData(XmppAccountHandle account,
                              const orv::vector<XmppStorageData>& data) override {
        return REQUEST(account, data);
    }
    int process(int timeout) override { return JsonProxy::process(timeout); }
    int setStateHandler(XmppAccountJsonProxyStateHandler* handler) override {
        return replace(mStateHandler, handler);
    }
    int requestStateAllAccounts() override { return REQUEST(); }

    // ---- Without the server

    orv::string getRemoteSyncAccountAddress(XmppAccountHandle account) override {
        return mAddresses.getRemoteSyncAccountAddress(account);
    }
    XmppAccountHandle getAccountHandleFromRemoteSyncAddress(orv::string address) override {
        return mAddresses.getAccountHandleFromRemoteSyncAddress(address);
    }
    int send(XmppAccountHandle, const orv::string&) override { return NOT_OFFERED(kFailed); }
    int decodeProvisioningResponse(const orv::string& document,
                                   orv::vector<XmppAccountSettings>& settings) override;

private:
    const LogSubsystem& logSubsystem() const override { return LogSubsystem::XMPP_ACCOUNT; }
    void onState(const rapidjson::Value& function);

    /// This phone's own accounts, which keep the addresses of both kinds. They end after this.
    XmppAccountInterface& mAddresses;
    XmppAccountJsonProxyStateHandler* mStateHandler = nullptr;
};

}  // namespace Orvane::XmppAccount
