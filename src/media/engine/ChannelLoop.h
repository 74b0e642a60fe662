#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <mutex>
#include <vector>

#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {

/// The channels that an audio thread serves every 10 ms. Their owner changes the list between any
/// two of them: with hundreds of channels he would wait long for the end of a round, and for ever
/// behind a thread that is late and begins the next one at once.
template <typename Entry>
class ChannelLoop {
public:
    // ---- The owner's thread

    const std::vector<Entry>& entries() const { return mEntries; }

    void add(const Entry& entry) {
        auto entries = mEntries;  // the audio thread waits for no memory
        entries.push_back(entry);
        const Turn turn(*this);
        mEntries.swap(entries);
    }
    /// Returns when the entry is not being served.
    void remove(std::size_t index) {
        const Turn turn(*this);
        mEntries.erase(mEntries.begin() + static_cast<std::ptrdiff_t>(index));
        if (index < mNext) --mNext;
    }

    // ---- The audio thread

    /// 10 ms of all channels.
    template <typename Serve>
    void round(Serve serve) {
        const auto begin = std::chrono::steady_clock::now();
        const std::size_t channels = serveAll(serve);
        warnIfLate(std::chrono::steady_clock::now() - begin, channels);
    }
    /// The same for a thread that may be late. Returns how many there are.
    template <typename Serve>
    std::size_t serveAll(Serve serve) {
        std::unique_lock serving(mServing);
        for (mNext = 0; mNext < mEntries.size();) {
            serve(mEntries[mNext++]);
            if (!mIsOwnerWaiting) continue;
            serving.unlock();
            const std::lock_guard behindTheOwner(mQueue);
            serving.lock();
        }
        mNext = 0;
        return mEntries.size();
    }

private:
    void warnIfLate(std::chrono::steady_clock::duration spent, std::size_t channels) {
        if (spent <= std::chrono::milliseconds(10) || std::exchange(mHasWarned, true)) return;
        Trace::write(TraceKind::Warning, "VoiceEngine", -1,
                     "%zu channels took longer than 10 ms: their sound may have holes", channels);
    }

    /// The owner's: the audio thread lets him go first.
    class Turn {
    public:
        explicit Turn(ChannelLoop& loop) : mLoop(loop) {
            const std::lock_guard first(loop.mQueue);
            loop.mIsOwnerWaiting = true;
            loop.mServing.lock();
            loop.mIsOwnerWaiting = false;
        }
        ~Turn() { mLoop.mServing.unlock(); }
        Turn(const Turn&) = delete;
        Turn& operator=(const Turn&) = delete;

    private:
        ChannelLoop& mLoop;
    };

    std::mutex mQueue;
    std::mutex mServing;  // held while a channel is served, and while the list changes
    std::atomic<bool> mIsOwnerWaiting{false};
    std::vector<Entry> mEntries;
    std::size_t mNext = 0;    // of the round that is on
    bool mHasWarned = false;  // the audio thread's
};

}  // namespace engine
}  // namespace webrtc
