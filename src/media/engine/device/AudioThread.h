#pragma once

namespace webrtc {
inline namespace engine {

/// What sounds are made on.
class AudioThread {
public:
    /// Names the calling thread and puts it before all that is not in real time, where the system
    /// lets us.
    static void begin(const char* name);
};

}  // namespace engine
}  // namespace webrtc
