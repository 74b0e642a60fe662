/*
 * Translates media settings, negotiated results and codec descriptions between the API's types and
 * those of the conversation manager and engine. Wishes go in by `toCallMediaSettings`; offers and
 * results come back by the functions that build a `MediaInfo`. They share small helpers for crypto
 * suites, encryption modes and directions, which turn values they do not know into none or leave
 * them out of lists. Nothing is kept between calls.
 */
#include "MediaConversion.h"

#include <algorithm>
#include <iterator>

#include "media/engine/CodecInst.h"
#include "media/engine/video/VideoCodec.h"

namespace Orvane {
namespace SipConversation {
namespace {

using flowmanager::SrtpCryptoSuite;

/// In the order of SrtpCryptoSuite.
constexpr MediaCryptoSuite kSuites[] = {
    MediaCryptoSuite_AES_CM_128_HMAC_SHA1_32, MediaCryptoSuite_AES_CM_128_HMAC_SHA1_80,
    MediaCryptoSuite_AES_CM_256_HMAC_SHA1_32, MediaCryptoSuite_AES_CM_256_HMAC_SHA1_80,
    MediaCryptoSuite_AES_CM_192_HMAC_SHA1_32, MediaCryptoSuite_AES_CM_192_HMAC_SHA1_80,
    MediaCryptoSuite_AEAD_AES_128_GCM,        MediaCryptoSuite_AEAD_AES_256_GCM};
// Catches a suite added on one side only. It checks the count and not the order, so a swap of two
// entries would compile and translate wrongly.
static_assert(std::size(kSuites) == flowmanager::InvalidCryptoSuite);

MediaCryptoSuite toMediaCryptoSuite(SrtpCryptoSuite suite) {
    // The bound keeps `InvalidCryptoSuite`, which is one past the table's end, from being used as
    // an index.
    return suite < flowmanager::InvalidCryptoSuite ? kSuites[suite] : MediaCryptoSuite_None;
}

// Keeps the caller's order and drops suites that the table does not have, `MediaCryptoSuite_None`
// among them. The result can therefore be empty though the input was not.
std::vector<SrtpCryptoSuite> toSrtpSuites(const orv::vector<MediaCryptoSuite>& suites) {
    std::vector<SrtpCryptoSuite> known;
    for (const MediaCryptoSuite suite : suites) {
        const auto* const found = std::find(std::begin(kSuites), std::end(kSuites), suite);
        if (found != std::end(kSuites)) {
            // The position in the table is the value of the other enumeration:
            // AES_CM_128_HMAC_SHA1_80 is found at 1 and becomes the suite numbered 1.
            known.push_back(static_cast<SrtpCryptoSuite>(found - std::begin(kSuites)));
        }
    }
    return known;
}

orv::vector<MediaCryptoSuite> toMediaCryptoSuites(const std::vector<SrtpCryptoSuite>& suites) {
    orv::vector<MediaCryptoSuite> result;
    for (const SrtpCryptoSuite suite : suites) {
        // Checked here as well, since `toMediaCryptoSuite` would otherwise put a None into the
        // list.
        if (suite < flowmanager::InvalidCryptoSuite) result.push_back(toMediaCryptoSuite(suite));
    }
    return result;
}

recon::SecureMediaMode toSecureMode(MediaEncryptionMode mode) {
    switch (mode) {
        case MediaEncryptionMode_SRTP_SDES_Encrypted:
            return recon::SecureMediaMode::Sdes;
        case MediaEncryptionMode_SRTP_DTLS_Encrypted:
            return recon::SecureMediaMode::Dtls;
        default:
            // Unencrypted comes here together with any mode that has no counterpart.
            return recon::SecureMediaMode::None;
    }
}

MediaEncryptionMode toEncryptionMode(recon::SecureMediaMode mode) {
    switch (mode) {
        case recon::SecureMediaMode::Sdes:
            return MediaEncryptionMode_SRTP_SDES_Encrypted;
        case recon::SecureMediaMode::Dtls:
            return MediaEncryptionMode_SRTP_DTLS_Encrypted;
        default:
            return MediaEncryptionMode_Unencrypted;
    }
}

// Both enumerations have the same order.
recon::MediaDirection toDirection(MediaDirection direction) {
    // The value comes from the application and may be any number, so it is checked before the
    // cast. The way back has no such check and relies on the manager's enumeration having no
    // further values.
    const bool isKnown = direction >= MediaDirection_None && direction <= MediaDirection_Inactive;
    return isKnown ? static_cast<recon::MediaDirection>(direction) : recon::MediaDirection::None;
}
MediaDirection toDirection(recon::MediaDirection direction) {
    return static_cast<MediaDirection>(direction);
}

}  // namespace

recon::CallMediaSettings toCallMediaSettings(const orv::vector<MediaInfo>& media,
                                             const std::optional<NackSettings>& nack) {
    recon::CallMediaSettings settings;
    // Set here so that a call whose list names no audio has none; an audio entry below replaces
    // it.
    settings.audioDirection = recon::MediaDirection::None;
    for (const MediaInfo& medium : media) {
        const MediaEncryptionOptions& encryption = medium.mediaEncryptionOptions;
        // Each entry writes straight into the settings of its kind, so of two entries of one kind
        // the later one counts.
        if (medium.mediaType == MediaType_Video) {
            settings.videoDirection = toDirection(medium.mediaDirection);
            settings.secureVideoMode = toSecureMode(encryption.mediaEncryptionMode);
            settings.secureVideoRequired = encryption.secureMediaRequired;
            settings.secureVideoDefaultCryptoSuites = toSrtpSuites(encryption.mediaCryptoSuites);
            settings.videoMixContribution = static_cast<int>(medium.conferenceMixContribution);
            settings.videoMixId = medium.conferenceMixId;
            settings.videoCaptureDeviceId = static_cast<int>(medium.videoCaptureDeviceId);
        }
        // Video entries have been dealt with above and leave here, as do kinds that are neither
        // audio nor video.
        if (medium.mediaType != MediaType_Audio) continue;
        settings.audioDirection = toDirection(medium.mediaDirection);
        settings.secureAudioMode = toSecureMode(encryption.mediaEncryptionMode);
        settings.secureAudioRequired = encryption.secureMediaRequired;
        settings.secureAudioDefaultCryptoSuites = toSrtpSuites(encryption.mediaCryptoSuites);
        settings.audioMixContribution = static_cast<int>(medium.conferenceMixContribution);
        settings.audioMixId = medium.conferenceMixId;
    }
    // Without a value the four fields keep what `CallMediaSettings` starts with.
    if (nack) {
        settings.nackMaxListSize = static_cast<int>(nack->maxNackListSize);
        settings.nackMaxPacketAge = static_cast<int>(nack->maxPacketAgeToNack);
        settings.nackMaxIncompleteTime = static_cast<int>(nack->maxIncompleteTimeMs);
        settings.nackPacketsToStore = static_cast<int>(nack->nackHistorySizeSender);
    }
    return settings;
}

orv::vector<MediaInfo> toMediaInfos(const recon::CallMediaSettings& offered) {
    orv::vector<MediaInfo> media;
    const auto add = [&](MediaType type, recon::MediaDirection direction,
                         recon::SecureMediaMode mode, bool required,
                         const std::vector<SrtpCryptoSuite>& suites) {
        // A medium without a direction is left out. An inactive one is still listed, because it
        // exists and is merely on hold.
        if (direction == recon::MediaDirection::None) return;
        MediaInfo info;
        info.mediaType = type;
        info.mediaDirection = toDirection(direction);
        // Positional: mode, whether it is required, then the suites. A change in the order of the
        // fields of `MediaEncryptionOptions` has to be followed here and in the two functions
        // below.
        info.mediaEncryptionOptions = {toEncryptionMode(mode), required,
                                       toMediaCryptoSuites(suites)};
        media.push_back(info);
    };
    // Audio is added before video, so it comes first whenever both are present.
    add(MediaType_Audio, offered.audioDirection, offered.secureAudioMode,
        offered.secureAudioRequired, offered.secureAudioDefaultCryptoSuites);
    add(MediaType_Video, offered.videoDirection, offered.secureVideoMode,
        offered.secureVideoRequired, offered.secureVideoDefaultCryptoSuites);
    return media;
}

MediaInfo toLocalMediaInfo(MediaType type, const recon::NegotiatedMedium& medium,
                           const MediaInfo& wish) {
    MediaInfo info;
    info.mediaType = type;
    info.mediaDirection = toDirection(medium.local);
    // The suite that was agreed on, or None for a call in clear; the list further down holds those
    // that could have been chosen.
    info.mediaCrypto = toMediaCryptoSuite(medium.cryptoSuite);
    // Not the wish: who only prefers encryption may have come to a call in clear.
    info.mediaEncryptionOptions = {toEncryptionMode(medium.secureMode),
                                   medium.secureMode != recon::SecureMediaMode::None,
                                   wish.mediaEncryptionOptions.mediaCryptoSuites};
    return info;
}

MediaInfo toRemoteMediaInfo(MediaType type, const recon::NegotiatedMedium& medium) {
    MediaInfo info;
    info.mediaType = type;
    // The peer's own view of the direction, which can differ from the local one. The agreed suite
    // and mode are common to both sides.
    info.mediaDirection = toDirection(medium.remote);
    info.mediaCrypto = toMediaCryptoSuite(medium.cryptoSuite);
    const bool isSecure = medium.secureMode != recon::SecureMediaMode::None;
    // As on the local side, required says whether the medium is encrypted now. The suites are
    // those offered in the negotiation, without the ones unknown to the API.
    info.mediaEncryptionOptions = {toEncryptionMode(medium.secureMode), isSecure,
                                   toMediaCryptoSuites(medium.offeredSuites)};
    return info;
}

AudioCodec toAudioCodec(const webrtc::CodecInst& codec) {
    AudioCodec result;
    result.pltype = codec.pltype;
    const std::string_view name = codec.plname;
    // Cuts a longer name to leave room for the terminator. `copy` does not write one, so the bytes
    // after the name stay as `AudioCodec` sets them up.
    name.copy(result.plname, sizeof result.plname - 1);
    result.plfreq = codec.plfreq;
    result.pacsize = codec.pacsize;
    result.channels = codec.channels;
    result.rate = codec.rate;
    return result;
}

VideoCodec toVideoCodec(const webrtc::VideoCodec& codec) {
    VideoCodec result;
    const std::string_view name = codec.plName;
    // Bounded by the size of the target, which need not be that of the engine's array. The source
    // has to be terminated, since the view measures it.
    name.copy(result.plName, sizeof result.plName - 1);
    result.plType = static_cast<unsigned>(codec.plType);
    result.width = static_cast<unsigned>(codec.width);
    result.height = static_cast<unsigned>(codec.height);
    result.startBitrate = static_cast<unsigned>(codec.startBitrate);
    result.maxBitrate = static_cast<unsigned>(codec.maxBitrate);
    result.minBitrate = static_cast<unsigned>(codec.minBitrate);
    result.maxFramerate = static_cast<unsigned>(codec.maxFramerate);
    return result;
}

}  // namespace SipConversation
}  // namespace Orvane
