#include "MediaReceiver.h"

#include "FurtherReceivers.h"
#include "SrtpSession.h"
#include "TransportLog.h"
#include "base/Clock.h"

namespace flowmanager {

using reTurn::StunTuple;

void MediaReceiver::setPeer(const std::optional<StunTuple>& peer) {
    if (mPeer != peer) mSpeakers = {};
    mPeer = peer;
}

bool MediaReceiver::takeProtected(const Packet& packet, SrtpSession& srtp) {
    if (!mHandler || !mIsReceiving) return false;
    const auto media = srtp.unprotect(packet.bytes, packet.isRtcp);
    if (!media.empty()) return deliver({packet.source, media, packet.isRtcp});
    if (!isWorthALine()) return false;
    LOG_AT(Err, FLOWMANAGER,
           "Flow::processReceivedData(): "
               << &mFlow << " Unable to SRTP unprotect the " << (packet.isRtcp ? "RTCP" : "RTP")
               << " packet (componentid=" << mComponent << ") received from "
               << packet.source.getAddress() << ", error code=" << srtp.refusal());
    return false;
}

bool MediaReceiver::takeClear(const Packet& packet, const FurtherReceivers& others) {
    if (!mHandler || !mIsReceiving) return false;
    if (others.has(packet.source) || !isStranger(packet.source, packet.isRtcp)) {
        return deliver(packet);
    }
    if (!isWorthALine()) return false;
    LOG_AT(Info, FLOWMANAGER,
           "Flow::onReceiveSuccess(): " << &mFlow
                                        << " discarding media of a stranger: " << packet.source);
    return false;
}

void MediaReceiver::refuseForSecurity() {
    if (!mHandler || !mIsReceiving || !isWorthALine()) return;
    LOG_AT(Warning, FLOWMANAGER,
           "Flow::onReceiveSuccess(): "
               << &mFlow
               << " discarding incoming SRTP since we don't have an inbound SRTP session yet");
}

/// Without keys anybody could speak for the peer. Many send from elsewhere than they say: whoever
/// speaks first is heard, and as long as he goes on, nobody else but who speaks from there, or at
/// least from that host. Others may fill his silence, but cannot keep him from coming back.
bool MediaReceiver::isStranger(const StunTuple& source, bool isRtcp) {
    // Who only listens sends a packet every 420 ms with Opus, and one may be lost.
    constexpr std::uint64_t kPauseMs = 1000;
    // Between reports, and from who holds the call, there is less.
    constexpr std::uint64_t kLongPauseMs = 20'000;
    std::optional<Speaker>& speaker = mSpeakers[isRtcp];
    const std::uint64_t now = resip::Clock::monoMs();
    if (!speaker || source == mPeer || (isAtPeersHost(source) && !isAtPeersHost(speaker->first))) {
        speaker = Speaker{source, source, now};
    }
    if (source != speaker->latest && source != speaker->first) {
        // Whoever is heard from where he says he is stays there, but for his port.
        const bool isElsewhere = speaker->first == mPeer && !isAtPeersHost(source);
        const auto pauseMs = isRtcp || isElsewhere ? kLongPauseMs : kPauseMs;
        if (now <= speaker->heardMs + pauseMs) return true;
    }
    speaker->latest = source;
    speaker->heardMs = now;
    return false;
}

/// Routers change the port of the peer, and who talks to many has one for each. There is no router
/// on the way to our own address, which all users of a machine share.
bool MediaReceiver::isAtPeersHost(const StunTuple& source) const {
    return mPeer && mPeer->getAddress().isSameHost(source.getAddress()) &&
           !mPeer->getAddress().isSameHost(mFlow.getLocalTuple().getAddress());
}

/// Anybody can send anything, and as much of it as he likes.
bool MediaReceiver::isWorthALine() {
    constexpr unsigned kPacketsPerLine = 1000;
    return mRefused++ % kPacketsPerLine == 0;
}

bool MediaReceiver::deliver(const Packet& packet) {
    const auto handler = mHandler;
    handler->onReceiveSuccess(mFlow, toResipTuple(packet.source), packet.bytes, packet.isRtcp);
    return true;
}

}  // namespace flowmanager
