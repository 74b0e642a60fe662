#pragma once

#include <compare>
#include <concepts>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <string>
#include <string_view>
#include <utility>

namespace resip {

/// ASCII only: bytes above 0x7F differ by case.
bool equalsNoCase(std::string_view a, std::string_view b) noexcept;

/// A byte string: any bytes, NUL included. Ordered and compared as unsigned bytes.
class Data {
public:
    using size_type = std::size_t;
    static constexpr size_type npos = std::string::npos;

    Data() noexcept = default;
    Data(const char* text) : mBytes(text ? text : "") {}
    Data(const char* bytes, size_type length) : mBytes(bytes, length) {}
    Data(std::string bytes) noexcept : mBytes(std::move(bytes)) {}
    Data(std::string_view bytes) : mBytes(bytes) {}
    explicit Data(char c) : mBytes(1, c) {}
    template <std::integral T>
    requires(!std::same_as<T, char> && !std::same_as<T, bool>) explicit Data(T number)
        : mBytes(std::to_string(number)) {}

    const char* c_str() const noexcept { return mBytes.c_str(); }
    const char* data() const noexcept { return mBytes.data(); }
    size_type size() const noexcept { return mBytes.size(); }
    bool empty() const noexcept { return mBytes.empty(); }
    const char* begin() const noexcept { return mBytes.data(); }
    const char* end() const noexcept { return mBytes.data() + mBytes.size(); }
    char operator[](size_type position) const { return mBytes[position]; }
    char& operator[](size_type position) { return mBytes[position]; }

    const std::string& toString() const& noexcept { return mBytes; }
    std::string toString() && noexcept { return std::move(mBytes); }
    operator std::string_view() const noexcept { return mBytes; }

    void clear() noexcept { mBytes.clear(); }
    void reserve(size_type bytes) { mBytes.reserve(bytes); }
    Data& append(const char* bytes, size_type length) { return *this += {bytes, length}; }
    Data& operator+=(std::string_view text) {
        mBytes.append(text);
        return *this;
    }
    Data& operator+=(char c) {
        mBytes += c;
        return *this;
    }

    /// The part from `position` on, at most `length` bytes. A position behind the end gives "".
    Data substr(size_type position, size_type length = npos) const;
    size_type find(std::string_view text, size_type from = 0) const noexcept {
        return mBytes.find(text, from);
    }
    /// Replaces every `match`; gives back how many there were.
    int replace(std::string_view match, std::string_view by);
    bool startsWith(std::string_view text) const noexcept { return mBytes.starts_with(text); }
    bool endsWith(std::string_view text) const noexcept { return mBytes.ends_with(text); }

    /// ASCII only: bytes above 0x7F stay as they are.
    bool equalsNoCase(std::string_view other) const noexcept {
        return resip::equalsNoCase(mBytes, other);
    }
    Data toLower() const;
    Data toUpper() const;

    /// White space, one sign, digits up to the first other character; none gives 0. A number
    /// outside the type's range gives the nearest limit.
    int toInt() const noexcept;
    std::uint32_t toUInt32() const noexcept;
    std::uint64_t toUInt64() const noexcept;

    Data hex() const;  ///< lower-case digits
    Data toBase64(bool lineBreaks = false) const;
    Data fromBase64() const;      ///< missing padding is accepted; garbage gives ""
    Data urlDecode() const;       ///< %XX, and "+" as a blank
    Data percentDecoded() const;  ///< %XX only
    Data md5() const;             ///< the 16 bytes of the digest
    Data md5Hex() const;

    /// With a Data or any other text: none is copied.
    template <std::convertible_to<std::string_view> Text>
    friend bool operator==(const Data& a, const Text& b) noexcept {
        return std::string_view(a) == std::string_view(b);
    }
    template <std::convertible_to<std::string_view> Text>
    friend std::strong_ordering operator<=>(const Data& a, const Text& b) noexcept {
        return std::string_view(a).compare(b) <=> 0;
    }

    template <std::convertible_to<std::string_view> Text>
    friend Data operator+(const Data& a, const Text& b) {
        return joined(a, b);
    }
    template <std::convertible_to<std::string_view> Text>
    friend Data operator+(Data&& a, const Text& b) {
        return std::move(a += b);
    }
    template <std::convertible_to<std::string_view> Text>
    requires(!std::same_as<Text, Data>) friend Data operator+(const Text& a, const Data& b) {
        return joined(a, b);
    }

private:
    static Data joined(std::string_view a, std::string_view b);

    std::string mBytes;
};

std::ostream& operator<<(std::ostream& out, const Data& data);

}  // namespace resip

template <>
struct std::hash<resip::Data> {
    // Without noexcept, for then the library's tables keep it beside each key.
    std::size_t operator()(const resip::Data& data) const {
        return std::hash<std::string_view>{}(data);
    }
};
