#pragma once

#include <functional>
#include <memory>

#include "PictureSource.h"
#include "base/LooseThread.h"
#include "media/engine/video/PictureSize.h"
#include "media/engine/video/ViECapture.h"

namespace Orvane {
namespace Media {

/// Sends what a screen or a window shows, with a red border around it. On a thread of its own.
class ScreenShare final : public PictureSource {
public:
    /// `onError` is called once, on that thread, when there is no such source (any more).
    ScreenShare(unsigned source, unsigned maxFramerate, webrtc::PictureInput& input,
                std::function<void()> onError);
    ~ScreenShare() override;

    void setMaxFramerate(unsigned framesPerSecond) override;

    /// Sides in multiples of 16, and no more than coders take.
    static webrtc::PictureSize sizeFor(int width, int height);

private:
    class Work;
    const std::shared_ptr<Work> mWork;
    resip::LooseThread mThread;
};

}  // namespace Media
}  // namespace Orvane
