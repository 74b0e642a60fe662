#pragma once

#include <cstdint>
#include <memory>

#include "MediaStreamHandler.h"
#include "SrtpCryptoSuite.h"

namespace flowmanager {

class Flow;

/// One medium on the network: a flow for RTP, and another for RTCP unless that shares the first.
///
/// Made by FlowManager. Its owner's thread calls; the work is done on the stream's reactor. Setters
/// copy, post and return.
class MediaStream {
public:
    using SrtpCryptoSuite = flowmanager::SrtpCryptoSuite;
    enum NatTraversalMode { NoNatTraversal, StunBindDiscovery, TurnAllocation, Ice };

    /// Never used twice in a process. Handlers post this, not the address.
    std::uint64_t id() const noexcept { return mId; }
    NatTraversalMode natTraversalMode() const;

    /// Ends and deletes the stream: what MediaStreamPtr does. Waits: no call to the handler comes
    /// afterwards. Hold no lock that FlowHandler::onReceiveSuccess takes.
    void shutdown();
    /// Ends the flows alone; FlowManager::reinitializeMediaStream makes new ones. Waits as well.
    void resetFlows();

    /// Null: none.
    std::shared_ptr<Flow> rtpFlow() const;
    std::shared_ptr<Flow> rtcpFlow() const;

    // ---- ICE

    void setIcePassword(const resip::Data& local);
    /// "remote fragment:local fragment", and the peer's password. Other credentials than before
    /// begin anew; media stay on the old path until the new one is found.
    void setIceUsernameAndPassword(const resip::Data& remoteColonLocalUfrag,
                                   const resip::Data& remotePassword);
    /// The peer does not speak ICE.
    void disableIce();

    /// True: RTCP goes by the RTP flow from now on. False changes nothing.
    void setRtcpMux(bool mux);

    // ---- Keys

    /// True: nothing passes in clear, either way. A key or a fingerprint has the same effect.
    /// False: the peer has not taken the security that was optional.
    void setSrtpOutboundActive(bool active);
    void createInboundSRTPSession(SrtpKey key);
    void createOutboundSRTPSession(SrtpKey key);
    bool hasInboundSrtpSession() const;
    /// Whether a DTLS association has begun.
    bool isDtlsEnabled() const;

    /// The suite of a code in the session description's model; InvalidCryptoSuite for others.
    static SrtpCryptoSuite fromSdpCryptoSuite(int code);
    static int toSdpCryptoSuite(SrtpCryptoSuite suite);
    static SrtpCryptoPolicy getSrtpCryptoPolicy(SrtpCryptoSuite suite);

private:
    friend class FlowManager;
    class Impl;
    explicit MediaStream(std::shared_ptr<Impl> impl);
    ~MediaStream();

    const std::uint64_t mId;
    const std::shared_ptr<Impl> mImpl;
};

struct ShutDown {
    void operator()(MediaStream* stream) const { stream->shutdown(); }
};
using MediaStreamPtr = std::unique_ptr<MediaStream, ShutDown>;

}  // namespace flowmanager
