#pragma once

#include <optional>

#include "dns/Nat64Prefix.h"
#include "sip/transport/MessageDecorator.h"

namespace Orvane {
namespace SipAccount {

/// What an account changes in its messages in the moment they are sent. It never changes itself: a
/// new one takes its place when the settings or the network do.
class ZMMessageDecorator final : public resip::MessageDecorator {
public:
    /// For a host that has only IPv6, on its way to servers that know only IPv4: an IPv4 address
    /// stands in where its own would mean nothing to them.
    struct Nat64 {
        resip::Nat64Prefix prefix;
        resip::Data host;
        int port = 0;
    };

    /// `usesAlias` offers the connection of each request for requests to us (RFC 5923).
    explicit ZMMessageDecorator(bool usesAlias, std::optional<Nat64> nat64 = std::nullopt)
        : mUsesAlias(usesAlias), mNat64(std::move(nat64)) {}

    void decorateMessage(resip::SipMessage& message, const resip::Tuple& source,
                         const resip::Tuple& destination, const resip::Data&) override;
    void rollbackMessage(resip::SipMessage&) override {}  // each address gets a copy of its own
    std::unique_ptr<MessageDecorator> clone() const override {
        return std::make_unique<ZMMessageDecorator>(*this);
    }
    bool copyToStackCancels() const override { return true; }
    bool copyToStackFailureAcks() const override { return true; }

private:
    bool goesThroughNat64(const resip::SipMessage& message, const resip::Tuple& source,
                          const resip::Tuple& destination) const;
    void hideOurAddress(resip::SipMessage& request) const;
    void hideTheirAddress(resip::SipMessage& response) const;

    bool mUsesAlias;
    std::optional<Nat64> mNat64;
};

}  // namespace SipAccount
}  // namespace Orvane
