#pragma once

#include <vector>

#include "MediaTypes.h"
#include "media/transport/SrtpCryptoSuite.h"

namespace recon {

/// What this side wants of one medium.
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

}  // namespace recon
