#pragma once

#include <orvane/PeerConnectionSettings.h>

#include <map>
#include <memory>

#include "media/stack/RtpStreamImpl.h"

namespace Orvane {
namespace PeerConnection {

/// One medium of a connection: as it was configured, and what carries it now.
struct Medium {
    PeerConnectionMediaInfo info;
    std::weak_ptr<webrtc_recon::RtpStreamImpl> stream;  ///< of the session; none while unused
    bool isUsable = false;                              ///< what is sent reaches the peer
};

/// All that the parts of a connection see of it. Phone's worker.
using MediaTable = std::map<MediaStreamHandle, Medium>;

}  // namespace PeerConnection
}  // namespace Orvane
