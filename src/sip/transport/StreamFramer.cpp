#include "StreamFramer.h"

#include "sip/message/Characters.h"
#include "sip/message/HeaderLines.h"

namespace resip {
namespace {

constexpr std::size_t kBufferToKeep = 64 * 1024;

/// Where the body begins, seen from the last line feed on that was looked at; npos: not yet.
std::size_t endOfHeaders(std::string_view text, std::size_t from) {
    for (auto at = text.find('\n', from); at != text.npos; at = text.find('\n', at + 1)) {
        const std::string_view next = text.substr(at + 1, 2);
        if (next.starts_with('\n')) return at + 2;
        if (next == "\r\n") return at + 3;
    }
    return text.npos;
}

/// The text behind Content-Length, as the message itself will read it.
std::optional<std::string> contentLength(std::string_view headers) try {
    ParseBuffer in(headers);
    in.skipWhile("\r\n");
    skipLine(in);
    HeaderLines lines;
    lines.read(in);
    const auto lengths = lines.of(HeaderType::ContentLength);
    if (lengths.empty()) return std::nullopt;
    return std::string(lengths.front().value);
} catch (const ParseException&) {
    return std::nullopt;  // too many headers
}

}  // namespace

void StreamFramer::add(std::string_view bytes) {
    mBuffer.erase(0, std::exchange(mStart, 0));
    mBuffer += bytes;
}

StreamFramer::Frame StreamFramer::take(Kind kind, std::size_t size) {
    Frame frame{kind, std::string(rest().substr(0, size))};
    mStart += size;
    mScanned = mSize = 0;
    if (mStart == mBuffer.size()) {
        mStart = 0;
        mBuffer.clear();
        if (mBuffer.capacity() > kBufferToKeep) mBuffer.shrink_to_fit();
    }
    return frame;
}

std::optional<StreamFramer::Frame> StreamFramer::next() {
    if (mSize == 0) {
        if (const auto frame = nextKeepAlive()) return frame;
        if (auto broken = readHeaders()) return broken;
    }
    if (mSize == 0 || rest().size() < mSize) return std::nullopt;
    return take(Kind::Message, mSize);
}

std::optional<StreamFramer::Frame> StreamFramer::nextKeepAlive() {
    constexpr std::string_view kPing = "\r\n\r\n";
    if (rest().starts_with(kPing)) return take(Kind::Ping, kPing.size());
    const bool isHalfAPing = rest() == "\r\n\r";
    if (rest().starts_with("\r\n") && !isHalfAPing) return take(Kind::Pong, 2);
    return std::nullopt;
}

/// Sets mSize when the headers are whole. Gives back what ends the stream.
std::optional<StreamFramer::Frame> StreamFramer::readHeaders() {
    const auto first = std::min(rest().find_first_not_of("\r\n"), rest().size());
    if (first != rest().size() && !kToken.contains(rest()[first])) {
        return take(Kind::Broken, rest().size());
    }
    const auto size = endOfHeaders(rest(), std::max(first, mScanned));
    if (std::min(size, rest().size()) > kLongestHeaders) return take(Kind::Broken, rest().size());
    if (size == std::string_view::npos) {
        // The last two bytes may belong to the end that is still missing.
        mScanned = rest().size() - std::min<std::size_t>(rest().size(), 2);
        return std::nullopt;
    }
    const auto length = contentLength(rest().substr(0, size));
    if (!length) return take(Kind::Broken, rest().size());
    if (!consistsOf("0123456789", *length) || Data(*length).toUInt64() > kLongestBody) {
        return take(Kind::LastMessage, size);
    }
    mSize = size + Data(*length).toUInt64();
    return std::nullopt;
}

}  // namespace resip
