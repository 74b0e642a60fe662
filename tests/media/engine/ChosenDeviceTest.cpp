/*
 * Switches a ChosenDevice between microphones on a fake sound server whose headset exists only
 * while some stream is open. The server counts its streams as they come and go, which shows
 * whether the old stream was closed before the new one was there. At the end the stream is
 * declared gone, to see that its state counts for more than its sound.
 */
#include "media/engine/device/ChosenDevice.h"

#include <gtest/gtest.h>

#include <thread>

namespace webrtc {
namespace {

using namespace Orvane;
using namespace std::chrono_literals;

/// Has one microphone, that of a wireless headset: only while somebody records.
class ServerWithHeadset final : public SoundServer {
public:
    int switchedOff = 0;
    SoundStream::State state = SoundStream::State::Open;

private:
    struct Stream final : SoundStream {
        explicit Stream(ServerWithHeadset& server) : server(server) { ++server.mStreams; }
        ~Stream() override {
            // Counts each time the last stream closes, the moment at which a real headset would
            // switch off.
            if (--server.mStreams == 0) ++server.switchedOff;
        }
        State state() const override { return server.state; }
        // Has sound at all times, even when the state is Gone.
        bool wait(std::size_t, std::chrono::milliseconds) override { return true; }
        void read(std::span<std::int16_t>) override {}
        void write(std::span<const std::int16_t>) override {}
        int delayMs() const override { return 0; }
        ServerWithHeadset& server;
    };

    std::vector<SoundDevice> devices(SoundDirection) override { return {}; }
    std::unique_ptr<SoundStream> open(SoundDirection, const std::string&,
                                      const SoundStream::Options&) override {
        return std::make_unique<Stream>(*this);
    }
    bool isMissing(SoundDirection, const std::string&) override { return mStreams == 0; }
    bool volume(SoundDirection, const std::string&, unsigned&) override { return false; }
    bool setVolume(SoundDirection, const std::string&, unsigned) override { return false; }
    int watch(std::function<void(SoundEvent)>) override { return 0; }
    void unwatch(int) override {}

    int mStreams = 0;
};

TEST(ChosenDevice, KeepsTheMicrophoneOfAWirelessHeadsetOnUntilItHasGone) {
    ServerWithHeadset server;
    // Declared after the server, because its streams still refer to the server when they are
    // destroyed.
    ChosenDevice microphone(server, SoundDirection::Record, {});
    for (const char* const chosen : {"headset", "", "headset"}) {
        microphone.choose(chosen);
        // Gives each choice up to 200 tries of 10 ms, about two seconds, to deliver sound.
        for (int i = 0; i < 200 && !microphone.wait(480); ++i) std::this_thread::sleep_for(10ms);
        EXPECT_EQ(microphone.state(), ChosenDevice::State::Running) << chosen;
    }
    // The count of streams must have gone from 1 to 2 and back at each change; a drop to 0 in
    // between would have been noted.
    EXPECT_EQ(server.switchedOff, 0);

    // It is unplugged just after it had sound: nobody may take that from a stream that has gone.
    server.state = SoundStream::State::Gone;
    // The fake's own wait still returns true, so the refusal can come only from looking at the
    // state.
    EXPECT_FALSE(microphone.wait(480));
}

}  // namespace
}  // namespace webrtc
