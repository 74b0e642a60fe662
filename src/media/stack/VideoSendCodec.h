#pragma once

#include "RtpOptions.h"
#include "media/codecs/CodecFactory.h"
#include "media/engine/video/VideoCodec.h"

namespace webrtc_recon {

class CodecFactoryImpl;

/// What a video stream sends: the first codec that both sides have, fitted to what the peer takes
/// and to what the call wants. `Unknown` when there is none.
webrtc::VideoCodec chooseVideoSendCodec(const CodecFactoryImpl& codecs,
                                        const recon::SdpCodecs& local,
                                        const recon::SdpCodecs& remote,
                                        const recon::RtpSendOptions& options,
                                        const recon::RtpNegotiatedOptions& negotiated);

/// The payload type under which the peer takes repeated packets of this codec; -1: it does not.
int rtxTypeFor(const webrtc::VideoCodec& codec, const recon::SdpCodecs& remote);

/// All that may come under the payload types of this list, RTX too.
std::vector<webrtc::VideoCodec> toReceiveCodecs(const CodecFactoryImpl& codecs,
                                                const recon::SdpCodecs& local);

}  // namespace webrtc_recon
