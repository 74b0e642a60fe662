#pragma once

#include <optional>

#include "sip/message/SipMessage.h"

namespace Orvane {
namespace SipAccount {

using ContactList = resip::ParserContainer<resip::NameAddr>;

/// The contact in `found` that has the rinstance of one in `own`; null when there is none.
const resip::NameAddr* findOwnContactBinding(const ContactList& own, const ContactList& found);

/// From where the registrar saw a REGISTER come (RFC 3581).
struct SeenAddress {
    /// None when the response does not tell the port.
    static std::optional<SeenAddress> in(const resip::SipMessage& response);

    resip::Data host;  ///< "" when it is the one that the request named
    int port;

    bool isOf(const resip::NameAddr& contact) const;
    /// The binding of `own` that leads to this address; null when none does, or when the port alone
    /// is known and several have it.
    const resip::NameAddr* findIn(const ContactList& bound, const ContactList& own) const;
};

}  // namespace SipAccount
}  // namespace Orvane
