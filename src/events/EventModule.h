#pragma once

#include <atomic>
#include <string>

#include "feature/FeatureModule.h"
#include "sip/message/Characters.h"

namespace Orvane {
namespace SipEvent {

using SipAccount::SipAccountHandle;

/// What handlers are set for: an event package on an account.
struct EventKey {
    SipAccountHandle account;
    std::string package;

    auto operator<=>(const EventKey&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const EventKey& key) {
        return out << key.account << " " << key.package;
    }
};

/// Base of the modules for subscriptions and publications: FeatureModule by event package, whose
/// engines keep records under numbers that the application knows. See EventEngine.
template <typename Module, typename Handler, typename Engine>
class EventModule : public FeatureModule<Module, Handler, Engine, EventKey> {
public:
    /// Any thread. Never the same number twice in a process.
    static unsigned int nextHandle() { return sNextHandle++; }

protected:
    // Modules offer these to each other, on the worker.
    void observe(Handler* observer, SipAccountHandle account, const std::string& package) {
        const bool isServed = admitPackage(account);
        this->addSdkObserver(observer, EventKey{account, package});
        if (isServed) this->engines().at(account)->addEventType(package);
    }
    SipAccountHandle ownerOf(unsigned int handle) const {
        Engine* const engine = engineWith(handle);
        return engine ? engine->account() : 0;
    }

    /// What errors call the module and its operation: "SipThingManager", and
    /// "SipThingManager::setHandler".
    EventModule(PhoneInterface* phone, SipAccount::SipAccountInterface* accounts,
                const char* manager, const char* setter)
        : FeatureModule<Module, Handler, Engine, EventKey>(phone, accounts, {manager}),
          mSetter(setter) {}

    int setHandlerFor(SipAccountHandle account, const orv::string& eventPackage, Handler* handler) {
        const std::string package(eventPackage);
        // Every request of the account names it, even the one that hangs up.
        if (handler && !resip::consistsOf(resip::kToken, package)) {
            return this->post(
                [this] { this->fireError(mSetter + " was called for what is no event package"); });
        }
        FeatureModule<Module, Handler, Engine, EventKey>::setHandlerFor(
            EventKey{account, package}, handler,
            [=, this] { return handler && admitPackage(account); });
        if (!handler) return 0;
        // After the handler is there: the engine may have something to tell it.
        return this->post([=, this] {
            const auto engine = this->engines().find(account);
            if (engine != this->engines().end()) engine->second->addEventType(package);
        });
    }

    /// The engine of an account that can begin something now. Null, and reported, when there is
    /// none.
    Engine* engineToCreate(SipAccountHandle account, const std::string& operation,
                           const std::string& ending) {
        const auto entry = this->engines().find(account);
        const char* reason = entry == this->engines().end() ? "with invalid account handle: "
                                                            : entry->second->whyNotReady();
        if (!reason) return entry->second;
        this->fireError(operation + " called " + reason + std::to_string(account) + ending);
        return nullptr;
    }

    /// Posts what has to do with one record; without it nothing happens. What cannot be done, the
    /// record's handler hears.
    template <typename Work>
    int postFor(unsigned int handle, Work work) {
        return this->post([=, this]() mutable { doFor(handle, work); });
    }
    template <typename Work>
    void doFor(unsigned int handle, Work work) {
        if (Engine* const engine = engineWith(handle)) {
            engine->attempt(handle, [&] { work(*engine, *engine->find(handle)); });
        }
    }
    Engine* engineWith(unsigned int handle) const {
        for (const auto& [account, engine] : this->engines()) {
            if (engine->find(handle)) return engine;
        }
        return nullptr;
    }

private:
    /// Whether the account has an engine now. It takes its first package only while it is disabled.
    bool admitPackage(SipAccountHandle account) {
        if (this->engines().contains(account)) return true;
        auto* const served = this->accounts().getAccount(account);
        if (!served) {
            this->fireError("Invalid account handle for " + mSetter);
            return false;
        }
        if (served->isEnabled()) {
            this->fireError(mSetter + " called after account " + std::to_string(account) +
                            " is already enabled. Event handlers must be registered before "
                            "enabling the account.");
            return false;
        }
        this->makeEngine(*served);
        return true;
    }

    inline static std::atomic<unsigned int> sNextHandle{1};
    const std::string mSetter;
};

}  // namespace SipEvent
}  // namespace Orvane
