#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>

#include "Flow.h"
#include "StunTuple.h"

namespace flowmanager {

class FurtherReceivers;
class SrtpSession;

/// Hands the peer's media to the flow's handler, and nobody else's. Lives on the flow's reactor.
class MediaReceiver {
public:
    struct Packet {
        const reTurn::StunTuple& source;
        std::span<std::uint8_t> bytes;
        bool isRtcp;
    };

    /// `component`: for the log.
    MediaReceiver(Flow& flow, unsigned component) : mFlow(flow), mComponent(component) {}

    void setHandler(std::shared_ptr<FlowHandler> handler) { mHandler = std::move(handler); }
    /// Hold it while it is called: it may replace itself.
    std::shared_ptr<FlowHandler> handler() const { return mHandler; }
    /// Before this call what arrives is dropped.
    void begin() { mIsReceiving = true; }
    /// Where the flow's path leads now.
    void setPeer(const std::optional<reTurn::StunTuple>& peer);

    // These tell whether the packet was taken.
    /// Whoever has the key is the peer.
    bool takeProtected(const Packet& packet, SrtpSession& srtp);
    /// `others`: may speak as well.
    bool takeClear(const Packet& packet, const FurtherReceivers& others);
    /// It is in clear, or the key has not come yet.
    void refuseForSecurity();

private:
    struct Speaker {
        reTurn::StunTuple first;  ///< or the peer, once heard from where he says he is
        reTurn::StunTuple latest;
        std::uint64_t heardMs;
    };

    bool isStranger(const reTurn::StunTuple& source, bool isRtcp);
    bool isAtPeersHost(const reTurn::StunTuple& source) const;
    bool isWorthALine();
    /// True, for those above.
    bool deliver(const Packet& packet);

    Flow& mFlow;
    const unsigned mComponent;
    std::shared_ptr<FlowHandler> mHandler;
    bool mIsReceiving = false;
    std::optional<reTurn::StunTuple> mPeer;
    std::array<std::optional<Speaker>, 2> mSpeakers;  ///< of RTP, and of RTCP
    unsigned mRefused = 0;                            ///< packets
};

}  // namespace flowmanager
