/*
 * Writes MSRP frames as text and reads them back from a stream that may be cut anywhere.
 * FrameReader buffers what it cannot use yet and goes from head to body, or straight to the
 * end-line when there is none, then to the next head. The sink hears of a frame once its head is
 * complete, then of the body piece by piece, then of the flag that ends it. A sender writes
 * head(), the body and endLine() of the same frame, in that order.
 */
#include "Frame.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <utility>

#include "base/Data.h"

namespace Orvane::Msrp {
namespace {

using resip::equalsNoCase;

constexpr std::string_view kLineBreak = "\r\n";

// The whole text has to be the number: "12x", an empty text and a value too large for the type all
// fail.
template <typename Number>
bool parseNumber(std::string_view text, Number& number) {
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size() && !text.empty();
}

// Reads "1-2048/4096". Positions count from 1, so a start of 0 is refused; "*" leaves the end or
// the total without a value.
std::optional<ByteRange> parseByteRange(std::string_view text) {
    const auto minus = text.find('-'), slash = text.find('/');
    if (minus == text.npos || slash == text.npos || slash < minus) return std::nullopt;
    ByteRange range;
    const auto read = [](std::string_view part, std::optional<std::uint64_t>& value) {
        if (part == "*") return true;
        return parseNumber(part, value.emplace());
    };
    if (!parseNumber(text.substr(0, minus), range.start) || range.start == 0 ||
        !read(text.substr(minus + 1, slash - minus - 1), range.end) ||
        !read(text.substr(slash + 1), range.total)) {
        return std::nullopt;
    }
    // "1-0/0" is an empty message.
    if (range.end && *range.end + 1 < range.start) return std::nullopt;
    return range;
}

std::string rangeText(const ByteRange& range) {
    const auto text = [](const std::optional<std::uint64_t>& value) {
        return value ? std::to_string(*value) : "*";
    };
    return std::to_string(range.start) + "-" + text(range.end) + "/" + text(range.total);
}

// False marks a line that cannot be read. Names that are not known here are skipped and count as
// good.
bool readHeader(std::string_view line, Frame& frame) {
    const auto colon = line.find(':');
    if (colon == line.npos || colon == 0) return false;
    const std::string_view name = line.substr(0, colon);
    std::string_view value = line.substr(colon + 1);
    while (value.starts_with(' ')) value.remove_prefix(1);
    if (equalsNoCase(name, "To-Path")) {
        frame.toPath = parsePath(value);
    } else if (equalsNoCase(name, "From-Path")) {
        frame.fromPath = parsePath(value);
    } else if (equalsNoCase(name, "Message-ID")) {
        frame.messageId = value.substr(0, value.find(' '));
    } else if (equalsNoCase(name, "Byte-Range")) {
        frame.byteRange = parseByteRange(value);
        return frame.byteRange.has_value();
    } else if (equalsNoCase(name, "Success-Report")) {
        frame.successReport = equalsNoCase(value, "yes");
    } else if (equalsNoCase(name, "Failure-Report")) {
        // Any value but "yes" and "no" counts as partial.
        frame.failureReport = equalsNoCase(value, "yes")  ? Frame::FailureReport::Yes
                              : equalsNoCase(value, "no") ? Frame::FailureReport::No
                                                          : Frame::FailureReport::Partial;
    } else if (equalsNoCase(name, "Status")) {  // "000 200 OK"
        // Skips the namespace: in "000 200 OK" the first blank is at 3, so the code begins at 4
        // and 200 is read. Without a blank, npos + 1 wraps to 0 and a bare "200" is read from its
        // start.
        const std::string_view code =
            value.substr(std::min<std::size_t>(value.find(' ') + 1, value.size()));
        return parseNumber(code.substr(0, code.find(' ')), frame.status);
    } else if (equalsNoCase(name, "Content-Type")) {
        frame.contentType = value;
    }
    return true;
}

bool readFirstLine(std::string_view line, Frame& frame) {
    if (!line.starts_with("MSRP ")) return false;
    line.remove_prefix(5);
    const auto blank = line.find(' ');
    if (blank == 0 || blank == line.npos) return false;
    frame.transactionId = line.substr(0, blank);
    const std::string_view what = line.substr(blank + 1);
    if (what.empty()) return false;
    // A digit after the transaction makes it a response: "MSRP k7 200 OK" gives transaction k7 and
    // status 200. Any other word is a request, and an unknown method is no error here.
    if (what.front() >= '0' && what.front() <= '9') {
        frame.kind = Frame::Kind::Response;
        return parseNumber(what.substr(0, what.find(' ')), frame.status);
    }
    frame.kind = what == "SEND"     ? Frame::Kind::Send
                 : what == "REPORT" ? Frame::Kind::Report
                                    : Frame::Kind::OtherRequest;
    return true;
}

}  // namespace

std::string Frame::head() const {
    std::string text = "MSRP " + transactionId + " ";
    switch (kind) {
        case Kind::Response:
            text += std::to_string(status);
            break;
        case Kind::Report:
            text += "REPORT";
            break;
        default:
            text += "SEND";
    }
    text += "\r\nTo-Path: " + pathText(toPath) + "\r\nFrom-Path: " + pathText(fromPath) + "\r\n";
    if (!messageId.empty()) text += "Message-ID: " + messageId + "\r\n";
    if (successReport) text += "Success-Report: yes\r\n";
    // Yes is what a missing header means, so it is not written.
    if (failureReport != FailureReport::Yes) {
        text += failureReport == FailureReport::No ? "Failure-Report: no\r\n"
                                                   : "Failure-Report: partial\r\n";
    }
    if (byteRange) text += "Byte-Range: " + rangeText(*byteRange) + "\r\n";
    if (kind == Kind::Report) text += "Status: 000 " + std::to_string(status) + "\r\n";
    // Content-Type comes last because the empty line after it begins the body. Without content
    // there is no empty line, and the end-line follows the headers directly, which is how
    // readHead() tells the two apart.
    if (!contentType.empty()) text += "Content-Type: " + contentType + "\r\n\r\n";
    return text;
}

// With content, the line break before the dashes belongs to the end-line and not to the body. For
// transaction k7 and flag '$' this gives "-------k7$", after a line break if there is a body.
std::string Frame::endLine(char flag) const {
    return (contentType.empty() ? "-------" : "\r\n-------") + transactionId + flag + "\r\n";
}

Frame Frame::response(const Frame& request, int status) {
    Frame response;
    response.kind = Kind::Response;
    response.transactionId = request.transactionId;
    response.status = status;
    // RFC 4975 7.2: the neighbour alone, whoever else the request has passed.
    if (!request.fromPath.empty()) response.toPath = {request.fromPath.front()};
    if (!request.toPath.empty()) response.fromPath = {request.toPath.front()};
    return response;
}

// Each step reports in `done` how much it has used, also when it needs more, and the buffer is cut
// once at the end. The sink gets views into that buffer, so it must not call read() from within a
// callback.
bool FrameReader::read(std::span<const char> bytes) {
    mBuffer.append(bytes.data(), bytes.size());
    std::size_t start = 0;
    for (auto step = Step::GoesOn; step == Step::GoesOn;) {
        const std::string_view rest = std::string_view(mBuffer).substr(start);
        if (rest.empty()) break;
        std::size_t done = 0;
        step = mState == State::Head   ? readHead(rest, done)
               : mState == State::Body ? readBody(rest, done)
                                       : readEnd(rest, done);
        // What was used stays in the buffer, so reading cannot be taken up again after a failure.
        if (step == Step::Broken) return false;
        start += done;
    }
    mBuffer.erase(0, start);
    return true;
}

/// Lines up to the empty one before a body, or to the end-line of a frame without body.
FrameReader::Step FrameReader::readHead(std::string_view rest, std::size_t& done) {
    for (;;) {
        // `mLineStart` counts from the start of the head and outlasts the call, so complete lines
        // are not searched again when more bytes come.
        const auto end = rest.find(kLineBreak, mLineStart);
        // Without a line break `end` is npos and the buffered size counts, so a line that never
        // ends cannot grow the buffer without limit.
        if (std::min(end, rest.size()) > kLongestHead) return Step::Broken;
        if (end == rest.npos) return Step::NeedsMore;
        const std::string_view line = rest.substr(mLineStart, end - mLineStart);
        if (line.empty() || line.starts_with("-------")) {
            const std::size_t length = std::exchange(mLineStart, 0);
            mState = line.empty() ? State::Body : State::End;
            // An empty line is used up with the head. An end-line is left for readEnd(), which
            // checks it against the transaction.
            done = line.empty() ? end + kLineBreak.size() : length;
            return beginFrame(rest.substr(0, length)) ? Step::GoesOn : Step::Broken;
        }
        mLineStart = end + kLineBreak.size();
    }
}

/// Hands on what cannot be the beginning of the end-line.
FrameReader::Step FrameReader::readBody(std::string_view rest, std::size_t& done) {
    // With transaction k7 this is 11 characters long. Of "abc\r\n---" only "abc" is handed on, as
    // the other 5 may begin the end-line; "abc\r\nxyz" goes on whole.
    const std::string end = "\r\n" + mEndLine;
    std::size_t at = rest.find('\r');
    while (at != rest.npos && !end.starts_with(rest.substr(at, end.size()))) {
        at = rest.find('\r', at + 1);
    }
    const std::string_view body = rest.substr(0, at);
    if (!body.empty() && !mSink.onBody(body)) return Step::Broken;
    done = body.size();
    if (rest.size() - done < end.size()) return Step::NeedsMore;
    // Drops the line break that endLine() puts before the dashes, so readEnd() begins at them with
    // or without a body.
    done += kLineBreak.size();
    mState = State::End;
    return Step::GoesOn;
}

FrameReader::Step FrameReader::readEnd(std::string_view rest, std::size_t& done) {
    const std::size_t length = mEndLine.size() + 1 + kLineBreak.size();
    if (rest.size() < length) return Step::NeedsMore;
    const char flag = rest[mEndLine.size()];
    // After a head without body only the dashes have been seen, so the transaction is compared
    // here. strchr() also finds the terminating zero, hence the separate test for it.
    if (!rest.starts_with(mEndLine) || !std::strchr("$+#", flag) || flag == '\0' ||
        rest.substr(mEndLine.size() + 1, kLineBreak.size()) != kLineBreak) {
        return Step::Broken;
    }
    done = length;
    mState = State::Head;
    return mSink.onFrameEnd(flag) ? Step::GoesOn : Step::Broken;
}

bool FrameReader::beginFrame(std::string_view head) {
    // readHead() cuts the head just after a line break, so each line taken here has one.
    const auto takeLine = [&head] {
        const auto end = head.find(kLineBreak);
        const std::string_view line = head.substr(0, end);
        head.remove_prefix(end + kLineBreak.size());
        return line;
    };
    Frame frame;
    // A bad first line breaks the stream, since without a transaction the end of the frame cannot
    // be found. A bad header only marks the frame, and the remaining headers are still read.
    if (head.empty() || !readFirstLine(takeLine(), frame)) return false;
    while (!head.empty()) frame.isMalformed |= !readHeader(takeLine(), frame);
    mEndLine = "-------" + frame.transactionId;
    return mSink.onFrame(frame);
}

}  // namespace Orvane::Msrp
