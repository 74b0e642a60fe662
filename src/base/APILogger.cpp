#include "APILogger.h"

#include <cstdarg>
#include <cstdio>

namespace Orvane {

void APILogger::log(const char* format, ...) {
    if (!resip::Log::isOn(resip::Log::Info, LogSubsystem::PUBLIC_API)) return;
    char text[2048];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    LOG_AT(Info, LogSubsystem::PUBLIC_API, text);
}

std::string APILogger::qualifiedName(std::string_view signature) {
    // The name stands before the parameters, behind the last blank that is no part of it.
    std::size_t begin = 0;
    int nested = 0;
    for (std::size_t i = 0; i < signature.size(); ++i) {
        const char c = signature[i];
        if (c == '(' && nested == 0) return std::string(signature.substr(begin, i - begin));
        if (c == '<') ++nested;
        if (c == '>') --nested;
        if (c == ' ' && nested == 0) begin = i + 1;
    }
    return std::string(signature);
}

}  // namespace Orvane
