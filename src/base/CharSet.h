#pragma once

#include <cstddef>
#include <cstdint>

namespace resip {

/// A set of characters that the compiler builds from a literal: " ;,".
class CharSet {
public:
    template <std::size_t Size>
    consteval CharSet(const char (&characters)[Size]) {
        for (std::size_t i = 0; i + 1 < Size; ++i) {
            const auto byte = static_cast<unsigned char>(characters[i]);
            mBits[byte / 64] |= std::uint64_t{1} << byte % 64;
        }
    }

    constexpr bool contains(char c) const noexcept {
        const auto byte = static_cast<unsigned char>(c);
        return mBits[byte / 64] >> byte % 64 & 1;
    }

    constexpr CharSet operator|(const CharSet& other) const noexcept {
        CharSet both = *this;
        for (int i = 0; i < 4; ++i) both.mBits[i] |= other.mBits[i];
        return both;
    }

private:
    std::uint64_t mBits[4] = {};
};

}  // namespace resip
