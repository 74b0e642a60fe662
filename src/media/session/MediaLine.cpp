/*
 * Translates parsed lines of a session description into the terms that streams are set up with:
 * media type, direction, protection, keys and the numbers of extensions. The functions keep no
 * state between calls, so they can be called in whatever order suits. protectionOf builds on
 * fingerprintOf and isSecure, and directionOf on isHeldByAddress; keyOf and toCrypto are the two
 * ways between an a=crypto and a key.
 */
#include "MediaLine.h"

#include <algorithm>

#include "media/transport/MediaStream.h"

namespace recon {

using flowmanager::MediaStream;
using sdpcontainer::SdpMediaLine;

namespace {

flowmanager::SrtpCryptoSuite suiteOf(const sdpcontainer::SdpCrypto& crypto) {
    return MediaStream::fromSdpCryptoSuite(static_cast<int>(crypto.suite));
}

}  // namespace

std::optional<MediaType> typeOf(std::string_view mediaName) {
    for (const MediaType type : kMediaTypes) {
        if (resip::equalsNoCase(mediaName, toString(type))) return type;
    }
    return std::nullopt;
}

bool isUsable(const SdpMediaLine& line) {
    constexpr const char* protocols[] = {"RTP/AVP",   "RTP/AVPF",         "RTP/SAVP",
                                         "RTP/SAVPF", "UDP/TLS/RTP/SAVP", "UDP/TLS/RTP/SAVPF"};
    const bool isRtp =
        std::any_of(std::begin(protocols), std::end(protocols),
                    [&](const char* protocol) { return line.protocolText.equalsNoCase(protocol); });
    return isRtp && !line.connections.empty() && line.connections[0].port != 0;
}

bool isSecure(std::string_view protocol) {
    return resip::Data(protocol).toUpper().find("SAVP") != resip::Data::npos;
}

bool isHeldByAddress(const SdpMediaLine& line) {
    if (line.connections.empty() || line.connections[0].address != "0.0.0.0") return false;
    const bool isToCome = !line.iceUfrag.empty() && line.connections[0].port == kPortToCome;
    return line.candidates().empty() && !isToCome;
}

MediaDirection directionOf(const SdpMediaLine& line) {
    if (line.direction == sdpcontainer::Direction::Inactive) return MediaDirection::Inactive;
    if (isHeldByAddress(line)) return MediaDirection::SendOnly;
    return static_cast<MediaDirection>(line.direction);  // the same values
}

SecureMediaMode protectionOf(const SdpMediaLine& line) {
    const bool hasTls = line.protocolText.toUpper().find("TLS") != resip::Data::npos;
    const bool hasKeys = !line.cryptos.empty();
    // TLS in the protocol outweighs a=crypto, and a=crypto outweighs a fingerprint beside a plain
    // protocol.
    if (hasTls || (!hasKeys && !fingerprintOf(line).empty())) return SecureMediaMode::Dtls;
    // RTP/SAVP without a key still counts as Sdes, so that it is not taken for a plain line.
    return hasKeys || isSecure(line.protocolText) ? SecureMediaMode::Sdes : SecureMediaMode::None;
}

resip::Data fingerprintOf(const SdpMediaLine& line) {
    const bool isKnown = line.fingerprintHash == sdpcontainer::FingerprintHash::Sha256;
    return isKnown ? line.fingerprint : resip::Data();
}

std::vector<flowmanager::SrtpCryptoSuite> suitesOf(const SdpMediaLine& line) {
    std::vector<flowmanager::SrtpCryptoSuite> suites;
    for (const auto& crypto : line.cryptos) suites.push_back(suiteOf(crypto));
    return suites;
}

std::optional<flowmanager::SrtpKey> keyOf(const sdpcontainer::SdpCrypto& crypto) {
    const auto suite = suiteOf(crypto);
    const bool isProtected =
        crypto.encryptedSrtp && crypto.encryptedSrtcp && crypto.authenticatedSrtp;
    if (suite == flowmanager::InvalidCryptoSuite || !isProtected) return std::nullopt;
    const auto& param = crypto.keyParams.at(0);
    flowmanager::SrtpKey key{suite, param.key.fromBase64(), param.mki, param.mkiLength};
    // A key too short or too long for its suite is refused here, before it reaches a stream.
    if (key.key.size() != MediaStream::getSrtpCryptoPolicy(suite).cipherKeyLength) {
        return std::nullopt;
    }
    return key;
}

resip::Data toCrypto(unsigned tag, const flowmanager::SrtpKey& key) {
    const auto suite =
        static_cast<sdpcontainer::CryptoSuite>(MediaStream::toSdpCryptoSuite(key.suite));
    return resip::Data(tag) + " " + sdpcontainer::toWord(suite) + " inline:" + key.key.toBase64();
}

int transportNumbersOf(const SdpMediaLine& line) {
    // The one-byte form of RFC 8285 has numbers from 1 to 14: 0 is padding and 15 is reserved.
    constexpr int kMost = 14;  // of one byte
    for (const auto& extension : line.headerExtensions) {
        const bool isUsable = extension.id > 0 && extension.id <= kMost;
        if (isUsable && extension.uri == kTransportNumbers) return extension.id;
    }
    return 0;
}

unsigned videoPartOf(unsigned bandwidth) {
    constexpr unsigned audio = 64'000, least = 32'000;
    // Compared before subtracting, as unsigned numbers would wrap: 500000 leaves 436000, and 90000
    // gives the least, 32000.
    return bandwidth < audio + least ? least : bandwidth - audio;
}

}  // namespace recon
