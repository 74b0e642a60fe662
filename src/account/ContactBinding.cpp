#include "ContactBinding.h"

namespace Orvane {
namespace SipAccount {

using resip::NameAddr;

const NameAddr* findOwnContactBinding(const ContactList& own, const ContactList& found) {
    for (const NameAddr& mine : own) {
        if (!mine.uri().hasParam("rinstance")) continue;
        for (const NameAddr& contact : found) {
            if (contact.uri().hasParam("rinstance") &&
                contact.uri().param("rinstance") == mine.uri().param("rinstance")) {
                return &contact;
            }
        }
    }
    return nullptr;
}

std::optional<SeenAddress> SeenAddress::in(const resip::SipMessage& response) {
    const resip::Via& via = response.header(resip::h_Vias).front();
    if (via.rport() <= 0) return std::nullopt;
    return SeenAddress{via.received(), via.rport()};
}

bool SeenAddress::isOf(const NameAddr& contact) const {
    return contact.uri().port() == port &&
           (host.empty() || host.equalsNoCase(contact.uri().host()));
}

const NameAddr* SeenAddress::findIn(const ContactList& bound, const ContactList& own) const {
    // An earlier session may have left a binding with the same address, which soon expires.
    if (const NameAddr* const ours = findOwnContactBinding(own, bound)) {
        return isOf(*ours) ? ours : nullptr;
    }
    const NameAddr* match = nullptr;
    for (const NameAddr& contact : bound) {
        if (!isOf(contact)) continue;
        if (!host.empty()) return &contact;
        if (match) return nullptr;
        match = &contact;
    }
    return match;
}

}  // namespace SipAccount
}  // namespace Orvane
