/*
 * Holds the transports, hands the event loop's calls on to them and sends messages over the one
 * that fits. transmit picks it with choose, finds the local address with sourceFor, lets complete
 * fill what Via and Contact leave open, applies the message's decorator and only then makes the
 * bytes. They go back to the caller, while the transport's key is stored in the destination, so
 * that retransmit can send the same bytes over the same transport.
 */
#include "TransportSelector.h"

#include <algorithm>
#include <optional>

#include "MessageDecorator.h"
#include "base/Log.h"
#include "base/WinCompat.h"
#include "sip/message/SipMessage.h"

namespace resip {
namespace {

/// Local addresses are looked up anew now and then: routes change without a word.
constexpr std::size_t kMostRoutes = 1000;

bool hasEmptyPlaces(const NameAddr& contact) {
    if (contact.isAllContacts() || contact.uri().empty()) return false;
    return contact.uri().host().empty() || contact.uri().hasParam("addTransport");
}

// With an own port of 5070, an empty host without a port gets the own address and 5070; a port of
// 5062 would stay. A URI that has a host keeps its port even if that is 0. On UDP the addTransport
// marker is removed and nothing takes its place.
Uri completed(Uri uri, const Transport& transport, const GenericIPAddress& own) {
    if (uri.host().empty()) {
        uri.setHost(own.addressText());
        if (uri.port() == 0) uri.setPort(own.getPort());
    }
    if (uri.hasParam("addTransport")) {
        uri.removeParam("addTransport");
        if (transport.transport() != TransportType::UDP) {
            uri.setParam("transport", transportParameter(transport.transport()));
        }
    }
    return uri;
}

}  // namespace

// The pointer stays valid as the vector grows, since only the unique_ptrs move. Order counts:
// choose takes the first transport that fits.
Transport* TransportSelector::add(std::unique_ptr<Transport> transport) {
    mTransports.push_back(std::move(transport));
    return mTransports.back().get();
}

void TransportSelector::buildFdSet(FdSet& fds) {
    for (const auto& transport : mTransports) transport->buildFdSet(fds);
}

void TransportSelector::process(FdSet& fds) {
    for (const auto& transport : mTransports) transport->process(fds);
}

std::uint32_t TransportSelector::getTimeTillNextProcessMS() const {
    std::uint32_t wait = 0xFFFFFFFF;
    for (const auto& transport : mTransports) {
        wait = std::min(wait, transport->getTimeTillNextProcessMS());
    }
    return wait;
}

bool TransportSelector::has(TransportType type, IpVersion version) const {
    return std::any_of(mTransports.begin(), mTransports.end(), [&](const auto& transport) {
        return transport->transport() == type && transport->ipVersion() == version &&
               transport->isInUse();
    });
}

void TransportSelector::resetTransports() {
    LOG_AT(Debug, Subsystem::RESIP, "TransportSelector::resetTransports()");
    forgetRoutes();
    // One failure must not keep the other transports from their reset, so the last one is thrown
    // after the loop.
    std::optional<Transport::Exception> failed;
    for (const auto& transport : mTransports) {
        try {
            transport->reset();
        } catch (const Transport::Exception& error) {
            failed = error;
        }
    }
    if (failed) throw *failed;
}

// A transport named by its key is taken even when it is not in use, so that retransmissions stay
// where they began. If none has that key, the first one in use with the same type and IP version
// serves; null if there is none.
Transport* TransportSelector::choose(const Tuple& destination) const {
    for (const auto& transport : mTransports) {
        if (destination.transportKey() == transport->tuple().transportKey()) return transport.get();
    }
    for (const auto& transport : mTransports) {
        if (transport->transport() == destination.getType() &&
            transport->ipVersion() == destination.ipVersion() && transport->isInUse()) {
            return transport.get();
        }
    }
    return nullptr;
}

Tuple TransportSelector::sourceFor(const Transport& transport, const Tuple& destination) {
    Tuple source = transport.tuple();
    if (!source.isAnyAddress()) return source;
    GenericIPAddress host = destination;
    // The local address depends on the host alone, so its ports share one entry.
    host.setPort(0);
    auto route = mRoutes.find(host);
    if (route == mRoutes.end()) {
        // With 1000 hosts stored, the next new one empties the map and becomes its only entry. If
        // the lookup throws, nothing is stored for that host.
        if (mRoutes.size() == kMostRoutes) mRoutes.clear();
        route = mRoutes.emplace(host, WinCompat::determineSourceInterface(destination)).first;
    }
    source = Tuple(route->second, transport.transport());
    source.setPort(transport.port());
    return source;
}

GenericIPAddress TransportSelector::contactAddress(const SipMessage& message, const Tuple& source,
                                                   const Tuple& destination) const {
    // A private address is of no use to a peer outside, so the message's own outside address is
    // preferred, then the selector's, and the source only when neither is known.
    if (!source.isPrivate() || destination.isPrivate()) return source;
    if (message.outsideAddress()) return *message.outsideAddress();
    return mOutsideAddress.value_or(source);
}

void TransportSelector::complete(SipMessage& message, const Transport& transport,
                                 const Tuple& source, const Tuple& destination) const {
    const SipMessage& read = message;
    if (message.isRequest() && !read.header(h_Vias).empty()) {
        Via& via = message.header(h_Vias).front();
        if (via.transport().empty()) via.setTransport(transportName(transport.transport()));
        if (via.sentByHost().empty()) via.setSentBy(source.addressText(), source.getPort());
    }
    if (!message.isWellFormed(h_Contacts)) return;
    const auto& contacts = read.header(h_Contacts);
    // When no contact has anything to fill in, the header is left untouched.
    if (std::none_of(contacts.begin(), contacts.end(), hasEmptyPlaces)) return;
    const GenericIPAddress own = contactAddress(message, source, destination);
    for (NameAddr& contact : message.header(h_Contacts)) {
        if (hasEmptyPlaces(contact)) contact.setUri(completed(contact.uri(), transport, own));
    }
}

TransportSelector::Sent TransportSelector::transmit(SipMessage& message, Tuple& destination,
                                                    const Data& transactionId) {
    // Linux takes the any-address for this very host.
    if (destination.isAnyAddress() || destination.getPort() == 0) {
        return {TransportFailure::NoRoute};
    }
    Transport* const transport = choose(destination);
    if (!transport) return {TransportFailure::NoTransport};
    // Later calls with this tuple then find the same transport through the first loop of choose.
    destination.setTransportKey(transport->tuple().transportKey());
    try {
        const Tuple source = sourceFor(*transport, destination);
        complete(message, *transport, source, destination);
        if (const auto& decorator = message.outboundDecorator()) {
            // It runs after complete, so it sees the filled-in headers, and before toWire, so its
            // changes are sent.
            decorator->clone()->decorateMessage(message, source, destination, {});
        }
        Sent sent{TransportFailure::None, transport, message.toWire(), 0};
        LOG_AT(Stack, Subsystem::RESIP, "to " << destination << "\n" << ForLog(message));
        sent.flowKey = transport->send(destination, sent.bytes, transactionId);
        return sent;
    } catch (const WinCompat::Exception&) {
        return {TransportFailure::NoRoute, transport};
    } catch (const BaseException& error) {
        // A decorator's fault, or text that must not be sent.
        LOG_AT(Err, Subsystem::RESIP, "cannot send " << message << ": " << error);
        return {TransportFailure::General, transport};
    }
}

// The bytes go out as they are, neither completed nor decorated again. The result is 0 when no
// transport fits, and the listener is not told.
std::uint64_t TransportSelector::retransmit(const Tuple& destination, std::string_view bytes,
                                            const Data& transactionId) {
    Transport* const transport = choose(destination);
    return transport ? transport->send(destination, bytes, transactionId) : 0;
}

}  // namespace resip
