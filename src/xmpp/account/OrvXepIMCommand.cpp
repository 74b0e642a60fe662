#include "OrvXepIMCommand.h"

#include "base/Data.h"
#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppAccount {

std::optional<OrvXepIMCommand> OrvXepIMCommand::read(const Xmpp::Element& message) {
    const Xmpp::Element& x = message.child("x", Xmpp::XMLNS_IM_COMMAND);
    if (!x) return std::nullopt;
    return OrvXepIMCommand{resip::Data(x.attribute("type")).toInt(),
                           resip::Data(x.text()).fromBase64().toString()};
}

Xmpp::Element OrvXepIMCommand::write() const {
    Xmpp::Element x("x", Xmpp::XMLNS_IM_COMMAND);
    x.set("type", std::to_string(type));
    return x.setText(resip::Data(payload).toBase64().toString());
}

}  // namespace Orvane::XmppAccount
