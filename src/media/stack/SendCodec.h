#pragma once

#include "media/codecs/CodecFactory.h"
#include "media/engine/CodecInst.h"

namespace webrtc_recon {

class CodecFactoryImpl;

/// What a stream sends: the first speech codec that both sides have, fitted to what the peer wants;
/// PCMU when there is none. The codecs at one place of the lists mean the same.
webrtc::CodecInst chooseSendCodec(const CodecFactoryImpl& codecs, const recon::SdpCodecs& local,
                                  const recon::SdpCodecs& remote);

/// The payload type under which the peer wants telephone events; -1 when it does not.
int telephoneEventType(const recon::SdpCodecs& remote);

/// A payload type that means nothing to either side, for packets that keep a way open.
int keepAlivePayloadType(const recon::SdpCodecs& local, const recon::SdpCodecs& remote);

}  // namespace webrtc_recon
