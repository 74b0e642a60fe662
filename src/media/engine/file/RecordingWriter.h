#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "../DriftBuffer.h"
#include "../Limiter.h"
#include "../Resampler.h"
#include "WavWriter.h"

namespace webrtc {
inline namespace engine {

/// Writes what was said and heard, at 16 kHz: mixed into one file, or each into one of its own.
///
/// The audio threads give blocks, the writing thread takes them by the clock, so that both sides
/// stay together and the file is as long as the recording was. It stays half a second behind: on a
/// busy machine audio threads are late. It owns all that the writing thread touches: when the disk
/// hangs, that one is left behind.
class RecordingWriter {
public:
    explicit RecordingWriter(std::vector<std::string> files) : mNames(std::move(files)) {}

    // The writing thread.

    /// 0, or errno when a file cannot be made.
    int open();
    /// Until `close`, or until nothing more can be written. Then the files are closed.
    void run();

    // The owner's thread.

    /// After a stop the recording goes on without a gap.
    void start();
    void stop();
    /// Lets `run` write the rest and end.
    void close();

    // The audio threads, each for its side.
    void said(BlockView block) { put(mLocal, block); }
    void heard(BlockView block) { put(mRemote, block); }

    // Any thread.

    /// The disk is full or too slow, or the file was deleted.
    bool hasFailed() const { return mHasFailed; }
    void fail() { mHasFailed = true; }
    /// `run` has closed the files.
    bool hasEnded() const { return mHasEnded; }

private:
    struct Track {
        std::unique_ptr<WavWriter> file;
        Resampler resampler{kSampleRate, kFileRate};
    };
    using Clock = std::chrono::steady_clock;
    static constexpr int kFileRate = 16000;
    static constexpr std::size_t kBehind = 50;    // blocks
    static constexpr std::size_t kLatest = 1000;  // 10 s, then the disk is too slow

    void put(DriftBuffer& side, BlockView block);
    std::size_t due() const;
    void write(std::size_t until, std::size_t due);
    void write(Track& track, BlockView block);

    const std::vector<std::string> mNames;
    DriftBuffer mLocal{kLatest}, mRemote{kLatest};
    std::atomic<bool> mIsRunning{false}, mHasFailed{false}, mHasEnded{false};

    std::mutex mMutex;  // around the clock's state
    std::condition_variable mChanged;
    Clock::duration mRecorded{};  // before `mStarted`
    Clock::time_point mStarted;
    bool mIsClosing = false;

    // Of the writing thread
    std::vector<Track> mTracks;
    Limiter mMixLimiter;
    std::size_t mWritten = 0;  // blocks
};

}  // namespace engine
}  // namespace webrtc
