/*
 * Cuts an H.264 byte stream into NAL units and reads just enough of them to judge them. splitH264
 * gives views into the caller's bytes, which must outlive them. The two checks take one such unit,
 * with its type byte first and no start code, and parse the rest through BitReader.
 */
#include "H264Units.h"

#include <algorithm>

#include "BitReader.h"

namespace webrtc {
inline namespace engine {
namespace {

void skipScalingList(BitReader& reader, int size) {
    int last = 8;
    int next = 8;
    for (int i = 0; i < size && reader.ok(); ++i) {
        // A next of 0 ends the coded differences, and the rest of the list takes no bits: a first
        // difference of -8 gives (8 - 8 + 256) % 256 = 0.
        if (next != 0) next = (last + reader.signedGolomb() + 256) % 256;
        if (next != 0) last = next;
    }
}

/// In macroblocks; table A-1.
std::int64_t decodedPictures(std::uint32_t level) {
    struct Row {
        std::uint32_t level;
        std::int64_t macroblocks;
    };
    // The rows must stay in rising order, as the first that reaches the level wins: 12 takes the
    // 2376 of 20.
    for (const auto& [upTo, macroblocks] :
         {Row{10, 396}, Row{11, 900}, Row{20, 2376}, Row{21, 4752}, Row{30, 8100}, Row{31, 18000},
          Row{32, 20480}, Row{41, 32768}, Row{42, 34816}, Row{50, 110400}}) {
        if (level <= upTo) return macroblocks;
    }
    return 184320;
}

bool hasChromaFormat(std::uint32_t profile) {
    constexpr std::uint32_t profiles[] = {100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134};
    return std::find(std::begin(profiles), std::end(profiles), profile) != std::end(profiles);
}

}  // namespace

std::vector<std::span<const std::uint8_t>> splitH264(std::span<const std::uint8_t> stream) {
    std::vector<std::span<const std::uint8_t>> units;
    constexpr std::uint8_t startCode[] = {0, 0, 1};
    const auto find = [&](auto from) {
        return std::search(from, stream.end(), std::begin(startCode), std::end(startCode));
    };
    auto at = find(stream.begin());
    while (at != stream.end()) {
        const auto begin = at + 3;
        // The search goes on behind the start code; without another one the unit runs to the end
        // of the stream.
        at = find(begin);
        auto end = at;
        while (end != begin && *(end - 1) == 0) --end;  // of a longer start code, or filled up
        if (begin != end) units.emplace_back(begin, end);
    }
    return units;
}

bool isH264Bidirectional(std::span<const std::uint8_t> unit) {
    if (unit.empty() || typeOfH264(unit[0]) != H264Unit::Slice) return false;
    constexpr std::size_t kEnough = 8;                       // for what stands before the type
    constexpr std::uint32_t kTypes = 5, kBidirectional = 1;  // table 7-6, which has each type twice
    // Just these few bytes are copied and unescaped, not the whole slice.
    BitReader reader(unit.subspan(1, std::min(kEnough, unit.size() - 1)));
    reader.golomb();  // first macroblock
    return reader.golomb() % kTypes == kBidirectional;
}

bool isH264UnitModest(std::span<const std::uint8_t> unit, int mostPixels) {
    if (unit.empty() || typeOfH264(unit[0]) != H264Unit::SequenceParameters) return true;
    BitReader reader(unit.subspan(1));
    const std::uint32_t profile = reader.bits(8);
    reader.bits(8);
    const std::uint32_t level = reader.bits(8);
    reader.golomb();  // id
    if (hasChromaFormat(profile)) {
        const std::uint32_t chroma = reader.golomb();
        if (chroma == 3) reader.bits(1);
        reader.golomb();
        reader.golomb();
        reader.bits(1);
        if (reader.bits(1) != 0) {
            for (int i = 0; i < (chroma == 3 ? 12 : 8); ++i) {
                if (reader.bits(1) != 0) skipScalingList(reader, i < 6 ? 16 : 64);
            }
        }
    }
    reader.golomb();
    const std::uint32_t orderType = reader.golomb();
    if (orderType == 0) {
        reader.golomb();
    } else if (orderType == 1) {
        reader.bits(1);
        reader.signedGolomb();
        reader.signedGolomb();
        const std::uint32_t cycle = reader.golomb();
        // Refused before the loop, which a broken count could keep busy for billions of rounds.
        if (cycle > 255) return false;
        for (std::uint32_t i = 0; i < cycle; ++i) reader.signedGolomb();
    }
    const std::int64_t references = reader.golomb();
    reader.bits(1);
    const std::int64_t width = std::int64_t{reader.golomb()} + 1;
    const std::int64_t rows = std::int64_t{reader.golomb()} + 1;
    // Without the flag a coded row stands for two rows of macroblocks, so 34 make 68.
    const std::int64_t height = rows * (reader.bits(1) != 0 ? 1 : 2);
    // Both are still in macroblocks and at least 1, so the division below never meets a zero.
    if (!reader.ok() || width > 1024 || height > 1024) return false;
    const std::int64_t size = width * height;
    // Some name a level that is too low for their pictures, and keep a few all the same.
    constexpr std::int64_t kFew = 4;
    // At level 31, 80 x 45 macroblocks allow 18000 / 3600 = 5 references; 120 x 68 would allow 2
    // and gets 4.
    const std::int64_t allowed = std::clamp<std::int64_t>(decodedPictures(level) / size, kFew, 16);
    return references <= allowed && size * 256 <= mostPixels;
}

}  // namespace engine
}  // namespace webrtc
