#pragma once

#include "IceCandidate.h"
#include "RtpRtcpTuples.h"

namespace flowmanager {

class MediaStream;

enum class DtlsFailure {
    Handshake,
    Fingerprint,  ///< the peer's certificate is not the one that its description names
    Closed,       ///< the peer has said goodbye
};

/// Hears how a media stream gets on. On the stream's reactor: copy, post, return.
class MediaStreamHandler {
public:
    /// Whenever the addresses are known anew.
    virtual void onMediaStreamReady(MediaStream& stream, const RtpRtcpTuples& tuples) = 0;
    /// A code of asio_error_code, or the system's error number for a port that cannot be bound.
    virtual void onMediaStreamError(MediaStream& stream, unsigned code) = 0;
    /// A relay has forgotten us, be it a TURN server's or one that the peer's description names. A
    /// new stream, of which the peer is told, finds another way.
    virtual void onRelayLost(MediaStream& stream) = 0;
    /// The RTCP candidates are empty when RTCP has no path of its own.
    virtual void onIceComplete(MediaStream& stream, const reTurn::IceCandidate& localRtp,
                               const reTurn::IceCandidate& localRtcp,
                               const reTurn::IceCandidate& remoteRtp,
                               const reTurn::IceCandidate& remoteRtcp, bool controlling) = 0;
    virtual void onIceFailed(MediaStream& stream, const reTurn::StunTuple& rtp,
                             const reTurn::StunTuple& rtcp, bool controlling) = 0;
    /// Handshake and fingerprint are both there: media pass.
    virtual void onDtlsHandshakeComplete(MediaStream& stream) = 0;
    virtual void onDtlsFailed(MediaStream&, DtlsFailure) {}

protected:
    ~MediaStreamHandler() = default;
};

}  // namespace flowmanager
