#pragma once

#include <orvane/XmppPresence.h>

#include <optional>

#include "xmpp/stream/Element.h"

namespace Orvane::XmppRoster {

/// What a user does, as it stands in his presence (XEP-0108).
struct OrvXepUserActivity {
    UserActivityGeneralType general = UserActivityGeneral_None;
    UserActivitySpecificType specific = UserActivitySpecific_None;
    std::string text;  ///< without a language

    static OrvXepUserActivity read(const Xmpp::Element& presence);
    /// None when there is nothing to say.
    std::optional<Xmpp::Element> write() const;
};

}  // namespace Orvane::XmppRoster
