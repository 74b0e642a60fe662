/*
 * Turns the recording manager's events into snapshots for event queues. It registers as an
 * observer, folds each event into the state kept for its recorder and publishes that whole state,
 * so the last stop and the last file names arrive together. Refresh and cancellation are posted to
 * the worker, which owns the states.
 */
#include <orvane/RecordingEventManager.h>

#include "RecordingManagerInterface.h"
#include "phone/events/EventQueueModule.h"

namespace Orvane {
namespace Recording {
namespace {

constexpr std::size_t kRemembered = 1000;  // recorders

class RecordingEventImpl final : public EventQueueModule<RecordingEventManager, RecorderSnapshot>,
                                 public EventSyncHandler<RecordingHandler> {
public:
    RecordingEventImpl(PhoneInterface* phone, RecordingManagerInterface* recordings)
        : EventQueueModule(phone, "RecordingEventImpl", LogSubsystem::MEDIA),
          mReactor(phone->getSdkReactor()),
          mRecordings(recordings) {
        mRecordings->addSdkObserver(this);
    }
    // The manager must still exist here, so it has to outlive this module.
    ~RecordingEventImpl() override { mRecordings->removeSdkObserver(this); }

    bool hasPendingEvents(const EventQueueId& queueId) override { return holdsEvents(queueId); }
    bool isEventQueueValid(const EventQueueId& queueId) override { return isRegistered(queueId); }

    int requestRefresh(const EventQueueId&) override {
        // mStates belongs to the worker, so the walk is posted there, and the return value says
        // nothing about what was published.
        mReactor->post(resip::makeStaticReadCallback([this] {
            for (const auto& [handle, state] : mStates) publish(state, EventType_RefreshRequested);
        }));
        return 0;
    }
    int injectCancellationEvent(const EventQueueId& queueId) override {
        LOG_AT(Debug, LogSubsystem::MEDIA,
               "RecordingEventImpl::injectCancellationEvent() called for queueId: " << queueId);
        mReactor->post(resip::makeStaticReadCallback([this] { publish({}, EventType_Cancelled); }));
        return 0;
    }

private:
    int onRecordingStoppedEx(RecorderHandle recorder, const RecordingStoppedEvent& event) override {
        RecorderSnapshot& state = stateOf(recorder);
        state.stoppedEvent = event;
        publish(state, EventType_RecordingStopped);
        return 0;
    }
    int onRecorderFilenames(RecorderHandle recorder, const RecorderFilenamesEvent& event) override {
        RecorderSnapshot& state = stateOf(recorder);
        state.filenamesEvent = event;
        publish(state, EventType_RecorderFilenames);
        return 0;
    }

    RecorderSnapshot& stateOf(RecorderHandle recorder) {
        // At the limit a new recorder pushes out the lowest handle. Handles count up, so that is
        // the oldest: with 1 to 1000 kept, an event of 1001 drops 1. If 1 is heard of again, it
        // starts from an empty snapshot and pushes out 2.
        if (mStates.size() >= kRemembered && !mStates.contains(recorder)) {
            mStates.erase(mStates.begin());
        }
        RecorderSnapshot& state = mStates[recorder];
        state.handle = recorder;
        return state;
    }

    resip::Reactor* const mReactor;
    RecordingManagerInterface* const mRecordings;
    std::map<RecorderHandle, RecorderSnapshot> mStates;  ///< of the worker
};

}  // namespace

RecordingEventManager* RecordingEventManager::getInterface(RecordingManager* manager) {
    auto* const recordings = dynamic_cast<RecordingManagerInterface*>(manager);
    // Also the way out for a null manager, since dynamic_cast passes null on.
    if (!recordings) return nullptr;
    return PhoneInterface::getOrCreateModule<RecordingEventImpl>(
        recordings->phone(), "RecordingEventManager", recordings);
}

}  // namespace Recording
}  // namespace Orvane
