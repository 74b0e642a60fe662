#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "../../video/coding/EncodedImage.h"
#include "../RtpPacket.h"
#include "VideoDepacketizer.h"

namespace webrtc {
inline namespace engine {

/// Puts packets in order and makes whole pictures of them. What is missing is asked for again; when
/// that does not help, it waits for a key frame, so that nobody sees a damaged picture.
///
/// Packets come on any thread, another one takes pictures.
class FrameAssembler {
public:
    struct Limits {
        bool repairs = false;            ///< the peer sends again what is asked for
        bool damagedToo = false;         ///< goes on without what is missing
        std::size_t mostMissing = 1000;  ///< packets; when there are more, a key frame has to help
        int oldestMissing = 1000;        ///< packets behind the latest
        int incompleteMs = 500;          ///< until a key frame has to help
    };

    void setLimits(const Limits& limits);

    /// A payload without data fills its place: keepalive is numbered as pictures are.
    void insert(const RtpPacket& packet, const VideoPayload& payload, std::int64_t nowMs);

    /// The next whole picture, in order; false when there is none yet. Its time is that at which
    /// its first packet came.
    bool next(EncodedImage& image, std::int64_t nowMs);

    /// What to ask for now: each for the first time after 10 ms, and again after each round trip.
    std::vector<std::uint16_t> missing(std::int64_t nowMs, std::int64_t roundTripMs);

    /// Nothing but a key frame helps.
    bool needsKeyFrame(std::int64_t nowMs) const;

    /// The decoder could not follow: only a key frame counts from here on.
    void waitForKeyFrame();

    /// Drops what waits and begins anew.
    void clear();

    /// Packets that came and were of no use.
    unsigned discarded() const;

private:
    struct Packet {
        std::vector<std::uint8_t> bytes;
        std::uint32_t timestamp = 0;
        std::uint8_t payloadType = 0;
        bool marker = false, begins = false, keyFrame = false;
        int width = 0, height = 0;
        std::int64_t arrivalMs = 0;
    };
    struct Gap {
        std::int64_t sinceMs = 0;
        std::int64_t askedMs = 0;
        int asked = 0;
    };
    using Packets = std::map<std::int64_t, Packet>;

    std::int64_t unwrap(std::uint16_t number) const;
    void noteGaps(std::int64_t number, std::int64_t nowMs);
    /// How long a packet has been missing; 0: none is.
    std::int64_t stuckMs(std::int64_t nowMs) const;

    /// Behind the last packet of the picture that begins here; null when it is not whole.
    std::optional<Packets::iterator> endOf(Packets::iterator first);
    /// Behind the last packet before one is missing.
    Packets::iterator behindRun(Packets::iterator packet);
    bool isBeginning(Packets::iterator packet);
    bool isKeyFrame(Packets::iterator first, Packets::iterator end) const;
    /// Where to go on when what comes next is missing.
    Packets::iterator findResumption(std::int64_t nowMs);

    void take(Packets::iterator first, Packets::iterator end, EncodedImage& image);
    void moveTo(std::int64_t number);
    void reset();

    mutable std::mutex mMutex;
    Limits mLimits;
    Packets mPackets;  // by number, which does not wrap here
    std::size_t mBytes = 0;
    std::map<std::int64_t, Gap> mGaps;
    std::optional<std::int64_t> mHighest;
    std::int64_t mHighestMs = 0;  // when that came
    std::int64_t mFloor = 0;      // all below is done
    bool mInSequence = false;     // a picture begins at the floor, and can be decoded
    int mLateInARow = 0;
    unsigned mDiscarded = 0;
};

}  // namespace engine
}  // namespace webrtc
