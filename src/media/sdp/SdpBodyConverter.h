#pragma once

#include "Sdp.h"

namespace resip {
class SdpContents;
}

namespace recon {

/// Reads all that a session description says.
class SdpBodyConverter {
public:
    /// Throws a ParseException when the description, or an attribute that matters here, is
    /// malformed. What is merely unknown is left out.
    static sdpcontainer::Sdp convert(const resip::SdpContents& body);
};

/// Codecs of a line with the name `mediaName`, each with packets of 20 ms.
std::vector<sdpcontainer::SdpCodec> toSdpCodecList(const std::vector<resip::SdpCodec>& codecs,
                                                   const resip::Data& mediaName);

}  // namespace recon
