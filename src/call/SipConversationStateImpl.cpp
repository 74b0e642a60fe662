/*
 * Keeps the last known state of each call, so that an application can ask for it at any time
 * instead of collecting events. Handlers write to mHistory as the manager reports, and the getters
 * copy out of it; mMutex guards both sides, as they may run on different threads. The object
 * observes the manager from its constructor to its destructor.
 */
#include <orvane/Result.h>

#include <mutex>

#include "CallRecords.h"
#include "SipAVConversationManagerImpl.h"
#include "base/History.h"

namespace Orvane {
namespace SipConversation {
namespace {

/// Follows the calls on the worker, and answers on any thread.
class SipConversationStateImpl final : public SipConversationStateManager,
                                       public PhoneModule,
                                       public EventSyncHandler<SipConversationHandlerInternal> {
public:
    SipConversationStateImpl(PhoneInterface*, SipAVConversationManagerInterface* calls)
        : mCalls(calls) {
        // Events may arrive from here on, so this comes after all members are set.
        mCalls->addSdkObserver(this);
    }
    ~SipConversationStateImpl() override { mCalls->removeSdkObserver(this); }

    int getState(SipConversationHandle call, SipConversationState& state) override {
        const std::lock_guard lock(mMutex);
        const SipConversationState* const found = mHistory.find(call);
        if (!found) return kFailed;
        // Copied under the lock, so the caller's state does not change with later events. For an
        // unknown call it is left untouched, and the result is kFailed.
        state = *found;
        return 0;
    }
    int getStateAllConversations(orv::vector<SipConversationState>& states) override {
        const std::lock_guard lock(mMutex);
        // Appends: whatever the caller's vector already holds stays in it. Calls that have ended
        // are included for as long as the history has them.
        for (const auto& [call, state] : mHistory.all()) states.push_back(state);
        return 0;
    }
    int getStateAllActiveConversations(orv::vector<SipConversationState>& states) override {
        const std::lock_guard lock(mMutex);
        for (const auto& [call, state] : mHistory.all()) {
            if (state.conversationState != ConversationState_Ended) states.push_back(state);
        }
        return 0;
    }
    // The object deletes itself, which also ends the subscription. It must not be used afterwards.
    void Release() override { delete this; }

private:
    template <typename Change>
    int update(SipConversationHandle call, Change change) {
        // Held while change runs, so a change must not call anything here that locks again:
        // std::mutex cannot be locked twice by one thread.
        const std::lock_guard lock(mMutex);
        // A call that is not in the history is passed over, and the event still counts as handled.
        if (SipConversationState* const state = mHistory.find(call)) change(*state);
        return 0;
    }

    int onNewConversation(SipConversationHandle call, const NewConversationEvent& event) override {
        // Locks for itself instead of using update(), which only finds calls and does not add
        // them.
        const std::lock_guard lock(mMutex);
        SipConversationState& state = mHistory.begin(call);
        copyFields(event, state);
        state.conversation = call;
        return 0;
    }
    int onConversationStateChanged(SipConversationHandle call,
                                   const ConversationStateChangedEvent& event) override {
        return update(call, [&](SipConversationState& state) {
            state.conversationState = event.conversationState;
            // An empty address or name is no news, so the known one stays.
            if (!event.remoteAddress.empty()) state.remoteAddress = event.remoteAddress;
            if (!event.remoteDisplayName.empty()) {
                state.remoteDisplayName = event.remoteDisplayName;
            }
            state.answerMode = event.answerMode;
        });
    }
    int onConversationMediaChanged(SipConversationHandle call,
                                   const ConversationMediaChangedEvent& event) override {
        return update(call, [&](SipConversationState& state) { copyFields(event, state); });
    }
    int onConversationStatisticsUpdated(SipConversationHandle call,
                                        const ConversationStatisticsUpdatedEvent& event) override {
        return update(call, [&](SipConversationState& state) {
            // Replaces the former figures as a whole. The final ones from
            // SipCall::reportFinalStatistics arrive here too.
            state.statistics = event.conversationStatistics;
            state.jitterBufferStatistics = event.jitterBufferStatistics;
        });
    }
    int onConversationEnded(SipConversationHandle call,
                            const ConversationEndedEvent& event) override {
        LOG_AT(Debug, LogSubsystem::SIP_CALL,
               "SipConversationStateImpl::onConversationEnded(): conversation: "
                   << call << " state: " << event.conversationState);
        update(call, [&](SipConversationState& state) {
            copyFields(event, state);
            // After copyFields, so that an ended call shows neither hold nor media.
            state.localHold = state.remoteHold = false;
            state.localMediaInfo.clear();
            state.remoteMediaInfo.clear();
        });
        // Taken only now, because update() locks the same mutex and has released it by the time it
        // returns. A getter that comes in between already sees the final state.
        const std::lock_guard lock(mMutex);
        mHistory.end(call);
        return 0;
    }

    // Used again in the destructor, so the manager has to outlive this object.
    SipAVConversationManagerInterface* const mCalls;
    std::mutex mMutex;
    History<SipConversationState> mHistory;  ///< under mMutex
};

}  // namespace

SipConversationStateManager* SipConversationStateManager::getInterface(
    SipConversationManager* manager) {
    auto* const calls = dynamic_cast<SipAVConversationManagerInterface*>(manager);
    // The manager is null or of another kind, so there are no calls to follow.
    if (!calls) return nullptr;
    return PhoneInterface::getOrCreateModule<SipConversationStateImpl>(
        calls->phone(), "SipConversationStateManager", calls);
}

}  // namespace SipConversation
}  // namespace Orvane
