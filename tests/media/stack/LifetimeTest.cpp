// Streams and phones that come and go while packets arrive.

#include "Friend.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/stack/EngineInterfaces.h"

namespace webrtc_recon {
namespace {

TEST(Lifetime, StreamsEndInAnyOrder) {
    TestWorker worker;
    TestStack lasting(worker, 1000);
    Friend witness(lasting, 440);
    for (int round = 0; round < 200; ++round) {
        TestStack phone(worker, 0);
        TestStack::Stream a = phone.createStream(), b = phone.createStream();
        // They talk to each other.
        phone.start(a, b.flow->port, {"PCMU"});
        phone.start(b, a.flow->port, {"PCMU"});
        if (round % 4 == 0) wait(15);
        worker.run([&] {
            if (round % 2) a.stream->setCloseAudioDeviceDelay(5);
            if (round % 3 == 0) a.stream->shutdown(false);
            if (round % 3 == 1) b.stream->stopRtpReceive();
            if (round % 5 == 0) phone.stack->shutdown();
            a.stream.reset();
        });
        phone.end();  // b outlives its stack
        EXPECT_EQ(b.stream->mediaType(), 2);
        worker.run([&] { b.stream.reset(); });
    }
    lasting.end();
    const auto& heard = witness.hangUp();
    ASSERT_GT(heard.size(), 48'000u);
    EXPECT_TRUE(witness.hears(1000, 300, static_cast<int>(heard.size() / 48) - 300));
}

TEST(Lifetime, TheEngineEndsWithItsLastPhone) {
    TestWorker worker;
    NoReactors transports;
    worker.run([&] {
        const auto create = [&](webrtc::AudioLayer layer) {
            auto stack = std::make_unique<MediaStackImpl>(*worker.reactor, transports);
            stack->config().audioLayer = layer;
            return stack;
        };
        auto first = create(webrtc::AudioLayer::Dummy);
        EXPECT_FALSE(first->createRtpStream(-1, 0, SocketFlow::create(), nullptr));
        ASSERT_TRUE(first->initialize());
        EngineInterfaces* const engine = first->engine();

        auto any = create(webrtc::AudioLayer::PlatformDefault);
        ASSERT_TRUE(any->initialize());
        EXPECT_EQ(any->engine(), engine);
        // Who wants a real microphone must not get a silent one, nor the other way round.
        auto other = create(webrtc::AudioLayer::LinuxPulse);
        EXPECT_FALSE(other->initialize());

        first->shutdown();
        first->shutdown();
        EXPECT_EQ(any->engine(), engine);
        EXPECT_FALSE(other->canUse(webrtc::AudioLayer::LinuxPulse));
        EXPECT_TRUE(any->canUse(webrtc::AudioLayer::LinuxPulse));
        any.reset();
        EXPECT_TRUE(other->canUse(webrtc::AudioLayer::File));

        // A stream that is dropped without a word does not count.
        first->config().audioLayer = webrtc::AudioLayer::Dummy;
        ASSERT_TRUE(first->initialize());
        auto stream = first->createRtpStream(-1, 0, SocketFlow::create(), nullptr);
        EXPECT_EQ(first->numActiveRtpStreams(), 1);
        stream.reset();
        EXPECT_EQ(first->numActiveRtpStreams(), 0);
        first->shutdown();

        // Nor does one whose device is to be closed later, by when everybody has gone.
        ASSERT_TRUE(first->initialize());
        stream = first->createRtpStream(-1, 0, SocketFlow::create(), nullptr);
        dynamic_cast<RtpStreamImpl&>(*stream).setCloseAudioDeviceDelay(60'000);
        stream->startRtpReceive({}, {});
        stream.reset();
        EXPECT_EQ(first->numActiveRtpStreams(), 0);
        first->shutdown();

        // What was chosen before the start, or before another one, is still there.
        first->codecs().getAudioCodecByName("PCMU", 8000)->priority = 3;
        first->setMicMute(true);
        ASSERT_TRUE(first->initialize());
        EXPECT_EQ(first->codecs().getAudioCodecByName("PCMU", 8000)->priority, 3u);
        EXPECT_TRUE(first->streamSettings().micMuted);
    });
}

}  // namespace
}  // namespace webrtc_recon
