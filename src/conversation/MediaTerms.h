#pragma once

#include "media/session/MediumTerms.h"

namespace recon {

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
