#include "FileRecorder.h"

#include <cerrno>
#include <system_error>

#include "../Channel.h"
#include "../VoEFile.h"
#include "base/ThreadIf.h"

namespace webrtc {
inline namespace engine {
namespace {

/// Waits for a disk, a second at most. Once one has hung, nobody waits long for a while: thirty
/// calls that begin or end together would hold up the phone for half a minute.
template <class Wait>
bool waitForDisk(const Wait& wait) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds kPatience{1000}, kLittlePatience{20};
    constexpr std::chrono::seconds kWhile{10};
    static std::atomic<Clock::time_point> sHangsUntil{Clock::time_point{}};
    if (wait(Clock::now() < sHangsUntil.load() ? kLittlePatience : kPatience)) return true;
    sHangsUntil = Clock::now() + kWhile;
    return false;
}

std::string inserted(const std::string& file, const char* side) {
    const auto folder = file.find_last_of("/\\");
    const auto dot = file.rfind('.');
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
        mWriting.emplace([writer = mWriter, opened = std::move(opened)]() mutable {
            resip::nameThisThread("VoiceRecording");
            const int failure = writer->open();
            opened.set_value(failure);
            if (!failure) writer->run();
        });
        const bool isOpen = waitForDisk([&](auto patience) {
            return mOpening.wait_for(patience) == std::future_status::ready;
        });
        mOpenError = isOpen ? mOpening.get() : 0;
        if (mOpenError != 0) mWriting.reset();  // to be tried again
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

bool FileRecorder::close() {
    mWriter->close();
    const bool hasEnded = !mWriting || waitForDisk([&](auto patience) { return mWriting->end(patience); });
    return hasEnded && (!mWriter->hasFailed() || mHasTold.exchange(true));
}

void FileRecorder::attach(Channel& channel) {
    auto channels = mChannels;
    std::erase(channels, &channel);
    channels.push_back(&channel);
    const std::scoped_lock lock(mSending, mReceiving);
    mChannels.swap(channels);
}

void FileRecorder::detach(Channel& channel) {
    const std::scoped_lock lock(mSending, mReceiving);
    std::erase(mChannels, &channel);
}

void FileRecorder::microphone(BlockView block) {
    const std::lock_guard lock(mSending);
    WideBlock sum{};
    bool hasMicrophone = false;
    for (Channel* const channel : mChannels) {
        if (!channel->sendPath().isHeard()) continue;
        hasMicrophone |= channel->voice().hasMicrophone;
        addTo(sum, channel->voice().file);
    }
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
    mReceived.fill(0);
    mWriter->heard(block);
}

void FileRecorder::process() {
    if (mOpensLate && mOpening.wait_for(std::chrono::seconds(0)) == std::future_status::ready) {
        mOpensLate = false;
        if (mOpening.get() != 0) mWriter->fail();
    }
    if (mWriter->hasFailed() && !mHasTold.exchange(true)) mObserver.OnRecorderFileEnded(mId);
}

}  // namespace engine
}  // namespace webrtc
