#pragma once

#include <optional>
#include <string>

#include "xmpp/stream/Element.h"

namespace Orvane::XmppAccount {

/// An instruction from one application to another, inside a message.
struct OrvXepIMCommand {
    int type = 0;
    std::string payload;  ///< any bytes

    static std::optional<OrvXepIMCommand> read(const Xmpp::Element& message);
    Xmpp::Element write() const;
};

}  // namespace Orvane::XmppAccount
