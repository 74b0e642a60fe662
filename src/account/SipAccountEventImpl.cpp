/*
 * Turns what accounts report into events for queues. One snapshot per account is kept: a status
 * change or an error is merged into it, and the whole is published with the type of what happened.
 * Handlers run on the phone's worker, and calls made through a queue are posted to the reactor, so
 * the snapshots need no lock.
 */
#include <orvane/SipAccountEventManager.h>

#include "AccountRecords.h"
#include "SipAccountInterface.h"
#include "phone/events/EventQueueModule.h"

namespace Orvane {
namespace SipAccount {
namespace {

/// Remembers what the accounts have reported: every snapshot tells the whole state of one.
class SipAccountEventImpl final : public EventQueueModule<SipAccountEventManager, AccountSnapshot>,
                                  public EventSyncHandler<SipAccountHandlerInternal> {
public:
    SipAccountEventImpl(PhoneInterface* phone, SipAccountInterface* accounts)
        : EventQueueModule(phone, "SipAccountEventImpl", LogSubsystem::SIP_ACCOUNT),
          mReactor(phone->getSdkReactor()),
          mAccounts(accounts) {
        // Comes after the members are set, since reports use them.
        mAccounts->addSdkObserver(this);
    }
    // The accounts were given a bare pointer to this object, so it must be withdrawn before the
    // object goes.
    ~SipAccountEventImpl() override { mAccounts->removeSdkObserver(this); }

    bool hasEvents(const EventQueueId& queueId) override { return holdsEvents(queueId); }
    bool isEventQueueValid(const EventQueueId& queueId) override { return isRegistered(queueId); }

    int refreshEventQueue(const EventQueueId&) override {
        // Returns before anything is published. With two accounts known, two snapshots follow
        // later; with none, nothing does.
        mReactor->post(resip::makeStaticReadCallback([this] {
            for (const auto& [handle, state] : mStates) publish(state, EventType_RefreshRequested);
        }));
        return 0;
    }
    int injectCancellationEvent(const EventQueueId& queueId) override {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "SipAccountEventImpl::injectCancellationEvent() called for queueId: " << queueId);
        // The snapshot is empty here, so a reader must look at the type of the event before its
        // fields.
        mReactor->post(resip::makeStaticReadCallback([this] { publish({}, EventType_Cancelled); }));
        return 0;
    }

private:
    int onAccountStatusChanged(SipAccountHandle handle,
                               const SipAccountStatusChangedEvent& event) override {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "SipAccountEventImpl::onAccountStatusChanged() called for account: "
                   << handle << " status: " << int{event.accountStatus});
        AccountSnapshot& state = stateOf(handle);
        copyFields(event, state);
        // Set by hand, since the event calls this field reason and the snapshot calls it
        // statusReason.
        state.statusReason = event.reason;
        publish(state, EventType_StatusChanged);
        return 0;
    }

    int onError(SipAccountHandle handle, const ErrorEvent& event) override {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "SipAccountEventImpl::onError() called for account: " << handle << " error: "
                                                                     << event.errorText);
        AccountSnapshot& state = stateOf(handle);
        // Written to the kept snapshot and not to a copy, so that a later refresh tells of the
        // error too.
        state.hasError = true;
        state.errorText = event.errorText;
        publish(state, EventType_Error);
        return 0;
    }

    int onAccountConfigured(SipAccountHandle, const SipAccountConfiguredEvent&) override {
        return 0;
    }
    int onAccountEnabled(SipAccountHandle, const SipAccountEnabledEvent&) override { return 0; }
    int onAccountDestroyed(SipAccountHandle handle, const SipAccountDestroyedEvent&) override {
        // Publishes nothing; a refresh from now on leaves this account out.
        mStates.erase(handle);
        return 0;
    }

    AccountSnapshot& stateOf(SipAccountHandle handle) {
        // The first report of an account creates its entry, whose handle has to be filled in.
        AccountSnapshot& state = mStates[handle];
        state.handle = handle;
        return state;
    }

    resip::Reactor* const mReactor;
    SipAccountInterface* const mAccounts;
    std::map<SipAccountHandle, AccountSnapshot> mStates;  ///< of the worker
};

}  // namespace

SipAccountEventManager* SipAccountEventManager::getInterface(SipAccountManager* manager) {
    auto* accounts = dynamic_cast<SipAccountInterface*>(manager);
    // Also the way out for a null manager, since the cast of a null pointer gives null.
    if (!accounts) return nullptr;
    return PhoneInterface::getOrCreateModule<SipAccountEventImpl>(
        accounts->phone(), "SipAccountEventManager", accounts);
}

}  // namespace SipAccount
}  // namespace Orvane
