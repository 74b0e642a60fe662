/*
 * Works out addresses for a SIP account: its own, the sender of a message, and the one meant by a
 * typed text. It also lets the application add headers to a message. Senders are taken from the
 * asserted identity if the account's server vouches for it, else from From. Typed text goes
 * through the application's transformer first and is then read as it stands. Unreadable text gives
 * false, and failures while adding headers go to fireError.
 */
#include "Account.h"

#include <orvane/AddressTransformer.h>

#include <algorithm>

#include "base/LogSubsystem.h"
#include "phone/PhoneInterface.h"
#include "sip/message/SipHelpers.h"
#include "sip/message/SipMessage.h"

namespace Orvane {
namespace SipAccount {
namespace {

/// What the application makes of the text; nothing when it is no address to it.
std::optional<orv::string> transformed(AddressTransformer* transformer, const orv::string& typed,
                                       const AddressTransformContext& context) {
    orv::string whole;
    // Zero means success. What the transformer throws is caught in readTarget, not here.
    if (!transformer || transformer->transform(typed, context, whole) != 0) return std::nullopt;
    return whole;
}

/// A name with its URI.
bool parseNamed(const orv::string& text, resip::NameAddr& address) {
    try {
        resip::NameAddr read(text.view());
        if (read.isAllContacts() || read.uri().host().empty()) return false;
        read.setDisplayName(read.displayName());  // in quotes: people type umlauts without them
        // Assigned only after all checks, so a failed attempt leaves the caller's address as it
        // was.
        address = read;
        return true;
    } catch (const resip::ParseException&) {
        return false;
    }
}

}  // namespace

orv::string Account::address() const {
    const SipAccountSettings& settings = getSettings();
    // Without a domain, user 100 becomes "sip:100@unknown".
    return "sip:" + std::string(settings.username) + "@" +
           (settings.domain.empty() ? "unknown" : std::string(settings.domain));
}

bool Account::hasDirectPeers() const {
    return !getSettings().useRegistrar && getSettings().outboundProxy.empty();
}

bool Account::isFromServer(const resip::SipMessage& message) const {
    // Goes by where the message came from, since any sender can write what it likes into the
    // headers.
    return message.getSource() == server();
}

// The result points into `message` and must not outlive it.
const resip::NameAddr* Account::assertedIdentity(const resip::SipMessage& message) const {
    if (!getSettings().preferPAssertedIdentity || !isFromServer(message) ||
        !message.isWellFormed(resip::h_PAssertedIdentities)) {
        return nullptr;
    }
    // RFC 3325 9.1: there may be two, a SIP address and a number, and one of them names the person.
    const auto& identities = message.header(resip::h_PAssertedIdentities);
    // Given a bare number first and then an address named "Sales", the second is taken; if neither
    // has a name, the first.
    const auto named = std::find_if(identities.begin(), identities.end(),
                                    [](const auto& one) { return !one.displayName().empty(); });
    if (named != identities.end()) return &*named;
    return identities.empty() ? nullptr : &identities.front();
}

// Returns a copy, which may outlive the message.
resip::NameAddr Account::senderOf(const resip::SipMessage& message) const {
    const resip::NameAddr* const asserted = assertedIdentity(message);
    return asserted ? *asserted : message.header(resip::h_From);
}

bool Account::readAddress(const orv::string& text, resip::NameAddr& address) {
    if (text == "*" || text == "<>") return false;  // what REGISTER and a 3xx say for nobody
    // A URI comes first: read as a name, it would lose its parameters.
    return SipHelpers::parseNameAddr(text, address) || parseNamed(text, address);
}

bool Account::readTarget(const orv::string& typed, int usage, resip::NameAddr& address) const {
    // Checked before the transformer is asked, so it never sees these two.
    if (typed == "*" || typed == "<>") return false;
    try {
        const auto whole =
            transformed(phone()->getAddressTransformer(), typed, {usage, getSettings().domain});
        // The transformer's answer is read only as a URI. If there is none or it does not parse,
        // the typed text gets its turn.
        return (whole && SipHelpers::parseNameAddr(*whole, address)) || readAddress(typed, address);
    } catch (const std::exception& error) {
        LOG_AT(Err, LogSubsystem::SIP_ACCOUNT, "the address transformer threw " << error.what());
        return false;
    }
}

void Account::adorn(resip::SipMessage& message, const Adornment& adornment) {
    if (!adornment) return;
    // Shared by all accounts, hence atomic; the first message gets 1.
    static std::atomic<unsigned> count{0};
    SipAccountAdornmentEvent event;
    event.messageId = ++count;
    if (message.isRequest()) {
        event.method = message.header(resip::h_RequestLine).methodText();
        event.target = message.header(resip::h_To).uri().getAOR(true);
    } else {
        event.responseCode = message.header(resip::h_StatusLine).statusCode();
    }
    // Taken before the loop below, so the handler sees the message without the headers it is about
    // to add.
    event.message = message.toWire();
    const auto kept = adornment;  // it may remove itself
    try {
        kept(event);
    } catch (const std::exception& error) {
        // The message is still adorned: headers that the handler added before it threw are set
        // below.
        fireError(std::string("the adornment handler failed: ") + error.what());
    }
    for (const auto& [name, value] : event.headers) {
        // Inside the loop, so that one invalid header is reported and the others are still set.
        try {
            SipHelpers::setHeader(message, name, value);
        } catch (const resip::ParseException& error) {
            fireError("invalid header " + name + ": " + error.message());
        }
    }
}

}  // namespace SipAccount
}  // namespace Orvane
