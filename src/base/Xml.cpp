#include "Xml.h"

#include <libxml/parser.h>
#include <libxml/parserInternals.h>
#include <libxml/tree.h>

namespace Orvane {
namespace {

const xmlChar* xml(const std::string& text) {
    return reinterpret_cast<const xmlChar*>(text.c_str());
}

std::string_view plain(const xmlChar* text) {
    return text ? reinterpret_cast<const char*>(text) : "";
}

xmlNode* firstElement(xmlNode* node, std::string_view name) {
    while (node &&
           (node->type != XML_ELEMENT_NODE || (!name.empty() && plain(node->name) != name))) {
        node = node->next;
    }
    return node;
}

/// The text in characters that XML can carry.
std::string carriable(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    while (!text.empty()) {
        int length = static_cast<int>(std::min<std::size_t>(text.size(), 4));
        const int character =
            xmlGetUTF8Char(reinterpret_cast<const unsigned char*>(text.data()), &length);
        if (character > 0 && IS_CHAR(static_cast<unsigned>(character))) {
            result.append(text.substr(0, static_cast<std::size_t>(length)));
            text.remove_prefix(static_cast<std::size_t>(length));
        } else {
            result += "\uFFFD";
            text.remove_prefix(character > 0 ? static_cast<std::size_t>(length) : 1);
        }
    }
    return result;
}

}  // namespace

std::string escapeXml(std::string_view text) {
    std::string result;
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
    for (auto at = result.find(kEnd); at != result.npos; at = result.find(kEnd, at)) {
        result.replace(at, kEnd.size(), "]]]]><![CDATA[>");
        at += std::string_view("]]]]><![CDATA[").size();
    }
    return result.append(kEnd);
}

std::string_view XmlElement::name() const {
    return mNode ? plain(mNode->name) : "";
}

std::string XmlElement::text() const {
    const xmlNode* node = mNode ? mNode->children : nullptr;
    while (node && node->type != XML_TEXT_NODE && node->type != XML_CDATA_SECTION_NODE) {
        node = node->next;
    }
    return std::string(node ? plain(node->content) : "");
}

std::string XmlElement::attribute(std::string_view name) const {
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
    return XmlElement(above && above->type == XML_ELEMENT_NODE ? above : nullptr);
}

void XmlElement::setAttribute(std::string_view name, std::string_view value) {
    xmlSetProp(mNode, xml(std::string(name)), xml(carriable(value)));
}

XmlElement XmlElement::add(std::string_view name, std::string_view text) {
    const std::string content = carriable(text);
    return XmlElement(xmlNewTextChild(mNode, nullptr, xml(std::string(name)),
                                      content.empty() ? nullptr : xml(content)));
}

void XmlDocument::Free::operator()(_xmlDoc* document) const {
    xmlFreeDoc(document);
}

XmlDocument XmlDocument::parse(std::string_view text) {
    return XmlDocument(xmlReadMemory(text.data(), static_cast<int>(text.size()), "noname.xml",
                                     nullptr,
                                     XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING));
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
    const std::string text(plain(bytes).substr(0, static_cast<std::size_t>(size)));
    xmlFree(bytes);
    return text;
}

}  // namespace Orvane
