#include "AudioLevelMonitor.h"

#include <cstdlib>

#include "media/engine/VoEVolumeControl.h"

namespace Orvane {
namespace Media {
namespace {

constexpr int kVisible = 5;  // a change that is worth a report
constexpr int kJump = 10;    // a greater one is made in two steps

int scaled(unsigned fullRange) {
    return static_cast<int>(fullRange * 100 >> 15);
}

int smoothed(int last, int now) {
    const int change = last - now;
    return std::abs(change) > kJump ? now + change / 2 : now;
}

}  // namespace

AudioLevelMonitor::AudioLevelMonitor(resip::Reactor& worker, Volumes volumes, int intervalMs,
                                     AudioLevelObserver& observer)
    : mVolumes(std::move(volumes)), mIntervalMs(intervalMs), mObserver(observer), mTimer(&worker) {}

void AudioLevelMonitor::startCaptureMonitoring() {
    mCaptures = true;
    lookSoon();
}

void AudioLevelMonitor::stopCaptureMonitoring() {
    mCaptures = false;
}

void AudioLevelMonitor::addRenderChannel(int channel) {
    if (mOutputs.try_emplace(channel, 0).second) lookSoon();
}

void AudioLevelMonitor::removeRenderChannel(int channel) {
    mOutputs.erase(channel);
}

void AudioLevelMonitor::lookSoon() {
    mTimer.expires_from_now(0);
    mTimer.async_wait(this, 0, nullptr);
}

void AudioLevelMonitor::onTimer(unsigned short, void*) {
    if (!mCaptures && mOutputs.empty()) return;
    mTimer.expires_from_now(static_cast<std::uint32_t>(mIntervalMs));
    mTimer.async_wait(this, 0, nullptr);

    auto* const volumes = mVolumes();
    if (!volumes) return;
    const bool inputChanged = mCaptures && lookAtInput(*volumes);
    if (!mOutputs.empty()) {
        lookAtOutputs(*volumes, inputChanged);
    } else if (inputChanged) {
        mObserver.onAudioLevels(-1, static_cast<unsigned>(mReportedInput), 0);
    }
}

bool AudioLevelMonitor::lookAtInput(webrtc::VoEVolumeControl& volumes) {
    unsigned fullRange = 0;
    volumes.GetSpeechInputLevelFullRange(fullRange);
    mReportedInput = scaled(fullRange);
    if (std::abs(mInput - mReportedInput) >= kVisible) {
        mReportedInput = mInput = smoothed(mInput, mReportedInput);
        mInputWasHeard = mInput != 0;
        return true;
    }
    // A meter must come down to nothing at the end.
    return mReportedInput == 0 && std::exchange(mInputWasHeard, false);
}

void AudioLevelMonitor::lookAtOutputs(webrtc::VoEVolumeControl& volumes, bool inputChanged) {
    struct Report {
        int channel, level;
    };
    std::vector<Report> reports;  // an observer may remove channels
    for (auto output = mOutputs.begin(); output != mOutputs.end();) {
        auto& [channel, last] = *output;
        unsigned fullRange = 0;
        if (volumes.GetSpeechOutputLevelFullRange(channel, fullRange) != 0) {
            output = mOutputs.erase(output);
            continue;
        }
        const int level = scaled(fullRange);
        const bool hasFallenSilent = level == 0 && last != 0;
        if (inputChanged || hasFallenSilent || std::abs(last - level) >= kVisible) {
            last = smoothed(last, level);
            reports.push_back({channel, last});
        }
        ++output;
    }
    for (const auto& [channel, level] : reports) {
        mObserver.onAudioLevels(channel, static_cast<unsigned>(mReportedInput),
                                static_cast<unsigned>(level));
    }
}

}  // namespace Media
}  // namespace Orvane
