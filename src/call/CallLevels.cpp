#include "CallLevels.h"

#include "CallRecords.h"
#include "ReconConversationManagerImpl.h"
#include "SipAVConversationManagerImpl.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"

namespace Orvane {
namespace SipConversation {

void CallLevels::add(SipCall& call) {
    if (!mMonitor) {
        LOG_AT(Info, LogSubsystem::SIP_CALL, "Starting AudioLevelMonitor");
        const auto volumes = [stack = mBridge.mediaStack()] {
            return stack->engine() ? stack->engine()->volume : nullptr;
        };
        mMonitor.emplace(mBridge.mediaStack()->worker(), volumes,
                         Media::AudioLevelMonitor::kCallIntervalMs,
                         static_cast<Media::AudioLevelObserver&>(*this));
    }
    if (mCalls.empty()) mMonitor->startCaptureMonitoring();
    mCalls.insert(call.handle());
    follow(call);
}

void CallLevels::remove(SipCall& call) {
    if (!mCalls.erase(call.handle())) return;
    mMonitor->removeRenderChannel(call.streams().channel());
    if (mCalls.empty()) mMonitor->stopCaptureMonitoring();
}

void CallLevels::handOver(SipCall& call, SipCall& successor) {
    if (!mCalls.contains(call.handle())) return;
    add(successor);
    remove(call);
}

void CallLevels::follow(SipCall& call) {
    const int channel = call.streams().channel();
    if (mCalls.contains(call.handle()) && channel >= 0) mMonitor->addRenderChannel(channel);
}

void CallLevels::onAudioLevels(int channel, unsigned inputLevel, unsigned outputLevel) {
    for (const auto& call : mBridge.calls()) {
        if (channel < 0 || call->streams().channel() != channel) continue;
        return mBridge.owner().fire(
            call->handle(), ConversationAudioDeviceLevelChangeEvent{inputLevel, outputLevel});
    }
}

}  // namespace SipConversation
}  // namespace Orvane
