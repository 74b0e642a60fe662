#include "Data.h"

#include <openssl/evp.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <limits>
#include <ostream>
#include <stdexcept>

namespace resip {
namespace {

constexpr char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c;
}

constexpr char upper(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c & ~0x20) : c;
}

/// Eight characters in one number, each as `lower` gives it: the sums set the top bit of every byte
/// from 'A' on, and of every byte above 'Z'.
std::uint64_t lowerEight(const char* text) {
    constexpr std::uint64_t kEach = 0x0101010101010101;
    std::uint64_t word;
    std::memcpy(&word, text, sizeof word);
    const std::uint64_t low = word & kEach * 0x7F;
    const std::uint64_t fromA = low + kEach * (0x80 - 'A');
    const std::uint64_t aboveZ = low + kEach * (0x7F - 'Z');
    return word | ((fromA ^ aboveZ) & ~word & kEach * 0x80) >> 2;
}

template <typename Map>
Data mapped(std::string_view text, Map map) {
    std::string result(text);
    std::transform(result.begin(), result.end(), result.begin(), map);
    return result;
}

template <typename T>
T leadingNumber(std::string_view text) noexcept {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size()));
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);

    std::uint64_t magnitude = 0;
    const auto end = text.data() + text.size();
    if (std::from_chars(text.data(), end, magnitude).ec == std::errc::result_out_of_range) {
        magnitude = std::numeric_limits<std::uint64_t>::max();
    }
    using Limits = std::numeric_limits<T>;
    if (!negative) return static_cast<T>(std::min<std::uint64_t>(magnitude, Limits::max()));
    if (!Limits::is_signed) return 0;
    return magnitude > Limits::max() ? Limits::min() : static_cast<T>(-static_cast<T>(magnitude));
}

constexpr std::string_view kHexDigits = "0123456789abcdef";
constexpr std::string_view kBase64Digits =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::uint8_t kNoDigit = 0xFF;

using DigitValues = std::array<std::uint8_t, 256>;

constexpr DigitValues valuesOf(std::string_view digits) {
    DigitValues values{};
    values.fill(kNoDigit);
    for (std::size_t i = 0; i < digits.size(); ++i) {
        values[static_cast<unsigned char>(digits[i])] = static_cast<std::uint8_t>(i);
    }
    return values;
}

constexpr DigitValues kBase64Values = valuesOf(kBase64Digits);

constexpr DigitValues kHexValues = [] {
    DigitValues values = valuesOf(kHexDigits);
    for (int i = 10; i < 16; ++i) values[upper(kHexDigits[i])] = static_cast<std::uint8_t>(i);
    return values;
}();

constexpr std::uint8_t valueIn(const DigitValues& values, char c) {
    return values[static_cast<unsigned char>(c)];
}

Data unescape(std::string_view text, bool plusIsBlank) {
    std::string result;
    result.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && text.size() - i > 2) {
            const int high = valueIn(kHexValues, text[i + 1]);
            const int low = valueIn(kHexValues, text[i + 2]);
            if (high != kNoDigit && low != kNoDigit) {
                result += static_cast<char>(high << 4 | low);
                i += 2;
                continue;
            }
        }
        result += plusIsBlank && text[i] == '+' ? ' ' : text[i];
    }
    return result;
}

}  // namespace

bool equalsNoCase(std::string_view a, std::string_view b) noexcept {
    if (a.size() != b.size()) return false;
    const auto same = [&](std::size_t at) {
        return lowerEight(a.data() + at) == lowerEight(b.data() + at);
    };
    if (a.size() < 8) {
        return std::equal(a.begin(), a.end(), b.begin(),
                          [](char x, char y) { return lower(x) == lower(y); });
    }
    const std::size_t last = a.size() - 8;
    for (std::size_t at = 0; at < last; at += 8) {
        if (!same(at)) return false;
    }
    return same(last);
}

Data Data::substr(size_type position, size_type length) const {
    return std::string_view(*this).substr(std::min(position, size()), length);
}

int Data::replace(std::string_view match, std::string_view by) {
    size_type at = match.empty() ? npos : mBytes.find(match);
    if (at == npos) return 0;

    std::string result;
    size_type copied = 0;
    int count = 0;
    for (; at != npos; at = mBytes.find(match, copied)) {
        result.append(mBytes, copied, at - copied).append(by);
        copied = at + match.size();
        ++count;
    }
    result.append(mBytes, copied);
    mBytes = std::move(result);
    return count;
}

Data Data::toLower() const {
    return mapped(*this, lower);
}

Data Data::toUpper() const {
    return mapped(*this, upper);
}

int Data::toInt() const noexcept {
    return leadingNumber<int>(*this);
}

std::uint32_t Data::toUInt32() const noexcept {
    return leadingNumber<std::uint32_t>(*this);
}

std::uint64_t Data::toUInt64() const noexcept {
    return leadingNumber<std::uint64_t>(*this);
}

Data Data::hex() const {
    std::string result;
    result.reserve(size() * 2);
    for (const unsigned char byte : mBytes) {
        result += kHexDigits[byte >> 4];
        result += kHexDigits[byte & 15];
    }
    return result;
}

Data Data::toBase64(bool lineBreaks) const {
    constexpr size_type kLineBytes = 48;  // 64 characters
    std::string result;
    result.reserve((size() + 2) / 3 * 4 + (lineBreaks ? size() / kLineBytes : 0));
    for (size_type i = 0; i < size(); i += 3) {
        if (lineBreaks && i && i % kLineBytes == 0) result += '\n';
        const auto byte = [&](size_type at) {
            return at < size() ? static_cast<unsigned char>(mBytes[at]) : 0u;
        };
        const unsigned group = byte(i) << 16 | byte(i + 1) << 8 | byte(i + 2);
        const char digits[] = {kBase64Digits[group >> 18], kBase64Digits[group >> 12 & 63],
                               i + 1 < size() ? kBase64Digits[group >> 6 & 63] : '=',
                               i + 2 < size() ? kBase64Digits[group & 63] : '='};
        result.append(digits, sizeof digits);
    }
    return result;
}

Data Data::fromBase64() const {
    std::string result;
    result.reserve(size() / 4 * 3 + 2);
    unsigned group = 0;
    unsigned bits = 0;  // of `group` that are not written yet
    unsigned padding = 0;
    for (const char c : mBytes) {
        const std::uint8_t value = valueIn(kBase64Values, c);
        if (value != kNoDigit && !padding) {
            group = group << 6 | value;
            bits += 6;
            if (bits < 8) continue;
            bits -= 8;
            result += static_cast<char>(group >> bits);
        } else if (c == '=') {
            ++padding;
        } else if (c != '\r' && c != '\n' && c != ' ' && c != '\t') {
            return {};
        }
    }
    const bool whole = bits != 6 && (!padding || padding * 2 == bits);
    return whole ? Data(std::move(result)) : Data();
}

Data Data::urlDecode() const {
    return unescape(*this, true);
}

Data Data::percentDecoded() const {
    return unescape(*this, false);
}

Data Data::md5() const {
    char digest[16];
    if (!EVP_Digest(data(), size(), reinterpret_cast<unsigned char*>(digest), nullptr, EVP_md5(),
                    nullptr)) {
        throw std::runtime_error("MD5 is not available");
    }
    return {digest, sizeof digest};
}

Data Data::md5Hex() const {
    return md5().hex();
}

Data Data::joined(std::string_view a, std::string_view b) {
    Data sum;
    sum.reserve(a.size() + b.size());
    return std::move((sum += a) += b);
}

std::ostream& operator<<(std::ostream& out, const Data& data) {
    return out.write(data.data(), static_cast<std::streamsize>(data.size()));
}

}  // namespace resip
