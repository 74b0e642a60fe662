#pragma once

#include <chrono>
#include <thread>

#include "Pitch.h"
#include "TestStack.h"
#include "media/engine/TestEngine.h"
#include "media/stack/ReFlowTransport.h"

namespace webrtc_recon {

/// Somebody at the other end of a stream, with a voice of his own.
struct Friend {
    Friend(TestStack& phone, double hertz)
        : hertz(hertz), end(hertz), stream(phone.createStream()) {
        flow->talkTo(stream.flow->port);
        flow->setHandler(bridge);
        EXPECT_EQ(end.call(*bridge), 0);
        phone.start(stream, flow->port, {"PCMU"});
    }
    ~Friend() { hangUp(); }

    const std::vector<std::int16_t>& hangUp() {
        flow->setHandler(nullptr);
        if (heard.empty()) heard = end.end();
        return heard;
    }

    /// How much of what he hears between two moments is a tone.
    double hears(double tone, int fromMs, int toMs) {
        const auto from = static_cast<std::size_t>(fromMs) * 48;
        const auto to = static_cast<std::size_t>(toMs) * 48;
        if (hangUp().size() < to) return -1;
        return resip::pitch(std::span(heard).subspan(from, to - from), 48'000, tone);
    }

    const double hertz;
    webrtc::TestEngine end;
    std::shared_ptr<SocketFlow> flow = SocketFlow::create();
    std::shared_ptr<ReFlowTransport> bridge =
        std::make_shared<ReFlowTransport>(end.face<webrtc::VoENetwork>(), 0, *flow, nullptr,
                                          std::make_shared<ReFlowTransport::Received>());
    TestStack::Stream stream;
    std::vector<std::int16_t> heard;
};

inline void wait(int ms) {
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}

}  // namespace webrtc_recon
