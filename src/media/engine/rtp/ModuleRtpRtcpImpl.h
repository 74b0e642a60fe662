#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "../CallStatistics.h"
#include "../EngineClock.h"
#include "../ModuleThread.h"
#include "RtpPacket.h"

namespace webrtc {
inline namespace engine {

/// The RTP streams of one channel with their RTCP, for voice and video alike.
class ModuleRtpRtcpImpl final : public ModuleThread::Module {
public:
    using Clock = std::int64_t (*)();  ///< milliseconds

    /// The channel. Its calls come on the threads that send and
    /// receive, and on the module thread.
    class Client {
    public:
        virtual bool sendRtp(std::span<const std::uint8_t> packet) = 0;
        virtual bool sendRtcp(std::span<const std::uint8_t> packet) = 0;
        virtual void onReportBlocks(const std::vector<ReportBlock>&) {}
        virtual void onVoipMetric(const RTCPVoIPMetric&) {}
        virtual void onApplicationData(std::uint8_t /*subType*/, std::uint32_t /*name*/,
                                       std::span<const std::uint8_t> /*data*/) {}
        /// What the peer wants at once gets through to us. Some servers keep it to themselves.
        virtual void onFeedback() {}
        /// The peer cannot go on without a picture that stands alone.
        virtual void onKeyFrameRequested() {}
        /// The peer misses these. `resend` gives them again.
        virtual void onPacketsRequested(std::span<const std::uint16_t> /*numbers*/) {}
        /// The peer takes no more than that (RFC 5104 3.5.4); it has been confirmed.
        virtual void onRateLimit(int /*bitsPerSecond*/) {}

    protected:
        ~Client() = default;
    };

    explicit ModuleRtpRtcpImpl(Client& client, Clock clock = EngineClock::ms);
    ~ModuleRtpRtcpImpl();

    /// The type of voice or video packets and what their timestamps count.
    void setSendPayload(std::uint8_t type, int timestampRate);

    /// Where the clock of `send`'s timestamps stands, also while nothing is sent. Every 10 ms.
    void setTimestamp(std::uint32_t timestamp);

    /// Reports say what we send, too. Keepalive does not depend on it; events end.
    void setSending(bool on);
    void setReceiving(bool on);

    /// Sends one packet with the next number; adds the stream's random offset to the timestamp.
    /// While a telephone event is on, the voice gives way to it. One thread at a time.
    bool send(std::uint8_t type, bool marker, std::uint32_t timestamp,
              std::span<const std::uint8_t> payload, std::int64_t captureMs = -1);

    /// Keeps so many packets for `resend`, 1,023 at most: SRTP lets no older ones pass.
    void keepPackets(std::size_t count);

    /// Resent packets leave in a stream of their own (RFC 4588), under the payload type for this
    /// one; -1: as they were.
    void setRtx(int payloadType);
    std::uint32_t rtxSsrc() const;

    /// Sends a packet again, and gives its size; 0 when it is not kept, or left just now.
    std::size_t resend(std::uint16_t number);
    /// When a packet left that is kept; null for others.
    std::optional<std::int64_t> leftMs(std::uint16_t number) const;

    // Feedback to the sender of what we receive. It leaves at once.
    void requestPackets(std::span<const std::uint16_t> numbers);
    void requestKeyFrame(bool fir);
    /// The extension in which packets have the numbers by which the sender wants to hear when each
    /// came; 0: there is none.
    void setTransportNumbers(int extension);
    void noteArrival(const RtpPacket& packet);

    /// Begins at once; `process` sends the packets that follow. False while another is on.
    bool sendTelephoneEvent(std::uint8_t type, int event, int ms, int attenuationDb);
    bool hasTelephoneEvent() const;

    /// What arrival times are measured by, and what rate the figures count in where that is
    /// another.
    void setReceivePayload(std::uint8_t type, int timestampRate, int clockRate = 0);

    /// A view for the jitter buffer; null for what is malformed, or of no stream that is heard.
    std::optional<RtpPacket> received(std::span<const std::uint8_t> packet);
    bool receivedRtcp(std::span<const std::uint8_t> packet);

    /// Every 10 ms, on the module thread.
    void process() override;

    int SetRTPKeepaliveStatus(bool on, int unknownPayloadType, int deltaTransmitTimeMS);
    int RTPKeepaliveStatus(bool* on, int* unknownPayloadType, int* deltaTransmitTimeMS);
    int SendRTPKeepaliveNow(int packetDelay);  ///< unless something else leaves first
    bool RTPKeepalive();

    /// Drives the encoder in place of its codec's own rate; bits per second. Any thread.
    void setForcedBitrateEnabled(bool on);
    bool isForcedBitrateEnabled() const;
    void setForcedBitrate(int bitsPerSecond);
    int forcedBitrate() const;

    void setCname(const std::string& name);
    void setRtcpEnabled(bool on);
    void setReportInterval(int ms);  ///< 5000 at first
    void setVoipMetric(const RTCPVoIPMetric& metric);
    void setStatisticsSummaryEnabled(bool on);

    // The figures behind VoERTP_RTCP. Any thread.
    std::uint32_t localSsrc() const;
    std::optional<std::uint32_t> remoteSsrc() const;
    CallStatistics statistics() const;
    void jitter(unsigned& averageMs, unsigned& maxMs) const;
    std::vector<ReportBlock> reportBlocks() const;
    std::optional<RTCPVoIPMetric> remoteVoipMetric() const;
    std::optional<StatisticsSummary> remoteStatisticsSummary() const;
    /// Whose stream is received, and how long its latest packet was under way: from the peer's
    /// clock to ours, so that it says something only beside another stream of the same name. Null
    /// until the peer has told its time.
    struct Transit {
        std::string cname;
        std::int64_t ms = 0;
    };
    struct Moment {
        std::uint32_t timestamp = 0;  ///< RTP's
        std::int64_t ms = 0;
    };
    std::optional<Transit> transit() const;
    /// The same until what was sent at that time was seen.
    std::optional<Transit> transit(const Moment& seen) const;
    std::int64_t lastRtpMs() const;   ///< 0: none came
    std::int64_t lastRtcpMs() const;  ///< 0: none came

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace engine
}  // namespace webrtc
