#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "RtpStream.h"
#include "media/engine/Forward.h"

namespace webrtc_recon {

/// What calls and peer connections ask of a stream besides: errors, figures, reports, and sounds
/// that come from or go to the application. Every stream of the library is one:
///
///     if (const auto stream = std::dynamic_pointer_cast<webrtc_recon::RtpStreamImpl>(rtpStream))
///
/// Phone's worker.
class RtpStreamImpl : public recon::RtpStream {
public:
    struct PacketCounts {
        std::uint32_t rtp = 0;
        std::uint32_t rtcp = 0;
    };

    /// The stream's channel in the engine, for figures that the engine answers; below 0 when it has
    /// none (any more).
    virtual int channel() const = 0;
    virtual int mixId() const = 0;
    /// Not 0: streams with the same number lead to one phone. What came by one would go back by
    /// another for ever, so one at a time is in a conference.
    int twins() const { return mTwins; }
    virtual resip::Data callId() const = 0;

    /// 1000: sending could not start. The text may be empty.
    using ErrorCallback = std::function<void(int code, const resip::Data& text)>;
    virtual void setErrorCallback(ErrorCallback callback) = 0;

    /// Sound goes on for so long after the stream has stopped to receive or has ended, so that the
    /// device need not be closed and opened between two calls.
    virtual void setCloseAudioDeviceDelay(int ms) = 0;

    // ---- Where it goes, and what came

    virtual resip::Tuple getLocalTuple() const = 0;
    /// Where the first packet came from; an empty one before.
    virtual resip::Tuple getRemoteTuple() const = 0;
    virtual PacketCounts getReceivedPacketCounts() const = 0;
    /// On the engine's clock; none when no packet came.
    virtual std::optional<std::int64_t> getLastReceivedRtpTime() const = 0;
    /// 0 to 32767: what the peer says.
    virtual int getSpeechOutputLevel() const = 0;

    // ---- How good it sounds

    /// When the first report about received packets came: NTP time in milliseconds, 0 before.
    virtual std::int64_t startTimeNtpMs() const = 0;
    /// Reports as RFC 6035 writes them, empty when there is none: of the whole call, once it has
    /// stopped to receive, and of the latest interval.
    virtual resip::Data getVQmonSessionReport() const = 0;
    virtual resip::Data getVQmonIntervalReport() const = 0;
    /// Closes the session report now.
    virtual void endVQmonCalls() = 0;
    /// Who speaks with whom, for the reports.
    virtual void setReportIdentities(const resip::Data& localId, const resip::Data& remoteId,
                                     const resip::Data& originatorId) = 0;
    virtual void setReportGroups(const resip::Data& localGroup, const resip::Data& remoteGroup) = 0;
    /// What this side has measured and last told the peer. 0, or -1 before there is anything.
    virtual int getRemoteRTCPXRVoipMetrics(webrtc::RTCPVoIPMetric& metrics) const = 0;

    // ---- Sound from and for the application

    /// Mixes 16-bit samples (16 kHz, mono) with the microphone, until they end or `stopFile`. The
    /// stream keeps the source for as long as the engine reads it.
    virtual int playFileStream(std::shared_ptr<webrtc::InStream> source) = 0;
    /// Gives what the peer says, 10 ms at a time, at 8000, 16000, 32000 or 48000 Hz, until the
    /// stream stops to receive. `sink` must live that long.
    virtual void recordChannelOutput(webrtc::OutStream& sink, int rate) = 0;

private:
    friend class MixerImpl;  // has to look at all streams again when it changes
    int mTwins = 0;
};

}  // namespace webrtc_recon
