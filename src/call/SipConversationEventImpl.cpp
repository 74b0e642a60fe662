/*
 * Keeps a snapshot of each call, brings it up to date with every event from the call manager, and
 * publishes the whole snapshot together with the type of that event. The constructor subscribes to
 * the manager and the destructor unsubscribes. Handlers change the snapshot first and publish it
 * afterwards, mostly through note(). Requests from the application are posted to the reactor, so
 * that mHistory is used on the worker alone and needs no lock.
 */
#include "CallDetailRecords.h"
#include "SipAVConversationManagerImpl.h"
#include "base/Clock.h"
#include "base/History.h"
#include "phone/events/EventQueueModule.h"

namespace Orvane {
namespace SipConversation {
namespace {

/// Remembers what the calls have reported: every snapshot tells the whole state of one.
class SipConversationEventImpl final
    : public EventQueueModule<SipConversationEventManager, ConversationSnapshot>,
      public EventSyncHandler<SipConversationHandlerInternal> {
public:
    SipConversationEventImpl(PhoneInterface* phone, SipAVConversationManagerInterface* calls)
        : EventQueueModule(phone, "SipConversationEventImpl", LogSubsystem::SIP_CALL),
          mReactor(phone->getSdkReactor()),
          mCalls(calls) {
        // Last, when all members are ready, because events may arrive from here on.
        mCalls->addSdkObserver(this);
    }
    // mCalls holds a plain pointer to this object, which must not stay behind. The manager
    // therefore has to outlive the module.
    ~SipConversationEventImpl() override { mCalls->removeSdkObserver(this); }

    bool hasEvents(const EventQueueId& queueId) override { return holdsEvents(queueId); }
    bool isEventQueueRegistered(const EventQueueId& queueId) override {
        return isRegistered(queueId);
    }
    int requestRefresh(const EventQueueId&) override {
        // The 0 below only means that the request was posted; the snapshots follow when the
        // reactor gets to it. The callback holds a bare this, so the module has to live until
        // then.
        mReactor->post(resip::makeStaticReadCallback([this] {
            for (const auto& [call, state] : mHistory.all()) {
                // Calls that have ended are left out of a refresh, even while the history still
                // has them.
                if (state.state != ConversationState_Ended) {
                    publish(state, EventType_RefreshRequested);
                }
            }
        }));
        return 0;
    }
    int injectCancellationEvent(const EventQueueId& queueId) override {
        LOG_AT(
            Debug, LogSubsystem::SIP_CALL,
            "SipConversationEventImpl::injectCancellationEvent() called for queueId: " << queueId);
        // An empty snapshot, since a cancellation concerns no particular call. The queue id is
        // used only for the log.
        mReactor->post(resip::makeStaticReadCallback([this] { publish({}, EventType_Cancelled); }));
        return 0;
    }

private:
    /// Lets `change` bring a known call up to date, and publishes it. One that began before this
    /// module is told by its handle alone.
    template <typename Change>
    int note(SipConversationHandle call, EventType type, Change change) {
        if (ConversationSnapshot* const state = mHistory.find(call)) {
            // Before publishing, so that the snapshot already shows what the event has changed.
            change(*state);
            publish(*state, type);
        } else {
            // Not added to the history: each later event of such a call also arrives with the
            // handle and otherwise default values.
            ConversationSnapshot unknown;
            unknown.handle = call;
            publish(unknown, type);
        }
        return 0;
    }
    // For events that leave the snapshot as it is: it is published unchanged, and only the type
    // tells what happened.
    int note(SipConversationHandle call, EventType type) {
        return note(call, type, [](ConversationSnapshot&) {});
    }

    int onNewConversation(SipConversationHandle call, const NewConversationEvent& event) override {
        // The only place where a call enters the history; every other handler just looks it up.
        ConversationSnapshot& state = mHistory.begin(call);
        copyFields(event, state);
        // These fields have other names in the event than in the snapshot, so they are set one by
        // one.
        state.handle = call;
        state.state = event.conversationState;
        state.type = event.conversationType;
        state.replacedConversation = event.conversationToReplace;
        state.joinedConversation = event.conversationToJoin;
        state.isAutoAnswer = event.autoAnswer;
        publish(state, EventType_NewConversation);
        return 0;
    }
    int onConversationEnded(SipConversationHandle call,
                            const ConversationEndedEvent& event) override {
        note(call, EventType_ConversationEnded, [&](ConversationSnapshot& state) {
            copyFields(event, state);
            state.state = event.conversationState;
            // The moment at which the worker handles the end, by the wall clock.
            state.terminationTimestamp = resip::Clock::wallMs();
            // A call that has ended has no media and no hold, whatever the last media event said.
            state.localMediaInfo.clear();
            state.remoteMediaInfo.clear();
            state.localHold = state.remoteHold = false;
        });
        // Only after note(), which has to find the snapshot so that the last event can carry the
        // whole state.
        mHistory.end(call);
        return 0;
    }
    int onConversationStateChanged(SipConversationHandle call,
                                   const ConversationStateChangedEvent& event) override {
        return note(call, EventType_ConversationStateChanged, [&](ConversationSnapshot& state) {
            state.state = event.conversationState;
            state.dialogId = event.dialogId;
            state.contactHeaderField = event.contactHeaderField;
            // An empty address or name means that the event says nothing of it, so the known one
            // stays. SipCall::onRemoteNamed, for example, sends a name without an address. The
            // other fields are taken over even when empty.
            if (!event.remoteAddress.empty()) state.remoteAddress = event.remoteAddress;
            if (!event.remoteDisplayName.empty()) {
                state.remoteDisplayName = event.remoteDisplayName;
            }
            state.alertInfoHeader = event.alertInfoHeader;
            state.answerMode = event.answerMode;
            state.historyInfo = event.historyInfo;
            state.sessionId = event.sessionId;
        });
    }
    int onConversationMediaChanged(SipConversationHandle call,
                                   const ConversationMediaChangedEvent& event) override {
        return note(call, EventType_ConversationMediaChanged,
                    [&](ConversationSnapshot& state) { copyFields(event, state); });
    }
    int onIncomingTransferRequest(SipConversationHandle call,
                                  const TransferRequestEvent& event) override {
        return note(call, EventType_IncomingTransferRequest, [&](ConversationSnapshot& state) {
            copyFields(event, state);
            state.isTransferInProgress = true;
        });
    }
    int onError(SipConversationHandle call, const ErrorEvent& event) override {
        return note(call, EventType_Error, [&](ConversationSnapshot& state) {
            // The state of the call is left alone, as an error does not end it. A second error
            // replaces the text of the first.
            state.hasError = true;
            state.errorText = event.errorText;
        });
    }

    // These change nothing that a snapshot tells.
    int onIncomingRedirectRequest(SipConversationHandle call,
                                  const RedirectRequestEvent&) override {
        return note(call, EventType_IncomingRedirectRequest);
    }
    int onIncomingBroadsoftTalkRequest(SipConversationHandle call,
                                       const BroadsoftTalkEvent&) override {
        return note(call, EventType_IncomingBroadsoftTalkRequest);
    }
    int onIncomingBroadsoftHoldRequest(SipConversationHandle call,
                                       const BroadsoftHoldEvent&) override {
        return note(call, EventType_IncomingBroadsoftHoldRequest);
    }
    int onTransferProgress(SipConversationHandle call, const TransferProgressEvent&) override {
        return note(call, EventType_TransferProgress);
    }
    int onTransferResponse(SipConversationHandle call, const TransferResponseEvent&) override {
        return note(call, EventType_TransferResponse);
    }
    int onConversationMediaChangeRequest(SipConversationHandle call,
                                         const ConversationMediaChangeRequestEvent&) override {
        return note(call, EventType_ConversationMediaChangeRequest);
    }

    resip::Reactor* const mReactor;
    SipAVConversationManagerInterface* const mCalls;
    History<ConversationSnapshot> mHistory;  ///< of the worker
};

}  // namespace

SipConversationEventManager* SipConversationEventManager::getInterface(
    SipConversationManager* manager) {
    auto* const calls = dynamic_cast<SipAVConversationManagerInterface*>(manager);
    // Null for a null manager, and for one that is not a SipAVConversationManagerInterface.
    if (!calls) return nullptr;
    // The module knows only calls that begin after it was made, so an application that wants full
    // snapshots should ask for it before the first call.
    return PhoneInterface::getOrCreateModule<SipConversationEventImpl>(
        calls->phone(), "SipConversationEventManager", calls);
}

}  // namespace SipConversation
}  // namespace Orvane
