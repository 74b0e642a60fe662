#include "CodecTable.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <vector>

#include "AudioCoderG711.h"
#include "AudioDecoder.h"

namespace webrtc {
inline namespace engine {
namespace {

struct Row {
    CodecInst codec;
    int decoder;  // its identifier
    std::vector<int> packetSizes;
};

const std::vector<Row>& rows() {
    static const std::vector<int> ms10to60{80, 160, 240, 320, 400, 480};
    static const std::vector<Row> all{
        {{0, "PCMU", 8000, 160, 1, 64000}, 0, ms10to60},
        {{8, "PCMA", 8000, 160, 1, 64000}, 1, ms10to60},
        {{110, "PCMU", 8000, 160, 2, 64000}, 2, ms10to60},
        {{118, "PCMA", 8000, 160, 2, 64000}, 3, ms10to60},
    };
    return all;
}

/// Null when there is none of this name, rate and number of channels.
const Row* find(const CodecInst& codec) {
    const auto row = std::find_if(rows().begin(), rows().end(), [&](const Row& candidate) {
        return ::strcasecmp(candidate.codec.plname, codec.plname) == 0 &&
               candidate.codec.plfreq == codec.plfreq && candidate.codec.channels == codec.channels;
    });
    return row == rows().end() ? nullptr : &*row;
}

}  // namespace

std::span<const CodecInst> CodecTable::codecs() {
    static const std::vector<CodecInst> codecs = [] {
        std::vector<CodecInst> list;
        for (const Row& row : rows()) list.push_back(row.codec);
        return list;
    }();
    return codecs;
}

bool CodecTable::canSend(const CodecInst& codec) {
    const Row* row = find(codec);
    return row && codec.pltype >= 0 && codec.pltype <= 127 && codec.rate == row->codec.rate &&
           std::find(row->packetSizes.begin(), row->packetSizes.end(), codec.pacsize) !=
               row->packetSizes.end();
}

std::unique_ptr<AudioEncoder> CodecTable::createEncoder(const EncoderSettings& settings) {
    const CodecInst& codec = settings.codec;
    if (!canSend(codec)) return nullptr;
    const auto law = ::strcasecmp(codec.plname, "PCMA") == 0 ? G711Law::A : G711Law::Mu;
    return std::make_unique<AudioEncoderG711>(law, codec.pltype, codec.pacsize / 80,
                                              codec.channels);
}

int CodecTable::decoderIdentifier(const CodecInst& codec) {
    const Row* row = find(codec);
    return row ? row->decoder : -1;
}

std::unique_ptr<AudioDecoder> CreateAudioDecoder(int identifier) {
    switch (identifier) {
        case 0:
            return std::make_unique<AudioDecoderG711>(G711Law::Mu);
        case 1:
            return std::make_unique<AudioDecoderG711>(G711Law::A);
        case 2:
            return std::make_unique<AudioDecoderG711>(G711Law::Mu, 2);
        case 3:
            return std::make_unique<AudioDecoderG711>(G711Law::A, 2);
        default:
            return nullptr;
    }
}

}  // namespace engine
}  // namespace webrtc
