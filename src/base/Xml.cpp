#include "Xml.h"

#include <libxml/parser.h>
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

}  // namespace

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

XmlElement XmlElement::child(std::string_view name) const {
    return XmlElement(mNode ? firstElement(mNode->children, name) : nullptr);
}

XmlElement XmlElement::next(std::string_view name) const {
    return XmlElement(mNode ? firstElement(mNode->next, name) : nullptr);
}

void XmlElement::setAttribute(std::string_view name, std::string_view value) {
    xmlNewProp(mNode, xml(std::string(name)), xml(std::string(value)));
}

XmlElement XmlElement::add(std::string_view name, std::string_view text) {
    const std::string content(text);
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
