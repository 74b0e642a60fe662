#pragma once

#include <vector>

#include "CallMediaSettings.h"

namespace recon {

/// What this side wants of one medium of a call.
struct MediumTerms {
    MediaDirection direction = MediaDirection::None;
    /// On hold: we send nothing but music, whatever the direction.
    bool held = false;

    SecureMediaMode secureMode = SecureMediaMode::None;
    bool secureRequired = false;
    /// For SDES: our key for each suite that may be used, the best first.
    std::vector<flowmanager::SrtpKey> keys;

    friend bool operator==(const MediumTerms&, const MediumTerms&) = default;
};

/// What this side wants of the media of a call. Whenever that is not what the peer was told last,
/// the call makes an offer.
struct MediaTerms {
    MediumTerms audio, video;
    /// SHA-256 of our DTLS certificate, as descriptions write it; empty: no DTLS.
    resip::Data fingerprint;

    MediumTerms& operator[](MediaType type) { return type == MediaType::Audio ? audio : video; }
    const MediumTerms& operator[](MediaType type) const {
        return type == MediaType::Audio ? audio : video;
    }
    friend bool operator==(const MediaTerms&, const MediaTerms&) = default;
};

}  // namespace recon
