#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>

#include <atomic>
#include <mutex>
#include <thread>

#include "Program.h"
#include "media/transport/Flow.h"

namespace webrtc_recon {

/// A flow that is a bare socket of 127.0.0.1, for RTP and RTCP together.
class SocketFlow final : public flowmanager::Flow, public flowmanager::FlowSender {
public:
    static std::shared_ptr<SocketFlow> create() {
        auto flow = std::make_shared<SocketFlow>();
        flow->mSelf = flow;
        return flow;
    }
    SocketFlow() {
        const sockaddr_in address = at(port);
        EXPECT_EQ(::bind(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        mReader = std::thread([this] { read(); });
    }
    ~SocketFlow() override {
        mStop = true;
        mReader.join();
        ::close(mSocket);
    }

    void talkTo(int peerPort) { mPeer = peerPort; }

    std::shared_ptr<FlowSender> sender() const override { return mSelf.lock(); }
    void setHandler(std::shared_ptr<flowmanager::FlowHandler> handler) override {
        const std::lock_guard lock(mMutex);
        mHandler = std::move(handler);
    }
    reTurn::StunTuple getLocalTuple() const override {
        return {reTurn::StunTuple::UDP, "127.0.0.1", unsigned(port)};
    }
    void setDscp(int value) override { dscp = value; }

    void send(std::span<const std::uint8_t> packet, bool isRtcp) override {
        const int sent = ++(isRtcp ? sentRtcp : sentRtp);
        if (!isRtcp && lostEvery != 0 && sent % lostEvery == 0) return;
        const sockaddr_in address = at(mPeer);
        ::sendto(mSocket, packet.data(), packet.size(), 0,
                 reinterpret_cast<const sockaddr*>(&address), sizeof address);
    }
    bool isReadyToSend() const override { return true; }

    void beginReceiving() override {}
    void setIceRole(bool) override {}
    void setPriority(std::uint32_t) override {}
    void setActiveDestination(const resip::Data&, std::uint16_t, std::vector<reTurn::IceCandidate>,
                              std::vector<reTurn::IceCandidate>, bool) override {}
    void setRemoteSDPFingerprint(const resip::Data&) override {}
    void createDtlsClient(const resip::Data&, std::uint16_t) override {}
    void startDtlsClient() override {}
    void setRedundancyFactor(unsigned) override {}
    void addAdditionalDestinationWithQos(const resip::Data&, std::uint16_t, int) override {}
    void removeAdditionalDestination(const resip::Data&, std::uint16_t) override {}
    void pauseTxMedia(const resip::Data&, std::uint16_t) override {}
    reTurn::StunTuple getReflexiveTuple() const override { return {}; }
    reTurn::StunTuple getRelayTuple() const override { return {}; }
    bool isRtcpMuxed() const override { return false; }

    const int port = resip::freePort();
    std::atomic<int> dscp{-1}, sentRtp{0}, sentRtcp{0};
    std::atomic<int> lostEvery{0};  ///< of the packets; 0: none

private:
    static sockaddr_in at(int port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<std::uint16_t>(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return address;
    }
    void read() {
        while (!mStop) {
            pollfd ready{mSocket, POLLIN, 0};
            std::uint8_t packet[1500];
            if (::poll(&ready, 1, 20) <= 0) continue;
            const auto size = ::recv(mSocket, packet, sizeof packet, 0);
            if (size < 2) continue;
            const bool isRtcp = packet[1] >= 192 && packet[1] <= 223;  // RFC 5761 4
            const std::lock_guard lock(mMutex);
            if (!mHandler) continue;
            mHandler->onReceiveSuccess(*this, resip::Tuple("127.0.0.1", mPeer),
                                       {packet, static_cast<std::size_t>(size)}, isRtcp);
        }
    }

    std::weak_ptr<SocketFlow> mSelf;
    const int mSocket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    std::atomic<int> mPeer{9};
    std::atomic<bool> mStop{false};
    std::mutex mMutex;
    std::shared_ptr<flowmanager::FlowHandler> mHandler;
    std::thread mReader;
};

}  // namespace webrtc_recon
