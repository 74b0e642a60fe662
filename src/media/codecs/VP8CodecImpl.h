#pragma once

#include "ZmsiVideoCodec.h"

namespace webrtc_recon {

/// RFC 7741.
class VP8CodecImpl final : public ZmsiVideoCodec {
public:
    explicit VP8CodecImpl(const webrtc::VideoCodec& engineCodec);

    void negotiateFormatParameters(std::string_view remote,
                                   webrtc::VideoCodec& sent) const override;
};

}  // namespace webrtc_recon
