#pragma once

#include <map>
#include <string>

#include "account/Account.h"
#include "account/SipAccountInterface.h"
#include "phone/PhoneInterface.h"
#include "phone/events/AppHandlers.h"

namespace Orvane {

/// Base of the module behind a manager that serves SIP accounts. An account that gets a handler
/// before it is enabled has an engine from then on (FeatureEngine), which goes with the account.
///
/// `Module` derives from this, makes itself known to its engines as such, and is made with the
/// phone and the module of the accounts. `Key` is what handlers are set for.
template <typename Module, typename Handler, typename Engine,
          typename Key = SipAccount::SipAccountHandle>
class FeatureModule : public EventSource2<EventHandler<Handler, Key>>, public PhoneModule {
public:
    using SipAccountHandle = SipAccount::SipAccountHandle;

    /// The body of the manager's `getInterface`. Null for a phone that is null or ends.
    static Module* get(Phone* phone, const char* moduleName) {
        auto* const accounts = SipAccount::SipAccountManager::getInterface(phone);
        if (!accounts) return nullptr;
        return PhoneInterface::getOrCreateModule<Module>(
            phone, moduleName, static_cast<SipAccount::SipAccountInterface*>(accounts));
    }

    // ---- For the engines, on the worker.

    bool hasHandler(SipAccountHandle account) const { return mHandlers.contains(account); }
    virtual void onEngineGone(SipAccountHandle account) { mEngines.erase(account); }

    void Release() override {
        for (const auto& [account, engine] : mEngines) engine->disown();
        delete this;
    }

protected:
    /// What errors call the feature: "SipInstantMessage".
    struct Names {
        std::string feature;
        std::string operations = feature;    ///< where it is to do something for an account
        std::string lateHandlers = feature;  ///< where a handler comes too late
    };
    /// With a `log` the events are written there.
    FeatureModule(PhoneInterface* phone, SipAccount::SipAccountInterface* accounts, Names names,
                  const LogSubsystem* log = nullptr)
        : EventSource2<EventHandler<Handler, Key>>(phone, log != nullptr,
                                                   log ? *log : LogSubsystem::PHONE),
          mAccounts(accounts),
          mNames(std::move(names)) {}
    ~FeatureModule() override = default;

    /// See AppHandlers::set.
    int setHandlerFor(SipAccountHandle account, Handler* handler) {
        return setHandlerFor(account, handler, [=, this] {
            return admit(account, "setHandler", handler != nullptr);
        });
    }
    template <typename Admit>
    int setHandlerFor(const Key& key, Handler* handler, Admit admit) {
        return mHandlers.set(key, handler, admit);
    }
    /// Whether the account has an engine now, which it gets when `operation` needs one. An account
    /// that is enabled takes no new one.
    bool admit(SipAccountHandle account, const char* operation, bool needsEngine = true) {
        auto* const served = mAccounts->getAccount(account);
        if (!served) {
            fireError("Invalid account handle for " + mNames.feature + "::" + operation);
            return false;
        }
        if (mEngines.contains(account)) return true;
        if (!needsEngine) return false;
        if (served->isEnabled()) {
            fireError(mNames.lateHandlers + "::" + operation +
                      " was called after account enabled: " + std::to_string(account));
            return false;
        }
        makeEngine(*served);
        return true;
    }
    virtual void makeEngine(SipAccount::Account& account) {
        mEngines[account.handle()] = new Engine(static_cast<Module*>(this), account);
    }

    /// Null, and reported, when the account has none.
    Engine* engineOf(SipAccountHandle account, const char* operation) {
        if (const auto engine = mEngines.find(account); engine != mEngines.end()) {
            return engine->second;
        }
        if (!mAccounts->getAccount(account)) {
            fireError("Invalid account handle for " + mNames.operations + "::" + operation);
        } else {
            fireError(mNames.operations + "::" + operation +
                      " was called before handler was set for account: " + std::to_string(account));
        }
        return nullptr;
    }
    const std::map<SipAccountHandle, Engine*>& engines() const { return mEngines; }

    template <typename Work>
    int post(Work work) {
        this->sdkReactor()->post(resip::makeStaticReadCallback(std::move(work)));
        return 0;
    }
    /// Posts what `operation` does with the engine of an account.
    template <typename Work>
    int postTo(SipAccountHandle account, const char* operation, Work work) {
        return post([=, this]() mutable {
            if (Engine* const engine = engineOf(account, operation)) work(*engine);
        });
    }

    /// Tells the phone's error handlers.
    void fireError(const std::string& text) { mAccounts->fireError(text); }
    SipAccount::SipAccountInterface& accounts() const { return *mAccounts; }

private:
    SipAccount::SipAccountInterface* const mAccounts;
    const Names mNames;
    AppHandlers<Handler, Key> mHandlers{*this, *this};
    std::map<SipAccountHandle, Engine*> mEngines;  ///< of the worker
};

}  // namespace Orvane
