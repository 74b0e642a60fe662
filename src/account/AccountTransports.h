#pragma once

#include <orvane/SipAccountSettings.h>

#include <array>

#include "sip/transaction/DnsResult.h"
#include "sip/transaction/SipStack.h"

namespace Orvane {
namespace SipAccount {

/// The transports of an enabled account: UDP, TCP and TLS, each over IPv4 and IPv6, as far as its
/// settings want them. The stack owns them and must outlive this. On the phone's worker.
class AccountTransports final : public resip::TransportCapabilities {
public:
    /// Over IPv4 and IPv6; 0: none yet.
    using UdpPorts = std::array<int, 2>;

    /// `formerPorts` outlive this: where the system chooses, it is asked for the same ones again.
    AccountTransports(resip::SipStack& stack, UdpPorts& formerPorts)
        : mStack(stack), mFormerPorts(formerPorts) {}

    /// A protocol may lack one IP version. Throws when it can be had over none, and when a
    /// certificate or key is of no use.
    void open(const SipAccountSettings& settings);

    /// Which IP versions requests may take from now on, and which one is tried first.
    void useIpVersion(IpVersion version);
    IpVersion ipVersionInUse() const noexcept { return mVersionInUse; }
    /// Some protocol could take either IP version.
    bool hasChoice() const;
    bool hasIpv6() const;
    bool has(resip::TransportType type, resip::IpVersion version) const override;
    bool preferIpv6() const override { return mStack.preferIpv6(); }

    /// Servers see this one from the next connection on. Throws when it is of no use.
    void setCertificate(const SipAccountSettings& settings);
    /// The next requests open new connections.
    void closeConnections();

    /// From now on `transport` sends from this local address alone; "" lifts that. Throws
    /// Transport::Exception when there is no such address. Does nothing to a foreign transport.
    void bindToAddress(const resip::Transport* transport, const resip::Data& address);

    /// Null when there is none.
    resip::Transport* find(resip::TransportType type, resip::IpVersion version) const;
    /// `transport` if it is one of these, else null.
    resip::Transport* find(const resip::Transport* transport) const;

private:
    using Pair = std::array<resip::Transport*, 2>;  ///< IPv4, IPv6

    void open(resip::TransportType type, const SipAccountSettings& settings);
    resip::Transport* create(resip::TransportType type, resip::IpVersion version,
                             const SipAccountSettings& settings);
    resip::Transport* createWhereItWas(resip::IpVersion version,
                                       const resip::TransportOptions& options);

    resip::SipStack& mStack;
    UdpPorts& mFormerPorts;
    std::array<Pair, 3> mTransports{};
    IpVersion mVersionInUse = IpVersion_Auto;
};

bool wants(resip::IpVersion version, IpVersion setting);
SipAccountTransportType toSipAccountTransportType(resip::TransportType type);
/// SipAccountTransport_Auto and others give UNKNOWN: no choice.
resip::TransportType toTransportType(unsigned sipAccountTransportType);

}  // namespace SipAccount
}  // namespace Orvane
