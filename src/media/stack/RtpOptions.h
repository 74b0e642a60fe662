#pragma once

#include "base/Data.h"

namespace recon {

/// How a stream is to send, as this side wants it.
struct RtpSendOptions {
    bool keepAliveEnabled = true;  ///< at the interval of the media settings
    bool rtcpEnabled = true;

    // Video
    int videoCaptureDeviceId = -1;
    bool adaptVideoCodecOnRemotePacketLoss = false;
    bool isScreenshare = false;
    bool beginsWithSource = false;  ///< paused until the camera, or a share, is next started
    int nackMaxListSize = -1;       ///< -1, here and below: the engine's own value
    int nackMaxPacketAge = -1;
    int nackMaxIncompleteTime = -1;
    int nackPacketsToStore = -1;
    int videoMaxBitrateKbps = 2000;
    int videoTargetBitrateKbps = 2000;
    int videoStartBitrateKbps = 2000;
    int videoMinBitrateKbps = 500;

    /// Opus follows losses with its bit rate when the letters of this text and of the peer's are
    /// the same, and not none.
    resip::Data forcedBitrateTag;
    bool tmmbrEnabled = true;
    int dscp = -1;  ///< of the audio socket; -1: as in the media settings
};

/// What the two sides have agreed on.
struct RtpNegotiatedOptions {
    int bandwidth = 0;  ///< bit/s; 0: none given

    // Feedback for video
    bool nackPli = false;
    bool nack = false;
    bool ccmFir = false;
    bool googRemb = false;
    int transportNumbers = 0;  ///< the extension with the numbers of all packets; 0: none

    bool rtcpMux = false;
    int ptime = 0;     ///< ms; 0: none given
    int maxptime = 0;  ///< ms; 0: none given
    resip::Data forcedBitrateTag;
    int videoParameter = 0;
};

}  // namespace recon
