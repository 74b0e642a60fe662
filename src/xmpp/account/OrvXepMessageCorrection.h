/*
 * Reads and writes the tag that marks a message as the correction of an earlier one.
 */
#pragma once

#include <string>

#include "base/LogSubsystem.h"
#include "xmpp/stream/Element.h"
#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppAccount {

/// Says which earlier message this one replaces (XEP-0308).
struct OrvXepMessageCorrection {
    std::string id;  ///< "": none

    static OrvXepMessageCorrection read(const Xmpp::Element& message) {
        const Xmpp::Element& replace = message.child("replace", Xmpp::XMLNS_MESSAGE_CORRECTION);
        const std::string& id = replace.attribute("id");
        // A message without the tag gives an empty id in silence; a tag without an id gives the
        // same result but is logged.
        if (replace && id.empty()) {
            LOG_AT(Warning, LogSubsystem::XMPP_CHAT, "No message id in replace tag");
        }
        return {id};
    }
    Xmpp::Element write() const {
        return Xmpp::Element("replace", Xmpp::XMLNS_MESSAGE_CORRECTION).set("id", id);
    }
};

}  // namespace Orvane::XmppAccount
