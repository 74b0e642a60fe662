#include "HeaderField.h"

#include <utility>

namespace resip {
namespace {

/// Credentials hold commas of their own (RFC 3261 7.3.1), and every peer reads one Via a line.
template <typename Value>
constexpr bool kHasOwnLine = std::is_same_v<Value, Auth> || std::is_same_v<Value, Via>;

template <typename Value>
void write(const Value& value, std::string_view name, std::string& out) {
    writeHeaderLine(name, value.text(), out);
}

template <typename Value>
void write(const ParserContainer<Value>& values, std::string_view name, std::string& out) {
    if constexpr (kHasOwnLine<Value>) {
        for (const Value& value : values) write(value, name, out);
    } else if (!values.empty()) {
        std::string all;
        for (const Value& value : values) {
            if (!all.empty()) all += ", ";
            all += value.text();
        }
        writeHeaderLine(name, all, out);
    }
}

template <typename Value>
std::unique_ptr<HeaderField> readSingle(HeaderType type, const HeaderLines& lines) {
    for (const auto& line : lines.of(type)) {
        return std::make_unique<TypedHeaderField<Value>>(Value(Received{line.value}));
    }
    return std::make_unique<TypedHeaderField<Value>>();
}

template <typename Value>
void addTo(ParserContainer<Value>& values, std::string_view text) {
    values.emplace_back(Received{text});
}

/// One broken word costs the others nothing.
template <>
void addTo(ParserContainer<TokenValue>& values, std::string_view text) try {
    values.emplace_back(Received{text});
} catch (const ParseException&) {
}

template <typename Value>
std::unique_ptr<HeaderField> readList(HeaderType type, const HeaderLines& lines) {
    auto field = std::make_unique<TypedHeaderField<ParserContainer<Value>>>();
    for (const auto& line : lines.of(type)) {
        std::string_view rest = line.value;
        if constexpr (std::is_same_v<Value, Auth>) {
            addTo(field->value, rest);
        } else {
            for (auto one = takeValue(rest); !one.empty(); one = takeValue(rest)) {
                addTo(field->value, one);
            }
        }
    }
    return field;
}

using Reader = std::unique_ptr<HeaderField> (*)(HeaderType, const HeaderLines&);
constexpr Reader kReaders[] = {
#define RESIP_READ_SINGLE(name, wire, compact, Value) &readSingle<Value>,
#define RESIP_READ_LIST(name, wire, compact, Value) &readList<Value>,
    RESIP_HEADERS(RESIP_READ_SINGLE, RESIP_READ_LIST)
#undef RESIP_READ_SINGLE
#undef RESIP_READ_LIST
};

}  // namespace

std::unique_ptr<HeaderField> HeaderField::read(HeaderType type, const HeaderLines& lines) {
    return kReaders[static_cast<std::size_t>(type)](type, lines);
}

template <typename Value>
std::unique_ptr<HeaderField> TypedHeaderField<Value>::clone() const {
    return std::make_unique<TypedHeaderField>(*this);
}

template <typename Value>
void TypedHeaderField<Value>::write(std::string_view name, std::string& out) const {
    resip::write(value, name, out);
}

HeaderFields::HeaderFields(const HeaderFields& other) : mChanged(other.mChanged) {
    for (std::size_t i = 0; i < mFields.size(); ++i) {
        if (mChanged[i]) mFields[i] = other.mFields[i]->clone();
    }
}

HeaderFields& HeaderFields::operator=(HeaderFields other) noexcept {
    std::swap(mFields, other.mFields);
    std::swap(mChanged, other.mChanged);
    return *this;
}

const HeaderField& HeaderFields::read(HeaderType type, const HeaderLines& lines) {
    auto& field = mFields[index(type)];
    if (!field) {
        if (!lines.has(type)) throw ParseException("Missing header " + Data(headerName(type)));
        field = HeaderField::read(type, lines);
    }
    return *field;
}

HeaderField& HeaderFields::change(HeaderType type, HeaderLines& lines) {
    auto& field = mFields[index(type)];
    if (!field) field = HeaderField::read(type, lines);
    if (!mChanged[index(type)] && !lines.has(type)) lines.add(type, "");
    mChanged[index(type)] = true;
    return *field;
}

void HeaderFields::forget(HeaderType type) noexcept {
    mFields[index(type)].reset();
    mChanged[index(type)] = false;
}

void writeHeaderLine(std::string_view name, std::string_view value, std::string& out) {
    out.append(name).append(": ").append(value).append("\r\n");
}

std::string_view takeValue(std::string_view& line) noexcept {
    ParseBuffer in(line);
    in.skipWhile(", \t");
    const char* const start = in.position();
    for (in.skipToAny(",\"<"); !in.eof() && !in.at(','); in.skipToAny(",\"<")) {
        if (in.at('"'))
            skipQuoted(in);
        else
            in.skipTo('>');
    }
    const std::string_view value = in.data(start);
    line = in.rest();
    return value.substr(0, value.find_last_not_of(" \t") + 1);
}

}  // namespace resip
