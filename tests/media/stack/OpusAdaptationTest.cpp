/*
 * Drives OpusAdaptation by hand against an engine with a dummy device and reads the outcome back
 * from the channel: the forced bitrate from its RTP module and the packet size from its send
 * codec. The steps share one adaptation and build on each other, so moving one changes what the
 * later ones start from.
 */
#include "media/stack/OpusAdaptation.h"

#include <gtest/gtest.h>

#include "media/codecs/CodecFactoryImpl.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoECodec.h"
#include "media/engine/rtp/ModuleRtpRtcpImpl.h"
#include "media/stack/EngineInterfaces.h"
#include "reactor/Reactor.h"

namespace webrtc_recon {
namespace {

TEST(OpusAdaptation, FollowsLosses) {
    auto* const worker = new resip::Reactor("test");
    worker->addRef();
    {
        // The inner scope ends the adaptation first, then the engine it refers to, and both before
        // the worker is released.
        const auto engine = EngineInterfaces::own({.layer = webrtc::AudioLayer::Dummy});
        const int channel = engine->base->CreateChannel();
        const webrtc::CodecInst opus = CodecFactoryImpl().getAudioCodecByName("opus", -1)->codec;
        ASSERT_EQ(engine->codec->SetSendCodec(channel, opus), 0);
        auto& rtp = *engine->base->rtpModule(channel);
        OpusAdaptation adaptation(*engine, channel);
        // In samples at 48 kHz: 960 are 20 ms, 1920 are 40 ms.
        const auto packetSize = [&] {
            webrtc::CodecInst codec;
            EXPECT_EQ(engine->codec->GetSendCodec(channel, codec), 0);
            return codec.pacsize;
        };

        // Both sides must send Opus tags with the same name, upper and lower case told apart;
        // version and separator may differ, but a version without a name is not enough. The
        // agreeing row stands last, as it leaves the adaptation switched on for what follows.
        const struct {
            bool isOpus;
            const char* ours;
            const char* theirs;
            bool isAgreed;
        } tags[] = {{true, "", "", false},
                    {true, "2.1", "2.9", false},
                    {true, "alpha", "Alpha", false},
                    {false, "Alpha", "Alpha", false},
                    {true, "Alpha 2.1", "Alpha-2.9", true}};
        for (const auto& c : tags) {
            adaptation.start(c.isOpus, c.ours, c.theirs);
            EXPECT_EQ(rtp.isForcedBitrateEnabled(), c.isAgreed) << c.ours;
        }

        adaptation.onPacketsLost(3, 1);  // one packet, long after the last
        EXPECT_EQ(rtp.forcedBitrate(), 64000);
        // From 64000 to 12000 in 26 reports is 2000 a report on average, and the packets stay at
        // 20 ms.
        for (int i = 0; i < 26; ++i) adaptation.onPacketsLost(20, 1);
        EXPECT_EQ(rtp.forcedBitrate(), 12000);
        EXPECT_EQ(packetSize(), 960);
        // With 20 ms as the limit, even heavier loss may not lengthen the packets.
        adaptation.setLongestPacket(20);
        adaptation.onPacketsLost(100, 5);
        EXPECT_EQ(packetSize(), 960);
        adaptation.setLongestPacket(60'000);  // a peer may name any number
        for (int i = 0; i < 5; ++i) adaptation.onPacketsLost(100, 5);
        EXPECT_EQ(rtp.forcedBitrate(), 6000);
        EXPECT_EQ(packetSize(), 1920);
        // One tick lifts the rate so far that another heavy report leaves it at 12000, with short
        // packets again, and not at 6000.
        adaptation.onTick();
        adaptation.onPacketsLost(100, 5);
        EXPECT_EQ(rtp.forcedBitrate(), 12000);
        EXPECT_EQ(packetSize(), 960);
        for (int i = 0; i < 9; ++i) adaptation.onTick();
        EXPECT_GE(rtp.forcedBitrate(), 64000);

        // A codec set to 60 ms from outside keeps its packets: the adaptation must not cut them to
        // 960.
        webrtc::CodecInst longer = opus;
        longer.pacsize = 2880;
        ASSERT_EQ(engine->codec->SetSendCodec(channel, longer), 0);
        rtp.setForcedBitrate(12000);
        adaptation.onPacketsLost(100, 5);
        EXPECT_EQ(packetSize(), 2880);
    }
    worker->release();
}

}  // namespace
}  // namespace webrtc_recon
