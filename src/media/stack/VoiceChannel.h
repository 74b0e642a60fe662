#pragma once

#include "ChannelFlows.h"
#include "reactor/DeadlineTimer.h"

namespace webrtc_recon {

class EngineInterfaces;

/// One channel of the shared engine with the bridge to its flows. Phone's worker.
///
/// Its stream ends it, at once or later, so that the sound device stays open for the next call. The
/// stack holds it until then, and ends it before the engine ends.
class VoiceChannel final : public resip::DeadlineTimerHandler {
public:
    /// `rtcp` may be null. A number below 0 says that the engine has refused it.
    VoiceChannel(EngineInterfaces& engine, resip::Reactor& worker,
                 std::shared_ptr<flowmanager::Flow> rtp, std::shared_ptr<flowmanager::Flow> rtcp);
    ~VoiceChannel();

    /// Ends the channel, once. It has no number afterwards.
    void end(bool keepDeviceOpen);
    void endLater(int ms);

    int number() const { return mNumber; }
    EngineInterfaces& engine() const { return mEngine; }

    ChannelFlows& flows() { return mFlows; }

    /// Ends reception after so many milliseconds, unless `keepPlaying` comes first.
    void stopPlaying(int delayMs);
    void keepPlaying() { mCloseTimer.cancel(); }

private:
    enum Due : unsigned short { StopPlaying, End };
    void doLater(Due what, int ms);
    void onTimer(unsigned short what, void*) override;

    int receive(std::span<const std::uint8_t> packet, bool isRtcp);
    void setTransport(webrtc::Transport* transport);

    EngineInterfaces& mEngine;
    int mNumber;
    ChannelFlows mFlows;
    resip::DeadlineTimer mCloseTimer;
};

}  // namespace webrtc_recon
