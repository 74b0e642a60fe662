/*
 * Works out from the response to a REGISTER how our contact looks from outside. The constructor
 * gathers four things: the contact as it was sent, the bindings the registrar lists, those among
 * them that are ours, and the address from which the registrar saw us. The other methods only read
 * these: correction gives a better contact to register, leftBehind the outdated bindings of ours,
 * and accepted the binding that is in force.
 */
#include "ContactBinding.h"

#include "base/LogSubsystem.h"

namespace Orvane {
namespace SipAccount {

using resip::NameAddr;

namespace {

/// As the registrar got it.
NameAddr completed(NameAddr contact, const resip::Via& via) {
    // An empty contact means that none was registered, and must not get a host from the Via.
    if (contact.uri().empty()) return contact;
    resip::Uri uri = contact.uri();
    uri.removeParam("addTransport");
    // Without a host of its own the contact went out with the address the stack chose, and the
    // topmost Via, which comes back in the response, shows the same one.
    if (uri.host().empty()) {
        uri.setHost(via.sentByHost());
        uri.setPort(via.sentByPort());
    }
    contact.setUri(uri);
    return contact;
}

ContactBinding::List findOwnContactBinding(const NameAddr& own, const ContactBinding::List& found) {
    ContactBinding::List result;
    if (!own.uri().hasParam("rinstance")) return result;
    for (const NameAddr& contact : found) {
        if (contact.uri().hasParam("rinstance") &&
            contact.uri().param("rinstance") == own.uri().param("rinstance")) {
            result.push_back(contact);
        }
    }
    return result;
}

}  // namespace

ContactBinding::ContactBinding(const resip::SipMessage& response, const NameAddr& own,
                               const SipAccountSettings& settings)
    : mOwn(completed(own, response.header(resip::h_Vias).front())) {
    // Another device may have bound what nobody can read.
    if (response.isWellFormed(resip::h_Contacts)) {
        mBound = response.header(resip::h_Contacts);
    } else {
        // Goes on as if the registrar had listed our contact alone.
        mBound.push_back(mOwn);
    }
    if (settings.useRinstance) mOurs = findOwnContactBinding(mOwn, mBound);

    const resip::Via& via = response.header(resip::h_Vias).front();
    const bool isAddress =
        via.received().empty() || resip::GenericIPAddress::parse(via.received()).has_value();
    // A received value that is not an IP address is not used, and neither is a response without a
    // usable rport. mSeen then stays unset, and correction finds nothing to change.
    if (via.rport() <= 0 || !isAddress) return;
    if (settings.useRport) {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               (via.received().empty()
                    ? "useRport enabled but response includes only the rport parameter"
                    : "useRport enabled and response includes received and rport parameters"));
        // The host is "" when only rport came; such an address is compared by its port alone.
        mSeen = Address{via.received(), via.rport()};
    } else {
        LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT,
               "useRport disabled, but received rport param anyways; ignoring");
    }
}

std::optional<NameAddr> ContactBinding::correction() const {
    const Address known = Address::of(mOwn);
    // If we registered port 5060 and the registrar saw port 40112, the two differ and the search
    // goes on. With equal ports and no received address they count as the same.
    if (!mSeen || mOwn.uri().empty() || mSeen->isSameAs(known)) return std::nullopt;
    // Bindings with our rinstance are the better evidence; without any, all that are listed have
    // to do.
    const List& candidates = mOurs.empty() ? mBound : mOurs;
    // Some registrars put it right themselves. Otherwise the right one is of an earlier time, and
    // would expire.
    if (!known.findIn(candidates) && mSeen->findIn(candidates)) return std::nullopt;

    NameAddr contact = mOwn;
    resip::Uri uri = contact.uri();
    // When only the port was seen, our own host stays and just the port is replaced.
    if (!mSeen->host.empty()) uri.setHost(mSeen->host);
    uri.setPort(mSeen->port);
    contact.setUri(uri);
    return contact;
}

ContactBinding::List ContactBinding::leftBehind() const {
    List result;
    bool isListed = false;
    for (const NameAddr& contact : mOurs) {
        const Address address = Address::of(contact);
        // mSeen stands on the left because isSameAs lets only the left side leave its host open.
        const bool isPresent =
            address.isSameAs(Address::of(mOwn)) || (mSeen && mSeen->isSameAs(address));
        // Takes the URI alone, without the parameters the registrar put on the binding, such as
        // its expiry.
        if (!isPresent) result.push_back(NameAddr(contact.uri()));
        isListed |= isPresent;
    }
    // Otherwise one of them may be the present one, as a border controller writes it.
    return isListed ? result : List();
}

// Tries the surest sign first: the address the registrar saw, then a sole binding if it is over
// TCP, then our own address among our bindings, and at last the first of ours. Empty when none of
// these applies.
NameAddr ContactBinding::accepted() const {
    if (mSeen) {
        if (const auto* const match = mSeen->findIn(mOurs.empty() ? mBound : mOurs)) return *match;
    }
    if (mBound.size() == 1 && resip::toTransportType(mBound.front().uri().param("transport")) ==
                                  resip::TransportType::TCP) {
        LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
               "Matching contact binding based on TCP transport as response contains only one "
               "contact binding");
        return mBound.front();
    }
    if (mOurs.empty()) return {};
    const auto* const match = Address::of(mOwn).findIn(mOurs);
    return match ? *match : mOurs.front();
}

ContactBinding::Address ContactBinding::Address::of(const NameAddr& contact) {
    return {contact.uri().host(), contact.uri().port()};
}

// Not symmetric: an empty host here matches every host with the same port, but an empty host in
// `other` does not.
bool ContactBinding::Address::isSameAs(const Address& other) const {
    return port == other.port && (host.empty() || host.equalsNoCase(other.host));
}

const NameAddr* ContactBinding::Address::findIn(const List& contacts) const {
    const NameAddr* match = nullptr;
    for (const NameAddr& contact : contacts) {
        if (!isSameAs(of(contact))) continue;
        // A full address is settled by its first match. With the port alone the search must go on,
        // as a second contact on port 5060, say, would leave open which one is meant.
        if (!host.empty()) return &contact;
        if (match) {
            LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
                   "Found binding matching the rport: "
                       << port << " but could not isolate to a single contact");
            return nullptr;
        }
        match = &contact;
    }
    return match;
}

}  // namespace SipAccount
}  // namespace Orvane
