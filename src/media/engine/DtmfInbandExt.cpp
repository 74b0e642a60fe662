/*
 * Makes telephone tones in blocks of 10 ms: digits, signals with a rhythm, and free pairs of
 * frequencies. `AddTone` plays for a given length and `StartTone` until `StopTone`; both set the
 * event, the amplitude and `mBlock`, the place in the tone. `Get10msTone` turns that place into
 * sample positions, has `sampleAt` compute each one and moves on. All of this state is guarded by
 * `mMutex`, so control and audio may be on different threads.
 */
#include "DtmfInbandExt.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr const char* kModule = "DtmfInbandExt";
constexpr int kHighestAttenuation = 36;
constexpr double kSignalAmplitude = 4000;

constexpr int kRows[] = {697, 770, 852, 941};
constexpr int kColumns[] = {1209, 1336, 1477, 1633};
constexpr const char* kKeypad = "123A456B789C*0#D";
// The place is the event code: 10 is the star, 11 the hash, 12 to 15 are A to D.
constexpr const char* kDigitOfEvent = "0123456789*#ABCD";

/// So that a whole number of periods fits into 100 ms.
int rounded(int frequency) {
    // To the nearest 10 Hz: 1234 becomes 1230 and 1236 becomes 1240. Below 5 it becomes 0, which
    // is silent.
    return (frequency + 5) / 10 * 10;
}

}  // namespace

// One period of a rhythm. A sound lasts from `fromMs` up to but not including `toMs`. Entries left
// out are all zero and so match no position; a second frequency of 0 adds nothing, which leaves a
// single tone.
struct DtmfInbandExt::Signal {
    struct Sound {
        int frequencies[2];
        int fromMs, toMs;
    };
    int periodMs;
    std::array<Sound, 3> sounds;
};

const DtmfInbandExt::Signal& DtmfInbandExt::signalOf(int eventCode) {
    // A row is found by its place, the event code less `kDigits`, so the order matters; the
    // assertion below checks only the number of rows. Periods must be multiples of 10 ms, because
    // they are counted in blocks. The bounds of sounds need not be, as they are looked up for each
    // sample.
    static constexpr Signal kSignals[] = {
        /* 16 */ {100, {{{{940, 1630}, 0, 100}}}},
        /* 17 */ {6000, {{{{440, 480}, 0, 2000}}}},
        /* 18 */ {6000, {{{{440, 480}, 0, 800}, {{440, 480}, 1200, 2000}}}},
        /* 19 */
        {6000, {{{{440, 480}, 0, 400}, {{440, 480}, 600, 1000}, {{440, 480}, 1200, 2000}}}},
        /* 20 */
        {6000, {{{{440, 480}, 0, 300}, {{440, 480}, 500, 1500}, {{440, 480}, 1700, 2000}}}},
        /* 21 */ {4500, {{{{440, 480}, 0, 500}}}},
        /* 22 */ {4000, {{{{440, 480}, 0, 1000}}}},
        /* 23 */
        {14000, {{{{440, 480}, 0, 400}, {{440, 480}, 800, 1200}, {{440, 480}, 1600, 2000}}}},
        /* 24 */ {2000, {{{{440, 480}, 0, 1000}}}},
        /* 25 */ {6000, {{{{440, 480}, 0, 1500}, {{440, 480}, 1700, 2000}}}},
        /* 26 */ {2000, {{{{440, 480}, 0, 2000}}}},
        /* 27 */ {440, {{{{350, 440}, 0, 400}}}},
        /* 28 */ {2000, {{{{350, 440}, 0, 300}, {{350, 440}, 400, 700}}}},
        /* 29 */ {6200, {{{{410, 0}, 0, 300}, {{410, 0}, 400, 700}, {{410, 0}, 800, 1100}}}},
        /* 30 */ {10250, {{{{440, 480}, 0, 250}}}},
        /* 31 */ {1500, {{{{480, 620}, 0, 250}, {{480, 620}, 500, 750}}}},
        /* 32 */ {6000, {{{{440, 480}, 0, 2000}}}},
        /* 33 */ {100, {{{{350, 440}, 0, 100}}}},
        /* 34 */ {1240, {{{{910, 0}, 0, 274}, {{1430, 0}, 274, 654}, {{1780, 0}, 654, 1034}}}},
        /* 35 */ {6200, {{{{440, 0}, 0, 300}, {{440, 0}, 600, 900}}}},
        /* 36 */ {6000, {{{{440, 480}, 0, 2000}}}},
        /* 37 */ {3200, {{{{400, 450}, 0, 400}, {{400, 450}, 600, 1000}}}},
        /* 38 */ {5000, {{{{430, 0}, 0, 1000}}}},
    };
    static_assert(std::size(kSignals) == kEvents - kDigits);
    return kSignals[eventCode - kDigits];
}

int DtmfInbandExt::AddTone(int eventCode, int lengthMs, int attenuationDb) {
    Trace::write(TraceKind::ModuleCall, kModule, mId, "DtmfInbandExt::AddTone = %d", eventCode);
    if (eventCode < 0 || eventCode >= kEvents || attenuationDb < 0 ||
        attenuationDb > kHighestAttenuation || lengthMs <= 0) {
        return -1;
    }
    const std::lock_guard lock(mMutex);
    // An ongoing tone is replaced here, while `StartTone` refuses to begin over one.
    if (isActiveNow()) {
        Trace::write(TraceKind::ModuleCall, kModule, mId,
                     "DtmfInbandExt::AddTone() new tone interrupts ongoing tone");
    }
    begin(eventCode, attenuationDb);
    // Clears what an interrupted `StartTone` has set; else the new tone would not end with its
    // length.
    mPlaying = false;
    // Each block takes off 10 and the count stops at 0, so a length of 25 goes to 15, 5 and 0:
    // three blocks.
    mRemainingMs = lengthMs;
    return 0;
}

int DtmfInbandExt::StartTone(int eventCode, int attenuationDb) {
    Trace::write(TraceKind::ModuleCall, kModule, mId, "DtmfInbandExt::StartTone = %d", eventCode);
    if (eventCode < 0 || eventCode >= kEvents || attenuationDb < 0 ||
        attenuationDb > kHighestAttenuation) {
        return -1;
    }
    const std::lock_guard lock(mMutex);
    if (isActiveNow()) {
        Trace::write(TraceKind::ModuleCall, kModule, mId,
                     "DtmfInbandExt::StartTone() tone is playing");
        return -1;
    }
    begin(eventCode, attenuationDb);
    mPlaying = true;
    return 0;
}

int DtmfInbandExt::StartTone(int tone1, int tone2, int attenuationDb) {
    Trace::write(TraceKind::ModuleCall, kModule, mId,
                 "DtmfInbandExt::StartTone tone1= %d tone2= %d", tone1, tone2);
    if (tone1 < 0 || tone2 < 0 || attenuationDb < 0 || attenuationDb > kHighestAttenuation) {
        return -1;
    }
    const std::lock_guard lock(mMutex);
    if (isActiveNow()) {
        Trace::write(TraceKind::ModuleCall, kModule, mId,
                     "DtmfInbandExt::StartTone() tone is playing!");
        return -1;
    }
    mEvent = kPair;
    // Rounded frequencies repeat every 100 ms, so they also fit the 1 s after which `mBlock`
    // starts again.
    mFrequencies[0] = rounded(tone1);
    mFrequencies[1] = rounded(tone2);
    mAmplitude = kSignalAmplitude;
    mBlock = 0;
    mPlaying = true;
    return 0;
}

void DtmfInbandExt::begin(int eventCode, int attenuationDb) {
    mEvent = eventCode;
    mBlock = 0;
    mAmplitude = kSignalAmplitude;
    // Signals take their frequencies from the table and keep the fixed amplitude; the attenuation
    // works on digits alone.
    if (eventCode >= kDigits) return;
    constexpr double kDigitAmplitude = 16000;  // two of them stay within 16 bits
    const std::string_view keypad = kKeypad;
    // The keypad string holds four keys to a row. Event 5 is the digit 5 at place 5, so row 5 / 4
    // = 1 gives 770 Hz and column 5 % 4 = 1 gives 1336 Hz.
    const auto key = keypad.find(kDigitOfEvent[eventCode]);
    mFrequencies[0] = kRows[key / 4];
    mFrequencies[1] = kColumns[key % 4];
    // Decibels of amplitude: 20 dB make a tenth, 1600.
    mAmplitude = kDigitAmplitude * std::pow(10, -attenuationDb / 20.0);
}

int DtmfInbandExt::StopTone() {
    Trace::write(TraceKind::ModuleCall, kModule, mId, "DtmfInbandExt::StopTone ");
    const std::lock_guard lock(mMutex);
    mPlaying = false;
    mRemainingMs = 0;
    // Also forgets the place within a signal's period, which the two fields above do not hold.
    mBlock = 0;
    return 0;
}

bool DtmfInbandExt::isActive() const {
    const std::lock_guard lock(mMutex);
    return isActiveNow();
}

int DtmfInbandExt::remainingMs() const {
    const std::lock_guard lock(mMutex);
    return mRemainingMs;
}

int DtmfInbandExt::SetSampleRate(int rate) {
    Trace::write(TraceKind::ModuleCall, kModule, mId, "DtmfInbandExt SetSampleRate  = %d", rate);
    // All four rates give whole samples per millisecond, on which the sums in `sampleAt` rely.
    if (rate != 8000 && rate != 16000 && rate != 32000 && rate != 48000) return -1;
    const std::lock_guard lock(mMutex);
    // A tone may go on across the change: `mBlock` counts blocks, not samples, and so keeps its
    // place in time.
    mRate = rate;
    return 0;
}

bool DtmfInbandExt::Get10msTone(std::span<std::int16_t> block) {
    const std::lock_guard lock(mMutex);
    const int samples = mRate / 100;
    // A block that is too small fails without moving the tone on. In a larger one the rest is left
    // as it was.
    if (!isActiveNow() || block.size() < static_cast<std::size_t>(samples)) return false;
    for (int i = 0; i < samples; ++i) {
        // At 8000 Hz a block has 80 samples, so block 3 covers positions 240 to 319.
        block[static_cast<std::size_t>(i)] = sampleAt(mBlock * samples + i);
    }
    mRemainingMs = std::max(mRemainingMs - 10, 0);
    // A signal ends with its period; others when their time is over, and their sines fit into 1 s.
    const bool isSignal = mEvent >= kDigits && mEvent < kEvents;
    const int period = isSignal ? signalOf(mEvent).periodMs / 10 : 100;
    // A signal moves on whether or not its length has run out, and comes back to 0 at the end of
    // its period: with 440 ms, block 43 is followed by 0. Any other tone goes to 0 with its last
    // block.
    mBlock = isSignal || mPlaying || mRemainingMs > 0 ? (mBlock + 1) % period : 0;
    return true;
}

std::int16_t DtmfInbandExt::sampleAt(int position) const {
    const int* frequencies = mFrequencies;
    if (mEvent >= kDigits && mEvent < kEvents) {
        const auto at = [this](int ms) { return ms * (mRate / 1000); };
        const auto& sounds = signalOf(mEvent).sounds;
        const auto sound = std::find_if(sounds.begin(), sounds.end(), [&](const auto& candidate) {
            return at(candidate.fromMs) <= position && position < at(candidate.toMs);
        });
        // The pause between two sounds, or after the last.
        if (sound == sounds.end()) return 0;
        frequencies = sound->frequencies;
        // Counted from the start of the sound, so that its sines begin at zero and not with a
        // step.
        position -= at(sound->fromMs);
    }
    double sum = 0;
    for (int i = 0; i < 2; ++i) {
        // Whole turns are removed in integers, which keeps the sine's argument small and exact:
        // 1000 Hz at position 10 and 8000 Hz leaves 10000 % 8000 = 2000, a quarter turn.
        sum += std::sin(2 * std::numbers::pi * (frequencies[i] * position % mRate) / mRate);
    }
    return static_cast<std::int16_t>(std::lround(sum * mAmplitude));
}

}  // namespace engine
}  // namespace webrtc
