#pragma once

#include <memory>
#include <optional>

#include "MediaTerms.h"

namespace resip {
class SdpContents;
}

namespace recon {

/// A description of ours, and what it was written for.
struct MediaProposal {
    std::shared_ptr<const resip::SdpContents> description;  ///< null: none
    CallMediaSettings settings;
    std::optional<MediaTerms> terms;  ///< none: our media have changed since
    bool isHold = false;              ///< it says that we hold the peer
};

}  // namespace recon
