#pragma once

#include <optional>
#include <vector>

#include "CallMediaSettings.h"
#include "MediaTerms.h"
#include "media/session/StreamPlan.h"

namespace resip {
class SdpContents;
}

namespace recon {

class ConversationProfile;

// What our session descriptions say, and what follows from those of both sides. These functions
// know no call, no stream and no dialog: what they need stands in their arguments.
//
// A line that is accepted has the port 9 ("discard"); CallMedia writes addresses, ports and
// candidates, and a line with port 0 stays refused.

/// Everything that we can do. An OPTIONS is answered with it, and first offers begin as it.
resip::SdpContents makeCapabilities(const ConversationProfile& profile, CodecFactory& codecs);

/// Media that `wanted` leaves out have no line, or port 0 where they had one. `before` is our
/// latest description in this dialog, null for the first.
resip::SdpContents makeOffer(const MediaTerms& wanted, const ConversationProfile& profile,
                             CodecFactory& codecs, const resip::SdpContents* before);

/// Nothing when no line can be answered, or when the offer is malformed. `before` as above.
std::optional<resip::SdpContents> makeAnswer(const resip::SdpContents& offer,
                                             const MediaTerms& wanted,
                                             const ConversationProfile& profile,
                                             CodecFactory& codecs,
                                             const resip::SdpContents* before);

/// Gives the description the version of the one before when it says the same: RFC 3264 8. The peer
/// need not look at it then.
void keepVersion(resip::SdpContents& description, const resip::SdpContents& before);

/// What each stream has to do: one plan for audio, one for video. `remote` null: only our offer is
/// out. Throws a ParseException when a description is malformed.
std::vector<StreamPlan> planStreams(const resip::SdpContents& local,
                                    const resip::SdpContents* remote, const MediaTerms& wanted,
                                    CodecFactory& codecs);

/// What an offer wants, in the words of an application.
struct OfferedMedia {
    CallMediaSettings settings;
    /// No line, or none of this kind, can be answered, whatever protection we take.
    bool codecMismatch = false, audioMismatch = false, videoMismatch = false;
    /// Nothing but media that we have never heard of.
    bool isUnknown = false;
};
OfferedMedia readOffer(const resip::SdpContents& offer, const ConversationProfile& profile,
                       CodecFactory& codecs);

}  // namespace recon
