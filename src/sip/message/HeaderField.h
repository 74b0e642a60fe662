#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "HeaderLines.h"

namespace resip {

/// A message with more of them is refused, and the others are not read.
inline constexpr std::size_t kMostVias = 64;

/// The value, or the values, of one header of a message, cut apart.
class HeaderField {
public:
    virtual ~HeaderField() = default;
    virtual std::unique_ptr<HeaderField> clone() const = 0;
    virtual void write(std::string_view name, std::string& out) const = 0;

    /// Without a line it is empty. Throws a ParseException when a value does not parse.
    static std::unique_ptr<HeaderField> read(HeaderType type, const HeaderLines::Selection& lines);
};

/// `Value` is the type that the table of headers has, or a ParserContainer of it.
template <typename Value>
class TypedHeaderField final : public HeaderField {
public:
    TypedHeaderField() = default;
    explicit TypedHeaderField(Received text) : value(text) {}
    std::unique_ptr<HeaderField> clone() const override;
    void write(std::string_view name, std::string& out) const override;

    Value value;
};

/// The headers of one message that somebody asked for.
class HeaderFields {
public:
    HeaderFields() = default;
    /// Takes over what may have changed. The rest can be read again.
    HeaderFields(const HeaderFields& other);
    HeaderFields& operator=(HeaderFields other) noexcept;

    /// Throws a ParseException when there is no such line, or when it does not parse.
    const HeaderField& read(HeaderType type, const HeaderLines& lines);
    /// From now on the field counts, and no longer its lines. Without a line it gets one.
    HeaderField& change(HeaderType type, HeaderLines& lines);
    /// Takes over that header if it was changed there, and has not been asked for here.
    void copy(HeaderType type, const HeaderFields& from);
    void forget(HeaderType type) noexcept;

    /// Null when the lines still say the same.
    const HeaderField* changed(HeaderType type) const noexcept;

private:
    struct Entry {
        HeaderType type;
        bool isChanged;
        std::unique_ptr<HeaderField> field;
    };
    Entry* find(HeaderType type) noexcept;
    Entry* add(Entry entry);

    std::vector<Entry> mEntries;  ///< few: nobody asks for every header
};

/// Writes `name: value` and the end of the line.
void writeHeaderLine(std::string_view name, std::string_view value, std::string& out);

/// Takes the first value off a line like `a, b`, but does not cut inside quotes or brackets. ""
/// when none is left.
std::string_view takeValue(std::string_view& line) noexcept;

}  // namespace resip
