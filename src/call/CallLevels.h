#pragma once

#include <orvane/SipConversationSettings.h>

#include <optional>
#include <set>

#include "media/devices/AudioLevelMonitor.h"

namespace Orvane {
namespace SipConversation {

class ReconConversationManagerImpl;
class SipCall;

/// Tells how loud the microphone and the peers are, for those calls of an account that want it. On
/// the phone's worker.
class CallLevels final : private Media::AudioLevelObserver {
public:
    explicit CallLevels(ReconConversationManagerImpl& bridge) : mBridge(bridge) {}

    void add(SipCall& call);
    void remove(SipCall& call);
    /// Whoever watches the one watches the other from now on.
    void handOver(SipCall& call, SipCall& successor);
    /// The call has another stream.
    void follow(SipCall& call);

private:
    void onAudioLevels(int channel, unsigned inputLevel, unsigned outputLevel) override;

    ReconConversationManagerImpl& mBridge;
    std::set<SipConversationHandle> mCalls;
    std::optional<Media::AudioLevelMonitor> mMonitor;  ///< from the first call on
};

}  // namespace SipConversation
}  // namespace Orvane
