#pragma once

#include <cstdint>
#include <memory>

#include "MediaStreamHandler.h"
#include "SrtpCryptoSuite.h"
#include "base/GenericIPAddress.h"

namespace flowmanager {

class Flow;
struct MediaKeys;

/// One medium on the network: a flow for RTP, and another for RTCP unless that shares the first.
///
/// Made by FlowManager. Its owner's thread calls; the work is done on the stream's reactor. Setters
/// copy, post and return.
class MediaStream {
public:
    using SrtpCryptoSuite = flowmanager::SrtpCryptoSuite;
    enum NatTraversalMode { NoNatTraversal, StunBindDiscovery, TurnAllocation, Ice };

    /// Never used twice in a process. Handlers post this, not the address.
    virtual std::uint64_t id() const = 0;

    /// Ends and deletes the stream: what MediaStreamPtr does. No call to the handler comes
    /// afterwards. The ports are free a moment later.
    virtual void shutdown() = 0;
    /// Ends the flows alone; FlowManager::reinitializeMediaStream makes new ones. Waits for the
    /// reactor: hold no lock that FlowHandler::onReceiveSuccess takes.
    virtual void resetFlows() = 0;

    /// Null: none.
    virtual std::shared_ptr<Flow> rtpFlow() const = 0;
    virtual std::shared_ptr<Flow> rtcpFlow() const = 0;

    /// Where the peer's signalling comes from, before its flows are told where to send. If he is
    /// behind a NAT, his description may name an address that leads nowhere from here: then he is
    /// answered where his media come from, as long as they come from this host.
    virtual void setPeerHost(const resip::GenericIPAddress& host) = 0;

    // ---- ICE

    virtual void setIcePassword(const resip::Data& local) = 0;
    /// "remote fragment:local fragment", and the peer's password. Other credentials than before
    /// begin anew; media stay on the old path until the new one is found.
    virtual void setIceUsernameAndPassword(const resip::Data& remoteColonLocalUfrag,
                                           const resip::Data& remotePassword) = 0;
    /// The peer does not speak ICE.
    virtual void disableIce() = 0;
    /// Whether the peer's media have come since ICE failed.
    virtual bool isHeardWithoutIce() const = 0;

    /// True: RTCP goes by the RTP flow from now on. False changes nothing.
    virtual void setRtcpMux(bool mux) = 0;

    // ---- Keys

    /// True: nothing passes in clear, either way. A key or a fingerprint has the same effect.
    /// False: the peer has not taken the security that was optional; keys that were set are
    /// forgotten.
    virtual void setSrtpOutboundActive(bool active) = 0;
    /// The newest key counts. One that does not fit its suite changes nothing.
    virtual void createInboundSRTPSession(SrtpKey key) = 0;
    virtual void createOutboundSRTPSession(SrtpKey key) = 0;
    /// When our address changes, the peer goes on with his keys, and with his counters. The stream
    /// ends next. Waits for the reactor, like `resetFlows`.
    virtual MediaKeys handOverKeys() = 0;
    virtual void inheritKeys(MediaKeys former) = 0;
    virtual bool hasInboundSrtpSession() const = 0;
    /// Whether a DTLS association has begun.
    virtual bool isDtlsEnabled() const = 0;

    /// The suite of a code in the session description's model; InvalidCryptoSuite for others.
    static SrtpCryptoSuite fromSdpCryptoSuite(int code);
    static int toSdpCryptoSuite(SrtpCryptoSuite suite);
    static SrtpCryptoPolicy getSrtpCryptoPolicy(SrtpCryptoSuite suite);

protected:
    ~MediaStream() = default;
};

struct ShutDown {
    void operator()(MediaStream* stream) const { stream->shutdown(); }
};
using MediaStreamPtr = std::unique_ptr<MediaStream, ShutDown>;

}  // namespace flowmanager
