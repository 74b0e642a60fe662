#pragma once

#include <string>

#include "Element.h"

namespace Orvane::Xmpp {

/// An answer to `request` of this type ("result" or "error"), without payload.
Element answerTo(const Element& request, const std::string& type = "result");
/// A refusal: `condition` as in RFC 6120, 8.3.3; `type` is "cancel", "modify", "auth" or "wait";
/// `text` is for people.
Element errorTo(const Element& request, const std::string& condition,
                const std::string& type = "cancel", const std::string& text = {});
/// An id of somebody else's, to keep and to repeat to him; "" for one that nobody needs to have. A
/// server ends the line of whoever sends it a large stanza, and six bytes say what was one quote.
const std::string& keptId(const std::string& id);
/// The condition of an error; "" for what is none.
std::string errorCondition(const Element& answer);
/// The number under which applications know a condition.
int errorNumber(const std::string& condition);

}  // namespace Orvane::Xmpp
