#pragma once

#include "ReFlowTransport.h"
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

    /// Packets pass from here on. Does nothing while they do.
    void connect();
    void disconnect();
    void setRtcpMux(bool on);

    /// Ends reception after so many milliseconds, unless `keepPlaying` comes first.
    void stopPlaying(int delayMs);
    void keepPlaying() { mCloseTimer.cancel(); }

    resip::Tuple getLocalTuple() const;
    resip::Tuple getRemoteTuple() const;
    RtpStreamImpl::PacketCounts getReceivedPacketCounts() const;

    const std::shared_ptr<flowmanager::Flow> rtpFlow;

private:
    enum Due : unsigned short { StopPlaying, End };
    void doLater(Due what, int ms);
    void onTimer(unsigned short what, void*) override;

    EngineInterfaces& mEngine;
    const std::shared_ptr<flowmanager::Flow> mRtcpFlow;
    int mNumber;
    std::shared_ptr<ReFlowTransport> mBridge;  ///< while packets pass
    resip::Tuple mLastRemote;                  ///< of the bridge before
    const std::shared_ptr<ReFlowTransport::Received> mReceived =
        std::make_shared<ReFlowTransport::Received>();
    resip::DeadlineTimer mCloseTimer;
};

}  // namespace webrtc_recon
