/*
 * Converts the parts of a message beyond its plain text to elements and, for XHTML, back again.
 * readHtml() and writeHtml() are opposites: one cuts the inside out of a body element, the other
 * parses a fragment into one. No state is kept between calls.
 */
#include "MessageContent.h"

#include <algorithm>
#include <cctype>

#include "xmpp/stream/Answers.h"
#include "xmpp/stream/Namespaces.h"
#include "xmpp/stream/XmlReader.h"

namespace Orvane::Xmpp {
namespace {

constexpr const char* kXhtml = "http://www.w3.org/1999/xhtml";

// Ignores case, so a tag in capitals is found too. The search goes on behind what was put in, and
// so ends even where `to` contains `from`.
void replaceAll(std::string& text, std::string_view from, std::string_view to) {
    const auto same = [](unsigned char a, unsigned char b) {
        return std::tolower(a) == std::tolower(b);
    };
    for (auto at = text.begin();;) {
        at = std::search(at, text.end(), from.begin(), from.end(), same);
        if (at == text.end()) return;
        // Replacing may move the string's buffer and leave `at` dangling; the offset outlasts it.
        const auto offset = at - text.begin();
        text.replace(static_cast<std::size_t>(offset), from.size(), to);
        at = text.begin() + offset + static_cast<std::ptrdiff_t>(to.size());
    }
}

}  // namespace

const std::string& idIn(const Element& child, const char* kind, const LogSubsystem& log) {
    const std::string& id = keptId(child.attribute("id"));
    if (child && id.empty()) LOG_AT(Warning, log, "Invalid " << kind << " tag");
    return id;
}

std::string readHtml(const Element& message) {
    const Element& body = message.child("html", kXhtmlIm).defaultChild("body", kXhtml);
    if (!body) return {};
    const std::string xml = body.toXml(kXhtml);
    // Keeps what lies between the first tag and the last. For a bare body tag around the text hi,
    // begin is 5 and end 8, which leaves two characters from 6 on. A body closed in its own tag
    // has end at 0, before begin, and gives "".
    const auto begin = xml.find('>'), end = xml.rfind('<');
    return begin < end && end != xml.npos ? xml.substr(begin + 1, end - begin - 1) : "";
}

std::optional<Element> writeHtml(std::string html) {
    // HTML allows both, but XML wants each element closed and does not know the entity nbsp.
    replaceAll(html, "<br>", "<br/>");
    replaceAll(html, "&nbsp;", "&#160;");
    const auto body =
        XmlReader::parse("<body xmlns='" + std::string(kXhtml) + "'>" + html + "</body>");
    // Text that closes the body itself and opens another would give two elements, and is refused.
    if (!body || body->size() != 1) {
        LOG_AT(Stack, LogSubsystem::XMPP_CHAT,
               "XmppMessageFilter::decorate(): malformed XHTML: " << html);
        return {};
    }
    return Element("html", kXhtmlIm).add(body->front());
}

Element reactionsTo(const std::string& target, const std::vector<std::string>& reactions) {
    Element list("reactions", XMLNS_REACTIONS);
    list.set("id", target);
    for (const std::string& reaction : reactions) list.add(Element("reaction").setText(reaction));
    return list;
}

Element retractionOf(const std::string& target) {
    return Element("retract", XMLNS_MESSAGE_RETRACT).set("id", target);
}

Element storeOffline() {
    return Element("store-offline", XMLNS_PROCESSING_HINTS);
}

}  // namespace Orvane::Xmpp
