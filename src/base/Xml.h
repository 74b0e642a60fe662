#pragma once

#include <memory>
#include <string>
#include <string_view>

struct _xmlDoc;
struct _xmlNode;

namespace Orvane {

/// An element of an XmlDocument, which has to outlive it. Cheap to copy. One that is not there
/// reads as empty, so a reader can ask for `root().child("status").text()` at once.
class XmlElement {
public:
    XmlElement() = default;
    explicit operator bool() const { return mNode; }

    std::string_view name() const;                       ///< without its prefix
    std::string text() const;                            ///< the first text in it
    std::string attribute(std::string_view name) const;  ///< "" also when it is absent
    bool hasAttribute(std::string_view name) const;

    /// The first child element, or the first of that name.
    XmlElement child(std::string_view name = {}) const;
    /// The next element beside this one, or the next of that name.
    XmlElement next(std::string_view name = {}) const;
    /// The element around this one; none for the root.
    XmlElement parent() const;

    /// What XML cannot carry (control characters, broken UTF-8) is written as U+FFFD.
    void setAttribute(std::string_view name, std::string_view value);
    XmlElement add(std::string_view name, std::string_view text = {});

    /// For those who work with libxml2 itself, in a document of their own.
    explicit XmlElement(_xmlNode* node) : mNode(node) {}
    _xmlNode* node() const { return mNode; }

private:
    _xmlNode* mNode = nullptr;
};

/// The text as it may stand between tags or in an attribute, for writers who put XML together by
/// hand.
std::string escapeXml(std::string_view text);
/// The text in CDATA sections: for long ones that people may want to read in the XML.
std::string cdataXml(std::string_view text);

/// A small XML document, read or to be written. Any thread, one at a time.
class XmlDocument {
public:
    /// For whatever a stranger may have written: it takes time in proportion to the text alone, and
    /// loads nothing from elsewhere. Without root when the text is not well-formed, declares
    /// entities or attributes, or has a tag that is longer than any honest one.
    static XmlDocument parse(std::string_view text);
    static XmlDocument withRoot(std::string_view name);

    XmlElement root() const;
    /// UTF-8, indented, with an XML declaration.
    std::string toText() const;

    /// For those who work with libxml2 itself, and free it.
    _xmlDoc* release() { return mDocument.release(); }

private:
    struct Free {
        void operator()(_xmlDoc* document) const;
    };
    explicit XmlDocument(_xmlDoc* document) : mDocument(document) {}

    std::unique_ptr<_xmlDoc, Free> mDocument;
};

}  // namespace Orvane
