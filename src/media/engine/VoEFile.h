#pragma once

#include <string>
#include <vector>

#include "Forward.h"

namespace webrtc {
inline namespace engine {

class VoEFileEventObserver {
public:
    virtual ~VoEFileEventObserver() = default;

    /// A file came to its end, be it played here or as microphone. Not after a stop.
    virtual void OnLocallyPlayingFileFinished(int channel) = 0;
};

class VoEFileRecorderObserver {
public:
    virtual ~VoEFileRecorderObserver() = default;

    /// Nothing more can be written; the file is closed in order.
    virtual void OnRecorderFileEnded(int recorder) = 0;

    /// After `FinishFileRecorder`: its files are closed, or the disk hangs.
    virtual void OnRecorderFinished(int /*recorder*/) {}
};

/// Sound from the application, read ahead on a thread of its own.
class InStream {
public:
    virtual ~InStream() = default;

    /// Bytes read, 0 at the end.
    virtual int Read(void* buffer, int length) = 0;
    virtual int Rewind() { return -1; }

    /// Asked when it is stopped. True: `Read` still runs, and the stream lives until it returns, so
    /// that nobody has to wait.
    virtual bool EndsByItself() { return false; }
};

/// Sound for the application, on the playout thread: copy and return.
class OutStream {
public:
    virtual ~OutStream() = default;

    /// False loses the block.
    virtual bool Write(const void* data, int length) = 0;
    virtual int Rewind() { return -1; }
};

/// Files and streams that are played, sent and recorded. WAV files have 8 or 16 bits or G.711, one
/// or two channels, 8 to 48 kHz. File names are UTF-8.
class VoEFile {
public:
    static VoEFile* GetInterface(VoiceEngine* engine);

    /// In place of the channel's microphone or mixed with it, which is back at the end.
    virtual int StartPlayingFileAsMicrophone(int channel, const std::string& wav, bool loop,
                                             bool mixWithMicrophone, float scaling = 1) = 0;

    /// The stream gives 16 bits, 16 kHz, one channel. Who stops it waits a second at most until it
    /// is not being read, unless it ends by itself.
    virtual int StartPlayingFileAsMicrophone(int channel, std::shared_ptr<InStream>,
                                             bool mixWithMicrophone, float scaling = 1) = 0;
    virtual int StopPlayingFileAsMicrophone(int channel) = 0;

    /// `stopMs` 0 plays to the end.
    virtual int StartPlayingFileLocally(int channel, const std::string& wav, bool loop,
                                        float scaling = 1, int startMs = 0, int stopMs = 0) = 0;
    virtual int StopPlayingFileLocally(int channel) = 0;

    /// 1, 0, or -1 without the channel.
    virtual int IsPlayingFileLocally(int channel) = 0;

    virtual int RegisterFileEventObserver(int channel, VoEFileEventObserver&) = 0;
    virtual int DeRegisterFileEventObserver(int channel) = 0;

    /// The decoded sound of one channel, 16 bits, at 8000, 16000, 32000 or 48000 Hz, every 10 ms.
    virtual int StartRecordingPlayout(int channel, OutStream&, int rate) = 0;
    virtual int StopRecordingPlayout(int channel) = 0;

    /// A recorder writes both sides of its channels: into one file, or into two with `separate`.
    /// Ids are the caller's.
    virtual int CreateFileRecorder(int id, const std::string& file, VoEFileRecorderObserver&,
                                   bool separate) = 0;

    /// Begins to close its files, so that `DestroyFileRecorder` need not wait for the disk.
    virtual int FinishFileRecorder(int id) = 0;

    /// Closes its files. They lack their end when this fails: the disk is full, or hangs. What
    /// it has not taken yet it may still take.
    virtual int DestroyFileRecorder(int id) = 0;
    virtual int AddChannelToFileRecorder(int id, int channel) = 0;
    virtual int RemoveChannelFromFileRecorder(int id, int channel) = 0;
    virtual int StartFileRecorder(int id) = 0;
    virtual int StopFileRecorder(int id) = 0;

    /// Also after `DestroyFileRecorder`. Any thread.
    virtual std::vector<std::string> GetFileRecorderFileNames(int id) = 0;

protected:
    ~VoEFile() = default;
};

}  // namespace engine
}  // namespace webrtc
