#include "FileRecorder.h"

#include "../Channel.h"
#include "../VoEFile.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::chrono::milliseconds kBlockTime{10};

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

FileRecorder::FileRecorder(int id, const std::string& file, bool separate,
                           VoEFileRecorderObserver& observer, ModuleThread& files,
                           ModuleThread& modules)
    : mId(id),
      mNames(fileNames(file, separate)),
      mObserver(observer),
      mFiles(files),
      mModules(modules) {
    mModules.add(mTeller);
}

FileRecorder::~FileRecorder() {
    stop();
    mModules.remove(mTeller);
}

bool FileRecorder::open() {
    if (!mTracks.empty()) return true;
    std::vector<Track> tracks(mNames.size());
    for (std::size_t i = 0; i < mNames.size(); ++i) {
        tracks[i].file = WavWriter::create(mNames[i], kFileRate);
        if (!tracks[i].file) return false;
    }
    mTracks.swap(tracks);
    return true;
}

bool FileRecorder::start() {
    if (mRunning) return true;
    if (mFailed || !open()) return false;
    mNext = Clock::now();
    mRunning = true;
    mFiles.add(mWriter);
    return true;
}

void FileRecorder::stop() {
    if (!mRunning) return;
    const auto end = Clock::now();
    mFiles.remove(mWriter);  // may take a while
    write(end);
    mRunning = false;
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

void FileRecorder::put(DriftBuffer& side, BlockView block) {
    if (mRunning && !side.put(block)) mFailed = true;
}

void FileRecorder::microphone(BlockView block) {
    const std::lock_guard lock(mSending);
    const bool isSent = std::any_of(mChannels.begin(), mChannels.end(),
                                    [](Channel* channel) { return channel->sendPath().isHeard(); });
    put(mLocal, isSent ? block : BlockView(Block{}));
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
    put(mRemote, block);
}

void FileRecorder::write(Clock::time_point until) {
    for (; mNext <= until && !mFailed; mNext += kBlockTime) {
        const auto stillDue = static_cast<std::size_t>((until - mNext) / kBlockTime);
        const Block& local = mLocal.take(stillDue);
        const Block& remote = mRemote.take(stillDue);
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
    if (mFailed) mTracks.clear();
}

void FileRecorder::write(Track& track, BlockView block) {
    Block sound;
    const auto samples = track.resampler.process(block, sound);
    if (!track.file->write({sound.data(), samples})) mFailed = true;
}

void FileRecorder::tellEnd() {
    if (mFailed && !std::exchange(mHasTold, true)) mObserver.OnRecorderFileEnded(mId);
}

}  // namespace engine
}  // namespace webrtc
