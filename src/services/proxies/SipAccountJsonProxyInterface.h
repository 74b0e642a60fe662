#pragma once

#include "SipAccountJsonRecords.h"
#include "services/remote/JsonProxy.h"

namespace Orvane::SipAccount {

/// SipAccountManager on another phone. Its queue is also that of the calls there.
class SipAccountJsonProxyInterface final
    : public JsonApi::JsonProxy<SipAccountManagerJsonProxy, SipAccountHandler> {
public:
    explicit SipAccountJsonProxyInterface(PhoneInterface* phone);

    SipAccountHandle create(const SipAccountSettings& accountSettings) override {
        return ASK(mCreated, accountSettings);
    }
    int enable(SipAccountHandle account) override { return REQUEST(account); }
    int disable(SipAccountHandle account, bool) override { return REQUEST(account); }
    int discard(SipAccountHandle account) override { return REQUEST(account); }
    int requestStateAllAccounts() override { return REQUEST(); }
    int setStateHandler(SipAccountJsonProxyStateHandler* handler) override {
        return replace(mStateHandler, handler);
    }
    int decodeProvisioningResponse(const orv::string& document,
                                   orv::vector<SipAccountSettings>& accounts) override;
    void setCallbackHook(void (*hook)(void*), void* context) override;

    SipAccountHandle create() override { return NOT_OFFERED(mCreated.none()); }
    int configureDefaultAccountSettings(SipAccountHandle, const SipAccountSettings&) override {
        return NOT_OFFERED();
    }
    int configureTransportAccountSettings(SipAccountHandle, const SipAccountSettings&,
                                          NetworkTransport) override {
        return NOT_OFFERED();
    }
    int applySettings(SipAccountHandle) override { return NOT_OFFERED(); }
    int destroy(SipAccountHandle) override { return NOT_OFFERED(); }
    int requestRegistrationRefresh(SipAccountHandle, unsigned int) override {
        return NOT_OFFERED();
    }
    int setNetworkRestriction(SipAccountHandle, NetworkTransport, bool) override {
        return NOT_OFFERED();
    }
    int setAdornmentHandler(SipAccountHandle, SipAccountAdornmentHandler*) override {
        return NOT_OFFERED(kFailed);
    }
    int adornMessage(SipAccountHandle, unsigned int, const orv::vector<SipHeader>&) override {
        return NOT_OFFERED(kFailed);
    }
    void setT1(unsigned int) override { NOT_OFFERED(); }
    void setT2(unsigned int) override { NOT_OFFERED(); }
    void setT4(unsigned int) override { NOT_OFFERED(); }
    void setTD(unsigned int) override { NOT_OFFERED(); }
    void setTF(unsigned int) override { NOT_OFFERED(); }
    void setSipTransactionTimeout(unsigned int) override { NOT_OFFERED(); }
    unsigned int getT1() override { return NOT_OFFERED(0U); }
    unsigned int getT2() override { return NOT_OFFERED(0U); }
    unsigned int getT4() override { return NOT_OFFERED(0U); }
    unsigned int getTD() override { return NOT_OFFERED(0U); }
    unsigned int getTF() override { return NOT_OFFERED(0U); }

private:
    const LogSubsystem& logSubsystem() const override { return LogSubsystem::SIP_ACCOUNT; }

    JsonApi::Answers<SipAccountHandle> mCreated{0xFFFFFFFF};
    SipAccountJsonProxyStateHandler* mStateHandler = nullptr;
};

}  // namespace Orvane::SipAccount
