#include "NextStep.h"

#include <algorithm>

#include "../Block.h"
#include "SoundLine.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::int64_t kBlock = kBlockSize;
constexpr std::int64_t kUnnoticed = 120;

/// More than is played now can only be had of packets that follow without a hole.
bool canHaveMore(const Outlook& outlook) {
    return outlook.next == Outlook::Packet::Unknown ||
           (outlook.next == Outlook::Packet::Here && outlook.gap <= 0);
}

Step playOrStretch(const Outlook& outlook) {
    if (!outlook.mayStretch) return {Step::Play};
    if (SoundLine::neededToShorten(outlook.excess) != 0) return {Step::Shorten, outlook.excess};
    return {outlook.excess < -kUnnoticed ? Step::Lengthen : Step::Play};
}

}  // namespace

Step nextStep(const Outlook& outlook) {
    const std::int64_t needed =
        outlook.mayStretch ? SoundLine::neededToShorten(outlook.excess) : kBlock;
    const bool isEnough = outlook.line >= std::max(needed, kBlock);
    if (isEnough || (outlook.line >= kBlock && !canHaveMore(outlook))) {
        return playOrStretch(outlook);
    }
    if (outlook.next == Outlook::Packet::Unknown) return {Step::Fetch};
    if (outlook.next == Outlook::Packet::None) return {Step::Fill, kBlock};

    if (outlook.isTalking && outlook.gap > 0 && outlook.isLoss) return {Step::Fill, outlook.gap};
    const std::int64_t early = outlook.gap - outlook.excess;
    const bool isPause = !outlook.isTalking || outlook.gap > 0;
    // Nobody hears a pause become longer or shorter: the voice begins when it should.
    if (isPause && early >= kUnnoticed) return {Step::Wait, std::min(early, kBlock)};
    // What came too late is played whole if packets have to wait longer anyway.
    const std::int64_t overlap = isPause ? 0 : -outlook.gap;
    return {Step::Decode, std::clamp<std::int64_t>(-early, 0, overlap)};
}

}  // namespace engine
}  // namespace webrtc
