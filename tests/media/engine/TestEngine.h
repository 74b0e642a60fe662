/*
 * Builds whole voice engines for tests and joins them in memory, without a network. A TestEngine
 * plays and records files unless another layer is asked for; TestCall opens a channel on each side
 * and lets two Wires carry the packets across. The Entrance, shared by an engine and the Wires
 * that lead to it, lets either side end first.
 */
#pragma once

#include <gtest/gtest.h>

#include <mutex>
#include <string>
#include <vector>

#include "TestFolder.h"
#include "media/engine/CodecInst.h"
#include "media/engine/Transport.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoECodec.h"
#include "media/engine/VoEHardware.h"
#include "media/engine/VoENetwork.h"
#include "media/engine/VoiceEngine.h"

namespace webrtc {

/// Where packets enter an engine, until it ends.
struct Entrance {
    std::mutex mutex;
    VoENetwork* network;
};

/// An engine on files in place of a sound card. It whistles, or is silent with 0.
class TestEngine {
public:
    explicit TestEngine(double hertz = 0, const Config& config = {},
                        AudioLayer layer = AudioLayer::File)
        : engine(VoiceEngine::Create(config)) {
        auto& hardware = face<VoEHardware>();
        // Layer and files have to be set before Init(), which opens the engine with them.
        hardware.SetAudioDeviceLayer(layer);
        hardware.SetAudioDeviceFile(hertz == 0 ? "" : folder.tone(hertz), folder / "heard.wav");
        EXPECT_EQ(base().Init(), 0);
        entrance->network = &face<VoENetwork>();
    }
    ~TestEngine() { end(); }

    template <class Face>
    Face& face() {
        return *Face::GetInterface(engine.get());
    }
    VoEBase& base() { return face<VoEBase>(); }

    static CodecInst codec(const std::string& name, int channels = 1) {
        for (const CodecInst& codec : VoECodec::codecs()) {
            if (codec.plname == name && codec.channels == channels) return codec;
        }
        ADD_FAILURE() << "no " << name;
        return {};
    }

    /// A channel that sends and plays.
    int call(Transport& transport, const CodecInst& codec = TestEngine::codec("PCMU")) {
        const int channel = base().CreateChannel();
        EXPECT_EQ(face<VoENetwork>().RegisterExternalTransport(channel, transport), 0);
        EXPECT_EQ(face<VoECodec>().SetRecPayloadType(channel, codec), 0);
        EXPECT_EQ(face<VoECodec>().SetSendCodec(channel, codec), 0);
        EXPECT_EQ(base().StartReceive(channel), 0);
        EXPECT_EQ(base().StartPlayout(channel), 0);
        EXPECT_EQ(base().StartSend(channel), 0);
        return channel;
    }

    /// Ends the engine and tells what was to be heard, at 48 kHz.
    std::vector<std::int16_t> end() {
        {
            // Waits for a packet that is just being delivered; later ones find null and are
            // dropped. The lock is released before the engine goes, so a Wire does not have to
            // wait for that. The destructor calls end() again, which does no harm to an engine
            // already gone.
            const std::lock_guard lock(entrance->mutex);
            entrance->network = nullptr;
        }
        engine.reset();
        return TestFolder::read(folder / "heard.wav");
    }

    // Declared before the engine, so the folder is there first and outlives it.
    const TestFolder folder;
    std::unique_ptr<VoiceEngine> engine;
    const std::shared_ptr<Entrance> entrance = std::make_shared<Entrance>();
};

/// Takes packets from one channel to another.
class Wire final : public Transport {
public:
    void to(TestEngine& engine, int channel) {
        const std::lock_guard lock(mMutex);
        mEntrance = engine.entrance;
        mChannel = channel;
    }

private:
    int SendPacket(int, const void* data, std::size_t length) override {
        return give(&VoENetwork::ReceivedRTPPacket, data, length);
    }
    int SendRTCPPacket(int, const void* data, std::size_t length) override {
        return give(&VoENetwork::ReceivedRTCPPacket, data, length);
    }
    int give(int (VoENetwork::*receive)(int, const void*, std::size_t), const void* data,
             std::size_t length) {
        const std::lock_guard lock(mMutex);
        if (!mEntrance) return 1;
        const std::lock_guard entering(mEntrance->mutex);
        // Delivery runs on the sender's thread with both locks held. An answer sent into the same
        // Entrance from within this call would lock its mutex twice.
        if (mEntrance->network) (mEntrance->network->*receive)(mChannel, data, length);
        // Dropped packets count as sent, too, so the sender sees no error before to() or after the
        // end.
        return 1;
    }

    std::mutex mMutex;
    std::shared_ptr<Entrance> mEntrance;
    int mChannel = -1;
};

/// A call between two engines, or between two channels of one.
class TestCall {
public:
    TestCall(TestEngine& a, TestEngine& b, const CodecInst& codec = TestEngine::codec("PCMU"))
        : channelOfA(a.call(fromA, codec)), channelOfB(b.call(fromB, codec)), mA(a), mB(b) {
        // The channels already send by now, but each Wire needs the other side's number, so the
        // first packets may be dropped.
        fromA.to(b, channelOfB);
        fromB.to(a, channelOfA);
    }
    // Channels are deleted before the Wires they send through. An engine that a test has ended is
    // null and has none left.
    ~TestCall() {
        if (mA.engine) mA.base().DeleteChannel(channelOfA);
        if (mB.engine) mB.base().DeleteChannel(channelOfB);
    }

    Wire fromA, fromB;
    const int channelOfA, channelOfB;

private:
    TestEngine& mA;
    TestEngine& mB;
};

}  // namespace webrtc
