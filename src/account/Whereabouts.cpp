#include "Whereabouts.h"

#include <algorithm>
#include <ostream>

#include "sip/message/SipMessage.h"

namespace Orvane {
namespace SipAccount {

std::ostream& operator<<(std::ostream& out, Continuity continuity) {
    switch (continuity) {
        case Continuity::Unbroken:
            return out << "Unbroken";
        case Continuity::WasAway:
            return out << "WasAway";
        case Continuity::HasMoved:
            return out << "HasMoved";
    }
    return out << "Unknown!";
}

bool isDisguised(const resip::SipMessage& response) {
    if (!response.isWellFormed(resip::h_Vias) || response.header(resip::h_Vias).empty()) {
        return false;
    }
    const auto seen =
        resip::GenericIPAddress::parse(response.header(resip::h_Vias).front().received());
    return seen && seen->isPrivate() && !response.getSource().isPrivate();
}

void Whereabouts::onNetworkChange(const NetworkChangeEvent& event) {
    const auto isOurs = [this](const orv::string& address) {
        return address.view() == mLocalAddress;
    };
    const auto& up = event.interfacesUp;
    const auto& down = event.interfacesDown;
    // Without any address the event says that something has happened, and not what.
    const bool isAboutUs = (up.empty() && down.empty()) ||
                           std::any_of(up.begin(), up.end(), isOurs) ||
                           std::any_of(down.begin(), down.end(), isOurs);
    if (isAboutUs) loseTouch();
}

Continuity Whereabouts::settle(const resip::Tuple& server, const resip::NameAddr& contact,
                               const resip::Data& localAddress, const Contacts& left) {
    const bool isFirst = mLocalAddress.empty();
    const bool isContactKnown = !contact.uri().empty() && !mContact.uri().empty();
    const bool hasLeft = hasJustLeft(left);
    const bool hasMoved = !isFirst && (hasLeft || localAddress != mLocalAddress ||
                                       (isContactKnown && !(contact.uri() == mContact.uri())));
    // Another server knows nothing of what the last one kept.
    const bool wasAway = mIsOutOfTouch || (!isFirst && !(server == mServer));
    mServer = server;
    mContact = contact;
    mLocalAddress = localAddress;
    mIsOutOfTouch = false;
    return hasMoved ? Continuity::HasMoved : wasAway ? Continuity::WasAway : Continuity::Unbroken;
}

bool Whereabouts::hasJustLeft(const Contacts& left) {
    const auto isNews = [this](const resip::NameAddr& contact) {
        return std::none_of(mLeft.begin(), mLeft.end(), [&](const resip::NameAddr& known) {
            return known.uri() == contact.uri();
        });
    };
    if (std::none_of(left.begin(), left.end(), isNews)) return false;
    mLeft = left;
    return true;
}

}  // namespace SipAccount
}  // namespace Orvane
