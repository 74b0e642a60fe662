#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Orvane::Xmpp {

/// An XML element with all that is in it; a plain value. What is not there reads as empty, so a
/// reader can ask for `child("x").child("item").attribute("jid")` at once.
class Element {
public:
    /// Without a namespace it has that of the element around it, and at last "jabber:client".
    explicit Element(std::string name, std::string ns = {})
        : mName(std::move(name)), mNamespace(std::move(ns)) {}

    /// False for one that is not there.
    explicit operator bool() const { return !mName.empty(); }
    const std::string& name() const { return mName; }
    const std::string& ns() const { return mNamespace; }
    /// Without `ns`: whatever its namespace.
    bool is(std::string_view name, std::string_view ns = {}) const {
        return mName == name && (ns.empty() || mNamespace == ns);
    }

    const std::string& attribute(std::string_view name) const;
    using Attributes = std::vector<std::pair<std::string, std::string>>;
    const Attributes& attributes() const { return mAttributes; }

    /// The first of that name.
    const Element& child(std::string_view name, std::string_view ns = {}) const;
    /// For texts, which may be there in several languages: the one without "xml:lang", which is for
    /// everybody, else the first.
    const Element& defaultChild(std::string_view name, std::string_view ns = {}) const;
    const std::vector<Element>& children() const { return mChildren; }

    /// The text before the first child.
    const std::string& text() const { return mText; }
    /// The text behind this element, up to the next one beside it.
    const std::string& tail() const { return mTail; }

    /// Bytes in memory, about, with all that is in it.
    std::size_t size() const;

    /// Replaces the attribute. An empty value is not written.
    Element& set(std::string_view name, std::string value);
    Element& setText(std::string text);
    /// Behind all that is in it so far.
    Element& addText(std::string_view text);
    Element& add(Element child);

    /// What XML cannot carry is written as U+FFFD. `around` is the namespace in force.
    std::string toXml(std::string_view around = "jabber:client") const;

private:
    void write(std::string& out, std::string_view around) const;

    std::string mName;
    std::string mNamespace;
    Attributes mAttributes;
    std::vector<Element> mChildren;
    std::string mText;
    std::string mTail;
};

}  // namespace Orvane::Xmpp
