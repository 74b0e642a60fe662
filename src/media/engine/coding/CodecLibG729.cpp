/*
 * Puts the bcg729 library behind the two G.729 interfaces, so that its headers are needed nowhere
 * else here. Each object owns one channel of the library, whose state runs on from frame to frame;
 * frames must therefore come in order. The decoder turns what it is given, be it speech, silence,
 * nothing or a loss, into the library's two flags and always asks for 80 samples.
 */
#include "CodecLibG729.h"

extern "C" {
#include <bcg729/decoder.h>
#include <bcg729/encoder.h>
}

#include <algorithm>
#include <new>

namespace webrtc {
inline namespace engine {
namespace {

class CCodecLibG729Encoder final : public ICodecLibG729Encoder {
public:
    explicit CCodecLibG729Encoder(bool annexB) : mState(initBcg729EncoderChannel(annexB)) {
        // A constructor that throws is not followed by the destructor, so the library is never
        // asked to close null.
        if (!mState) throw std::bad_alloc();
    }
    ~CCodecLibG729Encoder() override { closeBcg729EncoderChannel(mState); }

    std::size_t encode(std::span<const std::int16_t, kSamples> in,
                       std::span<std::uint8_t> out) override {
        // The library sets this to 10, 2 or 0, the last where Annex B sends nothing.
        std::uint8_t bytes = 0;
        bcg729Encoder(mState, in.data(), out.data(), &bytes);
        return bytes;
    }

private:
    bcg729EncoderChannelContextStruct* const mState;
};

class CCodecLibG729Decoder final : public ICodecLibG729Decoder {
public:
    CCodecLibG729Decoder() : mState(initBcg729DecoderChannel()) {
        if (!mState) throw std::bad_alloc();
    }
    ~CCodecLibG729Decoder() override { closeBcg729DecoderChannel(mState); }

    void decode(std::span<const std::uint8_t> frame,
                std::span<std::int16_t, ICodecLibG729Encoder::kSamples> out) override {
        // A peer that has nothing sends zeros, which no coder writes.
        const bool isErased =
            !frame.empty() &&
            std::all_of(frame.begin(), frame.end(), [](std::uint8_t byte) { return !byte; });
        // Goes by length alone: 2 bytes and no bytes are both silence, 10 are speech. An empty
        // frame is also marked as erased, which lets the noise go on.
        const bool isSilence = frame.size() < ICodecLibG729Encoder::kSpeech;
        run(frame, isErased || frame.empty(), isSilence, out);
    }
    void conceal(std::span<std::int16_t, ICodecLibG729Encoder::kSamples> out) override {
        // Erased but not silence, which sets a lost frame apart from an empty one.
        run({}, true, false, out);
    }

private:
    void run(std::span<const std::uint8_t> frame, bool isErased, bool isSilence,
             std::span<std::int16_t, ICodecLibG729Encoder::kSamples> out) {
        // Gives the library a full frame to read even when there are no bytes. A frame may have
        // kSpeech bytes at most, as that is all the room there is.
        std::uint8_t bytes[ICodecLibG729Encoder::kSpeech] = {};
        std::copy(frame.begin(), frame.end(), bytes);
        bcg729Decoder(mState, bytes, static_cast<std::uint8_t>(frame.size()), isErased, isSilence,
                      0, out.data());
    }

    bcg729DecoderChannelContextStruct* const mState;
};

}  // namespace

std::unique_ptr<ICodecLibG729Encoder> ICodecLibG729Encoder::create(bool annexB) {
    return std::make_unique<CCodecLibG729Encoder>(annexB);
}

std::unique_ptr<ICodecLibG729Decoder> ICodecLibG729Decoder::create() {
    return std::make_unique<CCodecLibG729Decoder>();
}

}  // namespace engine
}  // namespace webrtc
