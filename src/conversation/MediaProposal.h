#pragma once

#include <memory>

#include "MediaTerms.h"

namespace resip {
class SdpContents;
}

namespace recon {

/// What a description says that we want.
struct ToldTerms {
    MediaTerms terms;
    bool isCurrent = false;  ///< else the peer has to hear of us anew, whatever we want now

    bool areStill(const MediaTerms& wanted) const { return isCurrent && terms == wanted; }
    bool isHold() const { return terms.audio.held; }
};

/// A description of ours, and what it was written for.
struct MediaProposal {
    std::shared_ptr<const resip::SdpContents> description;  ///< null: none
    CallMediaSettings settings;
    ToldTerms told;
};

}  // namespace recon
