/*
 * Mixes what the channels send and what they receive, and hands both to a `RecordingWriter` that
 * works on a thread started by `open`. The record thread brings the sent side through
 * `microphone`; the playout thread adds up the other side with `received` and passes it on with
 * `endOfReceived`. The owner waits for the disk through two `Patience` objects that all recorders
 * share. Meanwhile `process`, on the module thread, picks up a late opening and tells the observer
 * of a failure or the finish.
 */
#include "FileRecorder.h"

#include <cerrno>
#include <system_error>

#include "../Channel.h"
#include "../VoEFile.h"
#include "base/ThreadIf.h"

namespace webrtc {
inline namespace engine {
namespace {

using Clock = std::chrono::steady_clock;

/// Lets the phone wait a second at most for a disk. Once that took longer than usual, nobody waits
/// long for a while: thirty calls that begin or end together would hold it up for half a minute.
class Patience {
public:
    explicit Patience(std::chrono::milliseconds usual) : mUsual(usual) {}

    /// What `wait` answers, which takes the time that it has.
    template <class Wait>
    bool operator()(const Wait& wait) {
        constexpr std::chrono::milliseconds kMost{1000}, kLittle{20};
        const auto begin = Clock::now();
        const bool isDone = wait(begin < mSlowUntil.load() ? kLittle : kMost);
        // With a usual time of 50 ms, an opening that succeeds after 60 ms already counts as slow:
        // for the next 10 seconds others wait 20 ms. A short wait that fails starts those 10
        // seconds anew.
        if (!isDone || Clock::now() - begin > mUsual) noteSlow();
        return isDone;
    }
    void noteSlow() { mSlowUntil = Clock::now() + std::chrono::seconds(10); }

private:
    const std::chrono::milliseconds mUsual;
    std::atomic<Clock::time_point> mSlowUntil{Clock::time_point{}};
};

// A file may also be made later. One that is not closed in time may lose its end with the process.
Patience opening{std::chrono::milliseconds(50)}, closing{std::chrono::milliseconds(1000)};

std::string inserted(const std::string& file, const char* side) {
    const auto folder = file.find_last_of("/\\");
    const auto dot = file.rfind('.');
    // A dot in a folder's name is no extension: "a.b/rec" becomes "a.b/rec_local", but "a/rec.wav"
    // becomes "a/rec_local.wav".
    const bool hasDot = dot != file.npos && (folder == file.npos || dot > folder);
    return std::string(file).insert(hasDot ? dot : file.size(), side);
}

}  // namespace

std::vector<std::string> FileRecorder::fileNames(const std::string& file, bool separate) {
    if (!separate) return {file};
    return {inserted(file, "_local"), inserted(file, "_remote")};
}

FileRecorder::FileRecorder(int id, std::vector<std::string> files,
                           VoEFileRecorderObserver& observer, ModuleThread& modules)
    : mId(id),
      mObserver(observer),
      mModules(modules),
      mWriter(std::make_shared<RecordingWriter>(std::move(files))) {
    mModules.add(*this);
}

FileRecorder::~FileRecorder() {
    close();
    mModules.remove(*this);
}

bool FileRecorder::open() try {
    if (!mWriting) {
        std::promise<int> opened;
        mOpening = opened.get_future();
        // The thread shares the writer instead of pointing to this recorder, so it can go on when
        // nobody waits for it any longer.
        mWriting.emplace([writer = mWriter, opened = std::move(opened)]() mutable {
            resip::nameThisThread("VoiceRecording");
            const int failure = writer->open();
            opened.set_value(failure);
            if (!failure) writer->run();
        });
        const bool isOpen = opening([&](auto patience) {
            return mOpening.wait_for(patience) == std::future_status::ready;
        });
        // Too late is not a failure: the error stays 0 and `open` returns true. `process` fetches
        // the result then.
        mOpenError = isOpen ? mOpening.get() : 0;
        if (mOpenError != 0) mWriting.reset();  // to be tried again
        // Last, because from here on `mOpening` belongs to the module thread.
        mOpensLate = !isOpen;
    }
    errno = mOpenError;
    return mOpenError == 0;
} catch (const std::system_error& error) {  // the user may have no more threads
    errno = error.code().value();
    return false;
}

bool FileRecorder::start() {
    if (mWriter->hasFailed() || !open()) return false;
    mWriter->start();
    return true;
}

void FileRecorder::finish() {
    mWriter->close();
    // Without a thread there is nothing to wait for, so the time is up at once.
    mFinishesBy = Clock::now() + std::chrono::seconds(mWriting ? 1 : 0);
    mIsFinishing = true;
}

bool FileRecorder::close() {
    mWriter->close();
    const bool hasEnded =
        !mWriting || closing([&](auto patience) { return mWriting->end(patience); });
    // An untold failure makes the first call return false and marks it as told, so the next one
    // returns true. While the thread still runs, the mark is not touched and `process` can still
    // tell.
    return hasEnded && (!mWriter->hasFailed() || mHasTold.exchange(true));
}

void FileRecorder::attach(Channel& channel) {
    // Copied and extended before the locks are taken, and the old list is freed after they are
    // released: the audio threads wait for no more than a swap. Erasing first keeps a channel from
    // being listed, and heard, twice.
    auto channels = mChannels;
    std::erase(channels, &channel);
    channels.push_back(&channel);
    const std::scoped_lock lock(mSending, mReceiving);
    mChannels.swap(channels);
}

void FileRecorder::detach(Channel& channel) {
    // With both locks held, neither audio thread is using the channel, and neither will find it
    // afterwards.
    const std::scoped_lock lock(mSending, mReceiving);
    std::erase(mChannels, &channel);
}

void FileRecorder::microphone(BlockView block) {
    const std::lock_guard lock(mSending);
    WideBlock played{};
    int loudest = 0;
    bool hasMicrophone = false;
    for (Channel* const channel : mChannels) {
        if (!channel->sendPath().isHeard()) continue;
        const Channel::Voice& voice = channel->voice();
        hasMicrophone |= voice.hasMicrophone;
        // Two channels that play the same file with a peak of 8000 add up to 16000, but `loudest`
        // stays 8000 and is what the limiter gets.
        addTo(played, voice.file);
        loudest = std::max(loudest, peak(voice.file));
    }
    // An announcement for a whole conference is no louder than for one.
    Block files;
    mFilesLimiter.limit(played, files, loudest);
    WideBlock sum{};
    addTo(sum, files);
    // Added once however many channels carry it, and not at all when no heard channel does.
    if (hasMicrophone) addTo(sum, block);
    Block said;
    mSaidLimiter.limit(sum, said);
    mWriter->said(said);
}

void FileRecorder::received(const Channel& channel, BlockView block) {
    const std::lock_guard lock(mReceiving);
    if (std::find(mChannels.begin(), mChannels.end(), &channel) != mChannels.end()) {
        addTo(mReceived, block);
    }
}

void FileRecorder::endOfReceived() {
    const std::lock_guard lock(mReceiving);
    Block block;
    mReceivedLimiter.limit(mReceived, block);
    // Emptied for the next 10 ms, or they would contain these again.
    mReceived.fill(0);
    mWriter->heard(block);
}

void FileRecorder::process() {
    if (mOpensLate && mOpening.wait_for(std::chrono::seconds(0)) == std::future_status::ready) {
        // Cleared before `get`, which empties the future: it must not be waited for a second time.
        mOpensLate = false;
        if (mOpening.get() != 0) mWriter->fail();
    }
    if (mIsFinishing) {  // whatever is missing then, `close` tells
        const bool hangs = !mWriter->hasEnded() && Clock::now() >= mFinishesBy;
        if (mHasToldFinish || !(mWriter->hasEnded() || hangs)) return;
        // The `close` that follows then waits 20 ms instead of a second.
        if (hangs && mWriting) closing.noteSlow();
        mHasToldFinish = true;
        return mObserver.OnRecorderFinished(mId);
    }
    // The exchange comes second, so the mark is set only for a real failure, and `close` and this
    // thread do not both report it.
    if (mWriter->hasFailed() && !mHasTold.exchange(true)) mObserver.OnRecorderFileEnded(mId);
}

}  // namespace engine
}  // namespace webrtc
