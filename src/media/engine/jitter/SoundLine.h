#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace webrtc {
inline namespace engine {

/// The sound that waits to be played, and the last of what was played: 48 kHz, one channel. It
/// fills holes, and becomes longer or shorter by whole periods of the voice, so that nobody hears
/// where. Allocates nothing.
class SoundLine {
public:
    SoundLine() { std::fill_n(mSound.begin(), kBehind, std::int16_t{0}); }

    /// Samples that wait.
    std::size_t size() const { return mEnd - mNext; }

    void add(std::span<const std::int16_t> sound);

    /// Adds what does not go on where the line ends, with a cross-fade. Leaves out up to `spare` of
    /// its first samples where the two then fit better; returns how many.
    std::size_t join(std::span<const std::int16_t> sound, std::size_t spare = 0);

    /// Goes on with the last period, softer and softer; after 200 ms it is silent.
    void conceal(std::size_t samples);

    /// Whether it ends with a sound that stays the same: a guess is as good as the truth.
    bool isSteady() const;

    /// Whether the end of the line is made up.
    bool isConcealed() const { return mConcealed != 0; }

    /// How much has to wait so that it can become shorter by that much; 0: it cannot.
    static std::int64_t neededToShorten(std::int64_t samples) {
        if (samples < std::int64_t{kShortestPeriod}) return 0;
        const auto most = std::min(samples, std::int64_t{kLongestPeriod});
        return most + std::max(most, std::int64_t{kWindow});
    }

    /// How alike two periods have to be so that nobody hears one left out or repeated. In voices
    /// most are; in chords few, and others crackle.
    static constexpr double kAlike = 0.95;

    /// Both return by how many samples: 0 where the sound has no period that could be left out or
    /// repeated, or where too little waits. Rain and applause never have one: with an `alike` of -1
    /// what comes nearest is taken.
    std::size_t shorten(std::size_t most, double alike);
    std::size_t lengthen();

    void play(std::span<std::int16_t> out);

private:
    static constexpr std::size_t kShortestPeriod = 120, kLongestPeriod = 720;  // 400 to 67 Hz
    static constexpr std::size_t kWindow = 480;                                // compared
    static constexpr std::size_t kFade = 240;
    static constexpr std::size_t kBehind = 2400;            // kept of what was played
    static constexpr std::size_t kAhead = 5760 + 2 * 1920;  // the longest packet and more

    struct Period {
        std::size_t length;
        double likeness;  // 1: the same
    };
    /// Compares the window at `at` with those up to `longest` later or earlier.
    Period findPeriod(std::size_t at, bool later, std::size_t longest = kLongestPeriod) const;
    bool isQuiet(std::size_t at, std::size_t length = kWindow) const;
    void makeRoom(std::size_t samples);
    void goOn(std::span<std::int16_t> out);

    /// The rest is written before it is read: a channel that plays nothing leaves its pages alone.
    std::array<std::int16_t, 2 * (kBehind + kAhead)> mSound;
    std::size_t mNext = kBehind, mEnd = kBehind;

    std::array<std::int16_t, kLongestPeriod> mPeriod{};  // what concealment repeats
    std::size_t mPeriodLength = 0, mPeriodAt = 0;
    std::size_t mConcealed = 0;  // samples in a row
};

}  // namespace engine
}  // namespace webrtc
