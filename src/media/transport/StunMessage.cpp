/*
 * Builds, reads, signs and checks STUN messages directly on their wire bytes, held in one string.
 * The constructors write the 20-byte header, the add methods append padded attributes and keep the
 * header's length right, and encode puts signature and fingerprint on a copy. In the other
 * direction parse checks the frame and the fingerprint, after which the getters walk the bytes
 * anew at each call. XOR addresses are masked with the transaction id, so a change of id must mask
 * the IPv6 ones again, as renewId does.
 */
#include "StunMessage.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <boost/crc.hpp>

#include "TransportLog.h"
#include "base/Random.h"

namespace reTurn {
namespace {

constexpr std::size_t kHeader = 20;
constexpr std::size_t kId = 4;  ///< where the transaction id begins, with the cookie
constexpr std::size_t kHmac = 20;
constexpr std::string_view kCookie("\x21\x12\xA4\x42", 4);
constexpr std::uint32_t kFingerprintXor = 0x5354554E;

// Big-endian: 01 02 gives 0x0102. More than 8 bytes would push the first ones out; the callers
// here pass 2, 4 or 8.
std::uint64_t load(std::string_view bytes) {
    std::uint64_t value = 0;
    for (const char byte : bytes) value = value << 8 | static_cast<std::uint8_t>(byte);
    return value;
}

std::uint16_t load16(std::string_view bytes, std::size_t at) {
    return static_cast<std::uint16_t>(load(bytes.substr(at, 2)));
}

// Fills from the end, so zeros stand in front: stored(8, 2) is 00 08. What does not fit into
// `size` bytes is dropped.
std::string stored(std::uint64_t value, std::size_t size) {
    std::string bytes(size, '\0');
    for (; size > 0; value >>= 8) bytes[--size] = static_cast<char>(value);
    return bytes;
}

void storeLength(std::string& message, std::size_t length) {
    message.replace(2, 2, stored(length, 2));
}

void append(std::string& message, std::uint16_t type, std::string_view value) {
    message += stored(type, 2) + stored(value.size(), 2);
    message += value;
    // Pads to a multiple of 4: 5 bytes get 3 more, 8 get none. The attribute's own length leaves
    // the padding out, while the length in the header counts it.
    message.append(-value.size() & 3, '\0');
    storeLength(message, message.size() - kHeader);
}

/// Of what stands before the attribute, with the length as if the message ended behind it.
std::string hmac(std::string_view message, std::string_view key) {
    std::string covered(message);
    // The attribute's 4 bytes of header and its digest count already, though they are not hashed.
    // A message of just 20 bytes is hashed with length 24.
    storeLength(covered, message.size() - kHeader + 4 + kHmac);
    std::string digest(kHmac, '\0');
    HMAC(EVP_sha1(), key.data(), static_cast<int>(key.size()),
         reinterpret_cast<const unsigned char*>(covered.data()), covered.size(),
         reinterpret_cast<unsigned char*>(digest.data()), nullptr);
    return digest;
}

std::string fingerprint(std::string_view message) {
    std::string covered(message);
    // 8 is the whole attribute, 4 bytes of header and 4 of checksum. The sender and parse must
    // both set this length before they compute, or the checksums differ.
    storeLength(covered, message.size() - kHeader + 8);
    boost::crc_32_type crc;
    crc.process_bytes(covered.data(), covered.size());
    return stored(crc.checksum() ^ kFingerprintXor, 4);
}

// Asked on the way out and on the way in: a type that is not listed here is written and read
// without a mask.
bool isXored(StunMessage::Attribute type) {
    return type == StunMessage::XorMappedAddress || type == StunMessage::OldXorMappedAddress ||
           type == StunMessage::XorPeerAddress || type == StunMessage::XorRelayedAddress;
}

/// The same way in and out. `id` begins with the cookie, which also hides the port.
void xorAddress(std::string& value, std::string_view id) {
    // Bytes 0 and 1, a zero and the family, stay in clear. The port takes the first two bytes of
    // `id`, and the address begins at its first byte again. Four address bytes need just the
    // cookie; sixteen use the random bytes as well.
    for (std::size_t i = 2; i < value.size(); ++i) {
        value[i] = static_cast<char>(value[i] ^ id[i < 4 ? i - 2 : i - 4]);
    }
}

/// RFC 8489 14: below 0x8000 an attribute must be understood.
bool mustBeUnderstood(std::uint16_t type) {
    // Must stay sorted, because binary_search looks in it. 0x0026 is not listed and gives true;
    // 0x8022 gives false by its range alone.
    static constexpr std::uint16_t kKnown[] = {
        0x0001, 0x0002, 0x0003, 0x0004, 0x0005, 0x0006, 0x0007, 0x0008, 0x0009,
        0x000A, 0x000B, 0x000C, 0x000D, 0x0010, 0x0012, 0x0013, 0x0014, 0x0015,
        0x0016, 0x0018, 0x0019, 0x001A, 0x0020, 0x0022, 0x0023, 0x0024, 0x0025};
    return type < 0x8000 && !std::binary_search(std::begin(kKnown), std::end(kKnown), type);
}

}  // namespace

// Class and method share the first two bytes: Success with Allocate is 0x0100 | 3 = 0x0103. A
// plain OR is enough for methods up to 15; higher ones would have to be spread around the class
// bits.
StunMessage::StunMessage(Class stunClass, Method method)
    : mBytes(stored(std::uint64_t{stunClass} | method, 2) + std::string(2, '\0')) {
    mBytes += kCookie;
    mBytes += resip::Random::getCryptoRandom(12);
}

// The answer keeps the method and the transaction id, by which the asker finds his request. 0x0003
// answered with Error becomes 0x0113.
StunMessage::StunMessage(Class stunClass, const StunMessage& request)
    : mBytes(request.mBytes.substr(0, kHeader)) {
    // RFC 8489 5: the class is two single bits among those of the method.
    mBytes.replace(0, 2, stored((load16(mBytes, 0) & ~std::size_t{Error}) | stunClass, 2));
    // The attributes of the request are not taken over, so its length must not remain either.
    storeLength(mBytes, 0);
}

// Hands `visit` the type, the offset of the attribute's header and the value without padding.
// False when an attribute is cut off; those before it have been visited by then, so parse looks at
// the result before it trusts the rest.
template <typename Visit>
bool StunMessage::forEachAttribute(Visit visit) const {
    const std::string_view bytes = mBytes;
    bool isSigned = false;
    for (std::size_t at = kHeader; at < bytes.size();) {
        if (bytes.size() - at < 4) return false;
        const std::uint16_t type = load16(bytes, at);
        const std::size_t length = load16(bytes, at + 2);
        const std::size_t padded = (length + 3) & ~std::size_t{3};
        // Compares with what is left instead of adding to `at`. The test above ensures that the 4
        // bytes can be subtracted without wrapping round.
        if (padded > bytes.size() - at - 4) return false;
        // Anybody may have added what stands behind the signature.
        if (!isSigned || type == Fingerprint) visit(type, at, bytes.substr(at + 4, length));
        // Set after the visit, so the signature itself is shown but a second one is not.
        isSigned = isSigned || type == MessageIntegrity;
        at += 4 + padded;
    }
    return true;
}

// A first byte above 3 is refused, so a parsed message has a type of at most 0x03FF and a method
// of at most 0xFF.
std::optional<StunMessage> StunMessage::parse(std::span<const std::uint8_t> bytes) {
    // At a low level: anybody can send anything.
    if (bytes.size() < kHeader || bytes[0] > 3) {
        LOG_AT(Debug, RETURN, "Bad message, bufLen=" << bytes.size());
        return std::nullopt;
    }
    StunMessage message(std::string(bytes.begin(), bytes.end()));
    const std::size_t length = load16(message.mBytes, 2);
    // Must match exactly: 28 bytes have to announce 8. Neither a shortened message nor one with
    // bytes behind its end passes.
    if (length + kHeader != bytes.size()) {
        LOG_AT(Debug, RETURN,
               "Message header length (" << length << ") + header size (" << kHeader
                                         << ") doesn't match message size (" << bytes.size()
                                         << ')');
        return std::nullopt;
    }
    // Stays true when there is no FINGERPRINT, so a message without one is accepted.
    bool isIntact = true;
    const bool isWhole =
        message.forEachAttribute([&](std::uint16_t type, std::size_t at, std::string_view value) {
            if (type != Fingerprint) return;
            isIntact = value == fingerprint(std::string_view(message.mBytes).substr(0, at));
        });
    if (!isWhole) {
        // Printing reads only the header, which is whole by now, so a message with broken
        // attributes can be logged.
        LOG_AT(Debug, RETURN, "claims attribute is larger than size of message " << message);
    }
    if (!isWhole || !isIntact) return std::nullopt;
    return message;
}

StunMessage::Class StunMessage::getClass() const {
    return static_cast<Class>(load16(mBytes, 0) & Error);
}

// Closes the gaps that the class bits 0x0010 and 0x0100 leave in the number: 0x0113 gives 3, and
// 0x0020 gives 0x10.
std::uint16_t StunMessage::getMethod() const {
    const unsigned type = load16(mBytes, 0);
    return static_cast<std::uint16_t>((type & 0x000F) | (type & 0x00E0) >> 1 |
                                      (type & 0x3E00) >> 2);
}

StunMessage::TransactionId StunMessage::id() const {
    TransactionId id;
    std::copy_n(mBytes.begin() + kId, id.size(), id.begin());
    return id;
}

// Leaves the cookie out, as it is the same in all messages built here. StunTransactions::retrigger
// compares with this text.
resip::Data StunMessage::idText() const {
    return resip::Data(std::string_view(mBytes).substr(kId + kCookie.size(), 12)).hex();
}

void StunMessage::renewId() {
    constexpr std::size_t kRandom = kId + kCookie.size();
    const std::string before = mBytes.substr(kRandom, 12);
    const std::string after = resip::Random::getCryptoRandom(12).toString();
    mBytes.replace(kRandom, 12, after);
    // The id hides the last 12 bytes of IPv6 addresses.
    std::vector<std::size_t> hidden;
    forEachAttribute([&](std::uint16_t type, std::size_t at, std::string_view value) {
        // A value of 20 bytes holds IPv6. 12 is 4 bytes of attribute header, 4 of family and port,
        // and the 4 address bytes that the cookie hides. Ports and IPv4 addresses depend on the
        // cookie alone, which does not change.
        if (isXored(static_cast<Attribute>(type)) && value.size() == 20) hidden.push_back(at + 12);
    });
    for (const std::size_t at : hidden) {
        for (std::size_t i = 0; i < before.size(); ++i) {
            // Takes the old mask off and puts the new one on: x ^ old ^ old ^ new is x ^ new.
            mBytes[at + i] = static_cast<char>(mBytes[at + i] ^ before[i] ^ after[i]);
        }
    }
}

// ---- Attributes

void StunMessage::add(Attribute type, std::string_view value) {
    append(mBytes, type, value);
}

void StunMessage::addNumber(Attribute type, std::uint32_t value) {
    add(type, stored(value, 4));
}

void StunMessage::addNumber64(Attribute type, std::uint64_t value) {
    add(type, stored(value, 8));
}

void StunMessage::addAddress(Attribute type, const resip::GenericIPAddress& address) {
    std::string value = stored(address.isV4() ? 1 : 2, 2);
    value += stored(static_cast<std::uint64_t>(address.getPort()), 2);
    const sockaddr& socket = address.getSockaddr();
    if (address.isV4()) {
        const auto& v4 = reinterpret_cast<const sockaddr_in&>(socket).sin_addr;
        // The socket address holds these bytes in network order already, so they are copied as
        // they stand.
        value.append(reinterpret_cast<const char*>(&v4), sizeof v4);
    } else {
        const auto& v6 = reinterpret_cast<const sockaddr_in6&>(socket).sin6_addr;
        value.append(reinterpret_cast<const char*>(&v6), sizeof v6);
    }
    // With the cookie's 0x2112, port 3478 (0x0D96) goes out as 0x2C84.
    if (isXored(type)) xorAddress(value, std::string_view(mBytes).substr(kId));
    add(type, value);
}

void StunMessage::addError(unsigned code, std::string_view reason) {
    // Hundreds in the third byte, the rest in the fourth: 438 becomes 00 00 04 26.
    std::string value = stored(code / 100, 3) + stored(code % 100, 1);
    add(ErrorCode, value.append(reason));
}

std::optional<std::string_view> StunMessage::find(Attribute type) const {
    std::optional<std::string_view> found;
    forEachAttribute([&](std::uint16_t other, std::size_t, std::string_view value) {
        // The first of several equal types counts.
        if (other == type && !found) found = value;
    });
    return found;
}

std::optional<std::uint32_t> StunMessage::number(Attribute type) const {
    const auto value = find(type);
    if (!value || value->size() != 4) return std::nullopt;
    return static_cast<std::uint32_t>(load(*value));
}

std::optional<std::uint64_t> StunMessage::number64(Attribute type) const {
    const auto value = find(type);
    if (!value || value->size() != 8) return std::nullopt;
    return load(*value);
}

std::optional<resip::GenericIPAddress> StunMessage::address(Attribute type) const {
    const auto found = find(type);
    if (!found || found->size() < 8) return std::nullopt;
    std::string value(*found);
    // The second argument runs to the end of the message, not just over the 16 bytes of the id, so
    // a value longer than 20 bytes still finds a byte for each index. The size tests below then
    // turn it away.
    if (isXored(type)) xorAddress(value, std::string_view(mBytes).substr(kId));
    const int port = load16(value, 2);
    const char family = value[1];
    if (family == 1 && value.size() == 8) {
        in_addr address;
        std::memcpy(&address, value.data() + 4, sizeof address);
        return resip::GenericIPAddress(address, port);
    }
    if (family == 2 && value.size() == 20) {
        in6_addr address;
        std::memcpy(&address, value.data() + 4, sizeof address);
        return resip::GenericIPAddress(address, port);
    }
    return std::nullopt;
}

std::optional<unsigned> StunMessage::errorCode() const {
    const auto value = find(ErrorCode);
    if (!value || value->size() < 4) return std::nullopt;
    return ((*value)[2] & 7U) * 100 + static_cast<std::uint8_t>((*value)[3]);
}

std::vector<std::uint16_t> StunMessage::unknownAttributes() const {
    std::vector<std::uint16_t> unknown;
    // Types come in the order of the message, and a repeated one is listed again.
    forEachAttribute([&](std::uint16_t type, std::size_t, std::string_view) {
        if (mustBeUnderstood(type)) unknown.push_back(type);
    });
    return unknown;
}

// ---- Integrity

std::string StunMessage::encode(std::string_view key, bool withFingerprint) const {
    std::string bytes = mBytes;
    // Signs a copy, so the message itself stays unsigned and can be encoded again with another
    // key.
    if (!key.empty()) append(bytes, MessageIntegrity, hmac(mBytes, key));
    // Comes last because the checksum covers the signature too. A bare header of 20 bytes grows to
    // 44 with the signature and to 52 with this, and its length field ends at 32.
    if (withFingerprint) append(bytes, Fingerprint, fingerprint(bytes));
    return bytes;
}

bool StunMessage::isSignedWith(std::string_view key) const {
    bool isRight = false;
    forEachAttribute([&](std::uint16_t type, std::size_t at, std::string_view value) {
        if (type != MessageIntegrity || value.size() != kHmac) return;
        // Hashes only what stands before the signature, and hmac sets the length anew, since a
        // FINGERPRINT behind it has raised the one in the header. CRYPTO_memcmp takes the same
        // time wherever the bytes differ.
        const std::string wanted = hmac(std::string_view(mBytes).substr(0, at), key);
        isRight = CRYPTO_memcmp(wanted.data(), value.data(), kHmac) == 0;
    });
    return isRight;
}

resip::Data StunMessage::computeLongTermKey(const resip::Data& user, const resip::Data& realm,
                                            const resip::Data& password) {
    // The realm is part of the key, so a new realm from the server needs a new key.
    return (user + ":" + realm + ":" + password).md5();
}

std::ostream& operator<<(std::ostream& out, const StunMessage& message) {
    static constexpr const char* kMethods[] = {
        "Unknown", "Bind", "SharedSecret", "Allocate",         "Refresh",
        "Unknown", "Send", "Data",         "CreatePermission", "ChannelBind"};
    const auto method = message.getMethod();
    const auto stunClass = message.getClass();
    out << "STUN "
        << (stunClass == StunMessage::Request      ? "Request: "
            : stunClass == StunMessage::Success    ? "Success Response: "
            : stunClass == StunMessage::Indication ? "Indication: "
                                                   : "Error Response: ");
    // The place in the table is the method's number, so a new name must go to its own index. From
    // 10 on the number is printed.
    if (method < std::size(kMethods)) {
        out << kMethods[method];
    } else {
        out << "Unknown method (" << method << ')';
    }
    return out << ", id " << message.idText();
}

}  // namespace reTurn
