#pragma once

#include <cstdint>

namespace webrtc {
inline namespace engine {

/// Keeps the pictures of one peer in step with its sound: whichever comes sooner waits. On the
/// module thread.
class LipSync {
public:
    static constexpr int kMostMs = 500;

    /// Since when each has been under way, by the peer's clock. True when one of the waits changes.
    bool update(std::int64_t pictureMs, std::int64_t soundMs);
    /// Neither waits any longer. True when one did.
    bool stop();

    int pictureWaitMs() const { return mPictureWaitMs; }
    int soundWaitMs() const { return mSoundWaitMs; }  ///< at least so long in its jitter buffer

private:
    int mPictureWaitMs = 0;
    int mSoundWaitMs = 0;
};

}  // namespace engine
}  // namespace webrtc
