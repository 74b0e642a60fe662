/*
 * Ties the words of session descriptions to enum values, with one table for each enum. Entry i of
 * kWords is the word for value i, so fromWord() searches the table and casts the index, and
 * toWord() goes the other way. Two more templates adjust the search: kFirstWord says where it
 * begins, and kOtherWord what a miss yields. An enum and its table must be changed together and in
 * the same order, because nothing here checks that they agree.
 */
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "base/Data.h"

namespace sdpcontainer {

// The words of session descriptions that have a meaning here, each as a value.

// ---- How a word becomes a value, and back

/// By value. The first one mostly stands for "not said", and no word leads to it.
template <typename Enum>
inline constexpr std::array<const char*, 0> kWords;
// Entry 0 is passed over, so the text "NONE" counts as an unknown word: for a MediaType it gives
// Unknown and not None.
template <typename Enum>
inline constexpr std::size_t kFirstWord = 1;
/// What all other words mean.
template <typename Enum>
inline constexpr Enum kOtherWord = Enum{};

/// The case of the word does not matter.
template <typename Enum>
Enum fromWord(std::string_view word) {
    // For an AddressType "ip6" matches entry 2 and gives Ip6. An enum without a table of its own
    // has the empty one, so the loop does not run and each word gives kOtherWord.
    for (std::size_t i = kFirstWord<Enum>; i < kWords<Enum>.size(); ++i) {
        if (resip::equalsNoCase(kWords<Enum>[i], word)) return static_cast<Enum>(i);
    }
    return kOtherWord<Enum>;
}
template <typename Enum>
const char* toWord(Enum value) {
    // Throws std::out_of_range for a value beyond the table. The words are in upper case, so
    // SendOnly gives "SENDONLY" and not the attribute's usual spelling. They are literals and stay
    // valid throughout.
    return kWords<Enum>.at(static_cast<std::size_t>(value));
}

// ---- Addresses and bandwidths

enum class NetworkType : std::uint32_t { None, In };
// A specialisation may differ in type from its template, so to_array can count the words here
// although the general table has length 0.
template <>
inline constexpr auto kWords<NetworkType> = std::to_array({"NONE", "IN"});

enum class AddressType : std::uint32_t { None, Ip4, Ip6 };
template <>
inline constexpr auto kWords<AddressType> = std::to_array({"NONE", "IP4", "IP6"});

enum class BandwidthType : std::uint32_t { None, CT, AS, TIAS, RS, RR };
template <>
inline constexpr auto kWords<BandwidthType> = std::to_array({"NONE", "CT", "AS", "TIAS", "RS",
                                                             "RR"});

// ---- Sessions

enum class ConferenceType : std::uint32_t { None, Broadcast, Moderated, Test, H332 };
template <>
inline constexpr auto kWords<ConferenceType> = std::to_array({"NONE", "BROADCAST", "MODERATED",
                                                              "TEST", "H332"});

/// RFC 5888
enum class GroupSemantics : std::uint32_t { None, LS, FID, SRF, ANAT };
// Other semantics, such as BUNDLE, give None, and toGroups() then leaves out the group.
template <>
inline constexpr auto kWords<GroupSemantics> = std::to_array({"NONE", "LS", "FID", "SRF", "ANAT"});

// ---- Media

enum class MediaType : std::uint32_t { None, Unknown, Audio, Video, Text, Application, Message };
template <>
inline constexpr auto kWords<MediaType> = std::to_array({"NONE", "UNKNOWN", "AUDIO", "VIDEO",
                                                         "TEXT", "APPLICATION", "MESSAGE"});
// Keeps two cases apart: None is a line that nobody has filled, Unknown one whose type is not
// listed, such as "image".
template <>
inline constexpr MediaType kOtherWord<MediaType> = MediaType::Unknown;

/// UDP/TLS/RTP/SAVPF, which browsers write, is among the unknown ones: look at the text.
enum class TransportProtocol : std::uint32_t {
    None,
    Unknown,
    Udp,
    RtpAvp,
    RtpSavp,
    RtpSavpf,
    Tcp,
    TcpRtpAvp,
    TcpTls,
    UdpTls,
    DccpTls,
    DccpTlsRtpSavp,
    UdpTlsRtpSavp,
    TcpTlsRtpSavp,
};
// Words are compared whole, so "RTP/SAVPF" is not taken for "RTP/SAVP", and "RTP/AVPF", which is
// not listed, gives Unknown.
template <>
inline constexpr auto kWords<TransportProtocol> = std::to_array(
    {"NONE", "UNKNOWN", "UDP", "RTP/AVP", "RTP/SAVP", "RTP/SAVPF", "TCP", "TCP/RTP/AVP", "TCP/TLS",
     "UDP/TLS", "DCCP/TLS", "DCCP/TLS/RTP/SAVP", "UDP/TLS/RTP/SAVP", "TCP/TLS/RTP/SAVP"});
template <>
inline constexpr TransportProtocol kOtherWord<TransportProtocol> = TransportProtocol::Unknown;

// None is the state before reading; readDirection() does not return it.
enum class Direction : std::uint32_t { None, SendRecv, SendOnly, RecvOnly, Inactive };
template <>
inline constexpr auto kWords<Direction> = std::to_array({"NONE", "SENDRECV", "SENDONLY", "RECVONLY",
                                                         "INACTIVE"});

enum class Orientation : std::uint32_t { None, Portrait, Landscape, Seascape };
template <>
inline constexpr auto kWords<Orientation> = std::to_array({"NONE", "PORTRAIT", "LANDSCAPE",
                                                           "SEASCAPE"});

/// Who opens a connection, or begins the handshake of DTLS: RFC 4145.
enum class TcpSetup : std::uint32_t { None, Active, Passive, ActPass, HoldConn };
// ACTPASS offers both roles and leaves the choice to the answer.
template <>
inline constexpr auto kWords<TcpSetup> = std::to_array({"NONE", "ACTIVE", "PASSIVE", "ACTPASS",
                                                        "HOLDCONN"});

enum class TcpConnection : std::uint32_t { None, New, Existing };
template <>
inline constexpr auto kWords<TcpConnection> = std::to_array({"NONE", "NEW", "EXISTING"});

// ---- Protection

/// k=, which nobody should use any more
enum class EncryptionMethod : std::uint32_t { None, Clear, Base64, Uri, Prompt };
template <>
inline constexpr auto kWords<EncryptionMethod> = std::to_array({"NONE", "CLEAR", "BASE64", "URI",
                                                                "PROMPT"});

/// RFC 4568, 6188 and 7714
enum class CryptoSuite : std::uint32_t {
    None,
    // Tag80 and Tag32 give the length of the authentication tag in bits: 10 and 4 bytes.
    AesCm128HmacSha1Tag80,
    AesCm128HmacSha1Tag32,
    F8128HmacSha1Tag80,
    Aes256CmHmacSha1Tag80,
    Aes256CmHmacSha1Tag32,
    Aes192CmHmacSha1Tag80,
    Aes192CmHmacSha1Tag32,
    AeadAes128Gcm,
    AeadAes256Gcm,
};
// The place of the key size differs: after "CM" for 128, before it for 192 and 256. toWord()
// writes these spellings, whichever one was read.
template <>
inline constexpr auto kWords<CryptoSuite> = std::to_array(
    {"NONE", "AES_CM_128_HMAC_SHA1_80", "AES_CM_128_HMAC_SHA1_32", "F8_128_HMAC_SHA1_80",
     "AES_256_CM_HMAC_SHA1_80", "AES_256_CM_HMAC_SHA1_32", "AES_192_CM_HMAC_SHA1_80",
     "AES_192_CM_HMAC_SHA1_32", "AEAD_AES_128_GCM", "AEAD_AES_256_GCM"});
/// Also takes AES_CM_256_... and AES_CM_192_..., as some write them.
template <>
CryptoSuite fromWord(std::string_view word);

enum class CryptoKeyMethod : std::uint32_t { None, Inline };
template <>
inline constexpr auto kWords<CryptoKeyMethod> = std::to_array({"NONE", "INLINE"});

enum class FecOrder : std::uint32_t { None, FecSrtp, SrtpFec };
template <>
inline constexpr auto kWords<FecOrder> = std::to_array({"NONE", "FEC_SRTP", "SRTP_FEC"});

/// RFC 8122
enum class FingerprintHash : std::uint32_t { None, Sha1, Sha224, Sha256, Sha384, Sha512, Md5, Md2 };
// The hyphen belongs to the word: "SHA256" does not match and gives None.
template <>
inline constexpr auto kWords<FingerprintHash> =
    std::to_array({"NONE", "SHA-1", "SHA-224", "SHA-256", "SHA-384", "SHA-512", "MD5", "MD2"});

/// RFC 4567
enum class KeyManagementProtocol : std::uint32_t { None, Mikey };
template <>
inline constexpr auto kWords<KeyManagementProtocol> = std::to_array({"NONE", "MIKEY"});

// ---- Preconditions: RFC 3312

enum class PreconditionType : std::uint32_t { None, Qos };
template <>
inline constexpr auto kWords<PreconditionType> = std::to_array({"NONE", "QOS"});

// Here value 0 is Mandatory, a real strength, so a value-initialised one would demand something.
// That is why SdpDesiredPrecondition names None as its default.
enum class PreconditionStrength : std::uint32_t { Mandatory, Optional, None, Failure, Unknown };
template <>
inline constexpr auto kWords<PreconditionStrength> = std::to_array({"MANDATORY", "OPTIONAL", "NONE",
                                                                    "FAILURE", "UNKNOWN"});
// The search must include entry 0, or "mandatory" would not be found.
template <>
inline constexpr std::size_t kFirstWord<PreconditionStrength> = 0;
// Enum{} would turn each unlisted word into Mandatory. "unknown" is a listed word and gives
// Unknown.
template <>
inline constexpr PreconditionStrength kOtherWord<PreconditionStrength> = PreconditionStrength::None;

enum class PreconditionStatusType : std::uint32_t { None, E2E, Local, Remote };
template <>
inline constexpr auto kWords<PreconditionStatusType> = std::to_array({"NONE", "E2E", "LOCAL",
                                                                      "REMOTE"});

enum class PreconditionDirection : std::uint32_t { None, Send, Recv, SendRecv };
template <>
inline constexpr auto kWords<PreconditionDirection> = std::to_array({"NONE", "SEND", "RECV",
                                                                     "SENDRECV"});

// ---- ICE: RFC 8839

enum class CandidateTransport : std::uint32_t {
    None,
    Udp,
    TcpSo,
    TcpAct,
    TcpPass,
    TlsSo,
    TlsAct,
    TlsPass,
};
// The kind of TCP is part of the word: "TCP-ACT" is found, while a bare "TCP" gives None.
template <>
inline constexpr auto kWords<CandidateTransport> = std::to_array({"NONE", "UDP", "TCP-SO",
                                                                  "TCP-ACT", "TCP-PASS", "TLS-SO",
                                                                  "TLS-ACT", "TLS-PASS"});

// Host is an address of the side itself, Srflx one that a STUN server saw, Prflx one that showed
// up during the checks, and Relay one on a TURN server.
enum class CandidateType : std::uint32_t { None, Host, Srflx, Prflx, Relay };
template <>
inline constexpr auto kWords<CandidateType> = std::to_array({"NONE", "HOST", "SRFLX", "PRFLX",
                                                             "RELAY"});

}  // namespace sdpcontainer
