#pragma once

#include <vector>

#include "sip/message/SdpContents.h"

namespace recon {

/// What becomes of a BUNDLE group: media that share one way (RFC 8843). Ours each need a way of
/// their own, so a group that we agree to has one line, and all that the peer adds to it later is
/// refused: a browser never lets go of a group. That is why we name none, except to peers that take
/// nothing else.
class BundleGroup {
public:
    /// `before`: our latest description; null: none.
    explicit BundleGroup(const resip::SdpContents* before);

    /// For a later offer of ours: the group stands.
    void keep(resip::SdpSession& offer) const;

    // ---- For an answer

    /// Whether this line of the peer's offer can have a way of its own. `answer`: to the lines
    /// before it, at least.
    bool leavesFree(const resip::SdpSession& offer, const resip::SdpSession& answer,
                    std::size_t line) const;
    /// Names the group where there has to be one. `isOnly`: no other medium of ours will ever join.
    void name(const resip::SdpSession& offer, resip::SdpSession& answer, bool isOnly) const;

    // ---- For a description of the peer

    /// Whether the peer has one way for this line and one before it that `accepted` does not
    /// refuse. Conference servers do so whatever is offered.
    static bool sharesWay(const resip::SdpSession& theirs, const resip::SdpSession& accepted,
                          std::size_t line);

private:
    using Names = std::vector<resip::Data>;

    bool mIsDecided = false;  ///< there are media in use, with or without a group
    Names mMembers;           ///< of the group that stands
};

}  // namespace recon
