#include "ContactBinding.h"

#include <algorithm>

namespace Orvane {
namespace SipAccount {

using resip::NameAddr;

ContactList findOwnContactBindings(const ContactList& own, const ContactList& found) {
    ContactList result;
    for (const NameAddr& contact : found) {
        const bool isOurs = std::any_of(own.begin(), own.end(), [&](const NameAddr& mine) {
            return mine.uri().hasParam("rinstance") && contact.uri().hasParam("rinstance") &&
                   mine.uri().param("rinstance") == contact.uri().param("rinstance");
        });
        if (isOurs) result.push_back(contact);
    }
    return result;
}

std::optional<ContactAddress> ContactAddress::seenBy(const resip::SipMessage& response) {
    const resip::Via& via = response.header(resip::h_Vias).front();
    if (via.rport() <= 0) return std::nullopt;
    return ContactAddress{via.received(), via.rport()};
}

ContactAddress ContactAddress::of(const NameAddr& contact) {
    return {contact.uri().host(), contact.uri().port()};
}

bool ContactAddress::isSameAs(const ContactAddress& other) const {
    return port == other.port && (host.empty() || host.equalsNoCase(other.host));
}

const NameAddr* ContactAddress::findIn(const ContactList& contacts) const {
    const NameAddr* match = nullptr;
    for (const NameAddr& contact : contacts) {
        if (!isSameAs(of(contact))) continue;
        if (!host.empty()) return &contact;
        if (match) return nullptr;
        match = &contact;
    }
    return match;
}

}  // namespace SipAccount
}  // namespace Orvane
