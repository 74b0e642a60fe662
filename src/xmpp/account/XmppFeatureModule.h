#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <string>

#include "XmppAccountImpl.h"
#include "XmppAccountInterface.h"
#include "phone/events/AppHandlers.h"

namespace Orvane::XmppAccount {

/// Base of the module behind a manager that does one thing for each XMPP account. An account has an
/// `Engine` from its first `setHandler` on, and the application a handle of that engine once it has
/// asked for one. Engines derive from XmppFeatureEngine.
template <typename Module, typename Engine, typename Handler, typename Manager>
class XmppFeatureModule : public Manager, public PhoneModule {
public:
    /// The body of the manager's `getInterface`. Null for a phone that is null or ends.
    static Module* get(Phone* phone, const char* moduleName) {
        XmppAccountInterface* const accounts = XmppAccountInterface::of(phone);
        if (!accounts) return nullptr;
        return PhoneInterface::getOrCreateModule<Module>(phone, moduleName, accounts);
    }

    int setHandler(XmppAccountHandle account, Handler* handler) override {
        const auto replace = [=, this] {
            return mHandlers.set(account, handler, [=, this] { return admit(account); });
        };
        if (!handler) return replace();
        // Two parts of an application that both want to hear are a mistake that shows late.
        const auto isSecond = std::make_shared<bool>();
        post([=, this] { *isSecond = hasOtherHandler(account, handler); });
        replace();
        return post([=, this] { *isSecond ? warnOfSecond(account) : void(); });
    }
    /// All XMPP events wait in one queue, whose hook is that of the accounts.
    void setCallbackHook(void (*)(void*), void*) override {}

    /// Other modules of the library may listen, too.
    EventHandler<Handler, XmppAccountHandle>& events() { return mEvents; }

    // ---- For the engines, on the worker.

    PhoneInterface* phone() const { return mAccounts.getPhone(); }
    bool hasHandler(XmppAccountHandle account) const { return mHandlers.contains(account); }
    void onAccountGone(XmppAccountHandle account) { mEngines.erase(account); }

    // ---- PhoneModule

    void PreRelease() override { mEngines.clear(); }
    bool PreReleaseCompleted() override { return mEngines.empty(); }
    void Release() override {
        mEngines.clear();
        // Calls that are on their way to the worker must still find this module.
        post([this] { delete this; });
    }

protected:
    /// What errors call them: "XmppRosterManager", "XmppRosterInterface", "roster".
    struct Names {
        std::string manager;
        std::string module;
        std::string handle;
        std::string with = "called with";  ///< what stands before "invalid account handle"
    };
    XmppFeatureModule(PhoneInterface* phone, XmppAccountInterface* accounts, Names names,
                      const LogSubsystem& log)
        : mPhoneRef(phone),
          mAccounts(*accounts),
          mReactor(accounts->sdkReactor()),
          mNames(std::move(names)),
          mEvents(mReactor, accounts->callbackFifo(), true, log) {}
    ~XmppFeatureModule() override = default;

    template <typename Work>
    int post(Work work) {
        mReactor->post(resip::makeStaticReadCallback(std::move(work)));
        return 0;
    }
    XmppAccountInterface& accounts() const { return mAccounts; }
    /// Worker only.
    const std::map<XmppAccountHandle, std::shared_ptr<Engine>>& engines() const { return mEngines; }

    /// Posts what `operation` does with the engine that has this handle.
    template <typename Work>
    int postTo(unsigned int handle, const char* operation, Work work) {
        return post([=, this]() mutable {
            for (const auto& [account, engine] : mEngines) {
                if (engine->handle() != handle) continue;
                const std::shared_ptr<Engine> kept = engine;
                return work(*kept);
            }
            static_cast<Module&>(*this).onUnknownHandle(operation, handle);
        });
    }
    /// Managers that only log it hide this.
    void onUnknownHandle(const std::string& operation, unsigned int handle) {
        mAccounts.fireError(mNames.manager + "::" + operation + " called with invalid " +
                            mNames.handle + " handle: " + std::to_string(handle));
    }
    /// The error about a handler for no account. Managers with other words for it hide this.
    std::string noAccountText(XmppAccountHandle account) const {
        return mNames.module + "::setHandler " + mNames.with +
               " invalid account handle: " + std::to_string(account);
    }
    /// Gives the account's engine a new handle, which is valid once the worker has seen to it.
    /// `operation` as errors call it.
    unsigned int createFor(XmppAccountHandle account, const char* operation) {
        static std::atomic<unsigned int> next{1};
        const unsigned int handle = next++;
        post([=, this] {
            const auto engine = mEngines.find(account);
            if (!mAccounts.getImpl(account)) {
                mAccounts.fireError(operation + (" called with invalid account handle: " +
                                                 std::to_string(account)));
            } else if (engine == mEngines.end()) {
                mAccounts.fireError(mNames.module + "::create before setHandler() is called: " +
                                    std::to_string(account));
            } else {
                const std::shared_ptr<Engine> kept = engine->second;
                kept->setHandle(handle);
            }
        });
        return handle;
    }

private:
    bool hasOtherHandler(XmppAccountHandle account, Handler* handler) const {
        const auto former = mHandlers.all().find(account);
        return former != mHandlers.all().end() && former->second != handler;
    }
    void warnOfSecond(XmppAccountHandle account) {
        const auto engine = mEngines.find(account);
        if (engine == mEngines.end()) return;
        engine->second->onSecondHandler(
            mNames.manager +
            "::setHandler() has been called multiple time with the same account handle: " +
            std::to_string(account));
    }
    bool admit(XmppAccountHandle account) {
        if (mEngines.contains(account)) return true;
        const auto served = mAccounts.getImpl(account);
        if (!served) {
            mAccounts.fireError(static_cast<Module&>(*this).noAccountText(account));
            return false;
        }
        const auto engine = std::make_shared<Engine>(*served, static_cast<Module&>(*this));
        mEngines[account] = engine;
        engine->follow();
        return true;
    }

    const PhoneRef mPhoneRef;
    XmppAccountInterface& mAccounts;
    resip::Reactor* const mReactor;
    const Names mNames;
    EventHandler<Handler, XmppAccountHandle> mEvents;
    AppHandlers<Handler, XmppAccountHandle> mHandlers{mAccounts, mEvents};
    std::map<XmppAccountHandle, std::shared_ptr<Engine>> mEngines;  ///< of the worker
};

/// Base of what a module does for one account: see XmppFeatureModule. On the phone's worker.
template <typename Module>
class XmppFeatureEngine : public XmppAccountObserver {
public:
    XmppFeatureEngine(const XmppFeatureEngine&) = delete;
    XmppFeatureEngine& operator=(const XmppFeatureEngine&) = delete;

    /// 0 until the application has asked for one.
    unsigned int handle() const { return mHandle; }
    /// Features that report it hide this.
    void onSecondHandler(const std::string& /*text*/) {}
    /// The module has taken it in: hears of the account from now on.
    void follow() { mAccount.registerAccountObserver(this); }

    void onWillConnect(XmppAccountImpl&) override {}
    void onDidConnect(XmppAccountImpl&) override {}
    void onWillDisconnect(XmppAccountImpl&) override {}
    void onDidDisconnect(XmppAccountImpl&) override {}
    void onDestroy(XmppAccountImpl&) override { mModule.onAccountGone(mAccount.handle()); }

protected:
    XmppFeatureEngine(XmppAccountImpl& account, Module& module)
        : mAccount(account), mModule(module) {}
    ~XmppFeatureEngine() { mAccount.unregisterAccountObserver(this); }

    template <typename Member, typename Event>
    void fire(const char* name, Member member, Event&& event) {
        fireAbout(mHandle, name, member, std::forward<Event>(event));
    }
    /// The same with the handle of something that the account has: a chat, a room.
    template <typename Member, typename Event>
    void fireAbout(unsigned int handle, const char* name, Member member, Event&& event) {
        mModule.events().fireEvent({}, name, member, mAccount.handle(), handle,
                                   std::forward<Event>(event));
    }

    XmppAccountImpl& mAccount;
    Module& mModule;
    unsigned int mHandle = 0;
};

}  // namespace Orvane::XmppAccount
