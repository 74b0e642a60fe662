#pragma once

#include <memory>

namespace Orvane {
class Cameras;
}

namespace webrtc {
inline namespace engine {

/// Turns pictures into packets and packets into pictures, and shows and composes them.
///
/// Its faces (`ViEBase::GetInterface(engine)` and so on) live as long as the engine. One owner's
/// thread makes all calls, one at a time; what may be called on any thread says so. An engine
/// without work has no threads.
///
/// Operations return 0, or -1, which leaves everything as it was and sets `ViEBase::LastError`:
///
///     12004  no such argument           12310  capture failed
///     12104  no such channel            12600  no such channel, asked for its RTP
///     12301  no such capture device     12606  RTP operation failed
///
/// Every call that takes an object away (`Deregister...`, `Stop...`, `Remove...`, `Release...`,
/// `DeleteChannel`) returns when no call into the object is under way, and none comes afterwards.
/// Hold no lock meanwhile that the object takes.
class VideoEngine {
public:
    /// Null: the cameras of this machine.
    static std::unique_ptr<VideoEngine> Create(std::shared_ptr<Orvane::Cameras> cameras = nullptr);

    /// Ends every channel, capture device and window, and joins every thread.
    virtual ~VideoEngine() = default;
};

}  // namespace engine
}  // namespace webrtc
