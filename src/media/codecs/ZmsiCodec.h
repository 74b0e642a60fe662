#pragma once

#include "base/Data.h"
#include "media/engine/CodecInst.h"

namespace sdpcontainer {
struct SdpCodec;
}
namespace resip {
struct SdpCodec;
}

namespace webrtc_recon {

/// One codec of the catalogue: what it is, how it stands in a session description, and what the
/// application has chosen for it. Lives on the phone's worker.
class ZmsiCodec {
public:
    struct Facts {
        const char* displayName;
        double qualityScore;  ///< among codecs of one priority the higher score is offered first
        int minBitrate;       ///< bit/s, with the headers of packets where the rate is fixed
        int maxBitrate;
    };

    /// `codec` is what the engine is told when the codec is sent; its payload type is the one that
    /// is offered.
    ZmsiCodec(const Facts& facts, const webrtc::CodecInst& codec, resip::Data formatParameters = {})
        : facts(facts), codec(codec), formatParameters(std::move(formatParameters)) {}
    virtual ~ZmsiCodec() = default;

    /// As in session descriptions.
    resip::Data name() const { return codec.plname; }
    /// The clock rate that a session description names.
    int rtpRate() const;
    bool is(std::string_view name) const { return resip::equalsNoCase(codec.plname, name); }

    /// Fits a copy of `codec` to the a=fmtp of the peer, before it is sent.
    virtual void negotiateFormatParameters(std::string_view /*remote*/,
                                           webrtc::CodecInst& /*sent*/) const {}
    /// Last change to the line that answers `offered`.
    virtual void adjustOutgoingCodec(const sdpcontainer::SdpCodec& /*offered*/,
                                     resip::SdpCodec& /*written*/) const {}

    const Facts facts;
    webrtc::CodecInst codec;
    resip::Data formatParameters;

    bool enabled = true;
    unsigned priority = 0;  ///< lower ones are offered first
};

}  // namespace webrtc_recon
