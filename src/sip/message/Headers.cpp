/*
 * Turns header names into HeaderType values and back. Two tables are built at compile time out of
 * kNames: a hash table for full names and a 256-entry one for compact letters. getHeaderType picks
 * the table by the length of the name, and headerName indexes kNames directly.
 */
#include "Headers.h"

#include <array>

namespace resip {
namespace {

struct Names {
    std::string_view name;
    char compact;
};

constexpr std::array<Names, kHeaderTypes> kNames = {{
#define RESIP_HEADER_NAMES(name, wire, compact, Value) {wire, compact},
    RESIP_HEADERS(RESIP_HEADER_NAMES, RESIP_HEADER_NAMES)
#undef RESIP_HEADER_NAMES
}};

constexpr unsigned kSlots = 512;

/// Few names share a slot: length, first letter and the two around the middle tell most apart.
constexpr unsigned slotOf(std::string_view name) {
    // Setting 0x20 folds ASCII capitals, so "To" and "TO" share a slot: 2 * 67 + 116 * 31 + 111 *
    // 7 + 111 = 4618, and 4618 % 512 = 10. The name must not be empty.
    const auto letter = [&](std::size_t at) { return static_cast<unsigned char>(name[at] | 0x20); };
    return (static_cast<unsigned>(name.size()) * 67 + letter(0) * 31u +
            letter(name.size() / 2) * 7u + letter(name.size() - 1)) %
           kSlots;
}

/// Open addressing: a slot holds a header type, or Unknown where a search ends.
constexpr auto kTable = [] {
    std::array<HeaderType, kSlots> table{};
    // Zero is Vias, not Unknown, so free slots have to be marked.
    table.fill(HeaderType::Unknown);
    for (int type = 0; type < kHeaderTypes; ++type) {
        // On a collision the type moves to the next free slot, and getHeaderType walks the same
        // way. Both loops end only because there are fewer types than slots.
        unsigned slot = slotOf(kNames[static_cast<std::size_t>(type)].name);
        while (table[slot] != HeaderType::Unknown) slot = (slot + 1) % kSlots;
        table[slot] = static_cast<HeaderType>(type);
    }
    return table;
}();

constexpr auto kCompact = [] {
    std::array<HeaderType, 256> table{};
    table.fill(HeaderType::Unknown);
    for (int type = 0; type < kHeaderTypes; ++type) {
        const char compact = kNames[static_cast<std::size_t>(type)].compact;
        if (compact) table[static_cast<unsigned char>(compact)] = static_cast<HeaderType>(type);
    }
    return table;
}();

}  // namespace

HeaderType getHeaderType(std::string_view name) noexcept {
    if (name.empty()) return HeaderType::Unknown;
    // A single letter is looked up as a compact form only: "V" and "v" both give Vias.
    if (name.size() == 1) return kCompact[static_cast<unsigned char>(name[0] | 0x20)];
    for (unsigned slot = slotOf(name); kTable[slot] != HeaderType::Unknown;
         slot = (slot + 1) % kSlots) {
        const std::string_view known = headerName(kTable[slot]);
        if (name == known || equalsNoCase(name, known)) return kTable[slot];
    }
    return HeaderType::Unknown;
}

std::string_view headerName(HeaderType type) noexcept {
    return type == HeaderType::Unknown ? std::string_view()
                                       : kNames[static_cast<std::size_t>(type)].name;
}

}  // namespace resip
