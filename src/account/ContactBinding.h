#pragma once

#include <orvane/SipAccountSettings.h>

#include <optional>

#include "sip/message/SipMessage.h"

namespace Orvane {
namespace SipAccount {

/// What the answer to a REGISTER says of our contact.
class ContactBinding {
public:
    using List = resip::ParserContainer<resip::NameAddr>;

    /// `own`: the contact that was registered, perhaps without the address that the stack gave it;
    /// empty when there was none.
    ContactBinding(const resip::SipMessage& response, const resip::NameAddr& own,
                   const SipAccountSettings& settings);

    /// The contact to register in place of ours, because a NAT has made that wrong; none when it is
    /// right.
    std::optional<resip::NameAddr> correction() const;
    /// Where we were before: with each of these others would also be led to nobody.
    List leftBehind() const;
    /// The binding under which others reach us; empty when that cannot be told.
    resip::NameAddr accepted() const;

private:
    /// Where a contact leads.
    struct Address {
        resip::Data host;  ///< "" when the port alone is known
        int port;

        static Address of(const resip::NameAddr& contact);
        bool isSameAs(const Address& other) const;
        /// Null when none has this address, or when the port alone is known and several have it.
        const resip::NameAddr* findIn(const List& contacts) const;
    };

    resip::NameAddr mOwn;
    std::optional<Address> mSeen;  ///< from where the registrar saw the REGISTER come (RFC 3581)
    List mBound;                   ///< all that the registrar lists
    /// Those of them with our rinstance: an older one may stand beside that in use, until it
    /// expires.
    List mOurs;
};

}  // namespace SipAccount
}  // namespace Orvane
