#include "FrameAssembler.h"

#include <algorithm>

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::int64_t kFirstNumber = 0x10000;  // so that what comes late has room below the first
constexpr int kReorderingMs = 10;
constexpr int kWithoutRepairsMs = 50;
constexpr int kMostAsked = 10;
constexpr int kLongestPatienceMs = 50;  // so that all fit into `incompleteMs`
constexpr std::size_t kMostPackets = 2000, kMostBytes = 4'000'000;
constexpr std::size_t kFewMissing = 20;
constexpr int kMostLate = 50;  // in a row: the peer counts anew

}  // namespace

void FrameAssembler::setLimits(const Limits& limits) {
    const std::lock_guard lock(mMutex);
    mLimits = limits;
}

std::int64_t FrameAssembler::unwrap(std::uint16_t number) const {
    if (!mHighest) return kFirstNumber + number;
    const auto step = static_cast<std::int16_t>(number - static_cast<std::uint16_t>(*mHighest));
    return *mHighest + step;
}

void FrameAssembler::reset() {
    mDiscarded += static_cast<unsigned>(mPackets.size());
    mPackets.clear();
    mGaps.clear();
    mBytes = 0;
    mInSequence = false;
    mHighest.reset();
    mFloor = 0;
    mLateInARow = 0;
}

void FrameAssembler::clear() {
    const std::lock_guard lock(mMutex);
    reset();
}

void FrameAssembler::noteGaps(std::int64_t number, std::int64_t nowMs) {
    if (mHighest && number > *mHighest + 1) {
        const auto count = static_cast<std::size_t>(number - *mHighest - 1);
        // When the line was away, repeats would only keep the key frame waiting.
        const bool wasAway = nowMs - mHighestMs > mLimits.incompleteMs && count > kFewMissing;
        if (wasAway || count + mGaps.size() > mLimits.mostMissing) {
            mGaps.clear();
            mInSequence = false;
        } else {
            for (std::int64_t i = *mHighest + 1; i < number; ++i) mGaps[i].sinceMs = nowMs;
        }
    }
    mGaps.erase(number);
    if (mHighest && number < *mHighest) return;
    mHighest = number;
    mHighestMs = nowMs;
}

void FrameAssembler::insert(const RtpPacket& packet, const VideoPayload& payload,
                            std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    const std::int64_t number = unwrap(packet.sequenceNumber);
    const bool isUseless = number < mFloor || mPackets.count(number) != 0;
    const bool isFarBehind = mHighest && *mHighest - number > mLimits.oldestMissing;
    mLateInARow = isUseless || isFarBehind ? mLateInARow + 1 : 0;
    if (isUseless) ++mDiscarded;
    if (mLateInARow >= kMostLate) reset();
    if (isUseless) return;
    if (mPackets.size() >= kMostPackets || mBytes + payload.data.size() > kMostBytes) reset();
    noteGaps(number, nowMs);
    mBytes += payload.data.size();
    mPackets.emplace(number, Packet{{payload.data.begin(), payload.data.end()},
                                    packet.timestamp,
                                    packet.payloadType,
                                    packet.marker,
                                    payload.begins,
                                    payload.keyFrame,
                                    payload.width,
                                    payload.height,
                                    nowMs});
}

std::optional<FrameAssembler::Packets::iterator> FrameAssembler::endOf(Packets::iterator first) {
    std::int64_t number = first->first;
    for (auto packet = first; packet != mPackets.end() && packet->first == number; ++number) {
        const bool isFiller = packet->second.bytes.empty();
        if (!isFiller && packet->second.timestamp != first->second.timestamp) return packet;
        const bool isLast = !isFiller && packet->second.marker;
        ++packet;
        if (isLast) return packet;
    }
    return std::nullopt;
}

FrameAssembler::Packets::iterator FrameAssembler::behindRun(Packets::iterator packet) {
    for (std::int64_t number = packet->first;
         packet != mPackets.end() && packet->first == number;) {
        ++packet;
        ++number;
    }
    return packet;
}

bool FrameAssembler::isBeginning(Packets::iterator packet) {
    if (packet->second.bytes.empty()) return false;
    if (packet->second.begins) return true;
    const auto before = mPackets.find(packet->first - 1);
    return before != mPackets.end() && !before->second.bytes.empty() &&
           (before->second.marker || before->second.timestamp != packet->second.timestamp);
}

bool FrameAssembler::isKeyFrame(Packets::iterator first, Packets::iterator end) const {
    return std::any_of(first, end, [](const auto& packet) { return packet.second.keyFrame; });
}

std::int64_t FrameAssembler::stuckMs(std::int64_t nowMs) const {
    std::int64_t next = mFloor, sinceMs = nowMs;
    for (const auto& [number, packet] : mPackets) {
        if (number == next) {
            ++next;
        } else {
            sinceMs = std::min(sinceMs, packet.arrivalMs);
        }
    }
    return nowMs - sinceMs;
}

FrameAssembler::Packets::iterator FrameAssembler::findResumption(std::int64_t nowMs) {
    const std::int64_t stuck = stuckMs(nowMs);
    const bool isGivenUp = stuck >= (mLimits.repairs ? mLimits.incompleteMs : kReorderingMs);
    if (mInSequence && stuck < kReorderingMs) return mPackets.end();
    for (auto packet = mPackets.begin(); packet != mPackets.end();) {
        if (!isBeginning(packet)) {
            ++packet;
            continue;
        }
        const auto end = endOf(packet);
        if (end && (isKeyFrame(packet, *end) || (mLimits.damagedToo && mInSequence && isGivenUp))) {
            return packet;
        }
        // A peer may say of each packet that a picture begins there; none is better than the first.
        packet = end ? *end : behindRun(packet);
    }
    return mPackets.end();
}

bool FrameAssembler::next(EncodedImage& image, std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    while (!mPackets.empty() && mPackets.begin()->first == mFloor &&
           mPackets.begin()->second.bytes.empty()) {
        moveTo(mFloor + 1);
    }
    auto first = mInSequence ? mPackets.find(mFloor) : mPackets.end();
    if (first == mPackets.end() || !endOf(first)) first = findResumption(nowMs);
    if (first == mPackets.end()) return false;
    take(first, *endOf(first), image);
    mInSequence = true;
    return true;
}

void FrameAssembler::take(Packets::iterator first, Packets::iterator end, EncodedImage& image) {
    image.bytes.clear();
    image.nals.clear();
    image.keyFrame = isKeyFrame(first, end);
    image.timestamp = first->second.timestamp;
    image.payloadType = first->second.payloadType;
    image.width = image.height = 0;
    image.ntpMs = image.wholeMs = first->second.arrivalMs;
    for (auto packet = first; packet != end; ++packet) {
        const Packet& part = packet->second;
        image.bytes.insert(image.bytes.end(), part.bytes.begin(), part.bytes.end());
        image.ntpMs = std::min(image.ntpMs, part.arrivalMs);
        image.wholeMs = std::max(image.wholeMs, part.arrivalMs);
        if (part.width == 0) continue;
        image.width = part.width;
        image.height = part.height;
    }
    const std::int64_t behind = std::prev(end)->first + 1;
    mDiscarded += static_cast<unsigned>(std::distance(mPackets.begin(), first));
    moveTo(behind);
}

void FrameAssembler::moveTo(std::int64_t number) {
    mFloor = number;
    const auto end = mPackets.lower_bound(number);
    for (auto packet = mPackets.begin(); packet != end; ++packet) {
        mBytes -= packet->second.bytes.size();
    }
    mPackets.erase(mPackets.begin(), end);
    mGaps.erase(mGaps.begin(), mGaps.lower_bound(number));
}

std::vector<std::uint16_t> FrameAssembler::missing(std::int64_t nowMs, std::int64_t roundTripMs) {
    const std::lock_guard lock(mMutex);
    std::vector<std::uint16_t> wanted;
    if (!mLimits.repairs) return wanted;
    for (auto& [number, gap] : mGaps) {
        // A queue that has just grown makes the round trip longer than anybody knows yet.
        const std::int64_t patience = std::min(kReorderingMs << gap.asked, kLongestPatienceMs);
        const bool isDue =
            gap.asked == 0 ? nowMs - gap.sinceMs >= kReorderingMs
                           : nowMs - gap.askedMs >= std::max<std::int64_t>(roundTripMs, patience);
        if (!isDue || gap.asked == kMostAsked || *mHighest - number > mLimits.oldestMissing) {
            continue;
        }
        gap.askedMs = nowMs;
        ++gap.asked;
        wanted.push_back(static_cast<std::uint16_t>(number));
    }
    return wanted;
}

bool FrameAssembler::needsKeyFrame(std::int64_t nowMs) const {
    const std::lock_guard lock(mMutex);
    if (!mHighest) return false;
    const std::int64_t patience = mLimits.repairs ? mLimits.incompleteMs : kWithoutRepairsMs;
    if (mInSequence) return stuckMs(nowMs) >= patience;
    const bool isComing = std::any_of(mPackets.begin(), mPackets.end(), [&](const auto& packet) {
        return packet.second.keyFrame && nowMs - packet.second.arrivalMs < patience;
    });
    return !isComing;
}

void FrameAssembler::waitForKeyFrame() {
    const std::lock_guard lock(mMutex);
    mInSequence = false;
}

unsigned FrameAssembler::discarded() const {
    const std::lock_guard lock(mMutex);
    return mDiscarded;
}

}  // namespace engine
}  // namespace webrtc
