#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

namespace resip {

/// Puts numbers in network order into a buffer. What does not fit is left out, and it is no longer
/// `ok`.
class ByteWriter {
public:
    explicit ByteWriter(std::span<std::uint8_t> buffer) : mBuffer(buffer) {}

    bool ok() const { return mOk; }
    std::size_t size() const { return mSize; }
    std::span<const std::uint8_t> written() const { return mBuffer.first(mSize); }

    void u8(std::uint32_t value) { number(value, 1); }
    void u16(std::uint32_t value) { number(value, 2); }
    void u24(std::uint32_t value) { number(value, 3); }
    void u32(std::uint32_t value) { number(value, 4); }
    void u64(std::uint64_t value) {
        u32(static_cast<std::uint32_t>(value >> 32));
        u32(static_cast<std::uint32_t>(value));
    }
    void bytes(std::span<const std::uint8_t> bytes) {
        const auto room = take(bytes.size());
        if (!room.empty()) std::copy(bytes.begin(), bytes.end(), room.begin());
    }

    /// Puts a number over what was written at `at`.
    void u16At(std::size_t at, std::uint32_t value) {
        if (!mOk) return;
        mBuffer[at] = static_cast<std::uint8_t>(value >> 8);
        mBuffer[at + 1] = static_cast<std::uint8_t>(value);
    }

private:
    std::span<std::uint8_t> take(std::size_t count) {
        if (count > mBuffer.size() - mSize) mOk = false;
        if (!mOk) return {};
        mSize += count;
        return mBuffer.subspan(mSize - count, count);
    }
    void number(std::uint32_t value, std::size_t size) {
        const auto bytes = take(size);
        for (std::size_t i = bytes.size(); i > 0; value >>= 8) {
            bytes[--i] = static_cast<std::uint8_t>(value);
        }
    }

    std::span<std::uint8_t> mBuffer;
    std::size_t mSize = 0;
    bool mOk = true;
};

}  // namespace resip
