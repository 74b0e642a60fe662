#pragma once

#include "PictureSource.h"
#include "media/engine/video/ViECapture.h"

namespace Orvane {
namespace Media {

/// A black picture of 1920 x 1080, 25 times a second: for phones that have no camera. One thread
/// serves all of the process.
class CustomVideoSource final : public PictureSource {
public:
    explicit CustomVideoSource(webrtc::PictureInput& input);
    ~CustomVideoSource() override;

private:
    webrtc::PictureInput& mInput;
};

}  // namespace Media
}  // namespace Orvane
