/*
 * Checks which audio levels the monitor reports and how it smooths them. Levels supplies the
 * measured values, Reports writes what the monitor tells into a text, and the test calls onTimer()
 * itself instead of waiting for a timer, so the results do not hang on timing. The steps build on
 * each other: the monitor remembers earlier levels, so their order must stay as it is.
 */
#include "media/devices/AudioLevelMonitor.h"

#include <gtest/gtest.h>

#include "media/engine/VoEVolumeControl.h"

namespace Orvane::Media {
namespace {

struct Levels final : webrtc::VoEVolumeControl {
    // Turns percent into the full range of 32768. The 1 makes up for rounding down: 7 gives 2293 +
    // 1, which turns back into 7, while 2293 would give 6.
    static unsigned fullRange(int level) { return static_cast<unsigned>(level * 32768 / 100 + 1); }

    int input = 0;
    std::map<int, int> outputs;
    int GetSpeechInputLevelFullRange(unsigned& level) override {
        // Silence has to be exactly 0, and fullRange(0) would be 1.
        level = input == 0 ? 0 : fullRange(input);
        return 0;
    }
    int GetSpeechOutputLevelFullRange(int channel, unsigned& level) override {
        const auto output = outputs.find(channel);
        // A channel without an entry fails, which is how the test plays a call that has ended.
        if (output == outputs.end()) return -1;
        level = output->second == 0 ? 0 : fullRange(output->second);
        return 0;
    }

    // The monitor is to do without the rest, so these fail.
    int SetSpeakerVolume(unsigned) override { return -1; }
    int GetSpeakerVolume(unsigned&) override { return -1; }
    int SetMicVolume(unsigned) override { return -1; }
    int GetMicVolume(unsigned&) override { return -1; }
    int SetInputMute(int, bool) override { return -1; }
    int GetInputMute(int, bool&) override { return -1; }
    int SetChannelOutputVolumeScaling(int, float) override { return -1; }
    int GetChannelOutputVolumeScaling(int, float&) override { return -1; }
};

struct Reports final : AudioLevelObserver {
    std::string text;
    void onAudioLevels(int channel, unsigned input, unsigned output) override {
        // Channel, input and output, as in "5:6/25 ".
        text += std::to_string(channel) + ':' + std::to_string(input) + '/' +
                std::to_string(output) + ' ';
    }
};

TEST(AudioLevelMonitor, ReportsWhatCanBeSeen) {
    auto* const worker = new resip::Reactor("test");  // never started: the test looks by itself
    worker->addRef();
    {
        // Inside a block of its own, so that the monitor is gone before the worker is released.
        Levels levels;
        Reports reports;
        AudioLevelMonitor monitor(
            *worker, [&] { return &levels; }, 1000, reports);
        monitor.startCaptureMonitoring();
        const auto look = [&](std::initializer_list<int> inputs) {
            for (const int input : inputs) {
                levels.input = input;
                monitor.onTimer(0, nullptr);
            }
            // Hands out the reports and empties the text, so each check sees its own.
            return std::exchange(reports.text, "");
        };
        // Channel -1 stands for the microphone alone. 3 is too quiet to be told after silence, and
        // the second 7 is no change. 30 comes as 19, half way from 7, and 2 as 10; silence is told
        // at once, but once.
        EXPECT_EQ(look({0, 3, 7, 7, 30, 2, 0, 0}), "-1:7/0 -1:19/0 -1:10/0 -1:0/0 ");
        // After 8, a fall to 3 is told as it is, but 6 after silence is not told.
        EXPECT_EQ(look({8, 3, 0, 0, 6}), "-1:8/0 -1:3/0 -1:0/0 ");

        levels.outputs = {{4, 0}, {5, 50}};
        monitor.addRenderChannel(4);
        monitor.addRenderChannel(5);
        // With channels there, reports go to them and no longer to -1. The output of 50 comes in
        // halves: 25, then 38.
        EXPECT_EQ(look({6}), "5:6/25 ");
        EXPECT_EQ(look({12}), "4:12/0 5:12/38 ");
        levels.outputs[5] = 4;
        // From 38 down to 4 by halves: 21, 12, then 4 itself.
        EXPECT_EQ(look({12, 12}), "5:12/21 5:12/12 ");
        EXPECT_EQ(look({12}), "5:12/4 ");
        levels.outputs[5] = 0;
        EXPECT_EQ(look({12, 12}), "5:12/0 ");
        levels.outputs.erase(5);  // a call that has ended
        // Channel 5 can no longer be read and gets no report; channel 4 still does.
        EXPECT_EQ(look({20}), "4:20/0 ");
    }
    worker->release();
}

}  // namespace
}  // namespace Orvane::Media
