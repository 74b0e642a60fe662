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

const NameAddr* SeenAddress::findIn(const ContactList& contacts) const {
    const NameAddr* match = nullptr;
    for (const NameAddr& contact : contacts) {
        if (contact.uri().port() != port) continue;
        if (host.empty()) {
            if (match) return nullptr;
            match = &contact;
        } else if (host.equalsNoCase(contact.uri().host())) {
            return &contact;
        }
    }
    return match;
}

}  // namespace SipAccount
}  // namespace Orvane
