// Engines that end while everything is going on.

#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "TestEngine.h"
#include "media/engine/VoEConference.h"
#include "media/engine/VoEDtmf.h"
#include "media/engine/VoEFile.h"
#include "media/engine/VoENetEqStats.h"
#include "media/engine/VoERTP_RTCP.h"

namespace webrtc {
namespace {

/// All that an engine may call. Each of its calls fails the test once it was taken away.
struct Application final : Transport,
                           VoENetEqStatsObserver,
                           VoERTCPPacketObserver,
                           VoEFileEventObserver,
                           VoEFileRecorderObserver,
                           InStream,
                           OutStream {
    void called() const { EXPECT_FALSE(isGone); }

    int SendPacket(int, const void* data, std::size_t length) override {
        called();
        // The packet goes straight into the next channel, on whatever thread the engine sends
        // from. The result is ignored, since that channel may already be deleted.
        entrance->ReceivedRTPPacket(peer, data, length);
        return 1;
    }
    int SendRTCPPacket(int, const void* data, std::size_t length) override {
        called();
        entrance->ReceivedRTCPPacket(peer, data, length);
        return 1;
    }
    void OnPacketsMissing(int, int, int) override { called(); }
    void OnPacketsDiscarded(int, int, int) override { called(); }
    void OnFirstPacketDecoded(int) override { called(); }
    void OnPeriodicReport(int, int) override { called(); }
    void OnUplinkLoss(int, int) override { called(); }
    void OnApplicationDataReceived(int, std::uint8_t, std::uint32_t, const std::uint8_t*,
                                   std::uint16_t) override {
        called();
    }
    void OnXRVoIPMetricReceived(int, const RTCPVoIPMetric&) override { called(); }
    void OnLocallyPlayingFileFinished(int) override { called(); }
    void OnRecorderFileEnded(int) override { called(); }
    int Read(void* buffer, int length) override {
        called();
        // Silence of the full length, so the stream never comes to its end.
        std::fill_n(static_cast<char*>(buffer), length, char{0});
        return length;
    }
    bool Write(const void*, int) override {
        called();
        return true;
    }

    // Not owned. It is set before the transport is registered, as the first packet already needs
    // it.
    VoENetwork* entrance = nullptr;
    int peer = -1;
    std::atomic<bool> isGone{false};
};

std::size_t threads() {
    std::thread([] {}).join();  // the thread sanitizer begins one of its own with the first
    // Linux shows each thread of the process as one entry in this folder.
    const std::filesystem::directory_iterator tasks("/proc/self/task");
    return static_cast<std::size_t>(std::distance(begin(tasks), end(tasks)));
}

TEST(VoiceEngine, EndsInAnyOrderAndCallsNobodyAfterwards) {
    const TestFolder folder;
    const std::string shortFile = folder.tone(500, 8000, 20);
    const std::size_t threadsBefore = threads();
    for (int round = 0; round < 200; ++round) {
        // Declared before the engine and so destroyed after it: the engine may still call them
        // while it ends.
        std::array<Application, 4> applications;
        const auto engine = VoiceEngine::Create({.encoderThreads = round % 3});
        auto& base = *VoEBase::GetInterface(engine.get());
        auto& network = *VoENetwork::GetInterface(engine.get());
        auto& files = *VoEFile::GetInterface(engine.get());
        auto& conference = *VoEConference::GetInterface(engine.get());
        VoEHardware::GetInterface(engine.get())->SetAudioDeviceLayer(AudioLayer::Dummy);
        ASSERT_EQ(base.Init(), 0);
        for (int i = 0; i < 4; ++i) {
            Application& application = applications[static_cast<std::size_t>(i)];
            const int channel = base.CreateChannel();
            ASSERT_EQ(channel, i);
            application.entrance = &network;
            // The channels form a ring in which 0 sends to 1, 1 to 2, 2 to 3 and 3 to 0.
            application.peer = (i + 1) % 4;
            network.RegisterExternalTransport(channel, application);
            VoECodec::GetInterface(engine.get())
                ->SetRecPayloadType(channel, TestEngine::codec("PCMU"));
            VoENetEqStats::GetInterface(engine.get())->RegisterStatsObserver(channel, application);
            VoERTP_RTCP::GetInterface(engine.get())->RegisterRTCPObserver(channel, application);
            files.RegisterFileEventObserver(channel, application);
            base.StartReceive(channel);
            base.StartPlayout(channel);
            base.StartSend(channel);
            // The file lasts 20 ms. Even channels play it once, so its end often falls close to
            // that of the engine, while odd ones repeat it.
            files.StartPlayingFileLocally(channel, shortFile, i % 2 != 0);
            // This shared_ptr has an empty owner: it points to the application but does not own
            // it, and nothing is deleted when the engine lets go. The application therefore has to
            // outlive its use as a stream.
            files.StartPlayingFileAsMicrophone(
                channel, std::shared_ptr<InStream>(std::shared_ptr<void>(), &application), true);
            files.StartRecordingPlayout(channel, application, 16000);
            conference.AddToConference(channel, true);
            VoEDtmf::GetInterface(engine.get())->SendTelephoneEvent(channel, i, false, 20, 10);
        }
        conference.AddToPassthruConference(round % 4, (round + 2) % 4);
        files.CreateFileRecorder(1, folder / "record.wav", applications[0], round % 2 != 0);
        for (int i = 0; i < 4; ++i) files.AddChannelToFileRecorder(1, i);
        files.StartFileRecorder(1);
        // 0 to 29 ms, so that the end strikes at a different moment from round to round.
        std::this_thread::sleep_for(std::chrono::milliseconds(round % 30));
        // Deletes up to two channels and leaves the rest to the end of the engine. With round % 4
        // at 1 it is channel 2, at 2 channel 3, at 3 channels 1 and 2, and at 0 none. Channel 0
        // has to stay because its application also observes the recorder.
        for (int i = 1; i < 1 + round % 4; ++i) {
            const int channel = (i + round) % 4;
            if (channel == 0) continue;  // the recorder's
            EXPECT_EQ(base.DeleteChannel(channel), 0);
            // Set only after DeleteChannel() has returned: calls are allowed while it runs, but
            // not later. The channel before it in the ring may go on sending to the deleted
            // number.
            applications[static_cast<std::size_t>(channel)].isGone = true;
        }
    }
    // Each engine was destroyed at the end of its round, so a thread that one of them left behind
    // would be counted here.
    EXPECT_EQ(threads(), threadsBefore);
}

TEST(VoiceEngine, HasNoThreadWhileItDoesNothing) {
    const std::size_t before = threads();
    TestEngine engine(0, {.encoderThreads = 4});
    const int channel = engine.base().CreateChannel();
    // Four encoder threads are allowed, yet none may exist before a channel sends. They must also
    // be gone when StopSend() returns, not some time later.
    EXPECT_EQ(threads(), before);
    EXPECT_EQ(engine.base().StartSend(channel), 0);
    EXPECT_GT(threads(), before);
    EXPECT_EQ(engine.base().StopSend(channel), 0);
    EXPECT_EQ(threads(), before);
}

}  // namespace
}  // namespace webrtc
