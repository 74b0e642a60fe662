/*
 * Carries a stream's packets over a real UDP socket, so that two streams, or a stream and another
 * program, can talk on one machine. Sending happens on the caller's thread, while a thread of the
 * flow's own reads the socket and hands packets to the handler through TestFlow. What both sides
 * touch is atomic.
 */
#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>

#include <thread>

#include "Program.h"
#include "TestFlow.h"

namespace webrtc_recon {

/// A flow that is a bare socket of 127.0.0.1, for RTP and RTCP together.
class SocketFlow final : public TestFlow, public flowmanager::FlowSender {
public:
    // Flows are to be made here: without mSelf, sender() returns null. It is weak so that the flow
    // does not keep itself alive.
    static std::shared_ptr<SocketFlow> create() {
        auto flow = std::make_shared<SocketFlow>();
        flow->mSelf = flow;
        return flow;
    }
    SocketFlow() {
        const sockaddr_in address = resip::loopback(port);
        EXPECT_EQ(::bind(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        mReader = std::thread([this] { read(); });
    }
    // The reader must be gone before its socket is closed; it notices mStop after at most one poll
    // of 20 ms.
    ~SocketFlow() override {
        mStop = true;
        mReader.join();
        ::close(mSocket);
    }

    void talkTo(int peerPort) { mPeer = peerPort; }

    std::shared_ptr<FlowSender> sender() const override { return mSelf.lock(); }
    reTurn::StunTuple getLocalTuple() const override {
        return {reTurn::StunTuple::UDP, "127.0.0.1", unsigned(port)};
    }

    // Dropped packets are counted too. With lostEvery at 4, RTP packets 4, 8 and 12 vanish; RTCP
    // is not dropped.
    void send(std::span<const std::uint8_t> packet, bool isRtcp) override {
        const int sent = ++(isRtcp ? sentRtcp : sentRtp);
        if (!isRtcp && lostEvery != 0 && sent % lostEvery == 0) return;
        const sockaddr_in address = resip::loopback(mPeer);
        ::sendto(mSocket, packet.data(), packet.size(), 0,
                 reinterpret_cast<const sockaddr*>(&address), sizeof address);
    }
    bool isReadyToSend() const override { return true; }

    const int port = resip::freePort();
    std::atomic<int> sentRtp{0}, sentRtcp{0};
    std::atomic<int> lostEvery{0};  ///< of the packets; 0: none

private:
    void read() {
        while (!mStop) {
            pollfd ready{mSocket, POLLIN, 0};
            std::uint8_t packet[1500];
            if (::poll(&ready, 1, 20) <= 0) continue;
            const auto size = ::recv(mSocket, packet, sizeof packet, 0);
            // Drops errors and packets too short to have the second byte, which is read next.
            if (size < 2) continue;
            // A sender report has 200 here. PCMU with the marker bit has 128 and type 101 has 229,
            // so both count as RTP.
            const bool isRtcp = packet[1] >= 192 && packet[1] <= 223;  // RFC 5761 4
            // The source is the port given to talkTo(), not the one the packet came from.
            receive(resip::Tuple("127.0.0.1", mPeer), {packet, static_cast<std::size_t>(size)},
                    isRtcp);
        }
    }

    std::weak_ptr<SocketFlow> mSelf;
    const int mSocket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    std::atomic<int> mPeer{9};
    std::atomic<bool> mStop{false};
    std::thread mReader;
};

}  // namespace webrtc_recon
