#pragma once

#include "ZmsiCodec.h"

namespace webrtc_recon {

/// RFC 7587.
class OpusCodecImpl final : public ZmsiCodec {
public:
    explicit OpusCodecImpl(const webrtc::CodecInst& engineCodec);

    /// What this side sends: 0 to 10; 0 voice, 1 music, 2 lowest delay; whether silence is left
    /// out; bit/s.
    void configure(int complexity, int application, bool dtx, int bitrate);

    void negotiateFormatParameters(std::string_view remote, webrtc::CodecInst& sent) const override;

private:
    void describe();
};

}  // namespace webrtc_recon
