/*
 * Runs one end of a video call: pictures go in through push, the engine encodes them and hands the
 * packets back to the two send methods, which write them to connected UDP sockets. A thread of the
 * object's own polls the same sockets and passes what arrives to the engine, which renders it into
 * the given control. The thread and the engine both use the sockets and the channel, so the
 * constructor starts the thread last and the destructor ends it first.
 */
#pragma once

#include <arpa/inet.h>
#include <poll.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "Program.h"
#include "media/engine/Transport.h"
#include "media/engine/video/ViEBase.h"
#include "media/engine/video/ViECapture.h"
#include "media/engine/video/ViECodec.h"
#include "media/engine/video/ViENetwork.h"
#include "media/engine/video/ViERTP_RTCP.h"
#include "media/engine/video/ViERender.h"
#include "media/engine/video/VideoEngine.h"

/// One VP8 call of our engine over bare sockets of 127.0.0.1: RTP on `port`, RTCP on the next.
class VideoCall final : public webrtc::Transport {
public:
    // With port 5000 and peerPort 6000, socket 0 carries RTP from 5000 to 6000 and socket 1 RTCP
    // from 5001 to 6001. Connecting a UDP socket lets send do without an address and keeps out
    // datagrams from other senders.
    VideoCall(int port, int peerPort, void* control) {
        for (int i = 0; i < 2; ++i) {
            const sockaddr_in own = resip::loopback(port + i), peer = resip::loopback(peerPort + i);
            (void)::bind(mSockets[i], reinterpret_cast<const sockaddr*>(&own), sizeof own);
            (void)::connect(mSockets[i], reinterpret_cast<const sockaddr*>(&peer), sizeof peer);
        }
        auto& capture = *webrtc::ViECapture::GetInterface(mEngine.get());
        auto& codecs = *webrtc::ViECodec::GetInterface(mEngine.get());
        auto& base = *webrtc::ViEBase::GetInterface(mEngine.get());
        auto& render = *webrtc::ViERender::GetInterface(mEngine.get());
        int camera = -1;
        capture.AllocateExternalCaptureDevice(camera, mInput);
        capture.StartCapture(camera, {});
        base.CreateChannel(mChannel);
        mNetwork.RegisterSendTransport(mChannel, *this);
        capture.ConnectCaptureDevice(camera, mChannel);
        codecs.SetSendCodec(mChannel, codec());
        codecs.SetReceiveCodecs(mChannel, std::vector{codec()});
        mNetwork.SetMTU(mChannel, 1400);
        mNetwork.SetBitrateConfig(mChannel, 300'000, 500'000, 500'000);
        webrtc::ViERTP_RTCP::GetInterface(mEngine.get())->SetNACKStatus(mChannel, true);
        base.StartReceive(mChannel);
        base.StartSend(mChannel);
        render.AddRenderer(mChannel, control, webrtc::SurfaceType::Control, 0, 0, 0, 1, 1);
        render.StartRender(mChannel);
        // Comes last because receive reads mChannel, which CreateChannel has to fill first.
        mThread = std::thread([this] { receive(); });
    }
    ~VideoCall() override {
        // The thread calls into the engine, so it has to be joined before the engine goes; that
        // takes up to one poll of 50 ms. The sockets close last because the engine may send until
        // it is gone.
        mIsEnding = true;
        mThread.join();
        mEngine.reset();
        for (const int socket : mSockets) ::close(socket);
    }

    static webrtc::VideoCodec codec() {
        for (webrtc::VideoCodec known : webrtc::ViECodec::codecs()) {
            if (known.codecType != webrtc::VideoCodecType::VP8) continue;
            known.width = 640;
            known.height = 360;
            return known;
        }
        return {};
    }

    void push(webrtc::VideoFramePtr picture) { mInput->push(std::move(picture)); }
    /// From now on every so many packets of pictures; 0: none.
    void loseEach(int packets) { mLostEach = packets; }

private:
    int SendPacket(int, const void* data, std::size_t length) override {
        // Read once, so that loseEach(0) from another thread can't put a zero into the division
        // after the test.
        const int lostEach = mLostEach;
        // With 10, the packets 10, 20, 30 and so on are dropped and still reported without an
        // error. Packets are counted just while losses are on.
        if (lostEach > 0 && ++mSent % lostEach == 0) return 1;
        return static_cast<int>(::send(mSockets[0], data, length, 0));
    }
    int SendRTCPPacket(int, const void* data, std::size_t length) override {
        return static_cast<int>(::send(mSockets[1], data, length, 0));
    }

    void receive() {
        std::uint8_t packet[2000];
        while (!mIsEnding) {
            pollfd ready[] = {{mSockets[0], POLLIN, 0}, {mSockets[1], POLLIN, 0}};
            ::poll(ready, 2, 50);
            for (int i = 0; i < 2; ++i) {
                if (ready[i].revents == 0) continue;
                // An error on the socket also sets revents; recv then fails without blocking and
                // the loop goes on.
                const auto size = ::recv(mSockets[i], packet, sizeof packet, MSG_DONTWAIT);
                if (size <= 0) continue;
                const auto length = static_cast<std::size_t>(size);
                i == 0 ? mNetwork.ReceivedRTPPacket(mChannel, packet, length)
                       : mNetwork.ReceivedRTCPPacket(mChannel, packet, length);
            }
        }
    }

    const int mSockets[2] = {::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0),
                             ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
    // Must stay above mNetwork, whose initialiser asks this engine for its interface.
    std::unique_ptr<webrtc::VideoEngine> mEngine = webrtc::VideoEngine::Create();
    webrtc::ViENetwork& mNetwork = *webrtc::ViENetwork::GetInterface(mEngine.get());
    webrtc::PictureInput* mInput = nullptr;
    int mChannel = -1;
    std::atomic<int> mLostEach{0}, mSent{0};
    std::atomic<bool> mIsEnding{false};
    std::thread mThread;
};
