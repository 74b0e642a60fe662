/*
 * Changes the rate of interleaved 16-bit sound with Speex, or copies it where the rates are equal.
 * A constructor first looks for a spare state made for the same rates and channels and creates one
 * when there is none. The deleter of the state's pointer brings it back to the spares, which all
 * instances share under one mutex.
 */
#include "Resampler.h"

#include <speex/speex_resampler.h>

#include <algorithm>
#include <mutex>
#include <new>
#include <vector>

namespace webrtc {
inline namespace engine {

namespace {

/// States that nobody uses any more. To make one takes thousands of sines, and each call needs
/// some.
class Spares {
public:
    SpeexResamplerState* take(const Resampler::Rates& rates) {
        const std::lock_guard lock(mMutex);
        const auto found = std::find_if(mSpares.begin(), mSpares.end(),
                                        [&](const Spare& spare) { return spare.rates == rates; });
        if (found == mSpares.end()) return nullptr;
        SpeexResamplerState* const state = found->state;
        // Taken out under the lock, so a state never has two users.
        mSpares.erase(found);
        return state;
    }
    bool keep(const Resampler::Rates& rates, SpeexResamplerState* state) {
        constexpr std::size_t kMost = 64;
        const std::lock_guard lock(mMutex);
        // The reset clears what the last stream left in the filter, or the next user would hear
        // it. On false the caller still owns the state.
        if (mSpares.size() >= kMost || speex_resampler_reset_mem(state) != 0) return false;
        mSpares.push_back({rates, state});
        return true;
    }

private:
    struct Spare {
        Resampler::Rates rates;
        SpeexResamplerState* state;
    };
    std::mutex mMutex;
    std::vector<Spare> mSpares;
};

Spares& spares() {
    static Spares* const all = new Spares;  // engines may end later than static objects
    return *all;
}

}  // namespace

Resampler::Resampler(int from, int to, int channels)
    : mChannels(static_cast<std::size_t>(channels)) {
    // A null state is what tells process() to copy.
    if (from == to) return;
    const Rates rates{from, to, channels};
    SpeexResamplerState* state = spares().take(rates);
    if (!state) {
        constexpr int kQuality = 4;
        state = speex_resampler_init(static_cast<spx_uint32_t>(channels),
                                     static_cast<spx_uint32_t>(from), static_cast<spx_uint32_t>(to),
                                     kQuality, nullptr);
    }
    if (!state) throw std::bad_alloc();
    // The deleter carries the rates because they are the key under which the state is kept.
    mState = {state, GiveBack{rates}};
}

void Resampler::GiveBack::operator()(SpeexResamplerState_* state) const {
    if (!spares().keep(rates, state)) speex_resampler_destroy(state);
}

std::size_t Resampler::process(std::span<const std::int16_t> in, std::span<std::int16_t> out) {
    if (!mState) {
        const auto count = std::min(in.size(), out.size());
        std::copy_n(in.begin(), count, out.begin());
        return count;
    }
    // Speex counts samples per channel: 320 interleaved stereo samples are 160. The call
    // overwrites both counts with what it has read and written.
    auto taken = static_cast<spx_uint32_t>(in.size() / mChannels);
    auto given = static_cast<spx_uint32_t>(out.size() / mChannels);
    speex_resampler_process_interleaved_int(mState.get(), in.data(), &taken, out.data(), &given);
    return given * mChannels;
}

}  // namespace engine
}  // namespace webrtc
