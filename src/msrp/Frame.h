#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "Uri.h"

namespace Orvane::Msrp {

/// Which bytes of a message a chunk holds; the first byte is number 1.
struct ByteRange {
    std::uint64_t start = 1;
    std::optional<std::uint64_t> end;    ///< "*" when the sender did not know
    std::optional<std::uint64_t> total;  ///< the same
};

/// A request or an answer, but for its body (RFC 4975 9).
struct Frame {
    enum class Kind { Send, Report, OtherRequest, Response };
    enum class FailureReport { Yes, No, Partial };

    Kind kind = Kind::Send;
    std::string transactionId;
    int status = 0;  ///< of an answer, and of a REPORT
    std::vector<Uri> toPath, fromPath;
    std::string messageId;
    std::optional<ByteRange> byteRange;
    bool successReport = false;
    FailureReport failureReport = FailureReport::Yes;
    std::string contentType;   ///< with its parameters; empty: there is no body
    bool isMalformed = false;  ///< a header makes no sense; the next frame may

    bool isRequest() const { return kind != Kind::Response; }
    /// Everything up to the body, or up to the end-line when there is none.
    std::string head() const;
    /// `flag`: '$' ends the message, '+' says that more follows, '#' that nobody needs it.
    std::string endLine(char flag) const;

    /// The answer goes back the way that the request came.
    static Frame response(const Frame& request, int status);
};

/// Hears of frames as they arrive. Its calls may end the connection: they say whether to go on.
class FrameSink {
public:
    virtual bool onFrame(const Frame& frame) = 0;
    /// A piece of the frame's body.
    virtual bool onBody(std::span<const char> bytes) = 0;
    virtual bool onFrameEnd(char flag) = 0;

protected:
    ~FrameSink() = default;
};

/// Takes a stream apart into frames. It keeps the head of one frame, and of a body the few bytes
/// that may begin the end-line.
class FrameReader {
public:
    static constexpr std::size_t kLongestHead = 16 * 1024;

    explicit FrameReader(FrameSink& sink) : mSink(sink) {}

    /// False when the stream is no MSRP, or the sink says so: nothing that follows makes sense.
    bool read(std::span<const char> bytes);

private:
    enum class State { Head, Body, End };
    enum class Step { GoesOn, NeedsMore, Broken };

    // Each looks at what has not been understood, and says how much of it is done with.
    Step readHead(std::string_view rest, std::size_t& done);
    Step readBody(std::string_view rest, std::size_t& done);
    Step readEnd(std::string_view rest, std::size_t& done);
    bool beginFrame(std::string_view head);

    FrameSink& mSink;
    State mState = State::Head;
    std::string mBuffer;
    std::size_t mLineStart = 0;  ///< of the head: the lines before it have been looked at
    std::string mEndLine;        ///< "-------" and the transaction
};

}  // namespace Orvane::Msrp
