/*
 * Collects one session description of ours. The constructor takes the full capabilities, keeps
 * their media lines aside as templates and empties the description; callers refill it through
 * add() until finish() moves it out, after which the draft is spent.
 */
#include "SdpDraft.h"

#include <algorithm>

#include "ConversationProfile.h"
#include "SdpRules.h"
#include "media/session/MediaLine.h"

namespace recon {

// session() reads mDescription, so that member has to be initialised before mCapabilities.
SdpDraft::SdpDraft(const ConversationProfile& profile, CodecFactory& codecs,
                   const resip::SdpContents* before)
    : mVideoBandwidth(profile.maxVideoBandwidth),
      mDescription(makeCapabilities(profile, codecs)),
      mCapabilities(session().media().begin(), session().media().end()) {
    session().clearMedia();
    if (!before) return;
    const auto& known = before->session().origin;
    auto& origin = session().origin;
    if (known.sessionId != 0) origin.sessionId = known.sessionId;
    // The version goes up by one with the draft, from 4 to 5 say; keepVersion counts on that step.
    origin.version = known.version + 1;
}

const resip::SdpMedium* SdpDraft::capability(MediaType type) const {
    const auto found = std::find_if(mCapabilities.begin(), mCapabilities.end(),
                                    [&](const auto& line) { return typeOf(line.name) == type; });
    return found == mCapabilities.end() ? nullptr : &*found;
}

bool SdpDraft::has(MediaType type) const {
    const auto lines = mDescription.session().media();
    return std::any_of(lines.begin(), lines.end(), [&](const auto& line) {
        return line.port != 0 && typeOf(line.name) == type;
    });
}

resip::SdpContents SdpDraft::finish() {
    if (mVideoBandwidth != 0) {
        // AS counts kilobits per second and TIAS bits: 512000 gives AS 512.
        if (session().media().size() > 1) session().bandwidths = {{"AS", mVideoBandwidth / 1000}};
        for (auto& line : session().media()) {
            if (line.port == 0 || typeOf(line.name) != MediaType::Video) continue;
            line.bandwidths = {{"TIAS", videoPartOf(mVideoBandwidth)}};
        }
    }
    return std::move(mDescription);
}

}  // namespace recon
