/*
 * Collects parameter sets from the streams that note() is given, and lets complete() write them
 * back, each behind a four-byte start code, before a key frame that lacks either kind. The sets
 * are kept as they came, escape bytes included.
 */
#include "H264Parameters.h"

#include <algorithm>

#include "BitReader.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::uint32_t kMostSequences = 32, kMostPictures = 256;

}  // namespace

void H264Parameters::note(std::span<const std::uint8_t> stream) {
    for (const auto unit : splitH264(stream)) {
        const H264Unit type = typeOfH264(unit[0]);
        const bool isSequence = type == H264Unit::SequenceParameters;
        if (!isSequence && type != H264Unit::PictureParameters) continue;
        BitReader reader(unit.subspan(1));
        if (isSequence) reader.skip(24);  // profile and level
        const std::uint32_t number = reader.golomb();
        // The number is part of the key, so these bounds also limit how many sets can pile up.
        if (!reader.ok() || number >= (isSequence ? kMostSequences : kMostPictures)) continue;
        mSets[{type, number}].assign(unit.begin(), unit.end());
    }
}

void H264Parameters::complete(std::vector<std::uint8_t>& keyFrame) const {
    const auto units = splitH264(keyFrame);
    const auto has = [&](H264Unit type) {
        return std::any_of(units.begin(), units.end(),
                           [&](const auto unit) { return typeOfH264(unit[0]) == type; });
    };
    if (has(H264Unit::SequenceParameters) && has(H264Unit::PictureParameters)) return;
    std::vector<std::uint8_t> sets;
    for (const auto& [name, bytes] : mSets) {
        sets.insert(sets.end(), {0, 0, 0, 1});
        sets.insert(sets.end(), bytes.begin(), bytes.end());
    }
    // The bytes may move here, so `units` must not be used afterwards. Offsets taken earlier into
    // this key frame are off by the size of the sets.
    keyFrame.insert(keyFrame.begin(), sets.begin(), sets.end());
}

}  // namespace engine
}  // namespace webrtc
