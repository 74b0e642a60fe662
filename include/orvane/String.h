#pragma once

#include <orvane/Allocator.h>
#include <orvane/Export.h>

#include <algorithm>
#include <cstddef>
#include <functional>
#include <iosfwd>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#if __cplusplus > 201703L
#include <compare>
#endif

namespace orv {

/// The text type of the API: bytes, by convention UTF-8, zero bytes allowed. Up to 11 bytes need no
/// heap. Lengths count bytes; a text that would reach `npos` bytes throws std::length_error.
class ORVANE_API string {
    /// std::string, std::string_view and what else looks like one, but no pointer.
    template <class Text>
    using IfText = std::enable_if_t<std::is_convertible_v<const Text&, std::string_view> &&
                                    !std::is_convertible_v<const Text&, const char*>>;

public:
    /// What `find` gives for "not there". It has 32 bits, so it never equals std::string::npos.
    static constexpr unsigned int npos = 4294967295u;
    static constexpr unsigned int c_nbuffer = 12;

    string() noexcept { becomeEmpty(); }
    string(const char* text) : string(text, text ? std::char_traits<char>::length(text) : 0) {}
    string(const char* bytes, std::size_t length) : string() {
        reserve(length);
        append(bytes, bytes + length);
    }
    template <class Text, class = IfText<Text>>
    string(const Text& text) : string() {
        const std::string_view bytes = text;
        reserve(bytes.size());
        append(bytes.data(), bytes.data() + bytes.size());
    }
    string(const string& other) : string(other.m_begin, other.size()) {}
    string(string&& other) noexcept { take(other); }
    ~string() { releaseBlock(); }

    string& operator=(string other) noexcept {
        releaseBlock();
        take(other);
        return *this;
    }

    /// A `length` of `npos` takes `text` up to its first zero byte.
    void assign(const char* text, std::size_t length) {
        *this = length == npos ? string(text) : string(text, length);
    }

    /// The range may lie in this string.
    void append(const char* first, const char* last) {
        if (last - first < m_capacityEnd - m_end) {
            m_end = std::copy(first, last, m_end);
            *m_end = 0;
        } else {
            growAndAppend(first, static_cast<std::size_t>(last - first));
        }
    }
    void append(const string& other) { append(other.m_begin, other.m_end); }
    string& operator+=(const string& other) {
        append(other);
        return *this;
    }

    void reserve(std::size_t length) {
        if (length >= capacity()) {
            moveToBlock(length, nullptr, 0);
        }
    }
    /// New bytes are zero.
    void resize(std::size_t length);

    unsigned int size() const noexcept { return static_cast<unsigned int>(m_end - m_begin); }
    bool empty() const noexcept { return m_begin == m_end; }

    /// Never null, and zero-terminated.
    const char* c_str() const noexcept { return m_begin; }
    operator const char*() const noexcept { return m_begin; }
    const char* begin() const noexcept { return m_begin; }
    const char* end() const noexcept { return m_end; }

    /// All bytes, where a plain pointer seems to end at the first zero byte.
    std::string_view view() const noexcept { return {m_begin, size()}; }
    /// Say `std::string(text)`: an assignment takes the pointer instead, up to the first zero byte.
    explicit operator std::string() const { return {m_begin, m_end}; }

    /// The characters up to the first zero byte; "" if the bytes are not UTF-8.
    operator std::wstring() const;

    /// Where `needle` begins first, or `npos`: that of this class. To compare with
    /// std::string::npos, ask `view().find(needle)`.
    unsigned int find(const string& needle) const noexcept {
        return static_cast<unsigned int>(view().find(needle.view()));
    }
    /// At most `length` bytes from `position` on; "" behind the end.
    string substr(std::size_t position, std::size_t length = npos) const;

    void swap(string& other) noexcept {
        string old = std::move(*this);
        take(other);
        other.take(old);
    }

    /// Bytes compare as signed values: whatever is not ASCII comes first.
    bool operator<(const string& other) const noexcept {
        return std::lexicographical_compare(m_begin, m_end, other.m_begin, other.m_end,
                                            [](signed char a, signed char b) { return a < b; });
    }

private:
    /// With the terminator.
    std::size_t capacity() const noexcept {
        return static_cast<std::size_t>(m_capacityEnd - m_begin);
    }
    void becomeEmpty() noexcept {
        useBuffer(0);
        *m_end = 0;
    }
    void useBuffer(std::size_t length) noexcept {
        m_begin = m_buffer;
        m_end = m_buffer + length;
        m_capacityEnd = m_buffer + c_nbuffer;
    }
    /// Leaves `other` empty. This string must not own a block.
    void take(string& other) noexcept {
        if (other.m_begin == other.m_buffer) {
            std::copy_n(other.m_buffer, c_nbuffer, m_buffer);
            useBuffer(other.size());
        } else {
            m_begin = other.m_begin;
            m_end = other.m_end;
            m_capacityEnd = other.m_capacityEnd;
        }
        other.becomeEmpty();
    }
    void releaseBlock() noexcept {
        if (m_begin != m_buffer) allocator::static_deallocate(m_begin, capacity());
    }
    void growAndAppend(const char* bytes, std::size_t count);
    void moveToBlock(std::size_t length, const char* tail, std::size_t count);

    char* m_begin;
    char* m_end;          ///< the terminator
    char* m_capacityEnd;  ///< behind the last byte of the buffer or of the block
    char m_buffer[c_nbuffer] = {};
};

/// Whatever a std::string_view can look at: literals, std::string, std::string_view.
template <class Text>
using IfViewable = std::enable_if_t<std::is_convertible_v<const Text&, std::string_view>, bool>;

inline bool operator==(const string& a, const string& b) noexcept {
    return a.view() == b.view();
}
inline bool operator!=(const string& a, const string& b) noexcept {
    return !(a == b);
}

// Without these, what compares would be where the texts stand, as for plain pointers.
inline bool operator>(const string& a, const string& b) noexcept {
    return b < a;
}
inline bool operator<=(const string& a, const string& b) noexcept {
    return !(b < a);
}
inline bool operator>=(const string& a, const string& b) noexcept {
    return !(a < b);
}
#if __cplusplus > 201703L
/// For pairs, tuples and whatever else holds texts.
inline std::strong_ordering operator<=>(const string& a, const string& b) noexcept {
    return a < b   ? std::strong_ordering::less
           : b < a ? std::strong_ordering::greater
                   : std::strong_ordering::equal;
}
#endif

template <class Text>
IfViewable<Text> operator==(const string& a, const Text& b) {
    return a.view() == std::string_view(b);
}
template <class Text>
IfViewable<Text> operator==(const Text& a, const string& b) {
    return std::string_view(a) == b.view();
}
template <class Text>
IfViewable<Text> operator!=(const string& a, const Text& b) {
    return a.view() != std::string_view(b);
}
template <class Text>
IfViewable<Text> operator!=(const Text& a, const string& b) {
    return std::string_view(a) != b.view();
}

inline string operator+(string a, const string& b) {
    a.append(b);
    return a;
}

/// Writes the bytes as they are; width and fill do not apply.
ORVANE_API std::ostream& operator<<(std::ostream& out, const string& text);

}  // namespace orv

template <>
struct std::hash<orv::string> {
    std::size_t operator()(const orv::string& text) const noexcept {
        return std::hash<std::string_view>{}(text.view());
    }
};
