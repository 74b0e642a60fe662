/*
 * Declares the account module and a small subscription list for other modules. Applications enter
 * through the manager interfaces, accounts report back through SipAccountOwner, and the phone
 * drives the module's end through PhoneModule. Most state belongs to the worker; the handle
 * counter is atomic because creation begins on the caller's thread. An account is listed from its
 * creation until it reports its own destruction, and shutdown waits for that. Features subscribe
 * to configuration and to the moment before a start, and stay subscribed as long as they hold the
 * returned pointer.
 */
#pragma once

#include <orvane/SipAccountManagerInternal.h>

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "SipAccountOwner.h"
#include "phone/PhoneInterface.h"
#include "phone/events/AppHandlers.h"
#include "phone/network/NetworkChangeManagerInterface.h"

namespace Orvane {
namespace SipAccount {

class Account;
class SipAccountImpl;

/// Functions that hear of something until their owners let go of them. On the phone's worker.
template <typename Event>
class Subscribers {
public:
    using Function = std::function<void(SipAccountHandle, const Event&)>;
    using Subscription = std::shared_ptr<const Function>;

    // The returned pointer is the sole owner of the function. Dropping it ends the subscription;
    // there is no separate call for that, and a caller that discards it hears nothing.
    Subscription add(Function function) {
        auto subscription = std::make_shared<const Function>(std::move(function));
        mSubscriptions.push_back(subscription);
        return subscription;
    }
    void notify(SipAccountHandle account, const Event& event) {
        // Entries of owners that let go are cleared out here, at the next event, and not when they
        // let go.
        std::erase_if(mSubscriptions, [](const auto& entry) { return entry.expired(); });
        // Runs over a copy, because a called function may add a subscription and make the vector
        // reallocate. Such a new one first hears the next event.
        for (const auto& entry : std::vector(mSubscriptions)) {
            // Locking keeps the function alive while it runs, even if it drops its own
            // subscription. One that an earlier function in this round has dropped is skipped.
            if (const Subscription subscription = entry.lock()) (*subscription)(account, event);
        }
    }

private:
    // Weak, so that the list does not prolong the life of a function and of what it captured.
    // Functions are called in the order in which they were added.
    std::vector<std::weak_ptr<const Function>> mSubscriptions;
};

/// The module behind SipAccountManager. It keeps the accounts, which live on the phone's worker,
/// and tells them when the network changes. What applications ask for is posted there.
class SipAccountInterface final : public SipAccountEventSource,
                                  public SipAccountManager,
                                  public SipAccountManagerInternal,
                                  public SipAccountOwner,
                                  public PhoneModule,
                                  public EventSyncHandler<NetworkChangeHandler> {
public:
    explicit SipAccountInterface(PhoneInterface* phone);

    // ---- For other modules, on the worker.

    PhoneInterface* phone() const noexcept { return mPhone; }
    /// Null when there is no such account.
    SipAccountImpl* getAccountImpl(SipAccountHandle handle) const;
    /// The same as features see it.
    Account* getAccount(SipAccountHandle handle) const;
    orv::vector<SipAccountHandle> getAccountHandles() const;
    /// Reports what went wrong with a call, to the phone's error handlers.
    void fireError(const orv::string& text);

    /// Null: there are no calls.
    void setCalls(const SipAccountCalls* calls) { mCalls = calls; }

    /// Called with the settings that an account has just put in force.
    [[nodiscard]] auto subscribeAccountConfigured(
        Subscribers<SipAccountConfiguredEvent>::Function function) {
        // Keep the result: the subscription lasts only as long as a copy of it.
        return mConfiguredSubscribers.add(std::move(function));
    }
    /// Called before an account builds its SIP stack, while features can still be attached.
    [[nodiscard]] auto subscribeAccountPreEnabled(
        Subscribers<SipAccountPreEnabledEvent>::Function function) {
        return mPreEnabledSubscribers.add(std::move(function));
    }

    // ---- SipAccountManager

    SipAccountHandle create(const SipAccountSettings& settings) override;
    SipAccountHandle create() override;
    int configureDefaultAccountSettings(SipAccountHandle handle,
                                        const SipAccountSettings& settings) override;
    int configureTransportAccountSettings(SipAccountHandle handle,
                                          const SipAccountSettings& settings,
                                          NetworkTransport transport) override;
    int applySettings(SipAccountHandle handle) override;
    int destroy(SipAccountHandle handle) override;
    // Handed straight to mHandlers, without looking up the account here or posting through
    // postTo().
    int setHandler(SipAccountHandle handle, SipAccountHandler* handler) override {
        return mHandlers.set(handle, handler);
    }
    int enable(SipAccountHandle handle) override;
    int disable(SipAccountHandle handle, bool force) override;
    int requestRegistrationRefresh(SipAccountHandle handle, unsigned int seconds) override;
    int setNetworkRestriction(SipAccountHandle handle, NetworkTransport transport,
                              bool restricted) override;
    void setT1(unsigned int ms) override;
    void setT2(unsigned int ms) override;
    void setT4(unsigned int ms) override;
    void setTD(unsigned int ms) override;
    void setTF(unsigned int ms) override;
    void setSipTransactionTimeout(unsigned int ms) override;
    unsigned int getT1() override;
    unsigned int getT2() override;
    unsigned int getT4() override;
    unsigned int getTD() override;
    unsigned int getTF() override;
    // The manager interface asks for this and EventSource2 has it. The qualified name calls the
    // base class; without it the function would call itself.
    int process(int timeoutMs) override { return EventSource2::process(timeoutMs); }
    void interruptProcess() override { EventSource2::interruptProcess(); }
    void setCallbackHook(void (*hook)(void*), void* context) override;
    int setAdornmentHandler(SipAccountHandle handle, SipAccountAdornmentHandler* handler) override;
    int adornMessage(SipAccountHandle handle, unsigned int messageId,
                     const orv::vector<SipHeader>& headers) override;
    int decodeProvisioningResponse(const orv::string& document,
                                   orv::vector<SipAccountSettings>& accounts) override;

    // ---- SipAccountManagerInternal

    SipAccountHandle createWithHandle(SipAccountHandle handle) override;
    SipAccountHandle createWithHandle(const SipAccountSettings& settings,
                                      SipAccountHandle handle) override;
    int setUseAlias(SipAccountHandle handle, bool useAlias) override;
    int setCertStorageLoadType(SipAccountHandle handle, CertLoadStorageType type) override;
    int setCertStoragePath(SipAccountHandle handle, const orv::string& path) override;
    int discardRegistration(SipAccountHandle handle) override;
    int sendOptionsRequest(SipAccountHandle handle, const orv::string& target) override;
    int setSkipTransportResetOnNetworkChange(SipAccountHandle handle, bool skip) override;

    // ---- SipAccountOwner

    SipAccountEventSource& events() override { return *this; }
    // Null while no calls module is set, so accounts have to check before they use it.
    const SipAccountCalls* calls() const override { return mCalls; }
    // Passes the event on within the account's own call: the subscribers have all run when this
    // returns, and an account must expect them to call back into it.
    void notifyAccountConfigured(SipAccountHandle handle,
                                 const SipAccountConfiguredEvent& event) override {
        mConfiguredSubscribers.notify(handle, event);
    }
    void notifyAccountPreEnabled(SipAccountHandle handle,
                                 const SipAccountPreEnabledEvent& event) override {
        mPreEnabledSubscribers.notify(handle, event);
    }
    // The last word of an account to its owner. It takes the account off the list, which is what
    // PreReleaseCompleted() waits for.
    void accountDestroyed(SipAccountHandle handle) override;

    // ---- PhoneModule

    void PreRelease() override;
    // Accounts that are still unregistering count as present, since they stay listed until they
    // report their end.
    bool PreReleaseCompleted() override { return mAccounts.empty(); }
    // The module deletes itself in work posted from here, so the caller must not use it
    // afterwards.
    void Release() override;

private:
    // Private, because the object has to end through Release() and not by a delete from outside.
    ~SipAccountInterface() override;

    // Defined in the source file, as postTo() is, so both can be used only there.
    template <typename Work>
    int post(Work work);
    /// Null when there is no such account, or not for long. That is then reported as a mistake in
    /// `operation`, unless that is null, too.
    SipAccountImpl* accountFor(const char* operation, SipAccountHandle handle);
    /// Posts what `operation` does with the account.
    template <typename Work>
    int postTo(SipAccountHandle handle, const char* operation, Work work);

    void createImpl(SipAccountHandle handle, const std::optional<SipAccountSettings>& settings);
    void enableImpl(SipAccountHandle handle);
    void disableImpl(SipAccountImpl& account, bool force);
    void fireDisabled(SipAccountHandle handle);
    void destroyImpl(SipAccountImpl& account);
    void setNetworkRestrictionImpl(SipAccountImpl& account, NetworkTransport transport,
                                   bool restricted);
    void setAdornmentHandlerImpl(SipAccountHandle handle, SipAccountAdornmentHandler* handler);

    // Private here but reachable through the observer's base class. setNetworkRestrictionImpl()
    // calls it as well, to apply a changed restriction at once.
    int onNetworkChange(const NetworkChangeEvent& event) override;
    void handleNetworkChangeEvent(SipAccountImpl& account, const NetworkChangeEvent& event);

    PhoneInterface* const mPhone;
    const PhoneRef mPhoneRef;
    NetworkChangeManagerInterface* const mNetwork;
    // Holds the last handle given out, so 256 itself is not issued by create(). Atomic, since
    // create() adds to it on the caller's thread.
    std::atomic<SipAccountHandle> mLastHandle{256};

    // Of the worker.
    std::map<SipAccountHandle, SipAccountImpl*> mAccounts;
    AppHandlers<SipAccountHandler, SipAccountHandle> mHandlers{*this, *this};
    // Records which accounts have a handler, so that a second one is turned away. The account's
    // callback holds the same pointer; both must be cleared together. The handlers belong to the
    // application.
    std::map<SipAccountHandle, SipAccountAdornmentHandler*> mAdornmentHandlers;
    SipAccountAdornmentEvent* mAdorned = nullptr;  ///< while an adornment handler runs
    const SipAccountCalls* mCalls = nullptr;
    // Empty until the first event. Accounts then get a null predecessor and cannot tell whether
    // the phone was offline before.
    std::optional<NetworkChangeEvent> mLastNetworkChange;
    Subscribers<SipAccountConfiguredEvent> mConfiguredSubscribers;
    Subscribers<SipAccountPreEnabledEvent> mPreEnabledSubscribers;
};

}  // namespace SipAccount
}  // namespace Orvane
