#include "Answers.h"

#include <algorithm>
#include <array>

namespace Orvane::Xmpp {
namespace {

constexpr const char* kStanzaErrors = "urn:ietf:params:xml:ns:xmpp-stanzas";

}  // namespace

Element answerTo(const Element& request, const std::string& type) {
    Element answer(request.name());
    answer.set("type", type).set("id", request.attribute("id"));
    return answer.set("to", request.attribute("from"));
}

Element errorTo(const Element& request, const std::string& condition, const std::string& type,
                const std::string& text) {
    Element error("error");
    error.set("type", type).add(Element(condition, kStanzaErrors));
    if (!text.empty()) error.add(Element("text", kStanzaErrors).setText(text));
    return answerTo(request, "error").add(std::move(error));
}

const std::string& keptId(const std::string& id) {
    constexpr std::size_t kLongest = 1000;
    static const std::string none;
    return id.size() <= kLongest ? id : none;
}

std::string errorCondition(const Element& answer) {
    if (answer.attribute("type") != "error") return {};
    for (const Element& child : answer.child("error").children()) {
        if (child.ns() == kStanzaErrors && !child.is("text")) return child.name();
    }
    return "undefined-condition";
}

int errorNumber(const std::string& condition) {
    constexpr std::array kConditions{"bad-request",
                                     "conflict",
                                     "feature-not-implemented",
                                     "forbidden",
                                     "gone",
                                     "internal-server-error",
                                     "item-not-found",
                                     "jid-malformed",
                                     "not-acceptable",
                                     "not-allowed",
                                     "not-authorized",
                                     "not-modified",
                                     "payment-required",
                                     "recipient-unavailable",
                                     "redirect",
                                     "registration-required",
                                     "remote-server-not-found",
                                     "remote-server-timeout",
                                     "resource-constraint",
                                     "service-unavailable",
                                     "subscription-required",
                                     "undefined-condition",
                                     "unexpected-request",
                                     "unknown-sender"};
    const auto entry = std::find(kConditions.begin(), kConditions.end(), condition);
    return static_cast<int>(entry - kConditions.begin());
}

}  // namespace Orvane::Xmpp
