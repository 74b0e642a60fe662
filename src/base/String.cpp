/*
 * The parts of the string that allocate, cut or convert. Text lies between `m_begin` and `m_end`
 * with a zero behind it, and `m_capacityEnd` is one past the room for that zero. Growth goes
 * through `moveToBlock`, which copies into a new block before it gives up the old one.
 */
#include <orvane/String.h>

#include <bit>
#include <optional>
#include <ostream>
#include <stdexcept>
#include <utility>

namespace orv {
namespace {

/// Reads one character of a zero-terminated text and moves `at` behind it.
std::optional<wchar_t> readUtf8(const char*& at) {
    const auto lead = static_cast<unsigned char>(*at++);
    const int length = std::countl_one(lead);
    if (length == 0) return lead;
    if (length == 1 || length > 4) return {};

    // Keeps the payload bits of the lead byte. For E2 82 AC the length is 3, the mask 0x0F, and
    // the value goes from 0x02 over 0x82 to 0x20AC.
    char32_t character = lead & (0x7F >> length);
    for (int i = 1; i < length; ++i) {
        // The terminating zero fails this test too, so a character cut off at the end is not read
        // past.
        if ((*at & 0xC0) != 0x80) return {};
        character = character << 6 | (*at++ & 0x3F);
    }
    // The smallest character that needs each length; anything below it was written too long, as C0
    // 80 for 0.
    constexpr char32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
    const bool surrogate = character >= 0xD800 && character < 0xE000;
    if (character < kSmallest[length] || character > 0x10FFFF || surrogate) return {};
    return static_cast<wchar_t>(character);
}

}  // namespace

void string::growAndAppend(const char* bytes, std::size_t count) {
    const std::size_t needed = size() + count + 1;
    // Half as much again keeps repeated appends cheap: 10 characters and 5 more need 16, so the
    // new length is 24. Near the limit it is capped, and `moveToBlock` throws if the text does not
    // fit even then.
    moveToBlock(std::min<std::size_t>(needed * 3 / 2, npos - 1), bytes, count);
}

void string::resize(std::size_t length) {
    reserve(length);
    // Only growth fills with zeros; a shorter length just moves the end and keeps the block.
    if (length > size()) std::fill(m_end, m_begin + length, '\0');
    m_end = m_begin + length;
    *m_end = 0;
}

string string::substr(std::size_t position, std::size_t length) const {
    const std::string_view all = view();
    // `string_view::substr` throws for a position behind the end; with the cap the result is
    // empty.
    return all.substr(std::min(position, all.size()), length);
}

/// The old block goes last: `tail` may lie in it.
void string::moveToBlock(std::size_t length, const char* tail, std::size_t count) {
    if (length >= npos || size() + count > length) throw std::length_error("orv::string");
    char* const block = static_cast<char*>(allocator::static_allocate(length + 1));
    char* end = std::copy(m_begin, m_end, block);
    end = std::copy_n(tail, count, end);
    *end = 0;
    releaseBlock();
    m_begin = block;
    m_end = end;
    m_capacityEnd = block + length + 1;
}

string::operator std::wstring() const {
    std::wstring wide;
    for (const char* at = m_begin; *at;) {
        const std::optional<wchar_t> character = readUtf8(at);
        // One malformed character makes the whole result empty, not just the rest of it.
        if (!character) return {};
        wide += *character;
    }
    return wide;
}

std::ostream& operator<<(std::ostream& out, const string& text) {
    return out.write(text.c_str(), text.size());
}

}  // namespace orv
