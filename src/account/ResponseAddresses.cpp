/*
 * Fills in, for people to read, the status of a response and the two ends it travelled between.
 * Small helpers each turn one source into text, or into "" when it has nothing to offer, and
 * fillResponseAddresses lets firstOf pick the first that is not empty.
 */
#include "ResponseAddresses.h"

#include "sip/message/HostPort.h"

namespace Orvane {
namespace SipAccount {

using resip::Data;
using resip::SipMessage;

namespace {

constexpr std::string_view kAnyAddress = "0.0.0.0";

/// "" when the host is none.
Data textOf(std::string_view host, int port) {
    // A placeholder address would tell the reader nothing, and as "" it lets the next source have
    // its turn.
    if (host.empty() || host == kAnyAddress) return {};
    return resip::withBrackets(host) + ":" + std::to_string(port);
}

Data textOf(const resip::Tuple& address) {
    return address.isAnyAddress() ? Data() : textOf(address.addressText(), address.getPort());
}

Data contactOf(const SipMessage& message) {
    if (!message.isWellFormed(resip::h_Contacts)) return {};
    const auto& contacts = message.header(resip::h_Contacts);
    return contacts.empty() ? Data() : contacts.front().uri().getAOR(true);
}

Data senderOf(const SipMessage& message) {
    // front() needs at least one Via that could be parsed.
    if (!message.isWellFormed(resip::h_Vias) || message.header(resip::h_Vias).empty()) return {};
    const resip::Via& via = message.header(resip::h_Vias).front();
    return textOf(via.sentByHost(), via.sentByPort());
}

Data firstOf(std::initializer_list<Data> texts) {
    for (const Data& text : texts) {
        if (!text.empty()) return text;
    }
    return {};
}

}  // namespace

void fillResponseAddresses(const SipMessage& request, const SipMessage& response,
                           ResponseAddresses& addresses) {
    const auto& status = response.header(resip::h_StatusLine);
    addresses.statusCode = status.statusCode();
    addresses.reason = status.reason();
    // From best to last resort: the Contact of the response, its source address, the target the
    // request was forced to, and the To address.
    addresses.remote = firstOf({contactOf(response), textOf(response.getSource()),
                                textOf(request.forceTuple().value_or(resip::Tuple())),
                                request.header(resip::h_To).uri().getAOR(true)});
    // The Via of the response comes first, since it repeats what our request carried when it was
    // sent; the From address is the last resort.
    addresses.local = firstOf({senderOf(response), contactOf(request), senderOf(request),
                               request.header(resip::h_From).uri().getAOR(true)});
}

}  // namespace SipAccount
}  // namespace Orvane
