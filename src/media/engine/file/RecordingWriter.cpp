/*
 * Turns two streams of blocks into files whose length follows a clock. `open` makes the files,
 * then `run` loops until `close` or a failure. `start` and `stop` add up the recorded time, `due`
 * turns it into blocks, and `write` takes that many from both sides. The mutex guards the clock's
 * state and is released before the disk is touched.
 */
#include "RecordingWriter.h"

#include <cerrno>

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::chrono::milliseconds kBlockTime{10}, kPeriod{40};

}  // namespace

int RecordingWriter::open() {
    std::vector<Track> tracks(mNames.size());
    for (std::size_t i = 0; i < mNames.size(); ++i) {
        tracks[i].file = WavWriter::create(mNames[i], kFileRate);
        if (!tracks[i].file) return errno;
    }
    // Swapped in only once all files are made, so a failure leaves `mTracks` as it was.
    mTracks.swap(tracks);
    return 0;
}

void RecordingWriter::start() {
    const std::lock_guard lock(mMutex);
    if (mIsRunning) return;
    mStarted = Clock::now();
    mIsRunning = true;
    mChanged.notify_all();
}

void RecordingWriter::stop() {
    const std::lock_guard lock(mMutex);
    if (!mIsRunning) return;
    mRecorded += Clock::now() - mStarted;
    mIsRunning = false;
}

void RecordingWriter::close() {
    stop();
    const std::lock_guard lock(mMutex);
    mIsClosing = true;
    mChanged.notify_all();
}

void RecordingWriter::put(DriftBuffer& side, BlockView block) {
    if (mIsRunning && !side.put(block)) mHasFailed = true;
}

std::size_t RecordingWriter::due() const {
    const auto now = mIsRunning ? Clock::now() - mStarted : Clock::duration{};
    // Whole blocks only: 1234 ms make 123. The caller holds `mMutex`.
    return static_cast<std::size_t>((mRecorded + now) / kBlockTime);
}

void RecordingWriter::run() {
    for (bool isLast = false; !isLast && !mHasFailed;) {
        std::unique_lock lock(mMutex);
        mChanged.wait_for(lock, kPeriod, [this] { return mIsClosing; });
        // While stopped, it sleeps here until a start or a close, unless more than `kBehind`
        // blocks still wait.
        mChanged.wait(lock,
                      [this] { return mIsClosing || mIsRunning || due() > mWritten + kBehind; });
        isLast = mIsClosing;
        const std::size_t due = this->due();
        lock.unlock();
        // With 120 blocks due it writes up to 70, and at the end all 120. The `min` keeps the
        // unsigned difference at 0 when only 30 are due.
        write(isLast ? due : due - std::min(due, kBehind), due);
    }
    for (const Track& track : mTracks) {
        // The writer itself looks for a deletion only about once per second of sound, so the last
        // stretch is checked here.
        if (track.file->isDeleted()) mHasFailed = true;
    }
    mTracks.clear();
    mHasEnded = true;
}

void RecordingWriter::write(std::size_t until, std::size_t due) {
    for (; mWritten < until && !mHasFailed; ++mWritten) {
        const std::size_t behind = due - mWritten - 1;
        const Block& local = mLocal.take(behind);
        const Block& remote = mRemote.take(behind);
        if (mTracks.size() == 2) {
            write(mTracks[0], local);
            write(mTracks[1], remote);
            continue;
        }
        WideBlock sum{};
        addTo(sum, local);
        addTo(sum, remote);
        Block both;
        mMixLimiter.limit(sum, both);
        write(mTracks[0], both);
    }
}

void RecordingWriter::write(Track& track, BlockView block) {
    Block sound;
    const auto samples = track.resampler.process(block, sound);
    if (!track.file->write({sound.data(), samples})) mHasFailed = true;
}

}  // namespace engine
}  // namespace webrtc
