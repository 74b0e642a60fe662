#pragma once

#include "MediaTerms.h"
#include "media/session/StreamPlan.h"

namespace resip {
class SdpContents;
}

namespace recon {

/// What protects each medium of a call now. Our next descriptions stay with it as far as they can.
class ProtectionInUse {
public:
    void follow(const StreamPlan& plan);
    /// Who chooses another suite in the middle of a call may go on to decrypt with the one before,
    /// and hear nothing: an offer names the one in use first.
    void putFirst(MediaTerms& terms) const;
    /// Whoever was the client of DTLS stays it.
    void keepRoles(const resip::SdpContents& offer, resip::SdpContents& answer) const;

private:
    struct Medium {
        flowmanager::SrtpCryptoSuite suite = flowmanager::InvalidCryptoSuite;
        bool isDtlsServer = false;  ///< the peer has begun the handshake
    };
    Medium mMedia[std::size(kMediaTypes)];
};

}  // namespace recon
