#pragma once

#include <atomic>
#include <cstdint>

namespace webrtc {

// Debian's audio processing library has other classes of the same names. The inner namespace keeps
// the linker from taking one for the other.
inline namespace engine {

/// What a line of the media engine is about: a bit each, so that a mask can choose.
enum class TraceKind : std::uint32_t {
    StateInfo = 0x0001,
    Warning = 0x0002,
    Error = 0x0004,
    Critical = 0x0008,
    ApiCall = 0x0010,
    ModuleCall = 0x0020,
    Default = 0x00ff,
    Memory = 0x0100,
    Timer = 0x0200,
    Stream = 0x0400,
    Debug = 0x0800,
    Info = 0x1000,
    TerseInfo = 0x2000,
};

/// Hears the engine's trace on the threads that write it, several at once.
class TraceCallback {
public:
    /// `text` ends with a zero, `length` bytes on.
    virtual void Print(int kind, const char* text, int length) = 0;

protected:
    ~TraceCallback() = default;
};

/// The media engine's own log, one for the process. Any thread; takes no lock, so that real-time
/// threads may write.
class Trace {
public:
    /// Writes one line if the mask lets its kind through. `id` tells objects of a module apart, -1
    /// stands for none.
    [[gnu::format(printf, 4, 5)]] static void write(TraceKind kind, const char* module, int id,
                                                    const char* format, ...);

    static void setMask(std::uint32_t kinds) { sMask.store(kinds, std::memory_order_relaxed); }
    static std::uint32_t mask() { return sMask.load(std::memory_order_relaxed); }

    /// The one callback; it lives until the process ends.
    static void setCallback(TraceCallback& callback) { sCallback = &callback; }

private:
    static std::atomic<std::uint32_t> sMask;
    static std::atomic<TraceCallback*> sCallback;
};

}  // namespace engine
}  // namespace webrtc
