#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace resip {

/// Takes numbers of network order out of bytes that a peer has written. Past their end it gives
/// zeros and is no longer `ok`.
class ByteReader {
public:
    explicit ByteReader(std::span<const std::uint8_t> bytes) : mBytes(bytes) {}

    bool ok() const { return mOk; }
    std::size_t left() const { return mBytes.size(); }

    /// All or nothing.
    std::span<const std::uint8_t> bytes(std::size_t count) {
        if (count > mBytes.size()) {
            mOk = false;
            mBytes = {};
            return {};
        }
        const auto taken = mBytes.first(count);
        mBytes = mBytes.subspan(count);
        return taken;
    }
    std::uint8_t u8() { return static_cast<std::uint8_t>(number(1)); }
    std::uint16_t u16() { return static_cast<std::uint16_t>(number(2)); }
    std::uint32_t u24() { return number(3); }
    std::uint32_t u32() { return number(4); }
    std::uint64_t u64() {
        const std::uint64_t high = u32();
        return high << 32 | u32();
    }

private:
    std::uint32_t number(std::size_t size) {
        std::uint32_t value = 0;
        for (const std::uint8_t byte : bytes(size)) value = value << 8 | byte;
        return value;
    }

    std::span<const std::uint8_t> mBytes;
    bool mOk = true;
};

}  // namespace resip
