#pragma once

#include <orvane/XmppDataForm.h>

#include "xmpp/stream/Element.h"

namespace Orvane::XmppAccount {

inline constexpr const char* kDataForm = "jabber:x:data";

/// Reads an `x` element of XEP-0004. Choices, descriptions and items have no place in the record.
XmppDataForm readDataForm(const Xmpp::Element& x);

/// The answer to a form: names, types and values of the fields.
Xmpp::Element submitDataForm(const XmppDataForm& form);

}  // namespace Orvane::XmppAccount
