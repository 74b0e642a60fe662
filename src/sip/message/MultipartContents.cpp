/*
 * Reads a multipart body into its parts and writes them back. parse cuts the text at the lines
 * that findDelimiter finds and hands each piece to addReceived, which takes the headers off and
 * makes contents of the media type they name. encodeParsed puts the parts between boundary lines
 * again. Both directions take the boundary from the parameter of getType(), which append replaces.
 */
#include "MultipartContents.h"

#include <algorithm>
#include <ostream>

#include "Characters.h"
#include "ContentsFactory.h"
#include "HeaderField.h"
#include "base/ParseBuffer.h"
#include "base/Random.h"

namespace resip {
namespace {

constexpr std::size_t kMostParts = 1000;
// Both limits hold for received bodies only; append does not check them.
constexpr int kDeepest = 4;

const ContentsFactory<MultipartMixedContents> theMixedFactory(Mime("multipart", "mixed"));
const ContentsFactory<MultipartMixedContents> theAlternativeFactory(Mime("multipart",
                                                                         "alternative"));
const ContentsFactory<MultipartRelatedContents> theRelatedFactory(Mime("multipart", "related"));

/// The line between two parts, or behind the last one.
struct Delimiter {
    std::size_t start = 0;  ///< the line break in front of it is not the part's
    std::size_t end = 0;
    // True by default, so that the result for "none found", which sets just the two positions,
    // ends the loop in parse.
    bool isLast = true;
};

/// Where none follows, the text ends with the part.
Delimiter findDelimiter(std::string_view text, std::size_t from, const std::string& boundary) {
    for (auto at = text.find(boundary, from); at != text.npos; at = text.find(boundary, at + 1)) {
        // A boundary counts only at the start of a line; inside a line it is part of the text.
        if (at != 0 && text[at - 1] != '\n') continue;
        ParseBuffer in(text.substr(at + boundary.size()));
        const bool isLast = in.rest().starts_with("--");
        if (isLast) in.skip(2);
        in.skipWhile(" \t\r");
        if (!in.eof() && !in.skipIf('\n')) continue;  // a longer boundary
        std::size_t start = at;
        // In "--b\r\n\r\nhi\r\n--b--" the second boundary is at 11 and start moves to 9, so the
        // part from 5 on is "\r\nhi". The comparison with from matters when one delimiter directly
        // follows another: start would fall before the end of the last one, and the length in
        // parse would wrap.
        if (start > from) --start;
        if (start > from && text[start - 1] == '\r') --start;
        return {start, text.size() - in.rest().size(), isLast};
    }
    return {text.size(), text.size()};
}

/// The next header line, with its continuations. "" when the headers end.
std::string takeHeader(ParseBuffer& in) {
    std::string line;
    do {
        line += in.skipTo('\n');
        in.skipIf('\n');
        // The blank also separates a line from its continuation; addReceived trims it off the end
        // of the value.
        if (line.ends_with('\r')) line.back() = ' ';
        if (line.find_first_not_of(' ') == line.npos) return {};
    } while (in.at(' ') || in.at('\t'));
    refuse("\r\0", line);
    return line;
}

// The text is a header line that addReceived overwrites on its next turn, so the result must not
// look at it. A type that cannot be read becomes application/octet-stream instead of failing the
// whole body.
Mime mediaType(std::string_view text) {
    try {
        const Mime received(Received{text});
        return Mime(received);  // with bytes of its own
    } catch (const ParseException&) {
        return Mime("application", "octet-stream");
    }
}

std::vector<std::unique_ptr<Contents>> cloned(const MultipartContents::Parts& parts) {
    std::vector<std::unique_ptr<Contents>> clones;
    clones.reserve(parts.size());
    for (const auto& part : parts) clones.push_back(part->clone());
    return clones;
}

}  // namespace

MultipartContents::MultipartContents(const MultipartContents& other)
    : Contents(other), mParts(cloned(other.mParts)), mDepth(other.mDepth) {}

MultipartContents& MultipartContents::operator=(const MultipartContents& other) {
    Contents::operator=(other);
    // The clones are complete before the old parts are dropped.
    mParts = cloned(other.mParts);
    mDepth = other.mDepth;
    return *this;
}

// The part must not be null, since copying and writing use it unchecked.
void MultipartContents::append(std::unique_ptr<Contents> part) {
    markChanged();
    mParts.push_back(std::move(part));
    // So long and random that it is in no part.
    Mime type = getType();
    // Each call draws a new boundary, so one that was set before does not stay.
    type.setParam("boundary", Random::cryptoHex(16));
    setType(std::move(type));
}

void MultipartContents::parse(ParseBuffer& in) {
    const Data boundary = getType().param("boundary");
    if (boundary.empty()) throw ParseException("a multipart body without a boundary");
    if (mDepth > kDeepest) throw ParseException("too many bodies inside each other");
    const std::string dashes = "--" + boundary.toString();
    const std::string_view text = in.skipAll();
    mParts.clear();
    // Text before the first delimiter and behind the last is dropped. Without any delimiter there
    // are no parts and no exception; if just the last one is missing, the final part runs to the
    // end of the text.
    for (Delimiter last = findDelimiter(text, 0, dashes); !last.isLast;) {
        if (mParts.size() == kMostParts) throw ParseException("too many bodies");
        const Delimiter next = findDelimiter(text, last.end, dashes);
        addReceived(text.substr(last.end, next.start - last.end));
        last = next;
    }
}

// Without a Content-Type the part is text/plain. Where a header is repeated the last one wins, and
// headers other than these four are not kept.
void MultipartContents::addReceived(std::string_view part) {
    Mime type("text", "plain");
    Data id, disposition, encoding;
    ParseBuffer in(part);
    for (std::string line = takeHeader(in); !line.empty(); line = takeHeader(in)) {
        ParseBuffer header(line);
        std::string_view name = header.skipTo(':');
        header.skipIf(':');
        header.skipBlanks();
        while (name.ends_with(' ')) name.remove_suffix(1);
        std::string_view value = header.rest();
        while (value.ends_with(' ')) value.remove_suffix(1);
        if (equalsNoCase(name, "Content-Type")) type = mediaType(value);
        if (equalsNoCase(name, "Content-ID")) id = value;
        if (equalsNoCase(name, "Content-Disposition")) disposition = value;
        if (equalsNoCase(name, "Content-Transfer-Encoding")) encoding = value;
    }
    const std::string_view body = in.rest();
    // The copy has bytes of its own.
    auto made = Contents::create({body.data(), body.size()}, type)->clone();
    made->contentId = id;
    made->contentDisposition = disposition;
    made->contentTransferEncoding = encoding;
    // parse checks this depth, so it has to be set before the inner body is parsed.
    if (auto* inner = dynamic_cast<MultipartContents*>(made.get())) inner->mDepth = mDepth + 1;
    mParts.push_back(std::move(made));
}

void MultipartContents::encodeParsed(std::ostream& out) const {
    const std::string boundary = "--" + getType().param("boundary").toString();
    // Gathered here first, so when a part throws while it is written, nothing has gone to out.
    std::string text;
    for (const auto& part : mParts) {
        text.append(boundary).append("\r\n");
        writeHeaderLine("Content-Type", part->getType().text(), text);
        for (const auto& [name, value] :
             {std::pair("Content-ID", &part->contentId),
              {"Content-Disposition", &part->contentDisposition},
              {"Content-Transfer-Encoding", &part->contentTransferEncoding}}) {
            if (!value->empty()) writeHeaderLine(name, *value, text);
        }
        // The line break behind the body belongs to the next delimiter, and findDelimiter takes it
        // off again: "hi" is read back as "hi".
        text.append("\r\n").append(part->bodyData()).append("\r\n");
    }
    out << text << boundary << "--\r\n";
}

}  // namespace resip
