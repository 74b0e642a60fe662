#pragma once

#include <orvane/SipConversationHandler.h>

#include <atomic>
#include <memory>
#include <mutex>

#include "media/engine/VoEFile.h"

namespace Orvane {
namespace SipConversation {

/// A stream of the application, as the voice engine reads it. Its `read` may wait for the next
/// sentence, and no call but its own may have to wait for that.
class ApplicationSound final : public webrtc::InStream {
public:
    /// `former`: what has played the same stream before.
    ApplicationSound(PlaySoundStream* stream, std::shared_ptr<ApplicationSound> former)
        : mStream(stream), mFormer(std::move(former)) {}

    /// Whether this thread is just asking an application for its sound.
    static bool isAskingHere();

    bool isOf(const PlaySoundStream* stream) const { return mStream == stream; }

    /// It is asked for nothing more.
    void stop();
    /// The application cannot delete its stream yet. After a stop this lasts a second at most.
    bool isInUse();
    void waitUntilUnused();

    int Read(void* buffer, int length) override;
    int Rewind() override;
    bool EndsByItself() override { return isBeingAsked(); }

private:
    bool isBeingAsked();

    PlaySoundStream* const mStream;
    std::shared_ptr<ApplicationSound> mFormer;  ///< until the first `Read`
    std::mutex mAsking;
    std::atomic<bool> mIsStopped{false};
    std::uint64_t mStoppedMs = 0;
};

}  // namespace SipConversation
}  // namespace Orvane
