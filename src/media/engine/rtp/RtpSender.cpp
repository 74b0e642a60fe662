#include "RtpSender.h"

#include <algorithm>
#include <array>

#include "base/ByteWriter.h"
#include "base/Random.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kEventUpdateMs = 20;
constexpr int kEventRate = 8000;
constexpr int kLongestEvent = 0xffff;
constexpr int kEventEndings = 3;  // RFC 4733 2.5.1.4

}  // namespace

RtpSender::RtpSender(Output output)
    : mOutput(std::move(output)),
      mSsrc(resip::Random::getCryptoRandom()),
      mFirstTimestamp(resip::Random::getCryptoRandom()),
      mNumber(static_cast<std::uint16_t>(resip::Random::getCryptoRandom())),
      mTimestamp(mFirstTimestamp) {}

void RtpSender::setPayload(std::uint8_t type, int timestampRate) {
    const std::lock_guard lock(mMutex);
    mPayloadType = type;
    mTimestampRate = timestampRate;
}

void RtpSender::setTimestamp(std::uint32_t timestamp, std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    mTimestamp = mFirstTimestamp + timestamp;
    mTimestampMs = nowMs;
}

std::uint32_t RtpSender::timestampAt(std::int64_t nowMs) const {
    if (mTimestampMs == 0) return mTimestamp;
    return mTimestamp + static_cast<std::uint32_t>((nowMs - mTimestampMs) * mTimestampRate / 1000);
}

bool RtpSender::send(std::uint8_t type, bool marker, std::uint32_t timestamp,
                     std::span<const std::uint8_t> payload, std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    if (mEvent) return true;
    marker |= std::exchange(mIsAfterEvent, false);
    return sendPacket(type, marker, mFirstTimestamp + timestamp, payload, nowMs);
}

bool RtpSender::sendPacket(std::uint8_t type, bool marker, std::uint32_t timestamp,
                           std::span<const std::uint8_t> payload, std::int64_t nowMs) {
    std::array<std::uint8_t, 1500> buffer;
    resip::ByteWriter packet(buffer);
    packet.u8(0x80);
    packet.u8(std::uint32_t{marker} << 7 | type);
    packet.u16(mNumber);
    packet.u32(timestamp);
    packet.u32(mSsrc);
    packet.bytes(payload);
    if (!packet.ok()) return false;

    ++mNumber;  // also when it does not leave: no number is used twice
    mSentMs = nowMs;
    if (!mOutput(packet.written())) return false;
    mIsPathOpen = true;
    ++mPackets;
    mOctets += static_cast<std::uint32_t>(payload.size());
    return true;
}

std::optional<SenderInfo> RtpSender::report(std::int64_t nowMs) const {
    const std::lock_guard lock(mMutex);
    if (mPackets == 0) return std::nullopt;
    return SenderInfo{0, timestampAt(nowMs), mPackets, mOctets};
}

bool RtpSender::startEvent(std::uint8_t type, int event, int ms, int attenuationDb,
                           std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    if (mEvent) return false;
    mEvent = Event{type,
                   static_cast<std::uint8_t>(event),
                   static_cast<std::uint8_t>(std::clamp(attenuationDb, 0, 63)),
                   timestampAt(nowMs),
                   std::clamp(ms, 1, kLongestEvent * 1000 / kEventRate) * kEventRate / 1000,
                   nowMs};
    sendEventUpdate(nowMs);
    return true;
}

void RtpSender::stopEvent() {
    const std::lock_guard lock(mMutex);
    mEvent.reset();
}

bool RtpSender::hasEvent() const {
    const std::lock_guard lock(mMutex);
    return mEvent.has_value();
}

void RtpSender::sendEventUpdate(std::int64_t nowMs) {
    constexpr int kStep = kEventUpdateMs * kEventRate / 1000;
    Event& event = *mEvent;
    const int duration = std::min((event.updates + 1) * kStep, event.duration);
    const bool isEnd = nowMs - event.beginMs >= std::int64_t{event.duration} * 1000 / kEventRate;
    std::array<std::uint8_t, 4> buffer;
    resip::ByteWriter payload(buffer);
    payload.u8(event.code);
    payload.u8(std::uint32_t{isEnd} << 7 | event.volume);
    payload.u16(static_cast<std::uint32_t>(isEnd ? event.duration : duration));
    sendPacket(event.type, event.updates == 0, event.timestamp, buffer, nowMs);
    ++event.updates;
    if (!isEnd || ++event.endings < kEventEndings) return;
    mEvent.reset();
    mIsAfterEvent = true;
}

bool RtpSender::setKeepalive(const Keepalive& keepalive, std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    if (!keepalive.on) {
        mKeepalive.on = false;
        return true;
    }
    if (keepalive.payloadType == mPayloadType) return false;
    mKeepalive = keepalive;
    mKeepaliveMs = nowMs;
    mIsPathOpen = false;
    return true;
}

void RtpSender::openPath() {
    const std::lock_guard lock(mMutex);
    mIsPathOpen = false;
}

RtpSender::Keepalive RtpSender::keepalive() const {
    const std::lock_guard lock(mMutex);
    return mKeepalive;
}

bool RtpSender::isKeepaliveDue(std::int64_t nowMs) const {
    constexpr int kFirstMs = 100;
    const std::int64_t silence = nowMs - std::max(mSentMs, mKeepaliveMs);
    return mKeepalive.on && silence > (mIsPathOpen ? mKeepalive.intervalMs : kFirstMs);
}

void RtpSender::sendKeepalive(std::int64_t nowMs) {
    mKeepaliveMs = nowMs;
    const int count = mHasKeptAlive ? 3 : 12;
    const std::uint32_t timestamp = timestampAt(nowMs) + 1;
    for (int i = 0; i < count; ++i) {
        if (!sendPacket(mKeepalive.payloadType, false, timestamp, {}, nowMs)) return;
        mHasKeptAlive = true;
    }
}

void RtpSender::process(std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    if (mEvent && nowMs - mEvent->beginMs >= std::int64_t{mEvent->updates} * kEventUpdateMs) {
        sendEventUpdate(nowMs);
    }
    if (isKeepaliveDue(nowMs)) sendKeepalive(nowMs);
}

}  // namespace engine
}  // namespace webrtc
