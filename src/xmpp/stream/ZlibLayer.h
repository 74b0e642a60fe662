#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace Orvane::Xmpp {

/// Compresses a stream in both directions (XEP-0138, method "zlib").
class ZlibLayer {
public:
    ZlibLayer();
    ~ZlibLayer();

    std::string compress(std::string_view plain);
    /// Gives what is in `compressed` to `sink`, a piece at a time: a few bytes can hold a lot.
    /// False when it is no such stream, or `sink` has had enough.
    template <typename Sink>
    bool decompress(std::string_view compressed, Sink sink) {
        setInput(compressed);
        for (std::string_view piece;;) {
            if (!next(piece)) return false;
            if (piece.empty()) return true;
            if (!sink(piece)) return false;
        }
    }

private:
    void setInput(std::string_view compressed);
    bool next(std::string_view& piece);

    struct Streams;
    const std::unique_ptr<Streams> mStreams;
};

}  // namespace Orvane::Xmpp
