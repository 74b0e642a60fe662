/*
 * Declares the class behind the VoEFile interface: playing files into channels, tapping playout
 * and managing recorders. Two kinds of id occur, one for channels and one for recorders, and the
 * methods for attaching take both, the recorder's first. Players, taps and recorders live in the
 * core's objects; only the record of file names is kept in this class.
 */
#pragma once

#include <map>
#include <mutex>

#include "../EngineCore.h"
#include "../VoEFile.h"

namespace webrtc {
inline namespace engine {

class VoEFileImpl final : public VoEFile {
public:
    explicit VoEFileImpl(EngineCore& core) : mCore(core) {}

    int StartPlayingFileAsMicrophone(int channel, const std::string& wav, bool loop,
                                     bool mixWithMicrophone, float scaling) override;
    int StartPlayingFileAsMicrophone(int channel, std::shared_ptr<InStream> stream,
                                     bool mixWithMicrophone, float scaling) override;
    int StopPlayingFileAsMicrophone(int channel) override;
    int StartPlayingFileLocally(int channel, const std::string& wav, bool loop, float scaling,
                                int startMs, int stopMs) override;
    int StopPlayingFileLocally(int channel) override;
    int IsPlayingFileLocally(int channel) override;
    int RegisterFileEventObserver(int channel, VoEFileEventObserver& observer) override;
    int DeRegisterFileEventObserver(int channel) override;
    int StartRecordingPlayout(int channel, OutStream& stream, int rate) override;
    int StopRecordingPlayout(int channel) override;
    int CreateFileRecorder(int id, const std::string& file, VoEFileRecorderObserver& observer,
                           bool separate) override;
    int FinishFileRecorder(int id) override;
    int DestroyFileRecorder(int id) override;
    int AddChannelToFileRecorder(int id, int channel) override;
    int RemoveChannelFromFileRecorder(int id, int channel) override;
    int StartFileRecorder(int id) override;
    int StopFileRecorder(int id) override;
    std::vector<std::string> GetFileRecorderFileNames(int id) override;

private:
    // Returns null after recording the error, so a caller only has to return -1.
    FileRecorder* recorder(int id, const char* operation) const;
    int failToWrite() const;

    EngineCore& mCore;
    std::mutex mNaming;  // names are asked for on any thread
    // Maps a recorder's id to its file names and is read and written only while mNaming is held.
    // Entries are added or replaced but not erased when a recorder is destroyed, so the names can
    // be asked for afterwards.
    std::map<int, std::vector<std::string>> mFileNames;
};

}  // namespace engine
}  // namespace webrtc
