/*
 * Keeps one table of the codecs and answers from it what can be sent, what can be received and
 * which coder does it. A codec is looked up by name, rate and channels; the row found gives the
 * permitted packet sizes and a number that stands for its decoder. Encoders are made from settings
 * that the table has approved, while decoders are made from the number alone. The table is built
 * at first use and does not change afterwards.
 */
#include "CodecTable.h"

#include <algorithm>
#include <vector>

#include "AudioCoderG711.h"
#include "AudioCoderG722.h"
#include "AudioCoderOpus.h"
#include "AudioDecoderCn.h"
#include "AudioDecoderTelephoneEvent.h"
#include "AudioEncoderCng.h"
#include "base/Data.h"
#ifdef ORVANE_G729
#include "AudioCoderG729.h"
#endif

namespace webrtc {
inline namespace engine {
namespace {

// The numbers leave this file through decoderIdentifier and come back through CreateAudioDecoder,
// so both must keep to the same ones.
enum Decoder {
    kPcmu = 0,
    kPcma = 1,
    kPcmuStereo = 2,
    kPcmaStereo = 3,
    kG722 = 17,
    kG722Stereo = 18,
    kTelephoneEvent = 20,
    kCn8 = 21,
    kCn16 = 22,
    kCn32 = 23,
    kOpus = 26,
    kG729 = 31,
};

// The codec as it is offered by default, with what is needed to check and make it.
struct Row {
    CodecInst codec;
    Decoder decoder;
    std::vector<int> packetSizes;  // none: it is received only
};

// The language makes the first call build these statics once, even when threads race for it. As
// nothing changes them later, pointers to rows stay good.
const std::vector<Row>& rows() {
    // In samples of one channel, from 10 to 60 ms: 80 / 8000 is 10 ms, 480 / 8000 is 60 ms.
    static const std::vector<int> k8kHz{80, 160, 240, 320, 400, 480};
    // The same 10 to 60 ms at twice the rate.
    static const std::vector<int> k16kHz{160, 320, 480, 640, 800, 960};
    static const std::vector<Row> all{
        {{0, "PCMU", 8000, 160, 1, 64000}, kPcmu, k8kHz},
        {{8, "PCMA", 8000, 160, 1, 64000}, kPcma, k8kHz},
        {{110, "PCMU", 8000, 160, 2, 64000}, kPcmuStereo, k8kHz},
        {{118, "PCMA", 8000, 160, 2, 64000}, kPcmaStereo, k8kHz},
        {{9, "G722", 16000, 320, 1, 64000}, kG722, k16kHz},
        {{119, "G722", 16000, 320, 2, 64000}, kG722Stereo, k16kHz},
#ifdef ORVANE_G729
        {{18, "G729", 8000, 240, 1, 8000}, kG729, k8kHz},
#endif
        {{120, "opus", 48000, 960, 2, 64000}, kOpus, {480, 960, 1920, 2880}},
        {{13, "CN", 8000, 240, 1, 0}, kCn8, {}},
        {{98, "CN", 16000, 480, 1, 0}, kCn16, {}},
        {{99, "CN", 32000, 960, 1, 0}, kCn32, {}},
        {{106, "telephone-event", 8000, 240, 1, 0}, kTelephoneEvent, {}},
    };
    return all;
}

/// Null when there is none of this name, rate and number of channels.
const Row* find(const CodecInst& codec) {
    const auto row = std::find_if(rows().begin(), rows().end(), [&](const Row& candidate) {
        // The row for Opus says 2 channels, as its RTP format demands, but a codec that asks for 1
        // finds it as well.
        const bool isOneOrTwo =
            candidate.decoder == kOpus && (codec.channels == 1 || codec.channels == 2);
        // The payload type is not compared, so a codec keeps its row when the peers agree on
        // another number.
        return resip::equalsNoCase(candidate.codec.plname, codec.plname) &&
               candidate.codec.plfreq == codec.plfreq &&
               (candidate.codec.channels == codec.channels || isOneOrTwo);
    });
    return row == rows().end() ? nullptr : &*row;
}

std::unique_ptr<AudioEncoder> createSpeechEncoder(const EncoderSettings& settings,
                                                  Decoder counterpart) {
    const CodecInst& codec = settings.codec;
    // Packet size over the samples in 10 ms: 960 / (48000 / 100) is 2 blocks for Opus, 240 / (8000
    // / 100) is 3 for G.729. The rate has been matched with a row before, so it is not 0.
    const int blocks = codec.pacsize / (codec.plfreq / 100);
    switch (counterpart) {
        case kPcmu:
        case kPcmuStereo:
            return std::make_unique<AudioEncoderG711>(G711Law::Mu, codec.pltype, blocks,
                                                      codec.channels);
        case kPcma:
        case kPcmaStereo:
            return std::make_unique<AudioEncoderG711>(G711Law::A, codec.pltype, blocks,
                                                      codec.channels);
        case kG722:
        case kG722Stereo:
            return std::make_unique<AudioEncoderG722>(codec.pltype, blocks, codec.channels);
#ifdef ORVANE_G729
        case kG729:
            return std::make_unique<AudioEncoderG729>(codec.pltype, blocks, codec.annexB);
#endif
        case kOpus:
            return std::make_unique<AudioEncoderOpus>(codec, settings.fec);
        // Comfort noise and telephone events have no encoder of their own here.
        default:
            return nullptr;
    }
}

}  // namespace

std::span<const CodecInst> CodecTable::codecs() {
    // Copied from the rows once and kept, so the span that is returned stays valid.
    static const std::vector<CodecInst> codecs = [] {
        std::vector<CodecInst> list;
        for (const Row& row : rows()) list.push_back(row.codec);
        return list;
    }();
    return codecs;
}

bool CodecTable::canSend(const CodecInst& codec) {
    const Row* row = find(codec);
    // RTP has 7 bits for the payload type.
    if (!row || codec.pltype < 0 || codec.pltype > 127) return false;
    // Opus takes a range, the same to which its encoder clamps; the others must name the exact bit
    // rate of their row.
    const bool isRateRight = row->decoder == kOpus ? codec.rate >= 6000 && codec.rate <= 510000
                                                   : codec.rate == row->codec.rate;
    // Rows that are received only have an empty list, so no packet size is found and the answer is
    // false.
    return isRateRight && std::find(row->packetSizes.begin(), row->packetSizes.end(),
                                    codec.pacsize) != row->packetSizes.end();
}

std::unique_ptr<AudioEncoder> CodecTable::createEncoder(const EncoderSettings& settings) {
    if (!canSend(settings.codec)) return nullptr;
    // Not null, since canSend has just found the same row.
    const Decoder counterpart = find(settings.codec)->decoder;
    auto encoder = createSpeechEncoder(settings, counterpart);
    // The other codecs see to their silence themselves, or have no comfort noise that everybody
    // knows.
    const bool canRest = counterpart == kPcmu || counterpart == kPcma;
    // The rows with two channels stay unwrapped too: AudioEncoderCng counts 80 samples to a block,
    // which is 10 ms of one channel at 8 kHz.
    if (!settings.vad || !canRest) return encoder;
    return std::make_unique<AudioEncoderCng>(std::move(encoder), settings.vadMode,
                                             settings.comfortNoise);
}

int CodecTable::decoderIdentifier(const CodecInst& codec) {
    const Row* row = find(codec);
    // A codec that is received only has a number here too, though canSend refuses it.
    return row ? row->decoder : -1;
}

// Takes any number: -1 from decoderIdentifier, or a codec that is not built in, ends in the
// default and gives null.
std::unique_ptr<AudioDecoder> CreateAudioDecoder(int identifier) {
    switch (identifier) {
        case kPcmu:
            return std::make_unique<AudioDecoderG711>(G711Law::Mu);
        case kPcma:
            return std::make_unique<AudioDecoderG711>(G711Law::A);
        case kPcmuStereo:
            return std::make_unique<AudioDecoderG711>(G711Law::Mu, 2);
        case kPcmaStereo:
            return std::make_unique<AudioDecoderG711>(G711Law::A, 2);
        case kG722:
            return std::make_unique<AudioDecoderG722>();
        case kG722Stereo:
            return std::make_unique<AudioDecoderG722>(2);
        case kTelephoneEvent:
            return std::make_unique<AudioDecoderTelephoneEvent>();
        // Comfort noise has a decoder for each rate, because its noise is made at the rate of the
        // row.
        case kCn8:
            return std::make_unique<AudioDecoderCn>(8000);
        case kCn16:
            return std::make_unique<AudioDecoderCn>(16000);
        case kCn32:
            return std::make_unique<AudioDecoderCn>(32000);
        case kOpus:
            return std::make_unique<AudioDecoderOpus>();
#ifdef ORVANE_G729
        case kG729:
            return std::make_unique<AudioDecoderG729>();
#endif
        default:
            return nullptr;
    }
}

}  // namespace engine
}  // namespace webrtc
