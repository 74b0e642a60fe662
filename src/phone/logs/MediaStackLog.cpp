/*
 * Receives two streams of diagnostics from the media engine and writes them to the process's log
 * under one subsystem. start installs a receiver for each: traces arrive in Print, which turns
 * their kind into a level, and text arrives in Write. Both end in the same helper, which drops
 * what the current level leaves out.
 */
#include "MediaStackLog.h"

#include "base/LogSubsystem.h"

namespace Orvane {
namespace {

using resip::Log;
using webrtc::TraceKind;

/// None for a kind that is not written.
Log::Level levelOf(TraceKind kind) {
    switch (kind) {
        case TraceKind::Critical:
            return Log::Crit;
        case TraceKind::Error:
            return Log::Err;
        case TraceKind::Warning:
            return Log::Warning;
        case TraceKind::StateInfo:
        case TraceKind::TerseInfo:
        case TraceKind::Default:
            return Log::Info;
        case TraceKind::ApiCall:
        case TraceKind::ModuleCall:
        case TraceKind::Memory:
        case TraceKind::Timer:
        case TraceKind::Stream:
        case TraceKind::Debug:
        case TraceKind::Info:
            return Log::Debug;
    }
    // Reached by a number that matches no enumerator, since Print casts a plain int.
    return Log::None;
}

void write(Log::Level level, std::string_view text) {
    if (!Log::isOn(level, LogSubsystem::MEDIA_STACK)) return;
    Log::write(level, LogSubsystem::MEDIA_STACK, __FILE__, __LINE__, text);
}

}  // namespace

void MediaStackLog::start() {
    // The initializer of a static runs once, even when several phones start together.
    [[maybe_unused]] static const bool started = [] {
        webrtc::Trace::setCallback(*new MediaStackLog);
        rtc::TextLog::setStream(*new MediaStackLog2, rtc::TextLog::Severity::Warning);
        return true;
    }();
}

void MediaStackLog::Print(int kind, const char* text, int) {
    const Log::Level level = levelOf(static_cast<TraceKind>(kind));
    if (level != Log::None) write(level, text);
}

rtc::StreamResult MediaStackLog2::Write(const void* data, std::size_t length, std::size_t* written,
                                        int*) {
    // No severity comes with the text, so it counts as a warning, the threshold given in start.
    write(Log::Warning, {static_cast<const char*>(data), length});
    *written = length;
    return rtc::StreamResult::Success;
}

}  // namespace Orvane
