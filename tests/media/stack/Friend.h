#pragma once

#include <chrono>
#include <thread>

#include "Pitch.h"
#include "TestStack.h"
#include "media/engine/TestEngine.h"
#include "media/stack/ReFlowTransport.h"

namespace webrtc_recon {

/// A busy machine may have made holes in the sound.
inline bool hasPitch(std::span<const std::int16_t> heard, int fromMs, int toMs, double hertz) {
    const auto from = static_cast<std::size_t>(fromMs) * 48;
    const auto to = static_cast<std::size_t>(toMs) * 48;
    EXPECT_GE(heard.size(), to);
    return heard.size() >= to && resip::pitch(heard.subspan(from, to - from), 48'000, hertz) > .08;
}

/// Somebody at the other end of a stream, with a voice of his own.
struct Friend {
    Friend(TestStack& phone, double hertz)
        : hertz(hertz), end(hertz), stream(phone.createStream()) {
        flow->talkTo(stream.flow->port);
        flow->setHandler(bridge);
        EXPECT_EQ(end.call(*bridge), 0);
        begin = std::chrono::steady_clock::now();
        phone.start(stream, flow->port, {"PCMU"});
    }
    ~Friend() { hangUp(); }

    const std::vector<std::int16_t>& hangUp() {
        flow->setHandler(nullptr);
        if (heard.empty()) heard = end.end();
        return heard;
    }

    /// Whether a tone was in what he heard between two moments.
    bool hears(double tone, int fromMs, int toMs) { return hasPitch(hangUp(), fromMs, toMs, tone); }
    /// The same in the second after this moment, without its ends.
    bool hears(double tone, std::chrono::steady_clock::time_point moment) {
        const auto ms = std::chrono::duration_cast<std::chrono::milliseconds>(moment - begin);
        const int from = static_cast<int>(ms.count()) + 400;
        return hears(tone, from, from + 500);
    }

    const double hertz;
    std::chrono::steady_clock::time_point begin;  ///< of what he hears
    webrtc::TestEngine end;
    std::shared_ptr<SocketFlow> flow = SocketFlow::create();
    std::shared_ptr<ReFlowTransport> bridge = std::make_shared<ReFlowTransport>(
        *flow, nullptr, "audio",
        [this](std::span<const std::uint8_t> packet, bool isRtcp) {
            auto& network = end.face<webrtc::VoENetwork>();
            return isRtcp ? network.ReceivedRTCPPacket(0, packet.data(), packet.size())
                          : network.ReceivedRTPPacket(0, packet.data(), packet.size());
        },
        std::make_shared<ReFlowTransport::Received>());
    TestStack::Stream stream;
    std::vector<std::int16_t> heard;
};

inline void wait(int ms) {
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}

}  // namespace webrtc_recon
