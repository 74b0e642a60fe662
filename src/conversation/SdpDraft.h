#pragma once

#include "CallMediaSettings.h"
#include "sip/message/SdpContents.h"

namespace recon {

class CodecFactory;
class ConversationProfile;

/// A description of ours while it is written: line by line, in the order of those that were there.
class SdpDraft {
public:
    /// `before`: our latest description in the dialog; null: none.
    SdpDraft(const ConversationProfile& profile, CodecFactory& codecs,
             const resip::SdpContents* before);

    /// All that we can do with such media; null: nothing.
    const resip::SdpMedium* capability(MediaType type) const;

    void add(resip::SdpMedium line) { session().addMedium(std::move(line)); }
    bool has(MediaType type) const;

    resip::SdpSession& session() { return mDescription.session(); }
    resip::SdpContents finish();

private:
    const unsigned mVideoBandwidth;
    resip::SdpContents mDescription;
    std::vector<resip::SdpMedium> mCapabilities;
};

}  // namespace recon
