#include "ZMMessageDecorator.h"

#include "base/DnsUtil.h"
#include "sip/message/SipMessage.h"

namespace Orvane {
namespace SipAccount {
namespace {

/// What a server hears of a peer whose address the gateway did not make.
constexpr const char* kUnknownPeer = "192.168.0.2";

}  // namespace

void ZMMessageDecorator::decorateMessage(resip::SipMessage& message, const resip::Tuple& source,
                                         const resip::Tuple& destination, const resip::Data&) {
    if (!message.exists(resip::h_Vias) || message.header(resip::h_Vias).empty()) return;
    if (mUsesAlias && message.isRequest()) {
        message.header(resip::h_Vias).front().setFlag("alias");
    }
    if (!goesThroughNat64(message, source, destination)) return;
    if (message.isRequest()) {
        hideOurAddress(message);
    } else {
        hideTheirAddress(message);
    }
}

bool ZMMessageDecorator::goesThroughNat64(const resip::SipMessage& message,
                                          const resip::Tuple& source,
                                          const resip::Tuple& destination) const {
    const bool isProbe =
        message.method() == resip::OPTIONS && message.exists(resip::h_XConnectivityProbe);
    return mNat64 && !isProbe && !source.isV4() && mNat64->prefix.matches(destination);
}

void ZMMessageDecorator::hideOurAddress(resip::SipMessage& request) const {
    request.header(resip::h_Vias).front().setSentBy(mNat64->host, mNat64->port);
    const bool hasContact =
        request.isWellFormed(resip::h_Contacts) && !request.header(resip::h_Contacts).empty();
    if (request.method() != resip::REGISTER || !hasContact) return;
    resip::NameAddr& contact = request.header(resip::h_Contacts).front();
    resip::Uri uri = contact.uri();
    // Another address is the one that the registrar has seen.
    if (!resip::DnsUtil::isIpv6Text(uri.host())) return;
    uri.setHost(mNat64->host);
    uri.setPort(mNat64->port);
    contact.setUri(uri);
}

void ZMMessageDecorator::hideTheirAddress(resip::SipMessage& response) const {
    resip::Via& via = response.header(resip::h_Vias).front();
    const auto received = resip::GenericIPAddress::parse(via.received());
    if (!received || received->isV4()) return;
    const auto ipv4 = mNat64->prefix.extract(*received);
    via.setReceived(ipv4 ? ipv4->addressText() : kUnknownPeer);
}

}  // namespace SipAccount
}  // namespace Orvane
