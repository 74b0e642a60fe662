#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "FlowHandler.h"
#include "FlowSender.h"
#include "IceCandidate.h"

namespace flowmanager {

/// The components of a medium, as ICE numbers them.
inline constexpr unsigned kRtp = 1, kRtcp = 2;

/// The path of one component of a medium: RTP or RTCP.
///
/// Shared by its stream and those who send and receive by it. Any thread may call; setters copy,
/// post to the flow's reactor and return. After the stream's end it is an empty shell that ignores
/// everything.
class Flow {
public:
    virtual ~Flow() = default;

    // ---- Media

    virtual std::shared_ptr<FlowSender> sender() const = 0;
    /// Null waits: no call comes to the old handler afterwards.
    virtual void setHandler(std::shared_ptr<FlowHandler> handler) = 0;
    /// Before this call what arrives is dropped.
    virtual void beginReceiving() = 0;

    // ---- Where to

    /// Before `setActiveDestination`: we have offered, or the peer has ICE lite.
    virtual void setIceRole(bool controlling) = 0;
    /// PRIORITY of our checks; 0: as the standard has it for this component.
    virtual void setPriority(std::uint32_t priority) = 0;
    /// The address of the peer's description, with its candidates and its remote-candidates
    /// attribute. `credentialsChanged`: of a later description with new ICE credentials.
    virtual void setActiveDestination(const resip::Data& address, std::uint16_t port,
                                      std::vector<reTurn::IceCandidate> remote,
                                      std::vector<reTurn::IceCandidate> remoteCandidatesAttribute,
                                      bool credentialsChanged) = 0;

    // ---- DTLS-SRTP

    /// SHA-256 in upper case, as a session description has it.
    virtual void setRemoteSDPFingerprint(const resip::Data& fingerprint) = 0;
    /// Unless the peer is the client, with each of his descriptions. The handshake begins when the
    /// path is there, or with `startDtlsClient`.
    virtual void createDtlsClient(const resip::Data& address, std::uint16_t port) = 0;
    /// The peer is the client: a handshake that we have begun, perhaps with a former one, ends.
    virtual void leaveDtlsToPeer() = 0;
    virtual void startDtlsClient() = 0;

    // ---- Quality

    /// Marks what leaves for the active destination.
    virtual void setDscp(int dscp) = 0;
    /// Each packet leaves so many times.
    virtual void setRedundancyFactor(unsigned factor) = 0;

    // ---- Copies for others

    virtual void addAdditionalDestinationWithQos(const resip::Data& address, std::uint16_t port,
                                                 int dscp) = 0;
    virtual void removeAdditionalDestination(const resip::Data& address, std::uint16_t port) = 0;
    /// Sends no more media there, be it the active or a further destination.
    virtual void pauseTxMedia(const resip::Data& address, std::uint16_t port) = 0;

    // ---- Facts

    virtual reTurn::StunTuple getLocalTuple() const = 0;
    virtual reTurn::StunTuple getReflexiveTuple() const = 0;
    virtual reTurn::StunTuple getRelayTuple() const = 0;
    /// Whether this RTCP flow has been given up for the RTP flow.
    virtual bool isRtcpMuxed() const = 0;
};

}  // namespace flowmanager
