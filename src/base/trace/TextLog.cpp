#include "TextLog.h"

namespace rtc {

std::atomic<StreamInterface*> TextLog::sStream{nullptr};
std::atomic<TextLog::Severity> TextLog::sLeast{Severity::Error};

void TextLog::write(Severity severity, std::string_view message) {
    StreamInterface* const stream = sStream;
    if (!stream || severity < sLeast) return;
    std::size_t written = 0;
    int error = 0;
    stream->Write(message.data(), message.size(), &written, &error);
}

void TextLog::setStream(StreamInterface& stream, Severity least) {
    sLeast = least;
    sStream = &stream;
}

}  // namespace rtc
