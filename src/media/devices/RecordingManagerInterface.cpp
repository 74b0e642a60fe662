/*
 * Keeps the app's recorders and maps each handle to a recorder of the engine, which writes the
 * files. Work on the recorders is posted to the worker, where their maps live, and the engine's
 * callbacks take the same way. An entry can exist with no engine recorder behind it; creating,
 * starting or adding a conversation tries to open one. Destroyed recorders wait in a second map
 * until the engine has finished their files. Stops and file names go to the app as events.
 */
#include "RecordingManagerInterface.h"

#include "MediaManagerInterface.h"
#include "RecordedCalls.h"
#include "media/engine/VoEBase.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"

namespace Orvane {
namespace Recording {
namespace {

// Errors of the engine
constexpr int kCannotOpen = 10016;
constexpr int kNoPermission = 10018;

}  // namespace

RecordingManager* RecordingManager::getInterface(Phone* phone) {
    auto* const media =
        dynamic_cast<Media::MediaManagerInterface*>(Media::MediaManager::getInterface(phone));
    if (!media) return nullptr;
    return PhoneInterface::getOrCreateModule<RecordingManagerInterface>(phone, "RecordingManager",
                                                                        media);
}

RecordingManagerInterface::RecordingManagerInterface(PhoneInterface* phone,
                                                     Media::MediaManagerInterface* media)
    : EventSource2(phone, true, LogSubsystem::MEDIA), mPhone(phone), mMedia(media) {
    mMedia->addUser(this);
}

RecordingManagerInterface::~RecordingManagerInterface() {
    mMedia->removeUser(this);
}

void RecordingManagerInterface::Release() {
    onMediaStackStopping();
    // That a disk is full may be noticed only now, and is on its way to the worker.
    post([this] { delete this; });
}

template <typename Work>
int RecordingManagerInterface::post(Work work) {
    // The 0 says only that the work is queued. Whether the handle exists is found out later, on
    // the worker.
    sdkReactor()->post(resip::makeStaticReadCallback(std::move(work)));
    return 0;
}

RecordingManagerInterface::Recorder* RecordingManagerInterface::find(RecorderHandle handle) {
    const auto entry = mRecorders.find(handle);
    return entry == mRecorders.end() ? nullptr : &entry->second;
}

webrtc_recon::EngineInterfaces* RecordingManagerInterface::engine() const {
    return mMedia->getMediaStack()->engine();
}

RecordedCalls* RecordingManagerInterface::calls() const {
    return dynamic_cast<RecordedCalls*>(
        mPhone->getInterfaceByName("SipAVConversationManagerInterface"));
}

int RecordingManagerInterface::setHandler(RecorderHandle recorder, RecordingHandler* handler) {
    return mHandlers.set(recorder, handler);
}

// ---- Recorders

RecorderHandle RecordingManagerInterface::createRecorder(const orv::string& fileName,
                                                         bool separateStreams) {
    // The caller has the handle at once, though its entry is made later on the worker; calls made
    // with it afterwards are posted behind that.
    const RecorderHandle handle = mNext++;
    post([=, this] {
        Recorder& recorder = mRecorders[handle];
        recorder.file = fileName.view();
        recorder.separate = separateStreams;
        // Without an engine or permission this is no failure yet: no event is fired, and a later
        // start or added conversation tries again.
        if (engine() && isAllowed() && !open(handle, recorder)) onStartFailed(handle, recorder);
    });
    return handle;
}

// Makes sure the engine has a recorder for this entry. On failure id stays -1, so the next call
// tries again.
bool RecordingManagerInterface::open(RecorderHandle handle, Recorder& recorder) {
    if (recorder.id >= 0) return true;
    if (!engine()) return false;
    const auto hasItsFiles = [&](const Recorder& other) {
        return other.file == recorder.file && other.separate == recorder.separate;
    };
    // Destroyed recorders still finishing the same files are closed now, before the engine creates
    // those files anew.
    endFinishing(hasItsFiles);
    for (auto& [olderHandle, older] : mRecorders) {  // two would spoil each other's file
        // The loop meets this recorder too, but its id is still -1 and abort() returns at once.
        // The same name with another `separate` setting does not count as the same files.
        if (hasItsFiles(older)) abort(olderHandle, older);
    }
    const int id = engine()->newNumber();
    if (engine()->file->CreateFileRecorder(id, recorder.file, *this, recorder.separate) != 0) {
        return false;
    }
    LOG_AT(Debug, LogSubsystem::MEDIA, "Recorder " << handle << " is the engine's " << id);
    recorder.id = id;
    recorder.error = RecordingStreamError_None;
    // Those that came while the file could not be made.
    for (const unsigned int call : recorder.calls) {
        if (calls()) calls()->addConversationToRecorder(id, call);
    }
    return true;
}

int RecordingManagerInterface::startRecorder(RecorderHandle recorder) {
    // Asked before posting because the return value depends on it. Without permission the caller
    // gets kFailed, yet the start is remembered and made up for in onPermissionGranted().
    const bool allowed = isAllowed();
    post([=, this] {
        Recorder* const found = find(recorder);
        if (found && allowed) return start(recorder, *found);
        if (found) found->startsWhenAllowed = true;
    });
    return allowed ? 0 : kFailed;
}

void RecordingManagerInterface::start(RecorderHandle handle, Recorder& recorder) {
    if (!open(handle, recorder) || engine()->file->StartFileRecorder(recorder.id) != 0) {
        onStartFailed(handle, recorder);
    }
}

int RecordingManagerInterface::stopRecorder(RecorderHandle recorder) {
    return post([=, this] {
        Recorder* const found = find(recorder);
        if (!found) return;
        found->startsWhenAllowed = false;
        if (found->id >= 0) engine()->file->StopFileRecorder(found->id);
    });
}

// Three cases: an unknown handle gets an event with no files, a recorder the engine does not have
// reports at once, and a live one reports only when its files are closed.
int RecordingManagerInterface::destroyRecorder(RecorderHandle recorder) {
    return post([=, this] {
        auto removed = mRecorders.extract(recorder);
        if (!removed) return fireFilenames(recorder, {}, true);
        // Read before the insert below, which leaves `removed` empty.
        const int id = removed.mapped().id;
        if (id < 0) return fireFilenames(recorder, removed.mapped(), true);
        mFinishing.insert(std::move(removed));
        engine()->file->FinishFileRecorder(id);
    });
}

// On a thread of the engine.
void RecordingManagerInterface::OnRecorderFinished(int id) {
    // Looks among destroyed recorders only. Those that onMediaStackStopping() told to finish are
    // closed there and have their id back at -1, so a late call finds nothing.
    post([=, this] { endFinishing([=](const Recorder& recorder) { return recorder.id == id; }); });
}

template <typename Which>
void RecordingManagerInterface::endFinishing(const Which& which) {
    for (auto entry = mFinishing.begin(); entry != mFinishing.end();) {
        auto& [handle, recorder] = *entry;
        if (!which(recorder)) {
            ++entry;
            continue;
        }
        close(recorder);
        fireFilenames(handle, recorder, true);
        entry = mFinishing.erase(entry);
    }
}

void RecordingManagerInterface::close(Recorder& recorder) {
    if (recorder.id < 0) return;
    if (engine()->file->DestroyFileRecorder(recorder.id) != 0) {
        recorder.error = RecordingStreamError_Unknown;
    }
    // The names are asked for once the engine has let go of the recorder but while its id is still
    // known; afterwards fireFilenames() uses this copy.
    recorder.written = engine()->file->GetFileRecorderFileNames(recorder.id);
    recorder.id = -1;
}

// Has to run while the engine still exists, as closing needs it. A second run does nothing, since
// ids are -1 and mFinishing is empty, so Release() can call it whether or not the stack has
// stopped before.
void RecordingManagerInterface::onMediaStackStopping() {
    for (const auto& [handle, recorder] : mRecorders) {  // all at once
        if (recorder.id >= 0) engine()->file->FinishFileRecorder(recorder.id);
    }
    endFinishing([](const Recorder&) { return true; });
    // The entries stay, with their calls, so a later start opens the file again and adds those
    // calls.
    for (auto& [handle, recorder] : mRecorders) abort(handle, recorder);
}

// Erases nothing, so callers may use it while they walk mRecorders.
void RecordingManagerInterface::abort(RecorderHandle handle, Recorder& recorder) {
    if (recorder.id < 0) return;
    close(recorder);
    fireStopped(handle, RecordingStopReason_Unknown);
    fireFilenames(handle, recorder, true);
}

int RecordingManagerInterface::addConversationToRecorder(RecorderHandle recorder,
                                                         unsigned int conversation) {
    return post([=, this] {
        Recorder* const found = find(recorder);
        if (!found) return;
        // Kept before open(), which goes through this set; if open() fails, the call waits here
        // for the next try.
        found->calls.insert(conversation);
        if (found->id < 0) {
            open(recorder, *found);  // adds it
        } else if (calls()) {
            calls()->addConversationToRecorder(found->id, conversation);
        }
    });
}

int RecordingManagerInterface::removeConversationFromRecorder(RecorderHandle recorder,
                                                              unsigned int conversation) {
    return post([=, this] {
        Recorder* const found = find(recorder);
        if (!found) return;
        found->calls.erase(conversation);
        if (found->id >= 0 && calls()) {
            calls()->removeConversationFromRecorder(found->id, conversation);
        }
    });
}

// ---- Permissions

bool RecordingManagerInterface::isAllowed() const {
    if (mPhone->hasPermission(Permission_WriteFiles, "")) return true;
    LOG_AT(Info, LogSubsystem::MEDIA,
           "Cannot open recording output file due to missing permission.");
    mPhone->requestPermissions(0, {Permission_WriteFiles});
    return false;
}

void RecordingManagerInterface::onPermissionGranted(int, Permission permission) {
    if (permission != Permission_WriteFiles) return;
    for (auto& [handle, recorder] : mRecorders) {
        // Clears the mark as it is read, so a second grant does not start the recorder again.
        if (!std::exchange(recorder.startsWhenAllowed, false)) continue;
        LOG_AT(Info, LogSubsystem::MEDIA, "Granted write files permission. Starting recorder.");
        start(handle, recorder);
    }
}

// ---- Events

// On a thread of the engine.
void RecordingManagerInterface::OnRecorderFileEnded(int id) {
    post([=, this] {
        // Only mRecorders is searched. The recorder keeps its id, so it can still be closed in the
        // usual way.
        for (auto& [handle, recorder] : mRecorders) {
            if (recorder.id != id) continue;
            fireStopped(handle, RecordingStopReason_NoSpace);
            return fireFilenames(handle, recorder, true);
        }
    });
}

void RecordingManagerInterface::onStartFailed(RecorderHandle handle, Recorder& recorder) {
    // LastError() has to be read right after the failed call. 10016 gives InvalidPath with
    // BadFile, 10018 gives Permissions with Unknown, and a missing engine counts as 0, which gives
    // Unknown twice.
    const int error = engine() ? engine()->base->LastError() : 0;
    recorder.error = error == kCannotOpen     ? RecordingStreamError_InvalidPath
                     : error == kNoPermission ? RecordingStreamError_Permissions
                                              : RecordingStreamError_Unknown;
    fireStopped(handle,
                error == kCannotOpen ? RecordingStopReason_BadFile : RecordingStopReason_Unknown);
}

void RecordingManagerInterface::fireStopped(RecorderHandle handle, RecordingStopReason reason) {
    fireEvent({}, "RecordingHandler::onRecordingStoppedEx", &RecordingHandler::onRecordingStoppedEx,
              handle, handle, RecordingStoppedEvent{handle, reason});
}

int RecordingManagerInterface::requestRecorderFilenames(RecorderHandle recorder) {
    return post([=, this] {
        const Recorder* const found = find(recorder);
        fireFilenames(recorder, found ? *found : Recorder{}, false);
    });
}

void RecordingManagerInterface::fireFilenames(RecorderHandle handle, const Recorder& recorder,
                                              bool completed) {
    std::vector<std::string> names =
        recorder.id >= 0 ? engine()->file->GetFileRecorderFileNames(recorder.id) : recorder.written;
    if (names.empty() && recorder.error) names.push_back(recorder.file);  // it was never made
    RecorderFilenamesEvent event;
    for (const auto& name : names) {
        RecorderFilenameInfo info;
        info.completed = completed;
        // One name holds both sides. Of two, the first is Local because the event has no files
        // yet, the second Remote, so the order of the engine's names matters.
        info.includedStreams = names.size() == 1         ? RecordingStreams_Both
                               : event.files.size() == 0 ? RecordingStreams_Local
                                                         : RecordingStreams_Remote;
        info.filename = name;
        info.error = recorder.error;
        event.files.push_back(info);
    }
    fireEvent({}, "RecordingHandler::onRecorderFilenames", &RecordingHandler::onRecorderFilenames,
              handle, handle, event);
}

}  // namespace Recording
}  // namespace Orvane
