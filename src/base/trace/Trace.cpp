#include "Trace.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kLongestLine = 2048;

/// What snprintf left in a buffer of `size` characters.
int lengthOf(int result, int size) {
    return std::clamp(result, 0, size - 1);
}

}  // namespace

std::atomic<std::uint32_t> Trace::sMask{0};
std::atomic<TraceCallback*> Trace::sCallback{nullptr};

void Trace::write(TraceKind kind, const char* module, int id, const char* format, ...) {
    TraceCallback* const callback = sCallback;
    if (!callback || !(mask() & static_cast<std::uint32_t>(kind))) return;

    char line[kLongestLine];
    const int head =
        lengthOf(std::snprintf(line, kLongestLine, "%s (%d): ", module, id), kLongestLine);
    const int room = kLongestLine - head;
    std::va_list arguments;
    va_start(arguments, format);
    const int body = std::vsnprintf(line + head, static_cast<std::size_t>(room), format, arguments);
    va_end(arguments);
    callback->Print(static_cast<int>(kind), line, head + lengthOf(body, room));
}

}  // namespace engine
}  // namespace webrtc
