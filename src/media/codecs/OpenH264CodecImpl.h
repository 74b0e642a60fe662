#pragma once

#include "ZmsiVideoCodec.h"

namespace webrtc_recon {

/// RFC 6184: the baseline profile, in both packetisation modes.
class OpenH264CodecImpl final : public ZmsiVideoCodec {
public:
    explicit OpenH264CodecImpl(const webrtc::VideoCodec& engineCodec);

    // Which modes are offered; one always is. Mode 0: one unit a packet. Mode 1: large units in
    // pieces.
    void setSingleNalUnitModeEnabled(bool enabled) { setModeEnabled(0, enabled); }
    void setNonInterleavedModeEnabled(bool enabled) { setModeEnabled(1, enabled); }
    void setPreferSingleNalUnitMode(bool prefer);

    /// What peers are told that we take: 31 is level 3.1.
    void setLevel(int level);
    void setPayloadType(int type) override;

    bool meansTheSame(std::string_view own, std::string_view remote) const override;
    void negotiateFormatParameters(std::string_view remote,
                                   webrtc::VideoCodec& sent) const override;
    void adjustOutgoingCodec(const sdpcontainer::SdpCodec& offered,
                             resip::SdpCodec& written) const override;

private:
    void setModeEnabled(int mode, bool enabled);
    void describe();

    const webrtc::VideoCodec mEngineCodec;
    int mPayloadTypes[2];  ///< by the mode
    bool mHasMode[2] = {true, true};
    bool mPrefersMode0 = false;
    int mLevel;
};

}  // namespace webrtc_recon
