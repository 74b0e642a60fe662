#pragma once

#include <string>

#include "xmpp/stream/Element.h"
#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppAccount {

/// Says which earlier message this one replaces (XEP-0308).
struct OrvXepMessageCorrection {
    std::string id;  ///< "": none

    static OrvXepMessageCorrection read(const Xmpp::Element& message) {
        return {message.child("replace", Xmpp::XMLNS_MESSAGE_CORRECTION).attribute("id")};
    }
    Xmpp::Element write() const {
        return Xmpp::Element("replace", Xmpp::XMLNS_MESSAGE_CORRECTION).set("id", id);
    }
};

}  // namespace Orvane::XmppAccount
