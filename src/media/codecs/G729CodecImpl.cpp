/*
 * Holds our Annex B setting in the engine's codec record and settles it with the peer. The setting
 * limits what we send, and the answer is changed when the peer forbids Annex B.
 */
#include "G729CodecImpl.h"

#include "FormatParameters.h"
#include "media/sdp/SdpCodec.h"
#include "sip/message/SdpLines.h"

namespace webrtc_recon {

G729CodecImpl::G729CodecImpl(const webrtc::CodecInst& engineCodec)
    : ZmsiCodec({"G.729", 40, 24000, 24000}, engineCodec) {
    codec.pltype = 18;
    codec.pacsize = 160;
    configure(true, false);
}

void G729CodecImpl::configure(bool annexB, bool rfc7261) {
    codec.annexB = annexB;
    codec.rfc7261 = rfc7261;
    formatParameters = annexB ? "annexb=yes" : "annexb=no";
}

// With RFC 7261 a peer that says nothing agrees; without it, only one that says so does.
void G729CodecImpl::negotiateFormatParameters(std::string_view remote,
                                              webrtc::CodecInst& sent) const {
    const auto annexB = formatParameter(remote, "annexb");
    // Any value but "no" counts as consent. With annexb missing, the result is true under RFC 7261
    // and false otherwise.
    const bool peerAgrees = annexB ? !resip::equalsNoCase(*annexB, "no") : codec.rfc7261;
    sent.annexB = codec.annexB && peerAgrees;
}

void G729CodecImpl::adjustOutgoingCodec(const sdpcontainer::SdpCodec& offered,
                                        resip::SdpCodec& written) const {
    const auto annexB = formatParameter(offered.formatParameters, "annexb");
    // In all other cases the line keeps the parameters already written.
    if (codec.rfc7261 && annexB && resip::equalsNoCase(*annexB, "no")) {
        written.formatParameters = "annexb=no";
    }
}

}  // namespace webrtc_recon
