#pragma once

#include <orvane/RecordingManager.h>

#include <atomic>
#include <map>
#include <set>

#include "MediaStackUser.h"
#include "base/RecordLog.h"
#include "media/engine/VoEFile.h"
#include "phone/PhoneInterface.h"
#include "phone/events/AppHandlers.h"
#include "phone/events/EventSource2.h"

namespace webrtc_recon {
class EngineInterfaces;
}

namespace Orvane {

namespace Media {
class MediaManagerInterface;
}

namespace Recording {

class RecordedCalls;

RECORD(RecordingStoppedEvent) {
    FIELDS(recorder, reason);
}
RECORD(RecorderFilenameInfo) {
    FIELDS(completed, includedStreams, filename, error);
}
RECORD(RecorderFilenamesEvent) {
    FIELD(files);
}
inline std::ostream& operator<<(std::ostream& out, const RecordingStoppedEvent& event) {
    return out << "RecordingStoppedEvent{recorder=" << event.recorder << ", reason=" << event.reason
               << "}";
}
inline std::ostream& operator<<(std::ostream& out, const RecorderFilenamesEvent& event) {
    return out << "RecorderFilenamesEvent{files.size=" << event.files.size() << "}";
}

/// The module behind RecordingManager. The engine records; this knows whose recorder it is, and
/// finishes the files before the engine ends.
class RecordingManagerInterface final
    : public EventSource2<EventHandler<RecordingHandler, RecorderHandle>>,
      public RecordingManager,
      public PhoneModule,
      public PermissionUser,
      private Media::MediaStackUser,
      private webrtc::VoEFileRecorderObserver {
public:
    RecordingManagerInterface(PhoneInterface* phone, Media::MediaManagerInterface* media);

    PhoneInterface* phone() const { return mPhone; }

    int setHandler(RecorderHandle recorder, RecordingHandler* handler) override;
    RecorderHandle createRecorder(const orv::string& fileName, bool separateStreams) override;
    int addConversationToRecorder(RecorderHandle recorder, unsigned int conversation) override;
    int removeConversationFromRecorder(RecorderHandle recorder, unsigned int conversation) override;
    int startRecorder(RecorderHandle recorder) override;
    int stopRecorder(RecorderHandle recorder) override;
    int destroyRecorder(RecorderHandle recorder) override;
    int requestRecorderFilenames(RecorderHandle recorder) override;
    int process(int timeout) override { return EventSourceBase::process(timeout); }
    void interruptProcess() override { EventSourceBase::interruptProcess(); }

    void onPermissionGranted(int requestCode, Permission permission) override;
    void Release() override;

private:
    struct Recorder {
        std::string file;
        bool separate = false;
        int id = -1;                   ///< the engine's; -1: it does not have it
        std::set<unsigned int> calls;  ///< also while the engine does not have it
        bool startsWhenAllowed = false;
        RecordingStreamError error = RecordingStreamError_None;
        std::vector<std::string> written;  ///< once the engine has let go of them
    };

    ~RecordingManagerInterface() override;

    void onMediaStackStarted() override {}
    void onMediaStackStopping() override;
    void OnRecorderFileEnded(int id) override;
    void OnRecorderFinished(int id) override;

    template <typename Work>
    int post(Work work);
    /// Null, and nothing done, for a recorder that does not exist.
    Recorder* find(RecorderHandle handle);
    webrtc_recon::EngineInterfaces* engine() const;
    RecordedCalls* calls() const;  ///< null when the phone has none
    bool isAllowed() const;

    bool open(RecorderHandle handle, Recorder& recorder);
    void start(RecorderHandle handle, Recorder& recorder);
    void close(Recorder& recorder);
    /// Closes it though nobody has asked for that.
    void abort(RecorderHandle handle, Recorder& recorder);
    /// Tells of the files of those destroyed recorders that `which` names.
    template <typename Which>
    void endFinishing(const Which& which);
    void onStartFailed(RecorderHandle handle, Recorder& recorder);
    void fireStopped(RecorderHandle handle, RecordingStopReason reason);
    void fireFilenames(RecorderHandle handle, const Recorder& recorder, bool completed);

    PhoneInterface* const mPhone;
    Media::MediaManagerInterface* const mMedia;
    std::atomic<RecorderHandle> mNext{1};
    AppHandlers<RecordingHandler, RecorderHandle> mHandlers{*this, *this};

    // Of the worker
    std::map<RecorderHandle, Recorder> mRecorders;
    std::map<RecorderHandle, Recorder> mFinishing;  ///< destroyed; their disks have yet to take all
};

}  // namespace Recording
}  // namespace Orvane
