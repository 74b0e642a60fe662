#include "StreamFollower.h"

namespace webrtc {
inline namespace engine {

bool StreamFollower::isNear(std::uint16_t highest, std::uint16_t number) {
    constexpr int kMostBehind = 100, kMostAhead = 3000;
    const int distance = static_cast<std::int16_t>(number - highest);
    return distance >= -kMostBehind && distance <= kMostAhead;
}

StreamFollower::Verdict StreamFollower::judge(const RtpPacket& packet) {
    const Place place{packet.ssrc, packet.sequenceNumber};
    if (mHighest && mHighest->ssrc == place.ssrc && isNear(mHighest->number, place.number)) {
        mCandidate.reset();
        if (static_cast<std::int16_t>(place.number - mHighest->number) > 0) mHighest = place;
        return Verdict::Continues;
    }
    const bool isNext = mCandidate && mCandidate->ssrc == place.ssrc &&
                        static_cast<std::uint16_t>(mCandidate->number + 1) == place.number;
    if (mHighest && !isNext) {
        mCandidate = place;
        return Verdict::Stray;
    }
    mCandidate.reset();
    mHighest = place;
    return Verdict::Begins;
}

}  // namespace engine
}  // namespace webrtc
