#pragma once

#include "Mixer.h"

namespace flowmanager {
class Flow;
}
namespace resip {
struct ReactorFactory;
}

namespace recon {

/// Where calls and peer connections get their streams. One for each phone, on its worker.
class MediaStack {
public:
    virtual ~MediaStack() = default;

    /// A stream over these flows; without an RTCP flow, reports go by the RTP flow once both sides
    /// want `rtcpMux`. Media type 0 audio, 1 video. Streams with one mix id can hear and see each
    /// other. Null when the stack has not been started.
    virtual std::shared_ptr<RtpStream> createRtpStream(int mixId, int mediaType,
                                                       std::shared_ptr<flowmanager::Flow> rtp,
                                                       std::shared_ptr<flowmanager::Flow> rtcp) = 0;

    // ---- These three are there from the beginning and never change.

    virtual std::shared_ptr<Mixer> getMixer() = 0;
    virtual std::shared_ptr<CodecFactory> getCodecFactory() = 0;
    virtual resip::ReactorFactory& getMediaTransportsReactorFactory() = 0;
};

}  // namespace recon
