#pragma once

#include <optional>

#include "MediumTerms.h"

#include "media/sdp/SdpMediaLine.h"

namespace resip {
class SdpMedium;
}

namespace recon {

// What a line of a session description means to a call.

/// Port 9 ("discard") stands in each line that is accepted until the real one is known.
inline constexpr int kPortToCome = 9;

/// Nothing for media that calls do not have.
std::optional<MediaType> typeOf(std::string_view mediaName);

/// Whether streams can do what the line says; not so when it is refused.
bool isUsable(const sdpcontainer::SdpMediaLine& line);
/// RTP/SAVP and the like: nothing may pass in clear.
bool isSecure(std::string_view protocol);
/// An address that is none says "send nothing", as before RFC 3264. Those who speak ICE write it,
/// too, until they have found a real one: with candidates, or the port 9 (RFC 8840 4.1.1).
bool isHeldByAddress(const sdpcontainer::SdpMediaLine& line);
MediaDirection directionOf(const sdpcontainer::SdpMediaLine& line);

SecureMediaMode protectionOf(const sdpcontainer::SdpMediaLine& line);
/// Of the certificate; empty: no DTLS.
resip::Data fingerprintOf(const sdpcontainer::SdpMediaLine& line);
/// Of all its keys, also of those that we cannot use.
std::vector<flowmanager::SrtpCryptoSuite> suitesOf(const sdpcontainer::SdpMediaLine& line);
/// The key of an a=crypto; nothing when it is not one that we can use.
std::optional<flowmanager::SrtpKey> keyOf(const sdpcontainer::SdpCrypto& crypto);
/// The value of an a=crypto.
resip::Data toCrypto(unsigned tag, const flowmanager::SrtpKey& key);

/// The extension in which packets have the numbers by which browsers measure the line.
inline constexpr const char* kTransportNumbers =
    "http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01";
/// 0: the line has none.
int transportNumbersOf(const sdpcontainer::SdpMediaLine& line);

/// bit/s that are left for video of all that a call has.
unsigned videoPartOf(unsigned bandwidth);

}  // namespace recon
