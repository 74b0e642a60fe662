/*
 * Parses the input twice, in one piece and in small ones, and aborts if the two runs differ in
 * success or, where both succeed, in the text they collect.
 */
#include "msrp/Frame.h"

#include <cstdlib>

using namespace Orvane::Msrp;

namespace {

/// Frames as they are understood, written again.
struct Reading final : FrameSink {
    // The reader calls back during construction; text and isSound already have their initial
    // values then.
    Reading(std::string_view stream, std::size_t step) {
        FrameReader reader(*this);
        for (std::size_t at = 0; isSound && at < stream.size(); at += step) {
            isSound = reader.read(stream.substr(at, step));
        }
    }
    bool onFrame(const Frame& frame) override {
        text += frame.head();
        return true;
    }
    bool onBody(std::span<const char> bytes) override {
        text.append(bytes.data(), bytes.size());
        return true;
    }
    bool onFrameEnd(char flag) override {
        text += flag;
        return true;
    }
    std::string text;
    bool isSound = true;
};

}  // namespace

/// However the bytes are split, the same frames come out.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view stream(reinterpret_cast<const char*>(data), size);
    // A step of size + 1 takes all in one read; the other is 1 to 7, so 10 bytes come as 4, 4 and
    // 2.
    const Reading whole(stream, size + 1), pieces(stream, 1 + size % 7);
    if (whole.isSound != pieces.isSound) std::abort();
    if (whole.isSound && whole.text != pieces.text) std::abort();
    return 0;
}
