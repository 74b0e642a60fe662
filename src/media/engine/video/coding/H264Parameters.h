#pragma once

#include <map>
#include <utility>

#include "H264Units.h"

namespace webrtc {
inline namespace engine {

/// The parameter sets of one stream. No decoder can begin without them, and not all peers repeat
/// them with each key frame.
class H264Parameters {
public:
    bool empty() const { return mSets.empty(); }
    /// Keeps those between other units, each in place of the one that had its number.
    void note(std::span<const std::uint8_t> stream);
    /// Puts them in front, unless the key frame brings its own.
    void complete(std::vector<std::uint8_t>& keyFrame) const;

private:
    using Name = std::pair<H264Unit, std::uint32_t>;
    std::map<Name, std::vector<std::uint8_t>> mSets;
};

}  // namespace engine
}  // namespace webrtc
