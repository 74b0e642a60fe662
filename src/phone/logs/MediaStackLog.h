#pragma once

#include "base/trace/TextLog.h"
#include "base/trace/Trace.h"

namespace Orvane {

/// Brings what the media engine traces into the process's log.
class MediaStackLog final : public webrtc::TraceCallback {
public:
    /// From now on, until the process ends. The engine is one for all phones, and so is this.
    static void start();

    void Print(int kind, const char* text, int length) override;
};

/// Does the same for the engine's text log.
class MediaStackLog2 final : public rtc::StreamInterface {
public:
    rtc::StreamResult Write(const void* data, std::size_t length, std::size_t* written,
                            int* error) override;
};

}  // namespace Orvane
