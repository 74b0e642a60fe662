#pragma once

#include <iterator>
#include <memory>
#include <optional>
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

    /// The lines of one header.
    class Selection {
    public:
        class Iterator {
        public:
            explicit Iterator(const Selection& lines) noexcept : mLines(lines), mAt(lines.mFirst) {}
            const Line& operator*() const noexcept { return *mAt; }
            Iterator& operator++() noexcept {
                mAt = mLines.find(mAt + 1);
                return *this;
            }
            bool operator==(std::default_sentinel_t) const noexcept { return mAt == mLines.mEnd; }

        private:
            const Selection& mLines;
            const Line* mAt;
        };

        Selection(const std::vector<Line>& lines, HeaderType type, std::string_view name) noexcept
            : mType(type),
              mName(name),
              mEnd(lines.data() + lines.size()),
              mFirst(find(lines.data())) {}

        bool empty() const noexcept { return mFirst == mEnd; }
        std::size_t size() const noexcept;
        const Line& front() const noexcept { return *mFirst; }
        Iterator begin() const noexcept { return Iterator(*this); }
        std::default_sentinel_t end() const noexcept { return {}; }

    private:
        const Line* find(const Line* from) const noexcept {
            while (from != mEnd && !contains(*from)) ++from;
            return from;
        }
        bool contains(const Line& line) const noexcept {
            return line.type == mType && (!mName.data() || equalsNoCase(line.name, mName));
        }

        HeaderType mType;
        std::string_view mName;  ///< no data: whatever the name
        const Line* mEnd;
        const Line* mFirst;
    };

    /// Reads up to the empty line and behind it, and tells whether there was one. What is no header
    /// is left out. Throws a ParseException for more headers than anybody needs.
    bool read(ParseBuffer& in);

    /// These throw a ParseException when the name is none, or when the value would end the line.
    void add(HeaderType type, std::string_view value);
    void add(ExtensionHeader name, std::string_view value);
    void add(std::string_view name, std::string_view value);  ///< whichever it is
    /// Adds the lines that another message has of one header. Share the bytes they look at first:
    /// its own, and what it `received`.
    void copy(HeaderType type, const HeaderLines& from);
    void share(const HeaderLines& from, const std::shared_ptr<const std::string>& received);
    void remove(ExtensionHeader name);
    void remove(HeaderType type);

    auto begin() const noexcept { return mLines.begin(); }
    auto end() const noexcept { return mLines.end(); }
    Selection of(HeaderType type) const noexcept { return {mLines, type, {}}; }
    Selection of(ExtensionHeader name) const noexcept {
        return {mLines, HeaderType::Unknown, name.name};
    }
    bool has(HeaderType type) const noexcept { return !of(type).empty(); }
    bool has(std::string_view name) const noexcept;

private:
    void addRead(std::string_view line, bool isFolded);
    void checkLimits() const;
    std::string_view keep(std::string text);
    void append(const Line& line);

    std::vector<Line> mLines;
    std::vector<std::shared_ptr<const std::string>> mAdded;
};

/// The first value of one header, as `HeaderLines::read` finds it, however many headers there are.
std::optional<std::string> findHeader(HeaderType type, std::string_view headers);

/// Skips a line and its end, and gives back what is before the end.
std::string_view skipLine(ParseBuffer& in) noexcept;

}  // namespace resip
