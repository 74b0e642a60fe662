/*
 * Turns the raw lines of a header into typed values when somebody asks for them, and back into
 * lines when they may have changed. HeaderFields looks for an entry first and otherwise calls
 * HeaderField::read, which picks the reader for the type from a table. A list reader cuts each
 * line with takeValue and hands the pieces to take, which decides whether a broken value is
 * skipped, ends the list or throws.
 */
#include "HeaderField.h"

#include <utility>

namespace resip {
namespace {

constexpr std::size_t kUsuallyRead = 12;
constexpr std::size_t kMostValues = 1000;

/// Credentials hold commas of their own (RFC 3261 7.3.1), and every peer reads one Via a line.
template <typename Value>
constexpr bool kHasOwnLine = std::is_same_v<Value, Auth> || std::is_same_v<Value, Via>;

/// One that somebody asked for, but never set, is no header yet.
template <typename Value>
void write(const Value& value, std::string_view name, std::string& out) {
    // Compares with the text of a default value, so a field that change() made and nobody filled
    // writes no line.
    if (value.text() != Value().text()) writeHeaderLine(name, value.text(), out);
}

template <typename Value>
void write(const ParserContainer<Value>& values, std::string_view name, std::string& out) {
    if constexpr (kHasOwnLine<Value>) {
        for (const Value& value : values) writeHeaderLine(name, value.text(), out);
    } else if (!values.empty()) {
        // Values that came on several lines go out on one, as a, b, c.
        std::string all;
        for (const Value& value : values) {
            if (!all.empty()) all += ", ";
            all += value.text();
        }
        writeHeaderLine(name, all, out);
    }
}

template <typename Value>
std::unique_ptr<HeaderField> readSingle(const HeaderLines::Selection& lines) {
    // Only change() comes here without a line; read() throws before.
    if (lines.empty()) return std::make_unique<TypedHeaderField<Value>>();
    // Further lines of a header that has a single value are ignored.
    return std::make_unique<TypedHeaderField<Value>>(Received{lines.front().value});
}

/// So many broken values a list may have; they are left out. An exception takes microseconds, and a
/// stranger can write tens of thousands of them into one message.
template <typename Value>
constexpr int kMostBroken = 0;
// The first 15 broken words are skipped, and the 16th ends the reading.
template <>
constexpr int kMostBroken<TokenValue> = 16;  ///< one broken word costs the others nothing
template <>
constexpr int kMostBroken<Via> = 1;  ///< the top one is enough to tell the sender of it

/// False: what follows it in its list is not worth a look.
template <typename Value>
bool take(std::string_view text, ParserContainer<Value>& values, int& broken) try {
    values.emplace_back(Received{text});
    const std::size_t most = std::is_same_v<Value, Via> ? kMostVias : kMostValues;
    // Thrown inside the try, so the handler below judges it like a broken value. The 65th Via
    // therefore stays in the list and ends the reading, and the size shows that there were too
    // many.
    if (values.size() > most) throw ParseException("more values than anybody needs");
    return true;
} catch (const ParseException&) {
    // Throws for types that allow no broken value, and for a Via when no good one came before it.
    if (kMostBroken<Value> == 0 || (std::is_same_v<Value, Via> && values.empty())) throw;
    return ++broken < kMostBroken<Value>;
}

template <typename Value>
std::unique_ptr<HeaderField> readList(const HeaderLines::Selection& lines) {
    auto field = std::make_unique<TypedHeaderField<ParserContainer<Value>>>();
    // Counts over all lines of the header, so spreading broken values over many lines gains
    // nothing.
    int broken = 0;
    for (const auto& line : lines) {
        std::string_view rest = line.value;
        if constexpr (std::is_same_v<Value, Auth>) {
            // The whole line is one value, as its commas part parameters. The result can be
            // ignored: for this type take returns true or throws.
            take(rest, field->value, broken);
        } else {
            for (auto one = takeValue(rest); !one.empty(); one = takeValue(rest)) {
                if (!take(one, field->value, broken)) return field;
            }
        }
    }
    return field;
}

using Reader = std::unique_ptr<HeaderField> (*)(const HeaderLines::Selection&);
constexpr Reader kReaders[] = {
#define RESIP_READ_SINGLE(name, wire, compact, Value) &readSingle<Value>,
#define RESIP_READ_LIST(name, wire, compact, Value) &readList<Value>,
    RESIP_HEADERS(RESIP_READ_SINGLE, RESIP_READ_LIST)
#undef RESIP_READ_SINGLE
#undef RESIP_READ_LIST
};

}  // namespace

std::unique_ptr<HeaderField> HeaderField::read(HeaderType type,
                                               const HeaderLines::Selection& lines) {
    // The type is the index and is not checked, so the rows of RESIP_HEADERS must stand in the
    // order of the enumerators.
    return kReaders[static_cast<std::size_t>(type)](lines);
}

template <typename Value>
std::unique_ptr<HeaderField> TypedHeaderField<Value>::clone() const {
    return std::make_unique<TypedHeaderField>(*this);
}

template <typename Value>
void TypedHeaderField<Value>::write(std::string_view name, std::string& out) const {
    // Qualified, because the member of the same name hides the free functions.
    resip::write(value, name, out);
}

HeaderFields::HeaderFields(const HeaderFields& other) {
    for (const Entry& entry : other.mEntries) {
        if (entry.isChanged) add({entry.type, true, entry.field->clone()});
    }
}

// The parameter is already a copy, so a throw while copying leaves this object as it was. The old
// entries go with the parameter.
HeaderFields& HeaderFields::operator=(HeaderFields other) noexcept {
    mEntries.swap(other.mEntries);
    return *this;
}

HeaderFields::Entry* HeaderFields::find(HeaderType type) noexcept {
    for (Entry& entry : mEntries) {
        if (entry.type == type) return &entry;
    }
    return nullptr;
}

HeaderFields::Entry* HeaderFields::add(Entry entry) {
    if (mEntries.empty()) mEntries.reserve(kUsuallyRead);
    // May move the entries, so an Entry pointer holds only until the next add. The fields are on
    // the heap: references from read() and change() last until forget() or an assignment.
    return &mEntries.emplace_back(std::move(entry));
}

const HeaderField& HeaderFields::read(HeaderType type, const HeaderLines& lines) {
    Entry* entry = find(type);
    if (!entry) {
        const auto found = lines.of(type);
        if (found.empty()) throw ParseException("Missing header " + Data(headerName(type)));
        entry = add({type, false, HeaderField::read(type, found)});
    }
    return *entry->field;
}

HeaderField& HeaderFields::change(HeaderType type, HeaderLines& lines) {
    Entry* entry = find(type);
    if (!entry) {
        const auto found = lines.of(type);
        entry = add({type, false, HeaderField::read(type, found)});
        // Gives the new header a place among the lines. This comes after the reading, which would
        // otherwise have to parse "" instead of starting with an empty field.
        if (found.empty()) lines.add(type, "");
    }
    // Set even if the caller then changes nothing, since writes through the returned reference go
    // unseen.
    entry->isChanged = true;
    return *entry->field;
}

const HeaderField* HeaderFields::changed(HeaderType type) const noexcept {
    for (const Entry& entry : mEntries) {
        if (entry.type == type && entry.isChanged) return entry.field.get();
    }
    return nullptr;
}

void HeaderFields::copy(HeaderType type, const HeaderFields& from) {
    if (const HeaderField* field = from.changed(type)) add({type, true, field->clone()});
}

void HeaderFields::forget(HeaderType type) noexcept {
    std::erase_if(mEntries, [type](const Entry& entry) { return entry.type == type; });
}

void writeHeaderLine(std::string_view name, std::string_view value, std::string& out) {
    out.append(name).append(": ").append(value).append("\r\n");
}

std::string_view takeValue(std::string_view& line) noexcept {
    ParseBuffer in(line);
    in.skipWhile(", \t");
    const char* const start = in.position();
    // Without a comma the rest is one value, and quotes and brackets need no look.
    if (in.rest().find(',') == line.npos) in.skipAll();  // nearly always
    while (!in.eof() && !in.at(',')) {
        if (in.at('"'))
            skipQuoted(in);
        else if (in.at('<'))
            in.skipTo('>');
        in.skipToAny(",\"<");
    }
    const std::string_view value = in.data(start);
    line = in.rest();
    // For an empty value the search gives npos, and npos + 1 is 0, so the result is "".
    return value.substr(0, value.find_last_not_of(" \t") + 1);
}

}  // namespace resip
