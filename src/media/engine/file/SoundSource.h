#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace webrtc {
inline namespace engine {

/// Sound of one channel that is read from front to back. Belongs to one thread at a time.
class SoundSource {
public:
    virtual ~SoundSource() = default;

    virtual int sampleRate() const = 0;

    /// Samples read, 0 at the end.
    virtual std::size_t read(std::span<std::int16_t> samples) = 0;

    /// Begins anew; false when it cannot.
    virtual bool rewind() = 0;

    /// Any thread's: nobody has to wait for a `read` that still runs.
    virtual bool endsByItself() const { return false; }
};

}  // namespace engine
}  // namespace webrtc
