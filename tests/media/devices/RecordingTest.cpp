/*
 * Records a call and checks the files and events that come of it. RecordedPhone sets up two
 * streams that send to each other over local sockets: stream 0 is the call to record, with a 1000
 * Hz microphone, and stream 1 answers with a 700 Hz file, so a pitch tells which side a recording
 * holds. It is also the recording handler and adds what it is told to heard, in order. Tests start
 * recorders with record, wait with hears or drive, and then read the files.
 */
#include <orvane/RecordingEventManager.h>
#include <sys/resource.h>

#include "Pitch.h"
#include "TestMedia.h"
#include "media/devices/RecordedCalls.h"
#include "media/engine/TestFolder.h"
#include "media/engine/VoEFile.h"
#include "media/sdp/SdpCodec.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/RtpStreamImpl.h"
#include "media/stack/SocketFlow.h"

namespace Orvane::Recording {
namespace {

using webrtc::TestFolder;
using webrtc_recon::SocketFlow;

constexpr double kOurVoice = 1000;
constexpr double kTheirVoice = 700;

/// A phone that whistles, with one call: to a second stream of its own, which plays a file.
class RecordedPhone final : public Media::TestMedia,
                            public RecordingHandler,
                            public PhoneModule,
                            public RecordedCalls {
public:
    RecordedPhone() : TestMedia(Media::AudioLayers_Dummy, PhoneInternal::create(0)) {
        // The tone stands in for the microphone. It is set while the dummy layer is in use, before
        // updateMediaSettings switches to the file layer.
        dynamic_cast<Media::AudioExt*>(audio)->setAudioDeviceFile(folder.tone(kOurVoice).c_str(),
                                                                  "");
        settings.audioLayer = Media::AudioLayers_File;
        media->updateMediaSettings(settings);
        const std::string theirs = folder.tone(kTheirVoice);
        onWorker([&](auto& stack) {
            // Under this name the object receives the recording manager's wishes about calls, and
            // answers them with a stream of its own instead of a SIP call.
            PhoneInterface::from(phone)->registerInterface("SipAVConversationManagerInterface",
                                                           this);
            recon::SdpCodecs codecs;
            stack.getCodecFactory()->getSdpCodecs(true, false, false, codecs);
            const std::shared_ptr<SocketFlow> flows[] = {SocketFlow::create(),
                                                         SocketFlow::create()};
            for (int i : {0, 1}) {
                flows[i]->talkTo(flows[1 - i]->port);
                streams[i] = stack.createRtpStream(-1, 0, flows[i], nullptr);
                streams[i]->startRtpReceive(codecs, {});
                streams[i]->startRtpSend("127.0.0.1", flows[1 - i]->port, codecs, codecs, {}, {});
            }
            // Stream 1 sends this file in place of the microphone, or both directions would be
            // 1000 Hz.
            EXPECT_EQ(streams[1]->playFile(theirs, true), 0);
        });
    }
    ~RecordedPhone() override {
        // The streams go first, because hangUp needs the worker of a phone that is still there.
        // The phone is then released here and not in the base destructor, while the handlers and
        // the folder still exist.
        hangUp();
        release();
    }

    void hangUp() {
        onWorker([&](auto&) {
            for (auto& stream : streams) stream.reset();
        });
    }

    // Returns a recorder that has been started. A zero from startRecorder does not mean that the
    // file is open: a missing folder shows later, as a stopped event. The handler is set first, so
    // that such an early end is heard. The conversation number is arbitrary, as
    // addConversationToRecorder ignores it.
    RecorderHandle record(const std::string& file, bool separate) {
        const RecorderHandle recorder = recordings->createRecorder(file.c_str(), separate);
        recordings->setHandler(recorder, this);
        recordings->addConversationToRecorder(recorder, 1);
        EXPECT_EQ(recordings->startRecorder(recorder), 0);
        return recorder;
    }

    const TestFolder folder;
    std::shared_ptr<recon::RtpStream> streams[2];
    RecordingManager* const recordings = RecordingManager::getInterface(phone);

private:
    int onRecordingStopped(const RecordingStoppedEvent& event) override {
        heard +=
            "stopped:" + std::to_string(event.recorder) + '/' + std::to_string(event.reason) + ' ';
        return 0;
    }
    // Writes the recorder, then for each file its name, ! if it is complete or ? if not, and the
    // sides in it: 1 is ours, 2 theirs, 3 both. So files:1/both.wav?3 is a mix that is still being
    // written. The space at the end lets a test rule out that "lost" follows.
    int onRecorderFilenames(RecorderHandle recorder, const RecorderFilenamesEvent& event) override {
        heard += "files:" + std::to_string(recorder);
        for (const auto& file : event.files) {
            const std::filesystem::path path(std::string(file.filename.view()));
            heard += '/' + path.filename().string() + (file.completed ? "!" : "?") +
                     std::to_string(file.includedStreams);
            if (file.error == RecordingStreamError_Unknown) heard += "lost";
        }
        heard += ' ';
        return 0;
    }
    void addConversationToRecorder(int recorder, unsigned int) override {
        // One channel gives both sides: stream 0 speaks at 1000 Hz and hears 700 Hz.
        auto& stream = dynamic_cast<webrtc_recon::RtpStreamImpl&>(*streams[0]);
        EXPECT_EQ(static_cast<Media::MediaManagerInterface*>(media)
                      ->getMediaStack()
                      ->engine()
                      ->file->AddChannelToFileRecorder(recorder, stream.channel()),
                  0);
    }
    void removeConversationFromRecorder(int, unsigned int) override {}
    void Release() override {}
};

bool hasPitch(const std::string& file, double hertz) {
    // Looks at the last 8000 samples, half a second at 16'000, when the call has had time to
    // start. A file with no more than that fails.
    const auto sound = TestFolder::read(file);
    return sound.size() > 8000 && resip::pitch(std::span(sound).last(8000), 16'000, hertz) > .08;
}

TEST(Recording, HasBothSides) {
    RecordedPhone phone, other;  // on one engine, and both count their recorders from 1
    auto* const events = RecordingEventManager::getInterface(phone.recordings);
    EventQueueRegistration queue;
    events->registerEventQueue(queue, {EventType_RecordingStopped});

    const std::string both = phone.folder / "both.wav", apart = phone.folder / "v1.0/call";
    // The dot is in the folder's name and the file has no extension, so _local and _remote must go
    // to the very end of the path.
    std::filesystem::create_directories(phone.folder / "v1.0");
    const RecorderHandle first = phone.record(both, false), second = phone.record(apart, true);
    EXPECT_EQ(other.record(other.folder / "other.wav", false), first);
    phone.drive([end = std::chrono::steady_clock::now() + std::chrono::milliseconds(1200)] {
        return std::chrono::steady_clock::now() > end;
    });
    phone.recordings->requestRecorderFilenames(first);
    EXPECT_TRUE(phone.hears("files:1/both.wav?3 ")) << phone.heard;
    phone.recordings->destroyRecorder(first);
    EXPECT_TRUE(phone.hears("files:1/both.wav!3 ")) << phone.heard;
    phone.recordings->destroyRecorder(second);
    EXPECT_TRUE(phone.hears("files:2/call_local!1/call_remote!2 ")) << phone.heard;
    // A recorder that is destroyed reports its files, but no stop.
    EXPECT_EQ(phone.heard.find("stopped:"), std::string::npos) << phone.heard;

    const auto forOthers = std::filesystem::perms::group_all | std::filesystem::perms::others_all;
    EXPECT_EQ(std::filesystem::status(both).permissions() & forOthers,
              std::filesystem::perms::none);
    for (const double hertz : {kOurVoice, kTheirVoice}) {
        EXPECT_TRUE(hasPitch(both, hertz));
        EXPECT_EQ(hasPitch(apart + "_local", hertz), hertz == kOurVoice);
        EXPECT_EQ(hasPitch(apart + "_remote", hertz), hertz == kTheirVoice);
    }

    // The other phone's recording ends with its media, in order.
    other.hangUp();
    other.settings.streamType = 1;
    other.media->updateMediaSettings(other.settings);
    EXPECT_TRUE(other.hears("stopped:1/0 files:1/other.wav!3 ")) << other.heard;
    EXPECT_TRUE(hasPitch(other.folder / "other.wav", kTheirVoice));
    // The queue belongs to the first phone's recordings, so the other phone's stop must not turn
    // up in it.
    EXPECT_FALSE(events->hasPendingEvents(queue.queueId));
}

TEST(Recording, TellsOnceWhyItEnded) {
    RecordedPhone phone;
    auto* const events = RecordingEventManager::getInterface(phone.recordings);
    EventQueueRegistration queue;
    events->registerEventQueue(queue, {EventType_RecordingStopped});

    // No file may grow beyond this: as good as a full disk.
    rlimit usual{};
    ::getrlimit(RLIMIT_FSIZE, &usual);
    // Only the soft limit is lowered; the hard one stays, so the usual limit can be set again
    // below.
    const rlimit limit{20'000, usual.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &limit);
    phone.record(phone.folder / "full.wav", false);
    EXPECT_TRUE(phone.hears("stopped:1/1 files:1/full.wav!3 ")) << phone.heard;
    ::setrlimit(RLIMIT_FSIZE, &usual);
    orv::vector<RecorderSnapshot> snapshots;
    // The queue gets the stop as well as the handler, and a single snapshot shows that it was told
    // once.
    EXPECT_EQ(events->getEvents(queue.queueId, 0, snapshots, 1000), 0);
    ASSERT_EQ(snapshots.size(), 1u);
    EXPECT_EQ(snapshots[0].stoppedEvent.reason, RecordingStopReason_NoSpace);

    const RecorderHandle lost = phone.recordings->createRecorder("/no/such/folder/x.wav", false);
    phone.recordings->setHandler(lost, &phone);
    phone.recordings->startRecorder(lost);
    EXPECT_TRUE(phone.hears("stopped:2/2 ")) << phone.heard;
    phone.recordings->destroyRecorder(lost);
    EXPECT_TRUE(phone.hears("files:2/x.wav!3 ")) << phone.heard;

    // A deleted file is noticed within a second, or at the end.
    phone.record(phone.folder / "deleted.wav", false);
    const RecorderHandle brief = phone.record(phone.folder / "brief.wav", false);
    phone.recordings->requestRecorderFilenames(brief);
    EXPECT_TRUE(phone.hears("files:4/brief.wav?3 ")) << phone.heard;
    std::filesystem::remove(phone.folder / "deleted.wav");
    std::filesystem::remove(phone.folder / "brief.wav");
    phone.recordings->destroyRecorder(brief);
    // Destroying the recorder brings out that its file is missing. The other one is left alone and
    // has to notice by itself, which ends it with reason 1.
    EXPECT_TRUE(phone.hears("files:4/brief.wav!3lost ")) << phone.heard;
    EXPECT_TRUE(phone.hears("stopped:3/1 files:3/deleted.wav!3 ")) << phone.heard;
}

TEST(Recording, KeepsItsCallsUntilItsFolderIsThere) {
    RecordedPhone phone;
    const std::string late = phone.folder / "late/call.wav";
    const RecorderHandle recorder = phone.record(late, false);
    EXPECT_TRUE(phone.hears("stopped:1/2 ")) << phone.heard;
    std::filesystem::create_directory(phone.folder / "late");
    // Nothing adds the conversation again, so the sound in the file proves that the recorder kept
    // it over the failed start.
    phone.recordings->startRecorder(recorder);
    phone.drive([end = std::chrono::steady_clock::now() + std::chrono::milliseconds(1200)] {
        return std::chrono::steady_clock::now() > end;
    });
    phone.recordings->destroyRecorder(recorder);
    EXPECT_TRUE(phone.hears("files:1/call.wav!3 ")) << phone.heard;
    EXPECT_TRUE(hasPitch(late, kTheirVoice));
}

TEST(Recording, TakesTheFileOfAnother) {
    RecordedPhone phone;
    const std::string file = phone.folder / "call.wav";
    // The first recorder is stopped but not destroyed, so it still exists when the second one
    // takes its path.
    phone.recordings->stopRecorder(phone.record(file, false));
    const RecorderHandle second = phone.record(file, false);
    phone.record(file, true);  // has others: "call_local.wav"
    EXPECT_TRUE(phone.hears("stopped:1/0 files:1/call.wav!3 ")) << phone.heard;
    phone.drive([end = std::chrono::steady_clock::now() + std::chrono::milliseconds(1200)] {
        return std::chrono::steady_clock::now() > end;
    });
    phone.recordings->destroyRecorder(second);
    EXPECT_TRUE(phone.hears("files:2/call.wav!3 ")) << phone.heard;
    phone.recordings->destroyRecorder(1);
    // The two reports stand side by side: destroying the stopped recorder names its file again but
    // tells no second stop. The pitch then shows that what the second one wrote is still there.
    EXPECT_TRUE(phone.hears("files:2/call.wav!3 files:1/call.wav!3 ")) << phone.heard;
    EXPECT_TRUE(hasPitch(file, kTheirVoice));
}

}  // namespace
}  // namespace Orvane::Recording
