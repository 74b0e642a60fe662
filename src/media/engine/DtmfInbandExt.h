#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>

namespace webrtc {
inline namespace engine {

/// Makes tones in blocks of 10 ms: the digits (events 0 to 15), the signals of telephone networks
/// with their cadences (16 to 38), and any pair of frequencies. Any thread.
///
/// A signal repeats a period of sound and pause. For a given time it ends with the period that is
/// on when the time is over.
class DtmfInbandExt {
public:
    static constexpr int kDigits = 16;
    static constexpr int kEvents = 39;

    /// `id` stands in the trace.
    explicit DtmfInbandExt(int id) : mId(id) {}

    /// Sounds for a time, in place of what sounds now. -1 for an unknown event or an attenuation
    /// outside 0 to 36 dB, which only digits follow.
    int AddTone(int eventCode, int lengthMs, int attenuationDb);

    /// Sounds until it is stopped. -1 also while another does.
    int StartTone(int eventCode, int attenuationDb);

    /// Each frequency is rounded to 10 Hz; 0 is silent.
    int StartTone(int tone1, int tone2, int attenuationDb);
    int StopTone();

    bool isActive() const;
    /// Of the time that `AddTone` was given.
    int remainingMs() const;

    /// 8000, 16000, 32000 or 48000 Hz; 48000 at first. A tone goes on from where it is.
    int SetSampleRate(int rate);
    int sampleRate() const { return mRate; }

    /// The next 10 ms; false, and nothing written, when nothing sounds.
    bool Get10msTone(std::span<std::int16_t> block);

private:
    struct Signal;
    static const Signal& signalOf(int eventCode);

    bool isActiveNow() const { return mPlaying || mRemainingMs > 0 || mBlock != 0; }
    void begin(int eventCode, int attenuationDb);
    std::int16_t sampleAt(int position) const;

    const int mId;
    mutable std::mutex mMutex;
    int mRate = 48000;

    static constexpr int kPair = 39;
    int mEvent = kDigits;
    int mFrequencies[2] = {};  // of a digit or a pair
    double mAmplitude = 0;     // of each
    bool mPlaying = false;     // until it is stopped
    int mRemainingMs = 0;
    int mBlock = 0;  // in the period
};

}  // namespace engine
}  // namespace webrtc
