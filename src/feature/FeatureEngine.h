#pragma once

#include <memory>

#include "account/Account.h"
#include "account/SipAccountAwareFeature.h"
#include "sip/dialog/DialogUsageManager.h"

namespace Orvane {

/// Base of what a module does for one account: see FeatureModule. The account ends it; the module
/// may go before. On the phone's worker.
template <typename Module>
class FeatureEngine : public SipAccount::SipAccountAwareFeature {
public:
    /// The module goes: nobody hears of the account any more.
    void disown() { mModule = nullptr; }

protected:
    FeatureEngine(Module* module, SipAccount::Account& account)
        : mModule(module), mAccount(account) {
        mAccount.registerAccountAwareFeature(this);
    }
    ~FeatureEngine() override {
        mAccount.unregisterAccountAwareFeature(this);
        if (mModule) mModule->onEngineGone(mAccount.handle());
    }

    /// Whoever overrides these calls them as well.
    void addHandlers(const std::shared_ptr<resip::DialogUsageManager>& dum,
                     const std::string&) override {
        mDum = dum;
    }
    void onDumBeingDestroyed() override { mDum.reset(); }
    void release() override { delete this; }

    /// Calls `member` of the account's handler with the account and the event.
    template <typename Member, typename Event>
    void fire(const char* name, Member member, const Event& event) {
        fireAbout(mAccount.handle(), name, member, event);
    }
    /// The same with the handle of something that the account has: a chat, a subscription.
    template <typename Member, typename Event>
    void fireAbout(unsigned int handle, const char* name, Member member, const Event& event) {
        if (mModule) mModule->fireEvent({}, name, member, mAccount.handle(), handle, event);
    }

    Module* mModule;  ///< null when it has gone
    SipAccount::Account& mAccount;
    std::shared_ptr<resip::DialogUsageManager> mDum;  ///< while the account is enabled
};

}  // namespace Orvane
