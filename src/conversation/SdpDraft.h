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

    resip::SdpMedium& add(resip::SdpMedium line) { return session().addMedium(std::move(line)); }
    /// A line that means nothing any more, or never did. It still stands in its place.
    void refuse(const resip::SdpMedium& line);
    /// What a line says, wherever it comes from, as long as it is that line: its name, and whether
    /// RTCP goes the way of RTP.
    static void keep(const resip::SdpMedium& before, resip::SdpMedium& line);
    bool has(MediaType type) const;

    /// The key of DTLS, and who begins with the handshake.
    void writeFingerprint(const resip::Data& fingerprint, const char* setup);

    resip::SdpSession& session() { return mDescription.session(); }
    resip::SdpContents finish();

private:
    const unsigned mVideoBandwidth;
    resip::SdpContents mDescription;
    std::vector<resip::SdpMedium> mCapabilities;
};

}  // namespace recon
