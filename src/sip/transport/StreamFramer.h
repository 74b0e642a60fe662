#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace resip {

/// Cuts the bytes of a connection into messages (RFC 3261 18.3) and keep-alives (RFC 5626 3.5.1).
class StreamFramer {
public:
    static constexpr std::size_t kLongestHeaders = 64 * 1024;
    static constexpr std::size_t kLongestBody = 1024 * 1024;

    enum class Kind {
        Message,
        Ping,         ///< an empty line twice; wants one back
        Pong,         ///< an empty line
        LastMessage,  ///< start line and headers of a message whose end cannot be found
        Broken,       ///< no SIP
    };
    struct Frame {
        Kind kind;
        std::string bytes;
    };

    /// What becomes of a message that is longer than any that we take.
    enum class TooLarge { EndsTheStream, IsReadOver };
    explicit StreamFramer(TooLarge tooLarge = TooLarge::EndsTheStream) : mTooLarge(tooLarge) {}

    void add(std::string_view bytes);
    /// How much waits for the end of its message.
    std::size_t unfinishedBytes() const noexcept { return mBuffer.size() - mStart; }
    /// The next one that is whole. Behind LastMessage and Broken there is nothing more to find.
    std::optional<Frame> next();

private:
    std::string_view rest() const noexcept { return std::string_view(mBuffer).substr(mStart); }
    std::optional<Frame> nextKeepAlive();
    std::optional<Frame> readHeaders();
    Frame take(Kind kind, std::size_t size);
    void releaseTaken();
    bool readOver();

    const TooLarge mTooLarge;
    std::string mBuffer;
    std::size_t mStart = 0;    ///< of what has not been taken yet
    std::size_t mScanned = 0;  ///< so much of the rest holds no end of headers
    std::size_t mSize = 0;     ///< of the message that is under way; 0: its headers are not whole
    std::size_t mToReadOver = 0;  ///< of a message that is too large
};

}  // namespace resip
