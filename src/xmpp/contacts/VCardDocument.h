#pragma once

#include <orvane/XmppVCardHandler.h>

#include "xmpp/stream/Element.h"

namespace Orvane::XmppVCard {

/// The card as it travels (XEP-0054). Entries without a value are left out.
Xmpp::Element writeVCard(const XmppVCardDetail& detail);
/// An element with nothing in it, or none, gives an empty card.
XmppVCardDetail readVCard(const Xmpp::Element& card);

}  // namespace Orvane::XmppVCard
