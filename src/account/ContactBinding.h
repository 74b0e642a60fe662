#pragma once

#include <optional>

#include "sip/message/SipMessage.h"

namespace Orvane {
namespace SipAccount {

using ContactList = resip::ParserContainer<resip::NameAddr>;

/// The contacts in `found` that have the rinstance of one in `own`. After a change of the network
/// an older one may stand beside that in use, until it expires.
ContactList findOwnContactBindings(const ContactList& own, const ContactList& found);

/// Where a REGISTER came from, and where its contact should lead.
struct ContactAddress {
    /// As the registrar saw it (RFC 3581); none when the response does not tell the port.
    static std::optional<ContactAddress> seenBy(const resip::SipMessage& response);
    static ContactAddress of(const resip::NameAddr& contact);

    resip::Data host;  ///< "" when it is the one that the request named
    int port;

    bool isSameAs(const ContactAddress& other) const;
    /// Null when no contact has this address, or when the port alone is known and several have it.
    const resip::NameAddr* findIn(const ContactList& contacts) const;
};

}  // namespace SipAccount
}  // namespace Orvane
