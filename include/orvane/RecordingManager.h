#pragma once

#include <orvane/Export.h>
#include <orvane/Result.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane {

class Phone;

namespace Recording {

using RecorderHandle = unsigned int;

enum RecordingStopReason : int {
    RecordingStopReason_Unknown = 0,
    RecordingStopReason_NoSpace = 1,  ///< also when somebody has deleted the file
    RecordingStopReason_BadFile = 2,
};

enum RecordingStreams : int {
    RecordingStreams_None = 0,
    RecordingStreams_Local = 1,
    RecordingStreams_Remote = 2,
    RecordingStreams_Both = 3,
};

enum RecordingStreamError : int {
    RecordingStreamError_None = 0,
    RecordingStreamError_Unknown = 1,
    RecordingStreamError_Permissions = 2,
    RecordingStreamError_InvalidPath = 3,
};

/// A recording has ended that nobody has stopped, or could not begin. The rest of a call takes
/// another recorder, with another file, once the disk has room.
struct RecordingStoppedEvent {
    RecorderHandle recorder = 0;
    RecordingStopReason reason = RecordingStopReason_Unknown;
};

struct RecorderFilenameInfo {
    bool completed = false;  ///< nothing more will be written to it
    RecordingStreams includedStreams = RecordingStreams_None;
    orv::string filename;
    RecordingStreamError error = RecordingStreamError_None;
};

struct RecorderFilenamesEvent {
    orv::vector<RecorderFilenameInfo> files;
};

/// Hears of one or more recorders. What its operations return is ignored.
class ORVANE_API RecordingHandler {
public:
    virtual int onRecordingStopped(const RecordingStoppedEvent&) { return 0; }
    virtual int onRecordingStoppedEx(RecorderHandle /*recorder*/,
                                     const RecordingStoppedEvent& event) {
        return onRecordingStopped(event);
    }
    /// After `requestRecorderFilenames` and `destroyRecorder`, and when a recording has ended by
    /// itself.
    virtual int onRecorderFilenames(RecorderHandle recorder,
                                    const RecorderFilenamesEvent& event) = 0;
    virtual ~RecordingHandler() = default;
};

/// Records calls into WAV files.
///
///     const auto recorder = recordings->createRecorder("call.wav", false);
///     recordings->setHandler(recorder, &handler);
///     recordings->addConversationToRecorder(recorder, conversation);
///     recordings->startRecorder(recorder);
///
/// It hears this side and the peers of its calls. In a conference, add the calls of all to it.
/// While there is no call, the microphone is closed, and the file gets silence.
///
/// Any thread may call. Calls return at once, with 0, and are carried out in their order on the
/// phone's worker. The media must have been started.
class ORVANE_API RecordingManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;
    /// What `process` returns once the phone ends.
    static constexpr int kRecordingModuleDisabled = -1;

    /// Null for a null phone and for one that ends.
    static RecordingManager* getInterface(Phone* phone);

    /// Replaces the recorder's handler. To remove it, pass null, on the thread that calls
    /// `process`: the events so far are delivered, and the handler is out of use when this returns.
    virtual int setHandler(RecorderHandle recorder, RecordingHandler* handler) = 0;

    /// One file for both sides; with `separateStreams` two, which have "_local" and "_remote"
    /// before the extension. What was in files of these names is lost, and a recorder that still
    /// has them ends. A file holds 37 hours.
    virtual RecorderHandle createRecorder(const orv::string& fileName, bool separateStreams) = 0;
    virtual int addConversationToRecorder(RecorderHandle recorder, unsigned int conversation) = 0;
    virtual int removeConversationFromRecorder(RecorderHandle recorder,
                                               unsigned int conversation) = 0;

    /// Begins or goes on. kFailed when the user must allow it first; it begins once he has.
    virtual int startRecorder(RecorderHandle recorder) = 0;
    virtual int stopRecorder(RecorderHandle recorder) = 0;
    /// Finishes the files.
    virtual int destroyRecorder(RecorderHandle recorder) = 0;
    virtual int requestRecorderFilenames(RecorderHandle recorder) = 0;

    /// Runs the handlers of recorders; Phone::process does it too.
    virtual int process(int timeout) = 0;
    virtual void interruptProcess() = 0;

protected:
    virtual ~RecordingManager() = default;
};

}  // namespace Recording
}  // namespace Orvane
