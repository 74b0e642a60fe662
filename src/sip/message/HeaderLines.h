#pragma once

#include <memory>
#include <ranges>
#include <string>
#include <string_view>
#include <vector>

#include "Headers.h"
#include "base/ParseBuffer.h"

namespace resip {

/// The header lines of one message, in their order.
///
/// They look at bytes that never change: what was received, which the message keeps, and one text
/// for each value that was added. Copies share them.
class HeaderLines {
public:
    struct Line {
        HeaderType type;
        std::string_view name;   ///< as it is written
        std::string_view value;  ///< without folds, and without blanks around it
    };

    /// Reads up to the empty line and behind it, and tells whether there was one. What is no header
    /// is left out. Throws a ParseException for more headers than anybody needs.
    bool read(ParseBuffer& in);

    /// These throw a ParseException when the name is none, or when the value would end the line.
    void add(HeaderType type, std::string_view value);
    void add(ExtensionHeader name, std::string_view value);
    void add(std::string_view name, std::string_view value);  ///< whichever it is
    void remove(ExtensionHeader name);
    void remove(HeaderType type);

    auto begin() const noexcept { return mLines.begin(); }
    auto end() const noexcept { return mLines.end(); }
    auto of(HeaderType type) const noexcept {
        return std::views::filter(mLines, [type](const Line& line) { return line.type == type; });
    }
    auto of(ExtensionHeader name) const noexcept {
        return std::views::filter(mLines, [name](const Line& line) { return isNamed(line, name); });
    }
    bool has(HeaderType type) const noexcept { return !of(type).empty(); }
    bool has(std::string_view name) const noexcept;

private:
    static bool isNamed(const Line& line, ExtensionHeader name) noexcept {
        return line.type == HeaderType::Unknown && equalsNoCase(line.name, name.name);
    }
    void addRead(std::string_view line, bool isFolded);
    void checkLimits() const;
    std::string_view keep(std::string text);

    std::vector<Line> mLines;
    std::vector<std::shared_ptr<const std::string>> mAdded;
};

/// Skips a line and its end, and gives back what is before the end.
std::string_view skipLine(ParseBuffer& in) noexcept;

}  // namespace resip
