#pragma once

#include "DovrinAccountManagerImpl.h"
#include "phone/AsioModule.h"

namespace Orvane::DOVRIN::Account {

/// The module behind DovrinAccountManager. Its queue holds the events of conferences, too.
class DovrinAccountManagerInterface final : public DovrinAccountManager, public AsioModule {
public:
    explicit DovrinAccountManagerInterface(PhoneInterface* phone);

    // ---- For DovrinConferenceManagerInterface. Any thread.

    /// Runs `work(account)` on the module's thread, if there is such an account.
    int postTo(DovrinAccountHandle account, std::function<void(DovrinAccountManagerImpl&)> work);
    /// `take` gives back the handler that it takes away.
    template <typename Handler, typename Take>
    int removeHandler(DovrinAccountHandle account, Take take) {
        bool isKnown = false;
        replaceHandler<Handler>(nullptr, [&](Handler*) -> Handler* {
            DovrinAccountManagerImpl* const impl = find(account);
            isKnown = impl;
            return impl ? take(*impl) : nullptr;
        });
        return isKnown ? 0 : kFailed;
    }

    // ---- For accounts

    using AsioModule::fire;
    using AsioModule::ioContext;
    using AsioModule::phone;

    // ---- DovrinAccountManager

    DovrinAccountHandle create() override;
    int configureDefaultAccountSettings(DovrinAccountHandle account,
                                        const DovrinAccountSettings& settings) override;
    int applySettings(DovrinAccountHandle account) override;
    int decodeProvisioningResponse(const orv::string& document,
                                   orv::vector<DovrinAccountSettings>& accounts) override;
    int destroy(DovrinAccountHandle account) override;
    int setHandler(DovrinAccountHandle account, DovrinAccountHandler* handler) override;
    int enable(DovrinAccountHandle account) override;
    int disable(DovrinAccountHandle account) override;
    bool decodeJoinUrl(const orv::string& url, const orv::string& scheme, const bool& secure,
                       orv::string& webSocketURL, orv::string& server, int& port,
                       orv::string& secondSegment, orv::string& firstSegment) override;
    bool decodeJoinUrl(const orv::string& url, const bool& secure, orv::string& webSocketURL,
                       orv::string& server, int& port, orv::string& secondSegment,
                       orv::string& firstSegment) override;
    int setSuspendable(DovrinAccountHandle account, bool suspendable) override;
    int process(int timeout) override { return AsioModule::process(timeout); }
    void postToProcessThread(void (*function)(void*), void* context) override {
        AsioModule::postToProcessThread(function, context);
    }

private:
    void endObjects() override { mAccounts.clear(); }
    /// On the module's thread.
    DovrinAccountManagerImpl* find(DovrinAccountHandle account);

    std::map<DovrinAccountHandle, std::unique_ptr<DovrinAccountManagerImpl>> mAccounts;
};

template <typename Handler, typename Member, typename... Args>
void DovrinAccountManagerImpl::fire(Handler* handler, Member member, const Args&... args) {
    mModule.fire(handler, member, args...);
}

}  // namespace Orvane::DOVRIN::Account
