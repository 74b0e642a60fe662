#include "StreamFramer.h"

#include "sip/message/Characters.h"
#include "sip/message/HeaderLines.h"

namespace resip {
namespace {

constexpr std::size_t kBufferToKeep = 64 * 1024;

/// A message that claims to be longer than this would leave the phone deaf.
constexpr std::size_t kLongestHeadersToReadOver = 1024 * 1024;
constexpr std::size_t kLongestBodyToReadOver = 64 * 1024 * 1024;

/// Where the body begins, seen from the last line feed on that was looked at; npos: not yet.
std::size_t endOfHeaders(std::string_view text, std::size_t from) {
    for (auto at = text.find('\n', from); at != text.npos; at = text.find('\n', at + 1)) {
        const std::string_view next = text.substr(at + 1, 2);
        if (next.starts_with('\n')) return at + 2;
        if (next == "\r\n") return at + 3;
    }
    return text.npos;
}

std::optional<std::string> contentLength(std::string_view head) {
    ParseBuffer in(head);
    in.skipWhile("\r\n");
    skipLine(in);
    return findHeader(HeaderType::ContentLength, in.rest());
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
    releaseTaken();
    return frame;
}

void StreamFramer::releaseTaken() {
    if (mStart != mBuffer.size()) return;
    mStart = 0;
    mBuffer.clear();
    if (mBuffer.capacity() > kBufferToKeep) mBuffer.shrink_to_fit();
}

/// False while there is more to come of a message that is left out.
bool StreamFramer::readOver() {
    const auto size = std::min(mToReadOver, rest().size());
    mToReadOver -= size;
    mStart += size;
    releaseTaken();
    return mToReadOver == 0;
}

std::optional<StreamFramer::Frame> StreamFramer::next() {
    while (readOver()) {
        if (mSize == 0) {
            if (const auto frame = nextKeepAlive()) return frame;
            if (auto broken = readHeaders()) return broken;
        }
        if (mSize != 0 && rest().size() >= mSize) return take(Kind::Message, mSize);
        if (mToReadOver == 0) return std::nullopt;
    }
    return std::nullopt;
}

std::optional<StreamFramer::Frame> StreamFramer::nextKeepAlive() {
    constexpr std::string_view kPing = "\r\n\r\n";
    if (rest().starts_with(kPing)) return take(Kind::Ping, kPing.size());
    const bool isHalfAPing = rest() == "\r\n\r";
    if (rest().starts_with("\r\n") && !isHalfAPing) return take(Kind::Pong, 2);
    return std::nullopt;
}

/// Sets mSize or mToReadOver when the headers are whole. Gives back what ends the stream.
std::optional<StreamFramer::Frame> StreamFramer::readHeaders() {
    const auto first = std::min(rest().find_first_not_of("\r\n"), rest().size());
    if (first != rest().size() && !kToken.contains(rest()[first])) {
        return take(Kind::Broken, rest().size());
    }
    const auto size = endOfHeaders(rest(), std::max(first, mScanned));
    const bool readsOver = mTooLarge == TooLarge::IsReadOver;
    if (std::min(size, rest().size()) > (readsOver ? kLongestHeadersToReadOver : kLongestHeaders)) {
        return take(Kind::Broken, rest().size());
    }
    if (size == std::string_view::npos) {
        // The last two bytes may belong to the end that is still missing.
        mScanned = rest().size() - std::min<std::size_t>(rest().size(), 2);
        return std::nullopt;
    }
    const auto digits = contentLength(rest().substr(0, size));
    if (!digits) return take(Kind::Broken, rest().size());
    const std::uint64_t length = Data(*digits).toUInt64();
    if (!consistsOf("0123456789", *digits) ||
        length > (readsOver ? kLongestBodyToReadOver : kLongestBody)) {
        return take(Kind::LastMessage, size);
    }
    if (length > kLongestBody || size > kLongestHeaders) {
        mToReadOver = size + length;
        mScanned = 0;
    } else {
        mSize = size + length;
    }
    return std::nullopt;
}

}  // namespace resip
