#pragma once

#include "GenericIPAddress.h"
#include "TransportType.h"

namespace resip {

/// One end of SIP traffic: an address, how it is spoken to, and over which flow.
class Tuple : public GenericIPAddress {
public:
    /// Any IPv4 address, port 0, unknown transport.
    Tuple() = default;
    explicit Tuple(const GenericIPAddress& address, TransportType type = TransportType::UNKNOWN)
        : GenericIPAddress(address), mType(type) {}
    /// A text that is no address, "" too, gives the any-address: good to bind to, never to send to.
    Tuple(std::string_view address, int port, TransportType type = TransportType::UNKNOWN)
        : Tuple(parse(address, port).value_or(GenericIPAddress(in_addr{}, port)), type) {}

    TransportType getType() const noexcept { return mType; }
    void setType(TransportType type) noexcept { mType = type; }

    /// The name that was asked for and that a TLS certificate must carry.
    const Data& targetDomain() const noexcept { return mTargetDomain; }
    void setTargetDomain(Data domain) noexcept { mTargetDomain = std::move(domain); }

    /// The connection, never used twice in a process, and the transport it belongs to. 0: any.
    std::uint64_t flowKey() const noexcept { return mFlowKey; }
    void setFlowKey(std::uint64_t key) noexcept { mFlowKey = key; }
    std::uint64_t transportKey() const noexcept { return mTransportKey; }
    void setTransportKey(std::uint64_t key) noexcept { mTransportKey = key; }

    /// Address, port and type alone.
    friend std::strong_ordering operator<=>(const Tuple& a, const Tuple& b) noexcept {
        const GenericIPAddress& address = a;
        const auto order = address <=> static_cast<const GenericIPAddress&>(b);
        return order != 0 ? order : a.mType <=> b.mType;
    }
    friend bool operator==(const Tuple& a, const Tuple& b) noexcept { return a <=> b == 0; }

private:
    TransportType mType = TransportType::UNKNOWN;
    std::uint64_t mFlowKey = 0;
    std::uint64_t mTransportKey = 0;
    Data mTargetDomain;
};

/// UDP 192.0.2.1:5060
std::ostream& operator<<(std::ostream& out, const Tuple& tuple);

}  // namespace resip
