#pragma once

#include "ZmsiCodec.h"

namespace webrtc_recon {

/// G.729 with Annex B, which leaves silence out. Either side can forbid that; RFC 7261 says how the
/// two find out, and many peers do not follow it.
class G729CodecImpl final : public ZmsiCodec {
public:
    explicit G729CodecImpl(const webrtc::CodecInst& engineCodec);

    void configure(bool annexB, bool rfc7261);

    void negotiateFormatParameters(std::string_view remote, webrtc::CodecInst& sent) const override;
    void adjustOutgoingCodec(const sdpcontainer::SdpCodec& offered,
                             resip::SdpCodec& written) const override;
};

}  // namespace webrtc_recon
