#pragma once

#include "MediaTable.h"
#include "media/engine/Forward.h"
#include "reactor/DeadlineTimer.h"

namespace webrtc_recon {
class EngineInterfaces;
class MediaStackImpl;
}  // namespace webrtc_recon

namespace Orvane {
namespace PeerConnection {

/// What tells how good a stream sounds.
struct NetworkFigures {
    unsigned fractionLost = 0;    ///< 0 to 255
    unsigned bufferLossRate = 0;  ///< of the jitter buffer, in 1/2^14
    unsigned jitterMs = 0;
    unsigned packetsReceived = 0;
    std::int64_t rttMs = 0;
    std::int64_t sinceLastPacketMs = 0;
};
/// 0 unknown, 1 good, 2 fair, 3 poor: a simplified E-model (ITU-T G.107).
int callQuality(const NetworkFigures& figures);

/// Writes into the log what each stream of a connection has received, and a JSON record for each
/// audio stream. Phone's worker.
class MediaStatisticsLog final : private resip::DeadlineTimerHandler {
public:
    MediaStatisticsLog(PeerConnectionHandle connection, const MediaTable& media,
                       std::shared_ptr<webrtc_recon::MediaStackImpl> stack, resip::Reactor& worker)
        : mConnection(connection), mMedia(media), mStack(std::move(stack)), mTimer(&worker) {}

    /// From the next start on.
    void setPeriod(int ms);
    void start();
    void stop();
    void write();

private:
    void onTimer(unsigned short timerId, void* userData) override;
    void wait();
    std::string record(MediaStreamHandle handle, const Medium& medium,
                       const webrtc_recon::RtpStreamImpl& stream,
                       const webrtc_recon::EngineInterfaces& engine) const;

    const PeerConnectionHandle mConnection;
    const MediaTable& mMedia;
    const std::shared_ptr<webrtc_recon::MediaStackImpl> mStack;
    std::uint32_t mPeriodMs = 2000;
    resip::DeadlineTimer mTimer;
};

}  // namespace PeerConnection
}  // namespace Orvane
