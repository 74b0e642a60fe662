#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace webrtc {
inline namespace engine {

/// Bits of a NAL unit's payload (H.264 7.3, 9.1; H.265 reads the same). Past the end it gives zeros
/// and is no longer `ok`.
class BitReader {
public:
    explicit BitReader(std::span<const std::uint8_t> unit);

    bool ok() const { return mOk; }
    std::uint32_t bits(int count);
    void skip(int count);
    std::uint32_t golomb();
    std::int32_t signedGolomb();

private:
    std::uint32_t bit();

    std::vector<std::uint8_t> mBytes;
    std::size_t mPlace = 0;
    bool mOk = true;
};

}  // namespace engine
}  // namespace webrtc
