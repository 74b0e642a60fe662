#pragma once

#include <optional>
#include <vector>

#include "base/Data.h"

namespace sdpcontainer {
struct SdpCodec;
}
namespace resip {
struct SdpCodec;
}

namespace recon {

using SdpCodecs = std::vector<sdpcontainer::SdpCodec>;

/// What a phone can offer and take. Lives on the phone's worker.
class CodecFactory {
public:
    virtual ~CodecFactory() = default;

    /// Appends the codecs of these kinds, the preferred one first.
    virtual void getSdpCodecs(bool audio, bool video, bool disabledToo, SdpCodecs& list) = 0;

    /// Takes one use of each codec that can only be used a few times at once, and drops from the
    /// list what is used up. Give back by `releaseCodecs` what is left in the list.
    virtual void reserveCodecs(SdpCodecs& list) = 0;
    virtual void releaseCodecs(const SdpCodecs& list) = 0;

    /// Last change to a line of an outgoing description, after what was negotiated for the codec.
    virtual void adjustOutgoingCodec(const resip::Data& name, int rate,
                                     const sdpcontainer::SdpCodec& negotiated,
                                     resip::SdpCodec& written) = 0;

    /// The first of the candidates that means the wanted codec and that we know. `index` is its
    /// place, or -1. An empty list of known codecs is filled with all there are.
    virtual std::optional<sdpcontainer::SdpCodec> findMatchingCodec(
        SdpCodecs& known, const SdpCodecs& candidates, const sdpcontainer::SdpCodec& wanted,
        int& index) = 0;
};

}  // namespace recon
