/*
 * Plays files and streams into a channel, either in the microphone's path or locally, taps a
 * channel's playout into a stream, and runs file recorders that channels can be attached to.
 * Players and taps are built here and then handed to the channel, which owns them from then on.
 * Recorders have ids of their own and are owned by the core's recorder collection: one is created,
 * given channels, started, stopped and at last destroyed. Their file names are also kept here,
 * under a separate lock.
 */
#include "VoEFileImpl.h"

#include <cerrno>

#include "../file/InStreamSource.h"
#include "../file/WavReader.h"

namespace webrtc {
inline namespace engine {
namespace {

// Blocks that are read ahead. A stream is another's time: what it says is to be heard soon.
constexpr std::size_t kFileAhead = 100, kStreamAhead = 10;

}  // namespace

int VoEFileImpl::StartPlayingFileAsMicrophone(int id, const std::string& name, bool loop, bool mix,
                                              float scaling) {
    const auto channel = mCore.channel(id, "StartPlayingFileAsMicrophone");
    if (!channel) return -1;
    // The file is opened before the channel's player is touched, so a name that cannot be opened
    // leaves whatever was playing as it was.
    auto wav = WavReader::open(name);
    if (!wav) return mCore.fail(10016, "StartPlayingFileAsMicrophone() failed to open the file");
    channel->playAsMicrophone(
        std::make_unique<FilePlayer>(std::move(wav), loop, scaling, kFileAhead), mix);
    return 0;
}

int VoEFileImpl::StartPlayingFileAsMicrophone(int id, std::shared_ptr<InStream> stream, bool mix,
                                              float scaling) {
    const auto channel = mCore.channel(id, "StartPlayingFileAsMicrophone");
    if (!channel) return -1;
    // This overload has no loop parameter, so the player is told false. The stream is read through
    // InStreamSource, with a shorter read-ahead than a file gets.
    channel->playAsMicrophone(
        std::make_unique<FilePlayer>(std::make_unique<InStreamSource>(std::move(stream)), false,
                                     scaling, kStreamAhead),
        mix);
    return 0;
}

int VoEFileImpl::StopPlayingFileAsMicrophone(int id) {
    const auto channel = mCore.channel(id, "StopPlayingFileAsMicrophone");
    if (!channel) return -1;
    // Passing no player is how playing is ended.
    channel->playAsMicrophone(nullptr);
    return 0;
}

int VoEFileImpl::StartPlayingFileLocally(int id, const std::string& name, bool loop, float scaling,
                                         int startMs, int stopMs) {
    const auto channel = mCore.channel(id, "StartPlayingFileLocally");
    if (!channel) return -1;
    auto wav = WavReader::open(name);
    if (!wav) return mCore.fail(10016, "StartPlayingFileLocally() failed to open the file");
    // The range must be cut while the reader is still held here, since the next step moves it into
    // the player. An empty range is refused before the channel's current player is replaced.
    if (!wav->cut(startMs, stopMs)) {
        return mCore.fail(8005, "StartPlayingFileLocally() nothing is between start and stop");
    }
    channel->playLocally(std::make_unique<FilePlayer>(std::move(wav), loop, scaling, kFileAhead));
    return 0;
}

int VoEFileImpl::StopPlayingFileLocally(int id) {
    const auto channel = mCore.channel(id, "StopPlayingFileLocally");
    if (!channel) return -1;
    channel->playLocally(nullptr);
    return 0;
}

int VoEFileImpl::IsPlayingFileLocally(int id) {
    const auto channel = mCore.channel(id, "IsPlayingFileLocally");
    // There are three kinds of answer, and -1 for an unknown channel would also count as true, so
    // callers must test for it before using the result as a yes or no.
    return channel ? channel->isPlayingLocally() : -1;
}

int VoEFileImpl::RegisterFileEventObserver(int id, VoEFileEventObserver& observer) {
    const auto channel = mCore.channel(id, "RegisterFileEventObserver");
    if (!channel) return -1;
    // A channel has one file observer at a time. A second one is refused and does not replace the
    // first, which must be deregistered before.
    if (channel->observers().hasFileObserver()) {
        return mCore.fail(8088, "RegisterFileEventObserver() observer already set");
    }
    channel->observers().set(&observer);
    return 0;
}

int VoEFileImpl::DeRegisterFileEventObserver(int id) {
    const auto channel = mCore.channel(id, "DeRegisterFileEventObserver");
    if (!channel) return -1;
    // The cast gives the null pointer a type, which tells set() that the file observer is the one
    // to clear.
    channel->observers().set(static_cast<VoEFileEventObserver*>(nullptr));
    return 0;
}

int VoEFileImpl::StartRecordingPlayout(int id, OutStream& stream, int rate) {
    const auto channel = mCore.channel(id, "StartRecordingPlayout");
    if (!channel) return -1;
    // Just these four rates are taken; 44100, for example, is refused with 8005, and a tap that
    // was set earlier stays in place.
    if (rate != 8000 && rate != 16000 && rate != 32000 && rate != 48000) {
        return mCore.fail(8005, "StartRecordingPlayout() invalid rate");
    }
    channel->setTap(std::make_unique<StreamTap>(stream, rate));
    return 0;
}

int VoEFileImpl::StopRecordingPlayout(int id) {
    const auto channel = mCore.channel(id, "StopRecordingPlayout");
    if (!channel) return -1;
    channel->setTap(nullptr);
    return 0;
}

// Finds a recorder or records why there is none: 8005 for an unknown id, 8026 if the engine is not
// initialised. The pointer is borrowed from the core's collection and must not be used once the
// recorder has been removed there.
FileRecorder* VoEFileImpl::recorder(int id, const char* operation) const {
    FileRecorder* const recorder = mCore.recorders.find(id);
    if (!recorder) mCore.fail(mCore.isInitialised() ? 8005 : 8026, operation);
    return recorder;
}

// Reads errno, so it must be called directly after the operation that failed, before another call
// can change the value. A refusal by permissions or a read-only file system gives 10018; another
// cause, such as a full disk, gives 10016.
int VoEFileImpl::failToWrite() const {
    const bool isForbidden = errno == EACCES || errno == EPERM || errno == EROFS;
    return mCore.fail(isForbidden ? 10018 : 10016, "the recorder's file cannot be written");
}

int VoEFileImpl::CreateFileRecorder(int id, const std::string& file,
                                    VoEFileRecorderObserver& observer, bool separate) {
    if (!mCore.isInitialised()) return mCore.fail(8026, "CreateFileRecorder");
    if (mCore.recorders.find(id)) return mCore.fail(8005, "CreateFileRecorder() id is in use");
    const auto names = FileRecorder::fileNames(file, separate);
    auto recorder = std::make_unique<FileRecorder>(id, names, observer, mCore.modules);
    // With separate files nothing is opened at this point. If opening fails, the recorder has not
    // been added yet and is destroyed on return, so the id stays free for another try.
    if (!separate && !recorder->open()) return failToWrite();
    mCore.recorders.add(id, std::move(recorder));
    const std::lock_guard lock(mNaming);
    // Names left by an earlier recorder with the same id are overwritten.
    mFileNames[id] = names;
    return 0;
}

int VoEFileImpl::FinishFileRecorder(int id) {
    FileRecorder* const recorder = this->recorder(id, "FinishFileRecorder");
    if (!recorder) return -1;
    recorder->finish();
    return 0;
}

int VoEFileImpl::DestroyFileRecorder(int id) {
    FileRecorder* const recorder = this->recorder(id, "DestroyFileRecorder");
    if (!recorder) return -1;
    // The result is saved because the recorder cannot be asked after its removal. Removal happens
    // even if closing reports a loss, so after error 10016 from here the id is free again. The
    // names in mFileNames stay.
    const bool isWhole = recorder->close();
    mCore.recorders.remove(id);
    return isWhole ? 0 : mCore.fail(10016, "the recorder's disk has not taken all");
}

int VoEFileImpl::AddChannelToFileRecorder(int id, int channelId) {
    FileRecorder* const recorder = this->recorder(id, "AddChannelToFileRecorder");
    // The channel is looked up only if the recorder was found, which keeps a second error from
    // being recorded over the first. One test for null then covers both cases.
    const auto channel = recorder ? mCore.channel(channelId, "AddChannelToFileRecorder") : nullptr;
    if (!channel) return -1;
    recorder->attach(*channel);
    return 0;
}

int VoEFileImpl::RemoveChannelFromFileRecorder(int id, int channelId) {
    FileRecorder* const recorder = this->recorder(id, "RemoveChannelFromFileRecorder");
    const auto channel =
        recorder ? mCore.channel(channelId, "RemoveChannelFromFileRecorder") : nullptr;
    if (!channel) return -1;
    recorder->detach(*channel);
    return 0;
}

int VoEFileImpl::StartFileRecorder(int id) {
    FileRecorder* const recorder = this->recorder(id, "StartFileRecorder");
    if (!recorder) return -1;
    return recorder->start() ? 0 : failToWrite();
}

int VoEFileImpl::StopFileRecorder(int id) {
    FileRecorder* const recorder = this->recorder(id, "StopFileRecorder");
    if (!recorder) return -1;
    recorder->stop();
    return 0;
}

// Needs neither a live recorder nor an initialised engine: it returns a copy made under the lock,
// still available after DestroyFileRecorder(). An unknown id gives an empty list.
std::vector<std::string> VoEFileImpl::GetFileRecorderFileNames(int id) {
    const std::lock_guard lock(mNaming);
    const auto names = mFileNames.find(id);
    return names == mFileNames.end() ? std::vector<std::string>{} : names->second;
}

}  // namespace engine
}  // namespace webrtc
