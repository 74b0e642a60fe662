#include "SentPackets.h"

#include <algorithm>

#include "base/ByteReader.h"
#include "base/ByteWriter.h"
#include "base/Random.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::size_t kHeader = 12, kNumber = 2;
constexpr std::size_t kMost = 1023;

std::uint16_t numberOf(std::span<const std::uint8_t> packet) {
    return resip::ByteReader(packet.subspan(kNumber)).u16();
}

}  // namespace

SentPackets::SentPackets()
    : mRtxSsrc(resip::Random::getCryptoRandom()),
      mRtxNumber(static_cast<std::uint16_t>(resip::Random::getCryptoRandom())) {}

void SentPackets::keep(std::size_t count) {
    const std::lock_guard lock(mMutex);
    if (mKept.size() != std::min(count, kMost)) mKept = std::vector<Kept>(std::min(count, kMost));
}

void SentPackets::setRtx(int payloadType) {
    const std::lock_guard lock(mMutex);
    mRtxType = payloadType;
}

void SentPackets::add(std::span<const std::uint8_t> packet, std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    if (mKept.empty() || packet.size() <= kHeader) return;
    const std::uint16_t number = numberOf(packet);
    Kept& kept = mKept[number % mKept.size()];
    kept.bytes.assign(packet.begin(), packet.end());
    kept.number = number;
    kept.sentMs = nowMs;
}

std::vector<std::uint8_t> SentPackets::again(std::uint16_t number, std::int64_t nowMs,
                                             std::int64_t justNowMs) {
    const std::lock_guard lock(mMutex);
    if (mKept.empty()) return {};
    Kept& kept = mKept[number % mKept.size()];
    if (kept.bytes.empty() || kept.number != number || nowMs - kept.sentMs < justNowMs) return {};
    kept.sentMs = nowMs;
    if (mRtxType < 0) return kept.bytes;

    // RFC 4588 4: the number that it had stands before the payload.
    std::vector<std::uint8_t> repeated(kept.bytes.size() + kNumber);
    const std::span<const std::uint8_t> bytes(kept.bytes);
    resip::ByteWriter out(repeated);
    out.u8(bytes[0]);
    out.u8((bytes[1] & 0x80U) | static_cast<std::uint32_t>(mRtxType));
    out.u16(mRtxNumber++);
    out.bytes(bytes.subspan(4, 4));
    out.u32(mRtxSsrc);
    out.u16(number);
    out.bytes(bytes.subspan(kHeader));
    return repeated;
}

std::optional<std::int64_t> SentPackets::leftMs(std::uint16_t number) {
    const std::lock_guard lock(mMutex);
    if (mKept.empty()) return std::nullopt;
    const Kept& kept = mKept[number % mKept.size()];
    if (kept.bytes.empty() || kept.number != number) return std::nullopt;
    return kept.sentMs;
}

}  // namespace engine
}  // namespace webrtc
