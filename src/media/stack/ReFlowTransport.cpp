/*
 * Passes an engine channel's outgoing packets to the senders of its flows, and hands what those
 * flows receive to the channel through a callback. Outgoing RTP takes the RTP sender, while RTCP
 * takes one or the other depending on the mux flag. Incoming packets are counted, delivered and,
 * for the first of each kind, logged. The first RTP packet also fixes the remote address, which
 * other threads read under a lock.
 */
#include "ReFlowTransport.h"

#include "StreamLog.h"

namespace webrtc_recon {
namespace {

std::span<const std::uint8_t> bytes(const void* data, std::size_t length) {
    return {static_cast<const std::uint8_t*>(data), length};
}

}  // namespace

ReFlowTransport::ReFlowTransport(const flowmanager::Flow& rtp, const flowmanager::Flow* rtcp,
                                 const char* medium, Deliver deliver,
                                 std::shared_ptr<Received> received, WayOpened wayOpened)
    : mMedium(medium),
      mDeliver(std::move(deliver)),
      mRtp(rtp.sender()),
      mRtcp(rtcp ? rtcp->sender() : nullptr),
      mReceived(std::move(received)),
      mWayOpened(std::move(wayOpened)) {}

int ReFlowTransport::SendPacket(int, const void* data, std::size_t length) {
    mRtp->send(bytes(data, length), false);
    return static_cast<int>(length);
}

int ReFlowTransport::SendRTCPPacket(int, const void* data, std::size_t length) {
    // With neither mux nor an RTCP flow there is no sender, and the 0 below says that nothing
    // left.
    const auto& sender = mRtcpMux ? mRtp : mRtcp;
    if (!sender) return 0;
    sender->send(bytes(data, length), true);
    return static_cast<int>(length);
}

void ReFlowTransport::onReceiveSuccess(flowmanager::Flow&, const resip::Tuple& source,
                                       std::span<const std::uint8_t> packet, bool isRtcp) {
    // Counted before delivery, so a packet that the channel refuses counts too.
    ++(isRtcp ? mReceived->rtcp : mReceived->rtp);
    const int result = mDeliver(packet, isRtcp);
    if (isRtcp && result == -1) {
        LOG_AT(Debug, kStreamLog,
               "ReceivedRTCPPacket(..) returned -1, base64 dump of the suspect packet: "
                   << resip::Data(reinterpret_cast<const char*>(packet.data()), packet.size())
                          .toBase64());
    }

    // The exchange yields the old flag, so one RTP and one RTCP packet get past here. A later
    // change of source leaves mRemote as it was.
    if (std::exchange(isRtcp ? mHadRtcp : mHadRtp, true)) return;
    LOG_AT(Info, kStreamLog,
           "Received a media packet [network_res=" << result << "] " << (isRtcp ? "RTCP" : "RTP")
                                                   << "] " << mMedium);
    if (!isRtcp) {
        const std::lock_guard lock(mRemoteMutex);
        mRemote = source;
    }
}

void ReFlowTransport::onWayOpened(flowmanager::Flow& flow) {
    // Comparing senders tells the two flows apart; an opened RTCP flow is not passed on.
    if (flow.sender() == mRtp) mWayOpened();
}

void ReFlowTransport::onReceiveFailure(flowmanager::Flow&, const reTurn::asio_error_code& error) {
    LOG_AT(Warning, kStreamLog,
           "ReFlowTransport::onReceiveFailure(..): flow: "
               << mMedium << ", failure: " << error.value
               << ": sock_err_code: " << error.socketError);
}

resip::Tuple ReFlowTransport::getRemoteTuple() const {
    const std::lock_guard lock(mRemoteMutex);
    return mRemote;
}

}  // namespace webrtc_recon
