#pragma once

#include <cstdint>

#include "RtpOptions.h"
#include "base/Tuple.h"
#include "media/codecs/CodecFactory.h"

namespace recon {

/// One audio or video stream of a call or a peer connection, over the flows it was made with.
///
/// Lives on the phone's worker. Sending and receiving start, pause, go on and stop each by itself,
/// as often as needed; each new description starts a running direction again with its codecs.
class RtpStream {
public:
    virtual ~RtpStream() = default;

    /// 0 audio, 1 video, 2 after `shutdown`.
    virtual int mediaType() const = 0;
    virtual bool isSending() const = 0;
    virtual bool isReceiving() const = 0;
    /// Whether sending is paused.
    virtual bool isPaused() const = 0;

    /// The lists have the same length: at one place stand our codec and the peer's, which means it
    /// and has the payload type to send. The first of them that is speech is sent.
    virtual void startRtpSend(const resip::Data& address, int port, const SdpCodecs& local,
                              const SdpCodecs& remote, const RtpSendOptions& options,
                              const RtpNegotiatedOptions& negotiated) = 0;
    /// Takes the codecs under the payload types of this list, and no others.
    virtual void startRtpReceive(const SdpCodecs& local,
                                 const RtpNegotiatedOptions& negotiated) = 0;

    virtual void stopRtpSend() = 0;
    virtual void pauseRtpSend() = 0;
    virtual void resumeRtpSend() = 0;
    virtual void stopRtpReceive() = 0;
    virtual void pauseRtpReceive() = 0;
    virtual void resumeRtpReceive() = 0;

    /// Ends the stream for good. With `keepDeviceOpen` the sound device stays open for the next.
    virtual void shutdown(bool keepDeviceOpen) = 0;

    /// The source of what is sent, known from the beginning; 0 after `shutdown`.
    virtual std::uint32_t getLocalSSRC() const = 0;

    /// The same for packets that are sent again in a stream of their own; 0: there are none.
    virtual std::uint32_t getRtxSSRC() const { return 0; }

    /// The streams of a call have one name, by which the peer keeps sound and picture in step.
    virtual resip::Data getCname() const = 0;
    /// Before the first start.
    virtual void setCname(const resip::Data& name) = 0;

    /// The SIP call that reports on quality name.
    virtual void setCallId(const resip::Data& callId) = 0;

    /// Marks the packets that go to this destination.
    virtual void setQos(const resip::Tuple& destination, int mediaType, int dscp) = 0;

    // ---- Sounds for the peer. Audio only.

    /// A digit (0 to 15) or another signal: as RTP event where the peer takes such, else, when
    /// allowed, as sound. 0 ms: the usual length.
    virtual void playTelephoneEvent(int event, bool playLocally, bool allowInband, bool useRfc2833,
                                    int ms = 0, int attenuationDb = 10) = 0;
    /// Two frequencies (Hz) until `stopTone`.
    virtual void playTone(int tone1, int tone2, int attenuationDb = 10) = 0;
    /// The tone of a digit for this side's user, until `stopTone`. -1: refused.
    virtual int startPlayingTone(int event, int attenuationDb) = 0;
    virtual void stopTone() = 0;

    /// A WAV file in place of the microphone. -1: refused.
    virtual int playFile(const resip::Data& path, bool loop) = 0;
    virtual void stopFile() = 0;

    /// A sequence of tones and silences, as `seq:` texts write them.
    virtual void playSeq(const resip::Data& sequence, bool loop) = 0;
    virtual void stopSeq() = 0;
};

}  // namespace recon
