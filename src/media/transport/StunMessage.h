#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "StunTuple.h"

namespace reTurn {

/// One STUN or TURN message (RFC 8489, 8656, 8445), kept as it stands on the wire. A value.
///
/// Built: the constructor, then `add` for each attribute, then `encode`. Received: `parse`.
class StunMessage {
public:
    /// Who asks and answers, for SOFTWARE.
    static constexpr std::string_view kSoftware = "Orvane Async Client 0.3 - RFC5389/turn-12   ";

    enum Class : std::uint16_t {
        Request = 0x0000,
        Indication = 0x0010,
        Success = 0x0100,
        Error = 0x0110
    };
    enum Method : std::uint16_t {
        Binding = 1,
        Allocate = 3,
        Refresh = 4,
        Send = 6,
        DataIndication = 7,
        CreatePermission = 8,
        ChannelBind = 9
    };
    enum Attribute : std::uint16_t {
        MappedAddress = 0x0001,
        Username = 0x0006,
        MessageIntegrity = 0x0008,
        ErrorCode = 0x0009,
        UnknownAttributes = 0x000A,
        ChannelNumber = 0x000C,
        Lifetime = 0x000D,
        Bandwidth = 0x0010,
        XorPeerAddress = 0x0012,
        TurnData = 0x0013,
        Realm = 0x0014,
        Nonce = 0x0015,
        XorRelayedAddress = 0x0016,
        RequestedAddressFamily = 0x0017,
        EvenPort = 0x0018,
        RequestedTransport = 0x0019,
        XorMappedAddress = 0x0020,
        ReservationToken = 0x0022,
        Priority = 0x0024,
        UseCandidate = 0x0025,
        OldXorMappedAddress = 0x8020,  ///< before it had a number of its own
        Software = 0x8022,
        Fingerprint = 0x8028,
        IceControlled = 0x8029,
        IceControlling = 0x802A,
    };
    /// The magic cookie and 12 random bytes.
    using TransactionId = std::array<std::uint8_t, 16>;

    /// With a new transaction id.
    StunMessage(Class stunClass, Method method);
    /// An answer to `request`.
    StunMessage(Class stunClass, const StunMessage& request);
    /// Nothing when the bytes are no STUN message, or their fingerprint is wrong.
    static std::optional<StunMessage> parse(std::span<const std::uint8_t> bytes);

    Class getClass() const;
    /// Any number of 12 bits: compare it with the methods above.
    std::uint16_t getMethod() const;
    TransactionId id() const;
    /// For log lines, and as the name of a Binding request.
    resip::Data idText() const;
    void renewId();

    // ---- Attributes. XOR addresses go in and out as plain ones. A value that is not there, or of
    // the wrong length, reads as nothing.

    void add(Attribute type, std::string_view value);
    void addNumber(Attribute type, std::uint32_t value);
    void addNumber64(Attribute type, std::uint64_t value);
    void addAddress(Attribute type, const resip::GenericIPAddress& address);
    void addError(unsigned code, std::string_view reason);

    bool has(Attribute type) const { return find(type).has_value(); }
    /// The view lives as long as the message stays as it is.
    std::optional<std::string_view> find(Attribute type) const;
    std::optional<std::uint32_t> number(Attribute type) const;
    std::optional<std::uint64_t> number64(Attribute type) const;
    std::optional<resip::GenericIPAddress> address(Attribute type) const;
    /// 401, 438 ...
    std::optional<unsigned> errorCode() const;
    /// Attributes that must be understood, and are not.
    std::vector<std::uint16_t> unknownAttributes() const;

    // ---- Integrity

    /// With MESSAGE-INTEGRITY unless `key` is empty, and with FINGERPRINT.
    std::string encode(std::string_view key, bool fingerprint) const;
    /// False as well when the message is not signed at all.
    bool isSignedWith(std::string_view key) const;
    /// RFC 8489 9.2.2: what long-term credentials sign with.
    static resip::Data computeLongTermKey(const resip::Data& user, const resip::Data& realm,
                                          const resip::Data& password);

private:
    explicit StunMessage(std::string bytes) : mBytes(std::move(bytes)) {}
    template <typename Visit>
    bool forEachAttribute(Visit visit) const;

    std::string mBytes;  ///< header and attributes
};

/// STUN Request: Bind, id 2112a442...
std::ostream& operator<<(std::ostream& out, const StunMessage& message);

}  // namespace reTurn
