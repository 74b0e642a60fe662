/*
 * Turns application calls into work for the phone's reactor: a call copies its arguments into a
 * closure, and the closure later drives AudioImpl, the codec list or the media stack. A returned 0
 * therefore says that the work was queued, not that it succeeded; out-of-range arguments that are
 * checked here fail at once instead. Results travel the other way as handler events, and queries
 * and sounds can also be answered at a completion URI. A sound joins both directions: play() hands
 * out the handle and counts the sound, and fireSoundEnded() takes it off the count and settles its
 * URI.
 */
#include "AudioInterface.h"

#include <orvane/CompletionQueue.h>
#include <orvane/Result.h>

#include "base/json/WriteMember.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/codecs/G729CodecImpl.h"
#include "media/codecs/OpusCodecImpl.h"
#include "media/engine/VoEConference.h"
#include "media/stack/MediaStackImpl.h"

namespace Orvane {

namespace Json {
// Used when an event that holds a role is written as JSON for a completion URI.
template <>
void Write(CommandWriter& writer, const Media::AudioDeviceRole& role) {
    // The role's value is the index, so the names must stay in the enum's order, and a new role
    // needs its name here before it may be written.
    static constexpr const char* kNames[] = {
        "AudioDeviceRole_None", "AudioDeviceRole_Headset", "AudioDeviceRole_SpeakerPhone",
        "AudioDeviceRole_Ringing", "AudioDeviceRole_Bluetooth"};
    writer.String(kNames[role]);
}
// Two-way choice: whatever is not the capture type is written as render.
template <>
void Write(CommandWriter& writer, const Media::AudioDeviceType& type) {
    writer.String(type == Media::MediaDeviceType_Capture ? "MediaDeviceType_Capture"
                                                         : "MediaDeviceType_Render");
}
}  // namespace Json

namespace Media {
namespace {

// DSCP is a six-bit field of the IP header, so 2^6 - 1 = 63 is the largest value that fits.
constexpr unsigned int kHighestDscp = 63;
// RTP has seven bits for the payload type, which gives 2^7 - 1 = 127.
constexpr unsigned int kHighestPayloadType = 127;

// The text that a completion URI receives for an event. The overload of Json::Write for T decides
// its form.
template <typename T>
orv::string json(const T& value) {
    std::string text;
    Json::CommandWriter writer(text);
    Json::Write(writer, value);
    return text;
}

/// Telephone events are no codec to choose.
bool isListed(const webrtc_recon::ZmsiCodec& codec) {
    return !codec.is("telephone-event");
}

// Name and sampling rate together make the id, so one name at two rates gives two codecs. A codec
// "opus" at 48000 Hz gets audioId("opus48000"). Applications store these ids, so a change to this
// text would orphan what they have saved.
unsigned int codecId(const webrtc_recon::ZmsiCodec& codec) {
    return audioId(codec.name().toLower() + resip::Data(codec.codec.plfreq));
}

// Calls change for the listed codecs with this id. An id that matches none changes nothing and
// reports nothing. Telephone events are passed over even if their id is given, which is why their
// payload type has a setter of its own. Runs on the worker, where the list is also read.
template <typename Change>
void changeCodec(const webrtc_recon::MediaStackImpl& stack, unsigned int id, Change change) {
    for (const auto& codec : stack.codecs().audioCodecs()) {
        if (isListed(*codec) && codecId(*codec) == id) change(*codec);
    }
}

/// Each argument after its label.
template <typename T, typename... Rest>
void writeArguments(std::ostream& out, const char* separator, const char* label, const T& value,
                    const Rest&... rest) {
    // Takes one label and one value per round and recurses on the rest. The first separator is a
    // blank and later ones are commas: "codecId: ", 7, "payloadType: ", 96 gives " codecId: 7,
    // payloadType: 96". A label without a value does not compile.
    out << separator << label;
    writeForLog(out, value);
    if constexpr (sizeof...(rest) > 0) writeArguments(out, ", ", rest...);
}

/// 0, what such a call returns.
template <typename... Args>
int logCall(const char* call, const Args&... args) {
    // Asked first, so that no argument is formatted while debug logging is off.
    if (resip::Log::isOn(resip::Log::Debug, LogSubsystem::MEDIA)) {
        resip::LogLine line(resip::Log::Debug, LogSubsystem::MEDIA, __FILE__, __LINE__);
        line.stream() << "AudioInterface::" << call;
        // writeArguments needs at least a label and a value, so a call without arguments must skip
        // it at compile time.
        if constexpr (sizeof...(args) > 0) writeArguments(line.stream(), " ", args...);
    }
    return 0;
}

// Finds or creates the phone's one module under the name "AudioInterface" and returns it as the
// wanted base. Audio, AndroidAudio and IOSAudio of one phone are thus the same object, sharing
// handler, sounds and devices.
template <typename Face>
Face* audioInterface(MediaManager* manager) {
    auto* const media = dynamic_cast<MediaManagerInterface*>(manager);
    // Also covers a null manager, since dynamic_cast of a null pointer is null.
    if (!media) return nullptr;
    return PhoneInterface::getOrCreateModule<AudioInterface>(media->phone(), "AudioInterface",
                                                             media);
}

}  // namespace

Audio* Audio::getInterface(MediaManager* manager) {
    return audioInterface<Audio>(manager);
}
AndroidAudio* AndroidAudio::getInterface(MediaManager* manager) {
    return audioInterface<AndroidAudio>(manager);
}
IOSAudio* IOSAudio::getInterface(MediaManager* manager) {
    return audioInterface<IOSAudio>(manager);
}
// Null for any manager, so a caller has to test the pointer before using it.
AudioExt* AudioExt::getInterface(MediaManager*) {
    return nullptr;
}

// Work runs on the phone's SDK reactor, while events leave through the media manager's callback
// queue. mImpl receives this object as its AudioEvents and reports back through the fire methods.
AudioInterface::AudioInterface(PhoneInterface* phone, MediaManagerInterface* media)
    : EventHandler(phone->getSdkReactor(), media->callbackFifo(), false, LogSubsystem::MEDIA),
      mMedia(media),
      mImpl(*media, *this) {}

// Atomic and static because phones may ask from different threads and still must not share a
// handle. The value before the increment is returned: first 5000, then 5001.
unsigned int AudioInterface::newSoundHandle() {
    static std::atomic<unsigned int> next{5000};
    return next++;
}

// Hands the work to the reactor and returns at once. The work outlives the caller's stack frame,
// so it must own what it uses; the closures here capture by copy for that reason.
template <typename Work>
int AudioInterface::post(Work work) {
    phone()->getSdkReactor()->post(resip::makeStaticReadCallback(std::move(work)));
    return 0;
}

// The arguments are references to the caller's values and are used for the log line only, before
// this returns. What the work needs must be in its capture as well.
template <typename Work, typename... Args>
int AudioInterface::post(const char* call, Work work, const Args&... args) {
    logCall(call, args...);
    return post(std::move(work));
}

// ---- Events

int AudioInterface::setHandler(AudioHandler* handler) {
    return mHandler.set(handler);
}

// The name must begin with "on": the log line drops these two letters, so "onAudioStreamStarted"
// is logged as "fireAudioStreamStarted", while fireEvent gets the full name. The empty first
// argument stands for the null handle, as audio events belong to no single call.
template <typename Member, typename Event>
void AudioInterface::fire(const char* name, Member member, const Event& event) {
    const char* const what = name + std::strlen("on");
    LOG_AT(Debug, LogSubsystem::MEDIA, "fire" << what << " args " << event);
    fireEvent({}, name, member, event);
}

void AudioInterface::fireAudioDeviceListUpdated(const AudioDeviceListUpdatedEvent& event) {
    fire("onAudioDeviceListUpdated", &AudioHandler::onAudioDeviceListUpdated, event);
}
void AudioInterface::fireAudioStreamStarted(const AudioStreamStartedEvent& event) {
    fire("onAudioStreamStarted", &AudioHandler::onAudioStreamStarted, event);
}
void AudioInterface::fireAudioStreamStopped(const AudioStreamStoppedEvent& event) {
    fire("onAudioStreamStopped", &AudioHandler::onAudioStreamStopped, event);
}
void AudioInterface::fireSystemAudioServiceError(const SystemAudioServiceErrorEvent& event) {
    fire("onSystemAudioServiceError", &AudioHandler::onSystemAudioServiceError, event);
}
// Goes straight to fireEvent rather than through fire(), so a level change writes no "fire" line
// into the log.
void AudioInterface::fireAudioDeviceLevelChange(const AudioDeviceLevelChangeEvent& event) {
    fireEvent({}, "onAudioDeviceLevelChange", &AudioHandler::onAudioDeviceLevelChange, event);
}

// Must come exactly once for a handle from play(), or mSoundsPlaying drifts and isPlayingSound()
// stays wrong. The handler is served first, then the completion URI.
void AudioInterface::fireSoundEnded(unsigned int soundHandle, bool complete) {
    // Lowered before the event goes out, so a handler that hears it at once and asks
    // isPlayingSound() no longer finds this sound counted.
    --mSoundsPlaying;
    if (complete) {
        fire("onPlaySoundComplete", &AudioHandler::onPlaySoundComplete, soundHandle);
    } else {
        fire("onPlaySoundFailure", &AudioHandler::onPlaySoundFailure, soundHandle);
    }
    // Takes the entry out of the map while reading it, so a URI is answered at most once and
    // nothing is left behind. Sounds played without a URI have no entry and end here.
    const auto uri = mSoundUris.extract(soundHandle);
    if (uri.empty()) return;
    if (complete) {
        // The parameter hides the method of the same name, hence this->. For handle 5003 the
        // result is {"soundClip":5003}.
        this->complete(uri.mapped(), 0, "", "{\"soundClip\":" + std::to_string(soundHandle) + "}");
    } else {
        this->complete(uri.mapped(), kFailed, "playSound failed", "");
    }
}

// Success is status 0 with a result and an empty error; failure is kFailed with an error and an
// empty result. The queue is looked up by name on each call, so it may be registered after this
// module was made. Without one, the answer is dropped with a warning.
void AudioInterface::complete(const orv::string& uri, int status, const orv::string& error,
                              const orv::string& result) {
    auto* const queue =
        dynamic_cast<CompletionQueue*>(phone()->getInterfaceByName("CompletionQueueImpl"));
    if (queue) return queue->completeWebhook(uri, status, error, result);
    LOG_AT(Warning, LogSubsystem::MEDIA, "Completion URI " << uri << " is not registered");
}

// An empty event means that the media have not started: the handler then hears nothing, and only a
// URI learns of the failure. A query without a URI can therefore stay unanswered.
template <typename Event, typename Member>
void AudioInterface::answer(const orv::string& uri, const std::optional<Event>& event,
                            const char* name, Member member) {
    if (event) fire(name, member, *event);
    if (uri.empty()) return;
    if (event) {
        complete(uri, 0, "", json(*event));
    } else {
        complete(uri, kFailed, "The media have not been started", "");
    }
}

// ---- Devices

int AudioInterface::queryDeviceList() {
    return queryDeviceList("");
}
int AudioInterface::queryDeviceList(const orv::string& completionUri) {
    // The list is read when the work runs, so it reflects device changes posted earlier, not the
    // state at the time of the call.
    return post("queryDeviceList", [=, this] {
        answer(completionUri, mImpl.deviceList(), "onAudioDeviceListUpdated",
               &AudioHandler::onAudioDeviceListUpdated);
    });
}

// The role is logged and goes no further: there is one capture device for all roles.
int AudioInterface::setCaptureDevice(unsigned int deviceId, AudioDeviceRole role) {
    LOG_AT(Info, LogSubsystem::MEDIA,
           "AudioInterface::setCaptureDevice " << deviceId << ", " << role);
    return post([=, this] { mImpl.setCaptureDevice(deviceId); });
}

// Unlike the capture device, this choice depends on the role, so calls and ringing, for example,
// can use different devices.
int AudioInterface::setRenderDevice(unsigned int deviceId, AudioDeviceRole role) {
    LOG_AT(Info, LogSubsystem::MEDIA,
           "AudioInterface::setRenderDevice " << deviceId << ", " << role);
    return post([=, this] { mImpl.setRenderDevice(deviceId, role); });
}

// ---- Sounds

unsigned int AudioInterface::playSound(AudioDeviceRole role, const orv::string& resourceUri,
                                       bool repeat, const orv::string& completionUri) {
    // -1 marks a sound for which the caller named no audio usage.
    return play(role, -1, resourceUri, repeat, completionUri);
}
unsigned int AudioInterface::playSound(AudioDeviceRole role, const orv::string& resourceUri,
                                       bool repeat) {
    return play(role, -1, resourceUri, repeat, "");
}
unsigned int AudioInterface::playSound(AudioDeviceRole role, int audioUsage,
                                       const orv::string& resourceUri, bool repeat) {
    return play(role, audioUsage, resourceUri, repeat, "");
}

// The common path of the playSound overloads. The handle is made on the caller's thread because it
// has to be returned before the worker has seen the sound. A sound that cannot play still gets a
// handle, and its failure arrives later as an event.
unsigned int AudioInterface::play(AudioDeviceRole role, int usage, const orv::string& resource,
                                  bool repeat, const orv::string& uri) {
    const unsigned int handle = newSoundHandle();
    // Counted before posting, so isPlayingSound() is true as soon as the caller has its handle,
    // and the worker cannot count the sound down first.
    ++mSoundsPlaying;
    post(
        "playSound",
        [=, this] {
            // Stored before playSound, which may end the sound at once; fireSoundEnded would then
            // find no URI and leave it unanswered.
            if (!uri.empty()) mSoundUris[handle] = uri;
            mImpl.playSound(handle, role, usage, resource.view(), repeat);
        },
        "role: ", role, "audioUsage: ", usage, "resourceUri: ", resource, "repeat: ", repeat,
        "returned handle: ", handle);
    return handle;
}

// Stopping ends the sound as complete, so the application hears onPlaySoundComplete, not
// onPlaySoundFailure.
int AudioInterface::stopPlaySound(unsigned int soundHandle) {
    return post(
        "stopPlaySound", [=, this] { mImpl.stopPlaySound(soundHandle); }, "sound:", soundHandle);
}

// ---- Codecs

std::optional<AudioCodecListUpdatedEvent> AudioInterface::codecList() const {
    AudioCodecListUpdatedEvent event;
    // The list comes from the codec factory and needs no engine, so this always yields a value.
    // The optional is there to fit answer(), which treats an empty one as failure.
    for (const auto& codec : stack().codecs().audioCodecs()) {
        if (!isListed(*codec)) continue;
        AudioCodecInfo info;
        info.codecName = codec->facts.displayName;
        // The same function that changeCodec compares with, so an id from this event can be handed
        // back to the codec setters.
        info.id = codecId(*codec);
        info.enabled = codec->enabled;
        info.samplingRate = static_cast<std::uint32_t>(codec->codec.plfreq);
        info.minBandwidth = static_cast<std::uint32_t>(codec->facts.minBitrate);
        info.maxBandwidth = static_cast<std::uint32_t>(codec->facts.maxBitrate);
        info.priority = codec->priority;
        info.payloadType = static_cast<std::uint32_t>(codec->codec.pltype);
        event.codecInfo.push_back(info);
    }
    return event;
}

int AudioInterface::queryCodecList() {
    return queryCodecList("");
}
int AudioInterface::queryCodecList(const orv::string& completionUri) {
    return post("queryCodecList", [=, this] {
        answer(completionUri, codecList(), "onAudioCodecListUpdated",
               &AudioHandler::onAudioCodecListUpdated);
    });
}

// The parameter hides the function codecId in here; the comparison with it happens inside
// changeCodec. The inner lambda may capture by reference because changeCodec calls it before
// returning.
int AudioInterface::setCodecEnabled(unsigned int codecId, bool enabled) {
    return post(
        "setCodecEnabled",
        [=, this] { changeCodec(stack(), codecId, [&](auto& codec) { codec.enabled = enabled; }); },
        "codecId: ", codecId, "enabled: ", enabled);
}

int AudioInterface::setCodecPriority(unsigned int codecId, unsigned int priority) {
    return post(
        "setCodecPriority",
        [=, this] {
            changeCodec(stack(), codecId, [&](auto& codec) { codec.priority = priority; });
        },
        "codecId: ", codecId, "priority: ", priority);
}

int AudioInterface::setCodecPayloadType(unsigned int codecId, unsigned int payloadType) {
    // Checked on the caller's thread, so the failure is returned directly and nothing is logged or
    // posted: 127 passes, 128 does not.
    if (payloadType > kHighestPayloadType) return kFailed;
    return post(
        "setCodecPayloadType",
        [=, this] {
            changeCodec(stack(), codecId,
                        [&](auto& codec) { codec.codec.pltype = static_cast<int>(payloadType); });
        },
        "codecId: ", codecId, "payloadType: ", payloadType);
}

int AudioInterface::setTelephoneEventPayloadType(unsigned int payloadType) {
    if (payloadType > kHighestPayloadType) return kFailed;
    return post(
        "setTelephoneEventPayloadType",
        [=, this] {
            // Looked up by name, since changeCodec skips this entry. If the factory has no such
            // codec, the call has no effect.
            const auto codec = stack().codecs().getAudioCodecByName("telephone-event", -1);
            if (codec) codec->codec.pltype = static_cast<int>(payloadType);
        },
        "payloadType: ", payloadType);
}

// The closure holds its own copy of config, so the caller may change or drop its object right
// after the call.
int AudioInterface::setCodecConfig(const OpusConfig& config) {
    return post(
        "setCodecConfig",
        [=, this] {
            const auto codec = stack().codecs().getAudioCodecByName("opus", -1);
            // Null both when the codec is absent and when the entry is of another class; the
            // settings are then dropped, although the caller has already received 0.
            if (auto* opus = dynamic_cast<webrtc_recon::OpusCodecImpl*>(codec.get())) {
                opus->configure(config.complexity, config.application, config.enableDtx,
                                config.bitrate);
            }
        },
        "config: ", config);
}

int AudioInterface::setCodecConfig(const G729Config& config) {
    return post(
        "setCodecConfig",
        [=, this] {
            const auto codec = stack().codecs().getAudioCodecByName("G729", -1);
            // The same guard as for Opus: no G729 entry of this class, no change.
            if (auto* g729 = dynamic_cast<webrtc_recon::G729CodecImpl*>(codec.get())) {
                g729->configure(config.useAnnexB, config.useRFC7261);
            }
        },
        "config: ", config);
}

// ---- Volumes

int AudioInterface::setMicMute(bool enabled) {
    // The microphone's mute goes to the stack directly, whereas the speaker's goes through
    // AudioImpl, which keeps it for the next start of the media.
    return post(
        "setMicMute",
        [=, this] {
            LOG_AT(Info, LogSubsystem::MEDIA, "AudioImpl::setMicMute(" << enabled << ")");
            stack().setMicMute(enabled);
        },
        "enabled: ", enabled);
}
int AudioInterface::setSpeakerMute(bool enabled) {
    return post(
        "setSpeakerMute", [=, this] { mImpl.setSpeakerMute(enabled); }, "enabled: ", enabled);
}
// The level is passed on as given. A 0 from here says nothing about whether the level was in
// range.
int AudioInterface::setMicVolume(unsigned int level) {
    return post(
        "setMicVolume", [=, this] { mImpl.setMicVolume(level); }, "level: ", level);
}
int AudioInterface::setMicSoftwareVolume(bool enabled, unsigned int level) {
    return post(
        "setMicSoftwareVolume", [=, this] { mImpl.setMicSoftwareVolume(enabled, level); },
        "enabled: ", enabled, "level: ", level);
}
int AudioInterface::setSpeakerVolume(unsigned int level) {
    return post(
        "setSpeakerVolume", [=, this] { mImpl.setSpeakerVolume(level); }, "level: ", level);
}

int AudioInterface::queryDeviceVolume() {
    return queryDeviceVolume("");
}
// Before the media have started there is no volume to report, so a URI receives kFailed and the
// handler no event.
int AudioInterface::queryDeviceVolume(const orv::string& completionUri) {
    return post("queryDeviceVolume", [=, this] {
        answer(completionUri, mImpl.deviceVolume(), "onAudioDeviceVolume",
               &AudioHandler::onAudioDeviceVolume);
    });
}

// ---- Processing

int AudioInterface::setEchoCancellationMode(AudioDeviceRole role, EchoCancellationMode mode) {
    return post(
        "setEchoCancellationMode",
        [=, this] {
            LOG_AT(Info, LogSubsystem::MEDIA,
                   "setEchoCancellationMode(" << role << ", " << mode << ")");
            // The mode's enum type picks the overload of choose(), here the one for echo
            // cancellation. The role is only logged: the mode applies to the stack's processing as
            // a whole.
            stack().changeProcessing([&](auto& processing) { processing.choose(mode); });
        },
        "role: ", role, "mode: ", mode);
}

int AudioInterface::setNoiseSuppressionMode(AudioDeviceRole role, NoiseSuppressionMode mode) {
    return post(
        "setNoiseSuppressionMode",
        [=, this] {
            LOG_AT(Info, LogSubsystem::MEDIA,
                   "setNoiseSuppressionMode(" << role << ", " << mode << ")");
            // Here the type of mode picks the overload for noise suppression; the role again
            // selects nothing.
            stack().changeProcessing([&](auto& processing) { processing.choose(mode); });
        },
        "role: ", role, "mode: ", mode);
}

int AudioInterface::setVadMode(AudioDeviceRole role, VadMode mode) {
    if (mode < VadMode_None || mode > VadMode_AggressiveHigh) return kFailed;
    // The stack takes a switch and an aggressiveness counted from 0, so the mode is shifted down
    // by one: value 3 gives (true, 2). For VadMode_None the switch is off, and max keeps the
    // second number from going below 0.
    return post(
        "setVadMode",
        [=, this] { stack().setVadSettings(mode != VadMode_None, std::max(mode - 1, 0)); },
        "role: ", role, "mode: ", mode);
}

int AudioInterface::setGainSettings(const GainSettings& settings) {
    constexpr int kOff = 0, kOn = 3;
    return post(
        "setGainSettings",
        [=, this] {
            // Of the settings only the receiving side's mode has an effect. Mode 3 turns the boost
            // on and 0 turns it off; another value, such as 1, leaves it as it was, and the call
            // still returns 0.
            const int mode = settings.rxConfig.mode;
            if (mode == kOff || mode == kOn) stack().setRxGainBoost(mode == kOn);
        },
        "settings: ", settings);
}

int AudioInterface::setMicAGCEnabled(bool enabled) {
    return post(
        "setMicAGCEnabled",
        [=, this] {
            stack().changeProcessing([&](auto& processing) { processing.setMicAgc(enabled); });
        },
        "enabled: ", enabled);
}

int AudioInterface::setHardwareEchoCancellationEnabled(bool enabled) {
    return post(
        "setHardwareEchoCancellationEnabled",
        [=, this] {
            stack().changeProcessing(
                [&](auto& processing) { processing.useHardwareEchoCancellation(enabled); });
        },
        "enabled: ", enabled);
}

int AudioInterface::setHardwareNoiseSuppressionEnabled(bool enabled) {
    return post(
        "setHardwareNoiseSuppressionEnabled",
        [=, this] {
            stack().changeProcessing(
                [&](auto& processing) { processing.useHardwareNoiseSuppression(enabled); });
        },
        "enabled: ", enabled);
}

// Goes through AudioImpl, which remembers the choice, and not to the stack like the hardware
// switches above.
int AudioInterface::setLowLatencyPlayoutEnabled(bool enabled) {
    return post(
        "setLowLatencyPlayoutEnabled", [=, this] { mImpl.setLowLatencyPlayout(enabled); },
        "enabled: ", enabled);
}

int AudioInterface::setAudioDscp(unsigned int mediaDscp) {
    // 63 is accepted; 64 would need a seventh bit and fails before anything is posted.
    if (mediaDscp > kHighestDscp) return kFailed;
    return post(
        "setAudioDscp", [=, this] { stack().config().mediaDscp = static_cast<int>(mediaDscp); },
        "mediaDscp: ", mediaDscp);
}

int AudioInterface::setUseQosFastlane(bool useQosFastlane, bool markPackets) {
    return post(
        "setUseQosFastlane",
        [=, this] {
            stack().config().audioQosFastlane = useQosFastlane;
            // Marking depends on Fastlane: (true, true) turns both on, while (false, true) leaves
            // both off.
            stack().config().audioQosFastlaneMarking = useQosFastlane && markPackets;
        },
        "useQosFastlane: ", useQosFastlane);
}

// ---- Levels and streams

int AudioInterface::startMonitoringCaptureDeviceLevels(unsigned int deviceId) {
    return post(
        "startMonitoringCaptureDeviceLevels",
        [=, this] { mImpl.startMonitoringCaptureDeviceLevels(deviceId); }, "deviceId: ", deviceId);
}
int AudioInterface::stopMonitoringCaptureDeviceLevels() {
    return post("stopMonitoringCaptureDeviceLevels",
                [this] { mImpl.stopMonitoringCaptureDeviceLevels(); });
}
int AudioInterface::startMonitoringRenderDeviceLevels(unsigned int deviceId,
                                                      const orv::string& resourceUri) {
    // The closure copies the string, and the view is taken from that copy when the work runs, so
    // it stays valid for the whole call.
    return post(
        "startMonitoringRenderDeviceLevels",
        [=, this] { mImpl.startMonitoringRenderDeviceLevels(deviceId, resourceUri.view()); },
        "deviceId: ", deviceId, "resourceUri: ", resourceUri);
}
int AudioInterface::stopMonitoringRenderDeviceLevels() {
    return post("stopMonitoringRenderDeviceLevels",
                [this] { mImpl.stopMonitoringRenderDeviceLevels(); });
}

// Logs inside the work, so the line appears in the order in which the worker acts.
int AudioInterface::connectAudioStreams(int recvStreamId, int sendStreamId) {
    return post([=, this] {
        LOG_AT(Debug, LogSubsystem::MEDIA,
               "AudioImpl::connectAudioStreams(): recvStreamId: "
                   << recvStreamId << " sendStreamId: " << sendStreamId);
        // There is an engine only while the media are started. Without one the connection is not
        // remembered for later, and the caller has received 0 all the same.
        if (auto* engine = stack().engine()) {
            engine->conference->AddToPassthruConference(recvStreamId, sendStreamId);
        }
    });
}

// Expects the pair in the same order as connectAudioStreams: receiving stream first, then sending
// stream.
int AudioInterface::disconnectAudioStreams(int recvStreamId, int sendStreamId) {
    return post([=, this] {
        LOG_AT(Debug, LogSubsystem::MEDIA,
               "AudioImpl::disconnectAudioStreams(): recvStreamId: "
                   << recvStreamId << " sendStreamId: " << sendStreamId);
        if (auto* engine = stack().engine()) {
            engine->conference->RemoveFromPassthruConference(recvStreamId, sendStreamId);
        }
    });
}

int AudioInterface::setAudioDeviceFile(const orv::string& inputAudiofileNameUtf8,
                                       const orv::string& outputAudiofileNameUtf8) {
    return post(
        "setAudioDeviceFile",
        [=, this] {
            // The pointers lead into the closure's own strings, which live until the work has run.
            stack().setAudioDeviceFile(inputAudiofileNameUtf8.c_str(),
                                       outputAudiofileNameUtf8.c_str());
        },
        "inputAudiofileNameUtf8: ", inputAudiofileNameUtf8,
        "outputAudiofileNameUtf8: ", outputAudiofileNameUtf8);
}

// ---- What this platform does not have

int AudioInterface::setHardwareAutomaticGainControlEnabled(bool enabled) {
    // Returns 0 like a call that worked, so applications shared between platforms need no special
    // case.
    return logCall("setHardwareAutomaticGainControlEnabled", "enabled: ", enabled);
}
int AudioInterface::setLowLatencyAudioTrackEnabled(bool enabled) {
    return logCall("setLowLatencyAudioTrackEnabled", "enabled: ", enabled);
}
// Differs from its neighbours: it reports kFailed, so the caller can tell that the source was not
// changed.
int AudioInterface::setAudioSource(int audioSource) {
    LOG_AT(Debug, LogSubsystem::MEDIA,
           "AudioInterface::setAudioSource audioSource: " << audioSource);
    return kFailed;
}
int AudioInterface::activatePlayAndRecordMode(bool activate) {
    return logCall("activatePlayAndRecordMode", "activate: ", activate);
}
int AudioInterface::setAudioSessionActivated(bool activated) {
    return logCall("setAudioSessionActivated", "activated: ", activated);
}
int AudioInterface::setAudioInterruptionsHandlingEnabled(bool enabled) {
    return logCall("setAudioInterruptionsHandlingEnabled", "enabled: ", enabled);
}
int AudioInterface::setAVFAudioEnabled(bool enabled) {
    return logCall("setAVFAudioEnabled", "enabled: ", enabled);
}

}  // namespace Media
}  // namespace Orvane
