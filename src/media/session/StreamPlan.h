#pragma once

#include <iosfwd>
#include <optional>
#include <vector>

#include "MediumTerms.h"
#include "base/GenericIPAddress.h"
#include "media/codecs/CodecFactory.h"
#include "media/sdp/SdpCodec.h"
#include "media/stack/RtpOptions.h"
#include "media/transport/IceCandidate.h"

namespace sdpcontainer {
struct Sdp;
struct SdpMediaLine;
}  // namespace sdpcontainer

namespace recon {

/// What the stream of one medium has to do, after descriptions went out or came in.
struct StreamPlan {
    enum class Way { Stopped, Paused, Running };

    MediaType type = MediaType::Audio;

    /// What both sides have agreed on, seen from ours; None: no such medium, and what it held is
    /// given back, unless other places may still want it.
    MediaDirection direction = MediaDirection::None;
    MediaDirection remoteDirection = MediaDirection::None;  ///< as the peer says it

    Way send = Way::Stopped;
    Way receive = Way::Stopped;

    int contribution = 0;  ///< to the phone's conference; 0: none

    // ---- Where to

    enum class Route {
        Unknown,  ///< the peer has said nothing yet
        Nowhere,  ///< he is on hold by giving no address
        Direct,   ///< to the address that he gives
        Ice,      ///< to where checks lead
    };
    Route route = Route::Unknown;
    resip::Data address;  ///< "" on the first two
    unsigned rtpPort = 0;
    unsigned rtcpPort = 0;
    std::optional<resip::GenericIPAddress> peerHost;  ///< where his signalling comes from

    // ---- In which form

    SdpCodecs sendLocal;     ///< ours, and at the same place...
    SdpCodecs sendRemote;    ///< ...the peer's for it
    SdpCodecs receiveLocal;  ///< those of pictures have the parameters of the peer
    RtpSendOptions sendOptions;
    RtpNegotiatedOptions negotiated;

    // ---- Protected by what

    SecureMediaMode secureMode = SecureMediaMode::None;
    bool secureRequired = false;  ///< nothing may pass in clear, not even before the peer answers
    /// The medium must be protected, and the peer does not do it: end the call.
    bool protectionMissing = false;
    flowmanager::SrtpKey localKey, remoteKey;  ///< SDES
    std::vector<flowmanager::SrtpCryptoSuite> offeredSuites;
    resip::Data fingerprint;  ///< DTLS: of the peer's certificate
    bool isDtlsClient = false;

    // ---- By which path

    bool peerIsLite = false;            ///< the peer leaves all checks to us
    resip::Data iceUfrag, icePassword;  ///< the peer's
    std::vector<reTurn::IceCandidate> candidates;
    std::vector<reTurn::IceCandidate> remoteCandidates;  ///< the pair that the peer has chosen
};

/// What follows from our line in the description `local`, and from the peer's for it; null: only
/// our offer is out.
StreamPlan planStream(const sdpcontainer::Sdp& local, const sdpcontainer::SdpMediaLine& line,
                      const sdpcontainer::Sdp& remote, const sdpcontainer::SdpMediaLine* answer,
                      const MediumTerms& wanted, CodecFactory& codecs);

/// One line without keys: "audio sendrecv PCMU 127.0.0.1:5000 srtp".
std::ostream& operator<<(std::ostream& out, const StreamPlan& plan);

}  // namespace recon
