// Our engine as a phone that sends back the pictures that it sees.
//
//     video_uas <port> <peer's port>

#include <libyuv/convert.h>

#include <cstdlib>
#include <iostream>

#include "VideoCall.h"
#include "media/Viewer.h"

// Each picture shown on the viewer's surface is turned into a pooled I420 frame and pushed back
// into the same call, while the main thread sleeps.
int main(int argc, char** argv) {
    if (argc != 3) {
        std::cerr << "usage: " << argv[0] << " <port> <peer's port>\n";
        return 2;
    }
    webrtc::VideoFramePool pool;
    // The call needs the viewer's surface, so the callback exists before the call does. Pictures
    // that come before the pointer is set are dropped.
    std::atomic<VideoCall*> call{nullptr};
    webrtc::Viewer viewer;
    viewer.onPicture = [&](const webrtc::Viewer::Picture& seen) {
        const auto picture = pool.take(seen.width, seen.height);
        if (!picture || !call) return;
        const auto& [y, u, v] = picture->planes;
        const auto& strides = picture->strides;
        // ARGB takes four bytes a pixel, so a row of 640 pixels is 2560 bytes.
        libyuv::ARGBToI420(seen.pixels.data(), 4 * seen.width, y.data(), strides[0], u.data(),
                           strides[1], v.data(), strides[2], seen.width, seen.height);
        call.load()->push(picture);
    };
    VideoCall echo(std::atoi(argv[1]), std::atoi(argv[2]), viewer.surface());
    call = &echo;
    while (true) ::pause();
}
