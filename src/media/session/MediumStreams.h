#pragma once

#include <memory>

#include "MediaAddresses.h"
#include "StreamPlan.h"
#include "base/Random.h"
#include "media/stack/MediaStack.h"
#include "media/transport/MediaStream.h"
#include "media/transport/RTPPortAllocator.h"

namespace flowmanager {
class FlowManager;
}
namespace resip {
struct SdpConnection;
}

namespace recon {

/// A medium at work: a pair of ports, a stream on the network and one in the engine, which do what
/// was agreed. Lives on the phone's worker; its end gives everything back.
class MediumStreams {
public:
    using NatTraversalMode = flowmanager::MediaStream::NatTraversalMode;

    struct Options {
        resip::Data localAddress;
        PortRange ports;
        bool rtcp = true;

        NatTraversalMode natTraversal = NatTraversalMode::NoNatTraversal;
        reTurn::StunTuple::TransportType toServer = reTurn::StunTuple::UDP;
        resip::Data serverHost;  ///< of STUN and TURN; empty: none
        std::uint16_t serverPort = 0;
        resip::Data serverUser, serverPassword;
        bool useRelay = true;

        int mixId = 0;      ///< streams with the same hear each other
        resip::Data cname;  ///< one for all media of a session
    };

    /// The handler hears of the stream on the network until this object ends.
    MediumStreams(MediaType type, const Options& options, const std::shared_ptr<MediaStack>& stack,
                  flowmanager::FlowManager& flows, RTPPortAllocator& ports,
                  flowmanager::MediaStreamHandler& handler);
    ~MediumStreams();
    MediumStreams(const MediumStreams&) = delete;
    MediumStreams& operator=(const MediumStreams&) = delete;

    /// Else there was no port, or the engine has no such stream, and this object does nothing.
    bool isOpen() const { return mEngine != nullptr; }
    unsigned port() const { return mPort; }  ///< for RTP
    const resip::Data& address() const { return mOptions.localAddress; }
    /// The same of STUN and TURN, with the same credentials.
    bool hasServerOf(const Options& others) const;
    /// The sound device stays open for the next streams.
    void keepDevice() { mKeepDevice = true; }

    /// Of the stream on the network, by which its news are known.
    std::uint64_t id() const { return mNetwork->id(); }
    flowmanager::MediaStream& network() const { return *mNetwork; }
    const std::shared_ptr<RtpStream>& engine() const { return mEngine; }

    // ---- News of the network

    enum class State {
        Opening,
        Ready,
        Checked,   ///< ICE has found a path
        Unchecked  ///< it has found none: media go where the peer's description says
    };
    State state() const { return mState; }
    /// The addresses are there, or others than before.
    void onReady(const flowmanager::RtpRtcpTuples& tuples);
    void onPath(const IcePath& path);
    /// The peer may begin ICE anew: our descriptions go on naming it.
    void onNoPath(const reTurn::StunTuple& rtp, const reTurn::StunTuple& rtcp);
    bool usesIce() const { return mSpeaksIce && mState != State::Unchecked; }
    /// ICE has failed, and nothing comes without it.
    bool isUnheard() const { return mState == State::Unchecked && !mNetwork->isHeardWithoutIce(); }
    /// Whether the peer has agreed to send now.
    bool isSentTo() const { return mIsSentTo; }

    // ---- What is agreed

    /// A peer that begins with ICE anew gets credentials that are new, too. To be told before its
    /// offer is answered, when it is not followed by then.
    void expectPeer(const resip::Data& iceUfrag, const resip::Data& icePassword);
    /// Port, rtcp, all about ICE, and source in the line. Gives back what belongs into its c=,
    /// where `shown` (if not empty) stands for our own address.
    resip::SdpConnection writeAddresses(resip::SdpMedium& line, const resip::Data& shown) const;

    /// `controlling`: our role in ICE, since we have made the offer.
    void follow(const StreamPlan& plan, bool controlling);

private:
    void protect(const StreamPlan& plan);
    void findPath(const StreamPlan& plan, bool beginsAnew);
    /// True when that is another peer than before, or he begins anew.
    bool beginIce(const StreamPlan& plan, bool controlling);
    void drive(const StreamPlan& plan);

    const Options mOptions;
    const std::weak_ptr<MediaStack> mStack;
    unsigned mPort = 0;
    flowmanager::MediaStreamPtr mNetwork;
    std::shared_ptr<RtpStream> mEngine;
    bool mKeepDevice = false;

    State mState = State::Opening;
    bool mIsSentTo = false;
    MediaAddresses mAddresses;
    bool mSpeaksIce = false;
    struct IceCredentials {  // RFC 8839 5.4
        resip::Data ufrag = resip::Random::cryptoHex(3);
        resip::Data password = resip::Random::cryptoHex(16);
    } mCredentials;
    // By fragment and password: a change of either begins anew (RFC 5245 9.2.1.1).
    resip::Data mExpectedPeer;  ///< whom our credentials are for
    resip::Data mPeer;          ///< whom we check; empty: nobody yet
};

}  // namespace recon
