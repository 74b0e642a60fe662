/*
 * Opens the account's SIP transports in the stack, one for each protocol and IP version wanted,
 * and later switches, rebinds or looks them up. Opening takes the protocols in turn, checks the
 * source address, works out a range of ports and tries one after another until the stack accepts
 * one. The resulting pointers go into a table with a row per protocol, IPv4 before IPv6, which the
 * later calls walk or index. An entry is null where a version was not wanted or could not be had,
 * so it is tested before use.
 */
#include "AccountTransports.h"

#include <orvane/IpHelpers.h>

#include <algorithm>

#include "SipAccountHandlerInternal.h"
#include "base/LogSubsystem.h"
#include "base/Random.h"

namespace Orvane {
namespace SipAccount {

using resip::Transport;
using resip::TransportType;

namespace {

constexpr int kFirstDynamicPort = 49152;
constexpr int kDynamicPorts = 65536 - kFirstDynamicPort;
constexpr int kDynamicTries = 100;

/// Where to look for a port that is free.
struct Ports {
    // May be above `last`, and the search then runs downwards; both ends are tried. 0 means that
    // there is no search.
    int first;
    int last;
};

/// `udp` is the account's own with the same IP version, if it has one.
Ports portsFor(TransportType type, const SipAccountSettings& settings, const Transport* udp) {
    // Both settings are capped at the highest port number there is; 0 or less counts as not set.
    const int least = std::min(settings.minSipPort, 65535);
    const int most = std::min(settings.maxSipPort, 65535);
    // 5060 and 5070 give just that range. A maximum that is unset or below the minimum is dropped:
    // 5060 and 0 give 5060 to 65535.
    if (least > 0) return {least, most >= least ? most : 65535};
    // With a maximum alone the search counts down from it: 5070, 5069 and so on to 1.
    if (most > 0) return {most, 1};
    if (type == TransportType::UDP) return {0, 0};  // the system's choice
    // RFC 3261 18.2.1: what is too large for UDP comes over TCP, to the port that is known for UDP.
    const int first = type == TransportType::TCP && udp
                          ? udp->port()
                          : kFirstDynamicPort + resip::Random::getRandom() % kDynamicPorts;
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::createTransport(): assigning port " << first << " for binding");
    // With UDP at 50000, TCP gets 50000 to 50100. Near the top the range is cut: 65500 leaves
    // 65500 to 65535.
    return {first, std::min(first + kDynamicTries, 65535)};
}

// The text "none" stands for no certificate, and a certificate without its private key cannot
// serve TLS.
bool hasCertificate(const SipAccountSettings& settings) {
    return settings.userCertificatePEM != "none" && !settings.userPrivateKeyPEM.empty();
}

}  // namespace

// Both automatic settings want either version. A value other than the four named here wants
// neither, which makes opening fail.
bool wants(resip::IpVersion version, IpVersion setting) {
    if (setting == IpVersion_Auto || setting == IpVersion_Auto_PreferV6) return true;
    return setting == (version == resip::IpVersion::V4 ? IpVersion_V4 : IpVersion_V6);
}

SipAccountTransportType toSipAccountTransportType(TransportType type) {
    switch (type) {
        case TransportType::UDP:
            return SipAccountTransport_UDP;
        case TransportType::TCP:
            return SipAccountTransport_TCP;
        case TransportType::TLS:
            return SipAccountTransport_TLS;
        default:
            return SipAccountTransport_Unknown;
    }
}

TransportType toTransportType(unsigned sipAccountTransportType) {
    switch (sipAccountTransportType) {
        case SipAccountTransport_UDP:
            return TransportType::UDP;
        case SipAccountTransport_TCP:
            return TransportType::TCP;
        case SipAccountTransport_TLS:
            return TransportType::TLS;
        default:
            return TransportType::UNKNOWN;
    }
}

void AccountTransports::open(const SipAccountSettings& settings) {
    if (settings.tunnelConfig.useTunnel)
        throw Transport::Exception("there is no transport for tunnels");
    // UDP must come first: TCP takes over the port of the UDP transport that is already in the
    // table.
    for (const auto type : {TransportType::UDP, TransportType::TCP, TransportType::TLS}) {
        if (type == TransportType::TLS && settings.excludeEncryptedTransports) continue;
        if (settings.sipTransportType == SipAccountTransport_Auto ||
            settings.sipTransportType == toSipAccountTransportType(type)) {
            open(type, settings);
        }
    }
    // Comes last because it marks the transports that exist by now as in use or not.
    useIpVersion(settings.ipVersion);
}

void AccountTransports::open(TransportType type, const SipAccountSettings& settings) {
    // The row is the enum value less one, so UDP, TCP and TLS need the values 1 to 3 to fit the
    // three rows.
    Pair& pair = mTransports[static_cast<std::size_t>(type) - 1];
    // This text is reported only if the loop skips both versions. A failure replaces it, and after
    // two failures the one of IPv6 is told.
    resip::Data reason =
        "ipVersion " + resip::Data(static_cast<int>(settings.ipVersion)) + " is none";
    for (const auto version : {resip::IpVersion::V4, resip::IpVersion::V6}) {
        if (!wants(version, settings.ipVersion)) continue;
        // A Transport::Exception costs only this IP version, and the loop goes on. Any other
        // exception ends the opening at once.
        try {
            pair[static_cast<std::size_t>(version)] = create(type, version, settings);
        } catch (const Transport::Exception& error) {
            reason = error.message();
            LOG_AT(Err, LogSubsystem::SIP_ACCOUNT,
                   "SipAccountImpl::enableTransports(): Error creating "
                       << type << " transports: "
                       << (version == resip::IpVersion::V4 ? "IPv4: " : "IPv6: ") << reason);
        }
    }
    if (!pair[0] && !pair[1]) {
        throw Transport::Exception("Error creating " + resip::Data(transportName(type)) +
                                   " transports: " + reason);
    }
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::enableTransports(): " << type << " transports created: IPv4: "
                                                  << pair[0] << " IPv6: " << pair[1]);
}

Transport* AccountTransports::create(TransportType type, resip::IpVersion version,
                                     const SipAccountSettings& settings) {
    const char* const versionName = version == resip::IpVersion::V4 ? "V4" : "V6";
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::createTransport Transport: "
               << type << " IP: " << versionName << " Source Address: " << settings.sourceAddress);
    resip::TransportOptions options;
    options.interfaceText = settings.sourceAddress.view();
    if (!options.interfaceText.empty()) {
        const auto address = resip::GenericIPAddress::parse(options.interfaceText);
        if (!address || !IpHelpers::isAvailableIpAddress(settings.sourceAddress)) {
            throw Transport::Exception("sourceAddress " + options.interfaceText + " not available");
        }
        // An address has one IP version. Under an automatic setting the transport of the other
        // version therefore fails here, and the account goes on with the one that fits.
        if (address->ipVersion() != version) {
            throw Transport::Exception("sourceAddress " + options.interfaceText +
                                       " does not match " + versionName + " ip version");
        }
    }
    options.tlsDomain = settings.domain.view();
    if (type == TransportType::TLS) {
        // Accepting TLS connections takes a certificate of our own, so without one this is off
        // unless the settings force it. UDP and TCP keep the default.
        options.listen = settings.forceListenSocket || hasCertificate(settings);
        options.certificatePem = settings.userCertificatePEM.view();
        options.privateKeyPem = settings.userPrivateKeyPEM.view();
    }
    const auto [first, last] = portsFor(type, settings, find(TransportType::UDP, version));
    // This is UDP without port settings.
    if (first == 0) return createWhereItWas(version, options);
    const int step = first <= last ? 1 : -1;
    resip::Data reason;
    // The end is one step past `last`, so that `last` is tried too: counting down from 5070 stops
    // at 0, which is not passed on. Each Transport::Exception leads to the next port, whatever its
    // cause, and the latest message is kept.
    for (int port = first; port != last + step; port += step) {
        try {
            return mStack.addTransport(type, port, version, options);
        } catch (const Transport::Exception& error) {
            reason = error.message();
            LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
                   "SipAccountImpl::createTransport port " << port << ": " << reason);
        }
    }
    const bool isChosen = settings.minSipPort > 0 || settings.maxSipPort > 0;
    if (!isChosen) throw Transport::Exception(reason);
    throw Transport::Exception("minSipPort and maxSipPort leave the ports from " +
                               resip::Data(first) + " to " + resip::Data(last) +
                               ", and none can be had: " + reason);
}

/// Who called or wrote while there was no network goes on trying at the port that he knows.
Transport* AccountTransports::createWhereItWas(resip::IpVersion version,
                                               const resip::TransportOptions& options) {
    // A reference, so the lambda sees a change made below and the port is still known at the next
    // opening. 0 lets the system choose.
    int& port = mFormerPorts[static_cast<std::size_t>(version)];
    const auto create = [&] {
        Transport* const transport =
            mStack.addTransport(TransportType::UDP, port, version, options);
        // After asking for 0 this is the port that the system picked.
        port = transport->port();
        return transport;
    };
    try {
        return create();
    } catch (const Transport::Exception&) {
        // With 0 the system had a free choice already, so a second try would be the same. With a
        // former port, say 50000, the second try asks for 0 and stores what it gets.
        if (port == 0) throw;
        port = 0;  // another program has it now
        return create();
    }
}

// Nothing is opened or closed here: transports of the other version are only marked as not in use
// and can come back later. A version that was never opened has no entry, so going from IPv4 alone
// to IPv6 leaves no transport in use.
void AccountTransports::useIpVersion(IpVersion version) {
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT,
           "SipAccountImpl::updateTransportStatus(): Current IP Version is " << version);
    mVersionInUse = version;
    mStack.setPreferIpv6(version == IpVersion_V6 || version == IpVersion_Auto_PreferV6);
    for (const Pair& pair : mTransports) {
        if (pair[0]) mStack.setTransportInUse(pair[0], wants(resip::IpVersion::V4, version));
        if (pair[1]) mStack.setTransportInUse(pair[1], wants(resip::IpVersion::V6, version));
    }
}

// Both versions must be in use within one protocol: IPv4 over UDP and IPv6 over TCP are no choice.
bool AccountTransports::hasChoice() const {
    return std::any_of(mTransports.begin(), mTransports.end(), [](const Pair& pair) {
        return pair[0] && pair[1] && pair[0]->isInUse() && pair[1]->isInUse();
    });
}

bool AccountTransports::has(TransportType type, resip::IpVersion version) const {
    const Transport* const transport = find(type, version);
    return transport && transport->isInUse();
}

// Counts transports that exist, even those that are not in use at the moment, unlike `has`.
bool AccountTransports::hasIpv6() const {
    return std::any_of(mTransports.begin(), mTransports.end(),
                       [](const Pair& pair) { return pair[1]; });
}

// Goes to the transports of every protocol, not just TLS. An exception ends the loop, and the
// transports after it are not reached.
void AccountTransports::setCertificate(const SipAccountSettings& settings) {
    resip::TransportOptions options;
    options.certificatePem = settings.userCertificatePEM.view();
    options.privateKeyPem = settings.userPrivateKeyPEM.view();
    for (const Pair& pair : mTransports) {
        for (Transport* transport : pair) {
            if (transport) transport->setCertificate(options);
        }
    }
}

void AccountTransports::closeConnections() {
    LOG_AT(Debug, LogSubsystem::SIP_ACCOUNT, "closeTransportConnections");
    for (const Pair& pair : mTransports) {
        for (Transport* transport : pair) {
            if (transport) mStack.closeConnections(transport);
        }
    }
}

void AccountTransports::bindToAddress(const Transport* transport, const resip::Data& address) {
    Transport* const own = find(transport);
    if (!own) return;
    // If this throws, the reset below does not happen.
    mStack.bindToAddress(own, address);
    own->reset();
}

// UNKNOWN has no row, so it must be turned away before the index is formed. Other types than UDP,
// TCP and TLS must not be passed.
Transport* AccountTransports::find(TransportType type, resip::IpVersion version) const {
    if (type == TransportType::UNKNOWN) return nullptr;
    return mTransports[static_cast<std::size_t>(type) - 1][static_cast<std::size_t>(version)];
}

// Compares pointers only and gives back our own one, through which a caller with a const pointer
// can change the transport. Null finds nothing.
Transport* AccountTransports::find(const Transport* transport) const {
    for (const Pair& pair : mTransports) {
        for (Transport* own : pair) {
            if (own && own == transport) return own;
        }
    }
    return nullptr;
}

}  // namespace SipAccount
}  // namespace Orvane
