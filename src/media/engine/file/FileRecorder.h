#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "../DriftBuffer.h"
#include "../Forward.h"
#include "../Limiter.h"
#include "../ModuleThread.h"
#include "../Resampler.h"
#include "WavWriter.h"

namespace webrtc {
inline namespace engine {

class Channel;

/// Writes both sides of its channels, at 16 kHz: mixed into one file, or each into one of its own.
///
/// The audio threads give blocks, the file thread takes them by the clock, so that both sides stay
/// together and the file is as long as the recording was.
class FileRecorder {
public:
    FileRecorder(int id, const std::string& file, bool separate, VoEFileRecorderObserver& observer,
                 ModuleThread& files, ModuleThread& modules);

    /// Closes the files; returns when the observer is not being called.
    ~FileRecorder();

    /// First the local one.
    static std::vector<std::string> fileNames(const std::string& file, bool separate);

    // The owner's thread.

    /// The files, once. False, with errno, when one cannot be made.
    bool open();

    /// After a stop the recording goes on without a gap. False when a file has ended.
    bool start();
    void stop();
    void attach(Channel& channel);
    void detach(Channel& channel);

    /// The record thread: written while a channel sends it.
    void microphone(BlockView block);

    // The playout thread: what each channel has received, then the end of these 10 ms.
    void received(const Channel& channel, BlockView block);
    void endOfReceived();

private:
    struct Task final : ModuleThread::Module {
        explicit Task(std::function<void()> r) : run(std::move(r)) {}
        void process() override { run(); }
        std::function<void()> run;
    };
    struct Track {
        std::unique_ptr<WavWriter> file;
        Resampler resampler{kSampleRate, kFileRate};
    };
    using Clock = std::chrono::steady_clock;
    static constexpr int kFileRate = 16000;
    static constexpr std::size_t kLatest = 1000;  // 10 s, then the disk is too slow

    void put(DriftBuffer& side, BlockView block);
    void write(Clock::time_point until);
    void write(Track& track, BlockView block);
    void tellEnd();

    const int mId;
    const std::vector<std::string> mNames;
    VoEFileRecorderObserver& mObserver;
    ModuleThread& mFiles;
    ModuleThread& mModules;

    std::mutex mSending, mReceiving;  // each held by its audio thread for a block
    std::vector<Channel*> mChannels;
    WideBlock mReceived{};
    Limiter mReceivedLimiter, mMixLimiter;
    DriftBuffer mLocal{kLatest}, mRemote{kLatest};

    std::vector<Track> mTracks;
    std::atomic<bool> mRunning{false};
    Clock::time_point mNext;  // block to be written

    std::atomic<bool> mFailed{false};
    bool mHasTold = false;
    Task mWriter{[this] { write(Clock::now()); }}, mTeller{[this] { tellEnd(); }};
};

}  // namespace engine
}  // namespace webrtc
