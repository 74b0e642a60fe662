#include "Element.h"

#include <algorithm>
#include <array>

#include "base/Xml.h"

namespace Orvane::Xmpp {
namespace {

const std::string kNothing;

/// The characters that XML takes as they are.
constexpr auto kPlain = [] {
    std::array<bool, 256> plain{};
    for (int c = ' '; c < 0x7F; ++c) plain[c] = true;
    for (const char c : {'&', '<', '>', '"', '\''}) plain[c] = false;
    return plain;
}();

void append(std::string& out, std::string_view text) {
    bool isPlain = true;
    for (const char c : text) isPlain &= kPlain[static_cast<unsigned char>(c)];
    if (isPlain) {
        out += text;
    } else {
        out += escapeXml(text);
    }
}

}  // namespace

const std::string& Element::attribute(std::string_view name) const {
    const auto entry = std::find_if(mAttributes.begin(), mAttributes.end(),
                                    [&](const auto& one) { return one.first == name; });
    return entry == mAttributes.end() ? kNothing : entry->second;
}

const Element& Element::child(std::string_view name, std::string_view ns) const {
    static const Element none{""};
    const auto entry = std::find_if(mChildren.begin(), mChildren.end(),
                                    [&](const Element& one) { return one.is(name, ns); });
    return entry == mChildren.end() ? none : *entry;
}

const Element& Element::defaultChild(std::string_view name, std::string_view ns) const {
    const auto entry = std::find_if(mChildren.begin(), mChildren.end(), [&](const Element& one) {
        return one.is(name, ns) && one.attribute("xml:lang").empty();
    });
    return entry == mChildren.end() ? child(name, ns) : *entry;
}

std::size_t Element::size() const {
    std::size_t size =
        sizeof *this + mName.size() + mNamespace.size() + mText.size() + mTail.size();
    for (const auto& [name, value] : mAttributes) size += name.size() + value.size();
    for (const Element& child : mChildren) size += child.size();
    return size;
}

Element& Element::set(std::string_view name, std::string value) {
    std::erase_if(mAttributes, [&](const auto& one) { return one.first == name; });
    constexpr std::size_t kUsual = 4;
    if (mAttributes.size() == 1) mAttributes.reserve(kUsual);
    if (!value.empty()) mAttributes.emplace_back(name, std::move(value));
    return *this;
}

Element& Element::setText(std::string text) {
    mText = std::move(text);
    return *this;
}

Element& Element::addText(std::string_view text) {
    (mChildren.empty() ? mText : mChildren.back().mTail) += text;
    return *this;
}

Element& Element::add(Element child) {
    // To move them again and again costs more than the room. More at once would come from where
    // malloc tidies up first.
    constexpr std::size_t kUsual = 1024 / sizeof(Element);
    if (mChildren.size() == 1) mChildren.reserve(kUsual);
    mChildren.push_back(std::move(child));
    return *this;
}

std::string Element::toXml(std::string_view around) const {
    std::string out;
    out.reserve(960);  // for a message with all that goes with it
    write(out, around);
    return out;
}

void Element::write(std::string& out, std::string_view around) const {
    out.append("<").append(mName);
    if (!mNamespace.empty() && mNamespace != around) {
        out += " xmlns='";
        append(out, mNamespace);
        out += '\'';
    }
    for (const auto& [name, value] : mAttributes) {
        out.append(" ").append(name).append("='");
        append(out, value);
        out += '\'';
    }
    if (mText.empty() && mChildren.empty()) {
        out += "/>";
        return;
    }
    out += '>';
    append(out, mText);
    for (const Element& child : mChildren) {
        child.write(out, mNamespace.empty() ? around : mNamespace);
        append(out, child.mTail);
    }
    out.append("</").append(mName).append(">");
}

}  // namespace Orvane::Xmpp
