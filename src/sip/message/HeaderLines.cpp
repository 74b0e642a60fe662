/*
 * Splits the header part of a message into lines of type, name and value, and lets callers add,
 * remove and copy them. Names and values are views: into the received text where a line can be
 * used as it stands, otherwise into strings that keep() stores in mAdded. The received text must
 * therefore outlive the lines, or be held through share(). Limits on size and number are checked
 * while reading and at its end.
 */
#include "HeaderLines.h"

#include <algorithm>
#include <array>

#include "Characters.h"

namespace resip {
namespace {

constexpr std::size_t kLongest = 64 * 1024;
constexpr std::size_t kMostLines = 1024;
constexpr std::size_t kMostOfOneName = 256;
constexpr std::size_t kUsualLines = 24;

bool isBlank(char c) noexcept {
    return c == ' ' || c == '\t';
}

std::string_view withoutBlanks(std::string_view text) noexcept {
    while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
    while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
    return text;
}

/// RFC 3261 7.3.1: a fold means a blank. So does a lone CR, which others take for a line's end.
std::string unfolded(std::string_view value) {
    std::string result;
    for (ParseBuffer in(value); !in.eof(); in.skipBlanks()) {
        // Nothing is put before the first piece, so a value that begins with a fold gets no
        // leading blank; "a", a line break and "  b" give "a b".
        if (!result.empty()) result += ' ';
        result += withoutBlanks(in.skipToAny("\r\n"));
    }
    return result;
}

/// With the lines that go on with it.
struct WrittenLine {
    std::string_view text;
    bool isFolded;
};

WrittenLine takeHeaderLine(ParseBuffer& in) {
    const char* const start = in.position();
    WrittenLine line{skipLine(in), false};
    // Returns before the look for continuations: behind the empty line comes the body, which may
    // itself begin with a blank.
    if (line.text.empty()) return line;
    line.isFolded = line.text.find('\r') != line.text.npos;
    while (in.at(' ') || in.at('\t')) line = {std::string_view(start, skipLine(in).end()), true};
    return line;
}

}  // namespace

std::size_t HeaderLines::Selection::size() const noexcept {
    std::size_t count = 0;
    // Walks the lines on every call; checkLimits keeps the cost of that in bounds.
    for (auto line = begin(); line != end(); ++line) ++count;
    return count;
}

std::string_view skipLine(ParseBuffer& in) noexcept {
    std::string_view line = in.skipTo('\n');
    in.skipIf('\n');
    // A bare LF ends a line as well as CR LF does.
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

std::optional<std::string> findHeader(HeaderType type, std::string_view headers) {
    for (ParseBuffer in(headers); !in.eof();) {
        const std::string_view line = takeHeaderLine(in).text;
        const std::size_t colon = line.find(':');
        // An empty line has no colon either and does not end the search, so the text should hold
        // headers only.
        if (colon == line.npos) continue;
        if (getHeaderType(withoutBlanks(line.substr(0, colon))) == type) {
            return unfolded(line.substr(colon + 1));
        }
    }
    return std::nullopt;
}

bool HeaderLines::read(ParseBuffer& in) {
    const char* const start = in.position();
    while (!in.eof()) {
        const auto [line, isFolded] = takeHeaderLine(in);
        if (line.empty()) {
            checkLimits();
            // The buffer now stands at the first byte of the body. False below means that the text
            // ended before an empty line.
            return true;
        }
        // Counts from the first header, with names and line breaks, and throws before the line
        // that crosses the limit is added.
        if (in.data(start).size() > kLongest) throw ParseException("too many headers");
        addRead(line, isFolded);
    }
    checkLimits();
    return false;
}

void HeaderLines::addRead(std::string_view line, bool isFolded) {
    const std::size_t colon = line.find(':');
    if (colon == line.npos) return;
    const std::string_view name = withoutBlanks(line.substr(0, colon));
    const HeaderType type = getHeaderType(name);
    // Lines without a colon or with an impossible name are left out, and the rest of the message
    // is still read.
    if (type == HeaderType::Unknown && !consistsOf(kToken, name)) return;
    const std::string_view value = withoutBlanks(line.substr(colon + 1));
    // Only a folded value needs a string of its own; the others stay views into the received text.
    append({type, name, isFolded ? keep(unfolded(value)) : value});
}

void HeaderLines::checkLimits() const {
    // With 256 lines or fewer no name can occur more than 256 times, so the usual message skips
    // the counting.
    if (mLines.size() <= kMostOfOneName) return;
    const auto isTooOften = [this](const Line& line) {
        const bool isKnown = line.type != HeaderType::Unknown;
        return (isKnown ? of(line.type) : of(ExtensionHeader(line.name))).size() > kMostOfOneName;
    };
    // The total comes first: isTooOften walks all lines for each line, and so runs on 1024 of them
    // at most.
    if (mLines.size() > kMostLines || std::any_of(mLines.begin(), mLines.end(), isTooOften)) {
        throw ParseException("too many headers");
    }
}

void HeaderLines::add(ExtensionHeader name, std::string_view value) {
    if (!consistsOf(kToken, name.name)) throw ParseException("no name for a header");
    refuse(kLineBreaks, value);
    // Name and value share one string and are cut apart by length: X-A and 1 are kept as X-A1 and
    // split after 3 characters.
    const std::string_view kept = keep(std::string(name.name).append(value));
    const std::size_t length = name.name.size();
    append({HeaderType::Unknown, kept.substr(0, length), kept.substr(length)});
}

void HeaderLines::add(HeaderType type, std::string_view value) {
    refuse(kLineBreaks, value);
    append({type, headerName(type), value.empty() ? "" : keep(std::string(value))});
}

void HeaderLines::add(std::string_view name, std::string_view value) {
    const HeaderType type = getHeaderType(name);
    type == HeaderType::Unknown ? add(ExtensionHeader(name), value) : add(type, value);
}

bool HeaderLines::has(std::string_view name) const noexcept {
    const HeaderType type = getHeaderType(name);
    return type == HeaderType::Unknown ? !of(ExtensionHeader(name)).empty() : has(type);
}

void HeaderLines::remove(ExtensionHeader name) {
    std::erase_if(mLines, [name](const Line& line) {
        return line.type == HeaderType::Unknown && equalsNoCase(line.name, name.name);
    });
}

void HeaderLines::remove(HeaderType type) {
    // Only the line goes; its text stays in mAdded, so views taken from it remain valid.
    std::erase_if(mLines, [type](const Line& line) { return line.type == type; });
}

// Takes over ownership of the texts, but no lines. Lines that copy() brings are views into these
// texts and need them kept alive.
void HeaderLines::share(const HeaderLines& from,
                        const std::shared_ptr<const std::string>& received) {
    if (received) mAdded.push_back(received);
    mAdded.insert(mAdded.end(), from.mAdded.begin(), from.mAdded.end());
}

void HeaderLines::copy(HeaderType type, const HeaderLines& from) {
    for (const Line& line : from.of(type)) append(line);
}

void HeaderLines::append(const Line& line) {
    if (mLines.empty()) mLines.reserve(kUsualLines);
    mLines.push_back(line);
}

std::string_view HeaderLines::keep(std::string text) {
    // Each string has its own place on the heap. Held directly in the vector, a short one would
    // move when mAdded grows, and the views into it would dangle.
    mAdded.push_back(std::make_shared<const std::string>(std::move(text)));
    return *mAdded.back();
}

}  // namespace resip
