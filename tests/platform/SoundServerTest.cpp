/*
 * Runs the client side of sound, Orvane::SoundServer, against a real pulseaudio that
 * resip::SoundServer starts for each test. The tests open streams, then disturb the server by
 * unloading modules, freezing it or closing streams early, and look at what streams and watchers
 * report. The program is declared before the client in each test, so it is up when the client is
 * fetched and is destroyed after it. Watchers are called while the test thread sleeps, so what
 * they count is atomic.
 */
#include "SoundServer.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <thread>

#include "platform/SoundServer.h"

using namespace std::chrono_literals;

struct pa_stream;

/// Comes before the library's own, so that its thread is often at work when a microphone closes.
extern "C" int pa_stream_peek(pa_stream* stream, const void** data, std::size_t* bytes) {
    // RTLD_NEXT finds the definition that comes after this one in the search order, which is the
    // library's. Looking up the plain name could lead back here and recurse without end.
    static const auto peek =
        reinterpret_cast<decltype(&pa_stream_peek)>(::dlsym(RTLD_NEXT, "pa_stream_peek"));
    const int result = peek(stream, data, bytes);
    // The data has been fetched but not yet handed to the caller, so a close at this moment meets
    // a callback that is still under way.
    std::this_thread::sleep_for(2ms);
    return result;
}

namespace Orvane {
namespace {

// The address sanitizer sees what it writes into.
TEST(SoundServer, WritesNothingIntoAMicrophoneThatCloses) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    const resip::SoundServer program;
    const auto server = SoundServer::shared();
    ASSERT_EQ(server->devices(SoundDirection::Record).size(), 1u);
    for (int i = 0; i < 50; ++i) {
        const auto microphone = server->open(SoundDirection::Record, "", {});
        ASSERT_TRUE(microphone);
        EXPECT_TRUE(microphone->wait(480, 5s));
        // Waits of 0 to 9 ms let the close fall before, into and after the 2 ms pause above.
        std::this_thread::sleep_for(std::chrono::milliseconds(i % 10));
    }
}

// Or it listens on after a call that ended at once.
TEST(SoundServer, ClosesWhatHasNotYetOpened) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    const resip::SoundServer program;
    const auto server = SoundServer::shared();
    ASSERT_EQ(server->devices(SoundDirection::Record).size(), 1u);
    for (const auto direction : {SoundDirection::Record, SoundDirection::Playout}) {
        // The returned stream is a temporary that dies with this statement, so the close follows
        // the opening at once.
        for (int i = 0; i < 5; ++i) EXPECT_TRUE(server->open(direction, "", {}));
    }
    // grep succeeds if a client's stream is listed. Its pattern leaves out the streams that
    // modules such as remap-source hold for themselves.
    const auto isOpen = [] {
        return resip::SoundServer::control("list short source-outputs | grep protocol-native") ||
               resip::SoundServer::control("list short sink-inputs | grep protocol-native");
    };
    // The server may take a moment to drop them, so it gets up to 50 times 20 ms, one second.
    for (int i = 0; i < 50 && isOpen(); ++i) std::this_thread::sleep_for(20ms);
    EXPECT_FALSE(isOpen());
}

// The user has chosen it before, or may want to.
TEST(SoundServer, TellsOfTheFirstDeviceOfAMachine) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    const resip::SoundServer program;
    for (const char* const module : {"remap-source", "null-sink"}) {
        EXPECT_TRUE(program.control("unload-module module-" + std::string(module)));
    }
    const auto server = SoundServer::shared();
    ASSERT_TRUE(server->devices(SoundDirection::Playout).empty());
    EXPECT_TRUE(server->isMissing(SoundDirection::Playout, ""));
    std::atomic<int> changes = 0;
    const int watch = server->watch([&](SoundEvent event) {
        if (event == SoundEvent::DevicesChanged) ++changes;
    });
    EXPECT_TRUE(program.control("load-module module-null-sink sink_name=headset"));
    for (int i = 0; i < 100 && changes == 0; ++i) std::this_thread::sleep_for(20ms);
    EXPECT_GT(changes, 0);
    // The callback refers to `changes`, so it has to be gone before that variable is.
    server->unwatch(watch);
}

// As one at the end of a line that freezes. The sound comes back with the server.
TEST(SoundServer, IsLostWhenItSaysNothingForLong) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    resip::SoundServer program;
    const auto server = SoundServer::shared();
    ASSERT_EQ(server->devices(SoundDirection::Playout).size(), 3u);
    const auto speaker = server->open(SoundDirection::Playout, "", {});
    ASSERT_TRUE(speaker && speaker->wait(480, 5s));
    std::atomic<int> lost = 0, back = 0;
    const int watch = server->watch([&](SoundEvent event) {
        lost += event == SoundEvent::Lost;
        back += event == SoundEvent::Back;
    });
    program.hang();
    // A silence of 3 s must pass unnoticed, while the second one below has up to 10 s to be taken
    // for a loss.
    std::this_thread::sleep_for(3s);
    program.resume();
    std::this_thread::sleep_for(1s);
    EXPECT_EQ(lost, 0) << "it was only slow";
    program.hang();
    for (int i = 0; i < 500 && lost == 0; ++i) std::this_thread::sleep_for(20ms);
    EXPECT_EQ(lost, 1);
    EXPECT_EQ(speaker->state(), SoundStream::State::Gone);
    program.resume();
    for (int i = 0; i < 500 && back == 0; ++i) std::this_thread::sleep_for(20ms);
    EXPECT_EQ(back, 1);
    server->unwatch(watch);
}

// Or a call is late for good, once the machine was busy for a moment.
TEST(SoundServer, PlaysSoonAgainAfterItStumbled) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    resip::SoundServer program;
    const auto server = SoundServer::shared();
    ASSERT_EQ(server->devices(SoundDirection::Playout).size(), 3u);
    const auto speaker = server->open(SoundDirection::Playout, "", {});
    ASSERT_TRUE(speaker);
    const std::int16_t silence[480]{};
    // Feeds blocks of 480 samples, each only after wait() has agreed, and stops early when it does
    // not within 5 s.
    const auto play = [&](int blocks) {
        for (int i = 0; i < blocks && speaker->wait(480, 5s); ++i) speaker->write(silence);
    };
    play(100);
    // Four stalls of 400 ms would add up to 1600 ms if each left its delay behind, far above the
    // 300 allowed at the end.
    for (int i = 0; i < 4; ++i) {
        program.hang();
        std::this_thread::sleep_for(400ms);
        program.resume();
        play(60);
    }
    play(100);
    EXPECT_LT(speaker->delayMs(), 300);
}

// Pictures wait for the sound of a speaker that is slow.
TEST(SoundServer, SaysWhenTheSpeakerIsHeard) {
    if (!resip::SoundServer::isInstalled()) GTEST_SKIP() << "needs pulseaudio";
    const resip::SoundServer program;
    const auto server = SoundServer::shared();
    ASSERT_EQ(server->devices(SoundDirection::Playout).size(), 3u);
    const auto speaker = server->open(SoundDirection::Playout, "", {});
    ASSERT_TRUE(speaker);
    const std::int16_t silence[480]{};
    // Goes on feeding while the delay still reads zero, for 300 blocks at most.
    for (int i = 0; i < 300 && speaker->delayMs() == 0; ++i) {
        EXPECT_TRUE(speaker->wait(480, 5s));
        speaker->write(silence);
    }
    EXPECT_GT(speaker->delayMs(), 0);
    EXPECT_LT(speaker->delayMs(), 3000);
}

}  // namespace
}  // namespace Orvane
