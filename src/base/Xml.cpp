/*
 * Reads, builds and writes small XML trees with libxml2, and escapes text for XML that is put
 * together by hand. Parsing feeds the text in pieces to a parser whose callbacks stop it at
 * declarations and at overloaded tags; a tree is handed over only if the whole text was taken and
 * is well-formed. XmlDocument owns the tree, while elements are bare pointers into it, and a null
 * one reads as empty.
 */
#include "Xml.h"

#include <libxml/SAX2.h>
#include <libxml/parser.h>
#include <libxml/parserInternals.h>
#include <libxml/tree.h>

#include <new>
#include <utility>

#include "Utf8.h"

namespace Orvane {
namespace {

// The result points into `text`. A temporary string is enough for a call in the same expression,
// but the pointer must not be kept.
const xmlChar* xml(const std::string& text) {
    return reinterpret_cast<const xmlChar*>(text.c_str());
}

std::string_view plain(const xmlChar* text) {
    return text ? reinterpret_cast<const char*>(text) : "";
}

// Begins with `node` itself and passes over its siblings that are text, comments or elements of
// another name. An empty name takes whichever element comes first.
xmlNode* firstElement(xmlNode* node, std::string_view name) {
    while (node &&
           (node->type != XML_ELEMENT_NODE || (!name.empty() && plain(node->name) != name))) {
        node = node->next;
    }
    return node;
}

/// The text in characters that XML can carry.
std::string carriable(std::string_view text) {
    return inUtf8(text, [](char32_t character) { return IS_CHAR(character); });
}

// The limits on waiting bytes and on well-formedness are looked at between pieces, so this is how
// far the parser can run past them.
constexpr std::size_t kPiece = 4 * 1024;
// The time that a tag takes grows with the square of its attributes, and that of each prefix with
// the namespaces around it.
constexpr std::ptrdiff_t kLongestTag = 16 * 1024;
constexpr int kMostAttributes = 100;
constexpr int kMostNamespaces = 100;

// Freeing a parser does not free its tree, so a tree that is still attached goes first. parse()
// detaches the one it takes over.
struct FreeParser {
    void operator()(xmlParserCtxt* parser) const {
        xmlFreeDoc(parser->myDoc);
        xmlFreeParserCtxt(parser);
    }
};

// Stops the parser from within a callback. The flag is cleared too because parse() judges by it: a
// parser that was merely halted could pass for one that finished.
void refuse(void* self) {
    auto* const parser = static_cast<xmlParserCtxt*>(self);
    xmlStopParser(parser);
    parser->wellFormed = 0;
}

void openElement(void* self, const xmlChar* name, const xmlChar* prefix, const xmlChar* ns,
                 int namespaceCount, const xmlChar** namespaces, int attributeCount,
                 int defaultedCount, const xmlChar** attributes) {
    // The parser's stack has two entries for each namespace, prefix and URI: 200 entries are 100
    // namespaces and pass, 202 are refused. Outer elements count as well, since their namespaces
    // are still in scope.
    const int inScope = static_cast<const xmlParserCtxt*>(self)->nsNr / 2;
    if (attributeCount > kMostAttributes || inScope > kMostNamespaces) return refuse(self);
    // The default handler builds the node; without this call the element would be missing from the
    // tree.
    xmlSAX2StartElementNs(self, name, prefix, ns, namespaceCount, namespaces, attributeCount,
                          defaultedCount, attributes);
}

// In this state the parser holds back the bytes from `cur` to `end` until the start tag is
// complete. Without a limit, a tag that never ends would gather the whole text there.
bool waitsForLongTag(const xmlParserCtxt& parser) {
    return parser.instate == XML_PARSER_START_TAG &&
           parser.input->end - parser.input->cur > kLongestTag;
}

}  // namespace

std::string escapeXml(std::string_view text) {
    std::string result;
    // Going byte by byte is enough: the characters replaced are ASCII, and no byte of a longer
    // UTF-8 sequence equals one of them.
    for (const char character : carriable(text)) {
        switch (character) {
            case '&':
                result += "&amp;";
                break;
            case '<':
                result += "&lt;";
                break;
            case '>':
                result += "&gt;";
                break;
            case '"':
                result += "&quot;";
                break;
            case '\'':
                result += "&apos;";
                break;
            // Written as they are, an attribute would be read with spaces in their place.
            case '\r':
                result += "&#13;";
                break;
            case '\n':
                result += "&#10;";
                break;
            case '\t':
                result += "&#9;";
                break;
            default:
                result += character;
        }
    }
    return result;
}

std::string cdataXml(std::string_view text) {
    constexpr std::string_view kEnd = "]]>";
    std::string result = "<![CDATA[" + carriable(text);
    // A section cannot contain its own end mark, so the mark is split over two sections: `a]]>b`
    // becomes `<![CDATA[a]]]]><![CDATA[>b]]>`. The search goes on at the moved '>', past the
    // inserted end mark, which would otherwise be found again without end.
    for (auto at = result.find(kEnd); at != result.npos; at = result.find(kEnd, at)) {
        result.replace(at, kEnd.size(), "]]]]><![CDATA[>");
        at += std::string_view("]]]]><![CDATA[").size();
    }
    return result.append(kEnd);
}

std::string_view XmlElement::name() const {
    return mNode ? plain(mNode->name) : "";
}

// Looks at direct children alone: for `<a><b>x</b>y</a>` the text of `a` is "y".
std::string XmlElement::text() const {
    const xmlNode* node = mNode ? mNode->children : nullptr;
    while (node && node->type != XML_TEXT_NODE && node->type != XML_CDATA_SECTION_NODE) {
        node = node->next;
    }
    return std::string(node ? plain(node->content) : "");
}

std::string XmlElement::attribute(std::string_view name) const {
    // libxml2 returns a copy that the caller has to free, so the text is taken out of it first.
    xmlChar* const value = mNode ? xmlGetProp(mNode, xml(std::string(name))) : nullptr;
    const std::string text(plain(value));
    xmlFree(value);
    return text;
}

bool XmlElement::hasAttribute(std::string_view name) const {
    return mNode && xmlHasProp(mNode, xml(std::string(name)));
}

XmlElement XmlElement::child(std::string_view name) const {
    return XmlElement(mNode ? firstElement(mNode->children, name) : nullptr);
}

XmlElement XmlElement::next(std::string_view name) const {
    return XmlElement(mNode ? firstElement(mNode->next, name) : nullptr);
}

XmlElement XmlElement::parent() const {
    xmlNode* const above = mNode ? mNode->parent : nullptr;
    // Above the root stands the document node, which is no element and must not be handed out as
    // one.
    return XmlElement(above && above->type == XML_ELEMENT_NODE ? above : nullptr);
}

void XmlElement::setAttribute(std::string_view name, std::string_view value) {
    xmlSetProp(mNode, xml(std::string(name)), xml(carriable(value)));
}

XmlElement XmlElement::add(std::string_view name, std::string_view text) {
    const std::string content = carriable(text);
    // This call escapes the content itself, so it gets the plain text; text from escapeXml() would
    // end up escaped twice. Null content makes an element without a text node.
    return XmlElement(xmlNewTextChild(mNode, nullptr, xml(std::string(name)),
                                      content.empty() ? nullptr : xml(content)));
}

void XmlDocument::Free::operator()(_xmlDoc* document) const {
    xmlFreeDoc(document);
}

XmlDocument XmlDocument::parse(std::string_view text) {
    const std::unique_ptr<xmlParserCtxt, FreeParser> parser(
        xmlCreatePushParserCtxt(nullptr, nullptr, nullptr, 0, nullptr));
    if (!parser) throw std::bad_alloc();
    xmlCtxtUseOptions(parser.get(), XML_PARSE_NONET);
    // Keeps libxml2 from printing its messages about malformed input to standard error.
    parser->sax->serror = [](void*, xmlErrorPtr) {};
    parser->sax->startElementNs = openElement;
    // A declared entity can expand to far more than the text that refers to it, so the declaration
    // already ends the parse.
    parser->sax->entityDecl = [](void* self, auto...) { refuse(self); };
    parser->sax->attributeDecl = [](void* self, auto...) { refuse(self); };
    // A text of 10,000 bytes goes in as 4096, 4096 and 1808. If the loop stops early, the rest
    // left in `text` marks the document as refused.
    while (!text.empty() && parser->wellFormed && !waitsForLongTag(*parser)) {
        const std::string_view piece = text.substr(0, kPiece);
        xmlParseChunk(parser.get(), piece.data(), static_cast<int>(piece.size()), 0);
        text.remove_prefix(piece.size());
    }
    // Tells the parser that nothing follows. Only then does a document that breaks off, or an
    // empty text, show as not well-formed.
    if (text.empty()) xmlParseChunk(parser.get(), nullptr, 0, 1);
    // Takes the tree from the parser before the parser is freed. A refused tree is freed along
    // with `document`.
    XmlDocument document(std::exchange(parser->myDoc, nullptr));
    return text.empty() && parser->wellFormed ? std::move(document) : XmlDocument(nullptr);
}

XmlDocument XmlDocument::withRoot(std::string_view name) {
    XmlDocument document(xmlNewDoc(xml("1.0")));
    xmlDocSetRootElement(document.mDocument.get(), xmlNewNode(nullptr, xml(std::string(name))));
    return document;
}

XmlElement XmlDocument::root() const {
    return XmlElement(mDocument ? xmlDocGetRootElement(mDocument.get()) : nullptr);
}

std::string XmlDocument::toText() const {
    xmlChar* bytes = nullptr;
    int size = 0;
    xmlDocDumpFormatMemoryEnc(mDocument.get(), &bytes, &size, "UTF-8", 1);
    // The copy is made before the buffer is freed; if there is no buffer, the text is empty.
    const std::string text(plain(bytes).substr(0, static_cast<std::size_t>(size)));
    xmlFree(bytes);
    return text;
}

}  // namespace Orvane
