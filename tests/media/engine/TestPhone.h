/*
 * Runs a voice engine without sound hardware: a tone file stands in for the microphone, and what
 * would be played goes into another file. The class is also the engine's transport, so packets
 * leave through a UDP socket on the loopback address, while a thread of its own reads the same
 * socket and hands what arrives to the channel. A test builds a phone, calls talkTo with the
 * peer's port and a codec, and ends with hangUp, which stops thread and engine and returns the
 * recording.
 */
#pragma once

#include <gtest/gtest.h>
#include <poll.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "Program.h"
#include "TestFolder.h"
#include "media/engine/CodecInst.h"
#include "media/engine/Transport.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoECodec.h"
#include "media/engine/VoEHardware.h"
#include "media/engine/VoENetwork.h"
#include "media/engine/VoiceEngine.h"

namespace webrtc {

/// An engine on files in place of a sound card, with one channel on a port of 127.0.0.1.
class TestPhone final : public Transport {
public:
    /// It whistles, or is silent with 0.
    explicit TestPhone(double hertz, const Config& config = {})
        : engine(VoiceEngine::Create(config)) {
        auto& hardware = face<VoEHardware>();
        hardware.SetAudioDeviceLayer(AudioLayer::File);
        hardware.SetAudioDeviceFile(hertz == 0 ? "" : folder.tone(hertz), folder / "heard.wav");
        EXPECT_EQ(face<VoEBase>().Init(), 0);
        channel = face<VoEBase>().CreateChannel();

        // Socket and channel must be there before the reader starts, as it uses both without a
        // lock.
        mSocket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
        const sockaddr_in address = at(port);
        EXPECT_EQ(::bind(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(face<VoENetwork>().RegisterExternalTransport(channel, *this), 0);
        mReader = std::thread([this] { read(); });
    }
    ~TestPhone() override { hangUp(); }

    template <class Face>
    Face& face() {
        return *Face::GetInterface(engine.get());
    }

    static CodecInst codec(const std::string& name, int channels = 1) {
        for (const CodecInst& codec : VoECodec::codecs()) {
            if (codec.plname == name && codec.channels == channels) return codec;
        }
        ADD_FAILURE() << "no " << name;
        return {};
    }

    /// The peer takes RTCP at the same port, or nowhere.
    void talkTo(int peerPort, const CodecInst& codec, bool hasRtcp = true) {
        // Set first, because the engine may send from StartSend on and SendPacket reads the peer's
        // port.
        mPeer = peerPort;
        mHasRtcp = hasRtcp;
        EXPECT_EQ(face<VoECodec>().SetRecPayloadType(channel, codec), 0);
        EXPECT_EQ(face<VoECodec>().SetSendCodec(channel, codec), 0);
        auto& base = face<VoEBase>();
        EXPECT_EQ(base.StartReceive(channel), 0);
        EXPECT_EQ(base.StartPlayout(channel), 0);
        EXPECT_EQ(base.StartSend(channel), 0);
    }

    /// Ends the engine and tells what was to be heard, at 48 kHz.
    std::vector<std::int16_t> hangUp() {
        // The destructor calls this again after a test has done so; the empty engine then skips
        // the shutdown, and the file is merely read once more. The thread is joined first, since
        // it calls into the engine, and the socket is closed last, since the engine sends through
        // it.
        if (engine) {
            mStop = true;
            mReader.join();
            engine.reset();
            ::close(mSocket);
        }
        return TestFolder::read(folder / "heard.wav");
    }

    const TestFolder folder;
    const int port = resip::freePort();
    std::unique_ptr<VoiceEngine> engine;
    int channel = -1;

private:
    static sockaddr_in at(int port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<std::uint16_t>(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return address;
    }
    int SendPacket(int, const void* data, std::size_t length) override {
        const sockaddr_in address = at(mPeer);
        return static_cast<int>(::sendto(
            mSocket, data, length, 0, reinterpret_cast<const sockaddr*>(&address), sizeof address));
    }
    int SendRTCPPacket(int, const void* data, std::size_t length) override {
        // Without RTCP the packet is dropped, but a positive result tells the engine that it went
        // out.
        return mHasRtcp ? SendPacket(channel, data, length) : 1;
    }
    void read() {
        auto& network = face<VoENetwork>();
        while (!mStop) {
            pollfd ready{mSocket, POLLIN, 0};
            std::uint8_t packet[1500];
            // Waiting 20 ms at most lets the loop notice mStop soon, even when no packet comes.
            if (::poll(&ready, 1, 20) <= 0) continue;
            const auto size = ::recv(mSocket, packet, sizeof packet, 0);
            if (size < 2) continue;
            // The second byte tells the kinds apart on one port: a sender report has 200, while
            // RTP of type 111 with its marker bit set has 239.
            const bool isRtcp = packet[1] >= 192 && packet[1] <= 223;  // RFC 5761 4
            if (isRtcp) {
                network.ReceivedRTCPPacket(channel, packet, static_cast<std::size_t>(size));
            } else {
                network.ReceivedRTPPacket(channel, packet, static_cast<std::size_t>(size));
            }
        }
    }

    int mSocket = -1;
    std::atomic<int> mPeer{0};
    std::atomic<bool> mHasRtcp{true};
    std::atomic<bool> mStop{false};
    std::thread mReader;
};

}  // namespace webrtc
