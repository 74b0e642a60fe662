/*
 * Translates the application's connection settings and media options into the terms of the session
 * layer, and picks the local IP address. When the settings name no local interface, toSession asks
 * guessLocalIpAddress for one. chooseLocalIpAddress then takes such finished settings together
 * with an offer, and may prefer another address that leads to the peer. The functions keep no
 * state, but the address choice depends on the machine's routes at the time of the call.
 */
#include "SessionTerms.h"

#include <algorithm>
#include <optional>

#include "base/DnsUtil.h"
#include "base/LogSubsystem.h"
#include "base/WinCompat.h"
#include "media/sdp/SdpBodyConverter.h"

namespace Orvane {
namespace PeerConnection {
namespace {

/// Only the way there is asked for. No packet goes to these.
constexpr const char* kPublicAddresses[] = {"9.9.9.9", "2620:fe::fe"};

// Compares with a freshly made object, so options that were set on purpose to the default values
// also count as untouched. A new field in MediaEncryptionOptions has to be added here, or a change
// to it alone goes unnoticed.
bool isUntouched(const MediaEncryptionOptions& options) {
    const MediaEncryptionOptions untouched;
    return options.mediaEncryptionMode == untouched.mediaEncryptionMode &&
           options.secureMediaRequired == untouched.secureMediaRequired &&
           options.mediaCryptoSuite == untouched.mediaCryptoSuite &&
           options.mediaCryptoSuites.empty();
}

recon::SecureMediaMode toSession(MediaEncryptionMode mode) {
    switch (mode) {
        case MediaEncryptionMode_SRTP_SDES_Encrypted:
            return recon::SecureMediaMode::Sdes;
        case MediaEncryptionMode_SRTP_DTLS_Encrypted:
            return recon::SecureMediaMode::Dtls;
        // Any mode without a counterpart here means no encryption, so a new mode needs its own
        // case.
        default:
            return recon::SecureMediaMode::None;
    }
}

recon::SecureMediaMode toSession(SecureMediaMode mode) {
    switch (mode) {
        case SecureMediaMode_SDES:
            return recon::SecureMediaMode::Sdes;
        case SecureMediaMode_DTLS:
            return recon::SecureMediaMode::Dtls;
        default:
            return recon::SecureMediaMode::None;
    }
}

flowmanager::SrtpCryptoSuite toSession(MediaCryptoSuite suite) {
    // The cast holds only while both enums give the suites of this range the same numbers;
    // reordering either one would silently pick a different cipher. The GCM suites are matched by
    // name instead.
    if (suite >= MediaCryptoSuite_AES_CM_128_HMAC_SHA1_32 &&
        suite <= MediaCryptoSuite_AES_CM_192_HMAC_SHA1_80) {
        return static_cast<flowmanager::SrtpCryptoSuite>(suite);
    }
    if (suite == MediaCryptoSuite_AEAD_AES_128_GCM) return flowmanager::AesGcm128;
    if (suite == MediaCryptoSuite_AEAD_AES_256_GCM) return flowmanager::AesGcm256;
    return flowmanager::InvalidCryptoSuite;
}

/// None when the address is a name, or nothing leads there.
std::optional<resip::GenericIPAddress> sourceTo(const resip::Data& destination) try {
    const auto address = resip::GenericIPAddress::parse(destination);
    if (!address || address->isAnyAddress()) return std::nullopt;
    return resip::WinCompat::determineSourceInterface(*address);
} catch (const resip::WinCompat::Exception&) {
    return std::nullopt;
}

}  // namespace

resip::Data guessLocalIpAddress() {
    // Asks the system which source address it would use to reach the public internet, IPv4 first.
    // On a machine with several interfaces this finds the one with the default route. An exception
    // only means that this family has no route, so the next one is tried.
    for (const char* destination : kPublicAddresses) {
        try {
            const auto address = resip::GenericIPAddress::parse(destination);
            return resip::WinCompat::determineSourceInterface(*address).addressText();
        } catch (const resip::WinCompat::Exception&) {  // no way there
        }
    }
    // Without a route outward, an interface has to do: the first with an IPv4 address, or else
    // simply the first in the list.
    const auto interfaces = resip::DnsUtil::getInterfaces();
    const auto firstV4 = std::find_if(interfaces.begin(), interfaces.end(), [](const auto& one) {
        return resip::DnsUtil::isIpv4Text(one.second);
    });
    // Has to come before the fallback below, since front() on an empty list is undefined.
    if (interfaces.empty()) {
        LOG_AT(Warning, LogSubsystem::PEERCONNECTION,
               "Failed to find any local IP address; using localhost");
        return "127.0.0.1";
    }
    const resip::Data found =
        firstV4 != interfaces.end() ? firstV4->second : interfaces.front().second;
    LOG_AT(Warning, LogSubsystem::PEERCONNECTION,
           "Failed to use OS routing to guess local IP address; falling back to " << found);
    return found;
}

resip::Data chooseLocalIpAddress(const recon::SessionSettings& settings,
                                 const resip::SdpContents& offer) {
    const resip::Data& usual = settings.localInterface;
    std::vector<resip::Data> destinations;
    // Both the ICE candidates and the plain connection addresses count, as an offer may come with
    // only one of them.
    for (const auto& line : recon::SdpBodyConverter::convert(offer).mediaLines) {
        for (const auto& candidate : line.candidates()) destinations.push_back(candidate.address);
        for (const auto& connection : line.connections) destinations.push_back(connection.address);
    }
    std::optional<resip::Data> other;
    for (const resip::Data& destination : destinations) {
        // Host names and unreachable addresses are skipped here and have no say in the choice.
        const auto source = sourceTo(destination);
        if (!source) continue;
        // One destination that is reached from the usual address is enough to keep it, even if an
        // earlier one pointed elsewhere. That is why the loop goes on after other is set.
        if (source->addressText() == usual) return usual;
        // A relay is reached from the usual one, and may be the only way to a private address.
        const bool mayNeedRelay = !settings.natTraversalServerHostname.empty() &&
                                  source->isV4() == resip::DnsUtil::isIpv4Text(usual);
        if (!other && !mayNeedRelay) other = source->addressText();
    }
    // An offer without usable destinations leaves the usual address in place.
    return other.value_or(usual);
}

recon::SessionSettings toSession(const PeerConnectionSettings& from) {
    recon::SessionSettings to;
    // Guessed once, at conversion, so the session settings start out with a concrete address that
    // chooseLocalIpAddress can compare with.
    to.localInterface =
        from.localInterface.empty() ? guessLocalIpAddress() : resip::Data(from.localInterface);
    to.sessionName = from.sessionName.view();
    to.certAor = from.certAor.view();
    to.natTraversalMode = from.natTraversalMode;
    to.natTraversalServerHostname = from.natTraversalServerHostname.view();
    to.natTraversalServerPort = from.natTraversalServerPort;
    // Host, port and credentials are copied for any server type; only this flag says whether TURN
    // is to be used. A type that is STUN alone leaves it false.
    to.useTurnServer = from.natTraversalServerType == NatTraversalServerType_StunAndTurn ||
                       from.natTraversalServerType == NatTraversalServerType_TurnOnly;
    to.natTraversalServerUsername = from.natTraversalServerUsername.view();
    to.natTraversalServerPassword = from.natTraversalServerPassword.view();
    to.useUnixDomainSockets = from.useUnixDomainSockets;
    to.forcedHostCandidate = from.forcedHostCandidate.view();
    to.useRandomPortsInIceCandidates = from.useRandomPortsInIceCandidates;
    to.mixId = from.mixId;
    to.mixContribution = from.mixContribution;
    to.rtcpEnabled = from.rtcpEnabled;
    to.rtcpMux = from.rtcpMux;
    to.mediaDscp = from.mediaDscp;
    to.startPaused = from.startPaused;
    to.videoCaptureDeviceId = from.videoCaptureDeviceId;
    to.adaptVideoCodecOnRemotePacketLoss = from.adaptVideoCodecOnRemotePacketLoss;
    to.isScreenshare = from.isScreenshare;
    to.videoParameter = from.videoStreamOption;
    to.videoMaxBitrateKbps = from.videoMaxBitrateKbps;
    to.videoTargetBitrateKbps = from.videoTargetBitrateKbps;
    to.videoStartBitrateKbps = from.videoStartBitrateKbps;
    to.videoMinBitrateKbps = from.videoMinBitrateKbps;
    return to;
}

recon::MediaDirection toSession(MediaDirection direction) {
    switch (direction) {
        case MediaDirection_SendRecv:
            return recon::MediaDirection::SendReceive;
        case MediaDirection_SendOnly:
            return recon::MediaDirection::SendOnly;
        case MediaDirection_RecvOnly:
            return recon::MediaDirection::ReceiveOnly;
        case MediaDirection_Inactive:
            return recon::MediaDirection::Inactive;
        default:
            return recon::MediaDirection::None;
    }
}

recon::SessionMediaOptions toSession(const PeerConnectionMediaInfo& info,
                                     const PeerConnectionSettings& settings,
                                     const SslCipherOptions& ciphers) {
    const MediaEncryptionOptions& own = info.mediaEncryptionOptions;
    // The choice is all or nothing. If the media sets only secureMediaRequired, its own encryption
    // mode applies as well, even though that is still the default, and the connection's
    // secureMediaMode is ignored.
    const bool asSettings = isUntouched(own);
    recon::SessionMediaOptions to;
    to.encryption =
        asSettings ? toSession(settings.secureMediaMode) : toSession(own.mediaEncryptionMode);
    to.secureMediaRequired = asSettings ? settings.secureMediaRequired : own.secureMediaRequired;
    // Taken from the media options in either case; for untouched options this is their default
    // suite.
    to.cryptoSuite = toSession(own.mediaCryptoSuite);
    // DTLS for media uses the version and ciphers configured for SIP, so changing those changes
    // both.
    to.dtlsVersion = ciphers.getTLSVersion(SslCipherUsage_SIP);
    to.dtlsCiphers = ciphers.getCiphers(SslCipherUsage_SIP).view();
    // Keeps the application's order of codecs.
    for (const MediaCodec& codec : info.codecs) {
        to.codecs.push_back({codec.codecPayloadName.view(), codec.codecFrequency});
    }
    to.label = info.label.view();
    return to;
}

}  // namespace PeerConnection
}  // namespace Orvane
