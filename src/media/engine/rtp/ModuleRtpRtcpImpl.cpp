#include "ModuleRtpRtcpImpl.h"

#include <array>
#include <atomic>
#include <mutex>

#include "../EngineClock.h"
#include "base/Random.h"

namespace webrtc {
inline namespace engine {

struct ModuleRtpRtcpImpl::Impl {
    Client& client;
    const std::uint32_t ssrc = resip::Random::getCryptoRandom();
    std::mutex sending;
    std::uint16_t sequenceNumber = static_cast<std::uint16_t>(resip::Random::getRandom());
    const std::uint32_t firstTimestamp = resip::Random::getCryptoRandom();
    std::atomic<std::uint32_t> packetsSent{0}, bytesSent{0}, packetsReceived{0}, bytesReceived{0};
    std::atomic<std::int64_t> remoteSsrc{-1}, lastRtp{0}, lastRtcp{0};
    std::atomic<bool> forced{false};
    std::atomic<int> forcedBitrate{0};
};

ModuleRtpRtcpImpl::ModuleRtpRtcpImpl(Client& client, int) : mImpl(new Impl{client}) {}
ModuleRtpRtcpImpl::~ModuleRtpRtcpImpl() = default;

void ModuleRtpRtcpImpl::setSendPayload(std::uint8_t, int) {}
void ModuleRtpRtcpImpl::setSending(bool) {}
void ModuleRtpRtcpImpl::setReceiving(bool) {}
void ModuleRtpRtcpImpl::setReceivePayload(std::uint8_t, int) {}

bool ModuleRtpRtcpImpl::send(std::uint8_t type, bool marker, std::uint32_t timestamp,
                             std::span<const std::uint8_t> payload, std::int64_t) {
    constexpr std::size_t kHeader = 12;
    std::array<std::uint8_t, 1500> packet;
    if (kHeader + payload.size() > packet.size()) return false;
    const std::lock_guard lock(mImpl->sending);
    const auto word = [&](std::size_t at, std::uint32_t value) {
        for (std::size_t i = 0; i < 4; ++i) {
            packet[at + i] = static_cast<std::uint8_t>(value >> (24 - 8 * i));
        }
    };
    word(0, 0x8000'0000 | std::uint32_t{marker} << 23 | std::uint32_t{type} << 16 |
                mImpl->sequenceNumber++);
    word(4, mImpl->firstTimestamp + timestamp);
    word(8, mImpl->ssrc);
    std::copy(payload.begin(), payload.end(), packet.begin() + kHeader);
    ++mImpl->packetsSent;
    mImpl->bytesSent += static_cast<std::uint32_t>(payload.size());
    return mImpl->client.sendRtp({packet.data(), kHeader + payload.size()});
}

bool ModuleRtpRtcpImpl::sendTelephoneEvent(std::uint8_t, int, int, int) {
    return false;
}

std::optional<RtpPacket> ModuleRtpRtcpImpl::received(std::span<const std::uint8_t> bytes) {
    const auto packet = RtpPacket::parse(bytes);
    if (!packet) return packet;
    mImpl->remoteSsrc = packet->ssrc;
    mImpl->lastRtp = EngineClock::ms();
    ++mImpl->packetsReceived;
    mImpl->bytesReceived += static_cast<std::uint32_t>(packet->payload.size());
    return packet;
}

bool ModuleRtpRtcpImpl::receivedRtcp(std::span<const std::uint8_t>) {
    mImpl->lastRtcp = EngineClock::ms();
    return true;
}

void ModuleRtpRtcpImpl::process() {}

int ModuleRtpRtcpImpl::SetRTPKeepaliveStatus(bool, int, int) {
    return -1;
}
int ModuleRtpRtcpImpl::RTPKeepaliveStatus(bool*, int*, int*) {
    return -1;
}
int ModuleRtpRtcpImpl::SendRTPKeepaliveNow(int) {
    return -1;
}
bool ModuleRtpRtcpImpl::RTPKeepalive() {
    return false;
}

void ModuleRtpRtcpImpl::setForcedBitrateEnabled(bool on) {
    mImpl->forced = on;
}
bool ModuleRtpRtcpImpl::isForcedBitrateEnabled() const {
    return mImpl->forced;
}
void ModuleRtpRtcpImpl::setForcedBitrate(int bits) {
    mImpl->forcedBitrate = bits;
}
int ModuleRtpRtcpImpl::forcedBitrate() const {
    return mImpl->forcedBitrate;
}

void ModuleRtpRtcpImpl::setCname(const std::string&) {}
void ModuleRtpRtcpImpl::setRtcpEnabled(bool) {}
void ModuleRtpRtcpImpl::setVoipMetric(const RTCPVoIPMetric&) {}
void ModuleRtpRtcpImpl::setStatisticsSummaryEnabled(bool) {}

std::uint32_t ModuleRtpRtcpImpl::localSsrc() const {
    return mImpl->ssrc;
}
std::optional<std::uint32_t> ModuleRtpRtcpImpl::remoteSsrc() const {
    const std::int64_t ssrc = mImpl->remoteSsrc;
    if (ssrc < 0) return std::nullopt;
    return static_cast<std::uint32_t>(ssrc);
}
CallStatistics ModuleRtpRtcpImpl::statistics() const {
    CallStatistics figures;
    figures.packetsSent = mImpl->packetsSent;
    figures.bytesSent = mImpl->bytesSent;
    figures.packetsReceived = mImpl->packetsReceived;
    figures.bytesReceived = mImpl->bytesReceived;
    return figures;
}
void ModuleRtpRtcpImpl::jitter(unsigned& averageMs, unsigned& maxMs) const {
    averageMs = maxMs = 0;
}
std::vector<ReportBlock> ModuleRtpRtcpImpl::reportBlocks() const {
    return {};
}
std::optional<RTCPVoIPMetric> ModuleRtpRtcpImpl::remoteVoipMetric() const {
    return {};
}
std::optional<StatisticsSummary> ModuleRtpRtcpImpl::remoteStatisticsSummary() const {
    return {};
}
std::int64_t ModuleRtpRtcpImpl::lastRtpMs() const {
    return mImpl->lastRtp;
}
std::int64_t ModuleRtpRtcpImpl::lastRtcpMs() const {
    return mImpl->lastRtcp;
}

}  // namespace engine
}  // namespace webrtc
