#pragma once

#include <string>
#include <string_view>

#include "LogSubsystem.h"
#include "ThreadIf.h"

namespace Orvane {

/// The trace of the public API: a line for each call into it and for each event that it hands out.
class APILogger {
public:
    /// Writes what printf would, at most 2047 characters, at Info under PUBLIC_API.
    [[gnu::format(printf, 1, 2)]] static void log(const char* format, ...);

    /// "Orvane::Phone::process" for "virtual int Orvane::Phone::process(unsigned int)".
    static std::string qualifiedName(std::string_view signature);
};

}  // namespace Orvane

/// LOG_API_CALL("cache dir set to: %s", directory), in the function that was called. The format is
/// a literal.
#define LOG_API_CALL(...) \
    ORVANE_LOG_API("INVOKE", ::Orvane::APILogger::qualifiedName(__PRETTY_FUNCTION__), __VA_ARGS__)

/// LOG_API_EVENT("MessageStoreHandler::onCreate", "handle: %d", handle)
#define LOG_API_EVENT(event, ...) ORVANE_LOG_API("EVENT ", std::string(event), __VA_ARGS__)

#define ORVANE_LOG_API(kind, name, format, ...)                                                 \
    do {                                                                                        \
        if (::resip::Log::isOn(::resip::Log::Info, ::Orvane::LogSubsystem::PUBLIC_API)) {       \
            ::Orvane::APILogger::log("| PUBLIC_API | " kind " | %u | %s (%d) | %s | " format,   \
                                     ::resip::thisThreadId(), ::resip::Log::fileName(__FILE__), \
                                     __LINE__, (name).c_str() __VA_OPT__(, ) __VA_ARGS__);      \
        }                                                                                       \
    } while (false)
