/*
 * Starts and ends the media of one phone over an engine that may be shared, makes its streams and
 * hands the application's choices on to them. Streams can be created only between initialize() and
 * shutdown(). The choices live in members with or without an engine: initialize() puts the sound
 * processing into the engine, and a new audio stream takes the stream settings when it is created.
 * Streams are held weakly, so their users decide how long they live, while voice channels are held
 * strongly and can still be ended here once their streams are gone.
 */
#include "MediaStackImpl.h"

#include <algorithm>

#include "AudioRtpStream.h"
#include "EngineInterfaces.h"
#include "MixerImpl.h"
#include "StreamLog.h"
#include "VideoRtpStream.h"
#include "VoiceChannel.h"
#include "base/Log.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/transport/ReactorFactory.h"

namespace webrtc_recon {

// The mixer gets this object while the members declared after it, the engine among them, do not
// exist yet. Its constructor may keep the reference but must not call back through it.
MediaStackImpl::MediaStackImpl(resip::Reactor& worker, resip::ReactorFactory& transports)
    : mWorker(worker),
      mTransports(transports),
      mCodecs(std::make_shared<CodecFactoryImpl>()),
      mMixer(std::make_shared<MixerImpl>(*this)) {
    mTransports.addRef();
}

MediaStackImpl::~MediaStackImpl() {
    // Before release(), so that the streams end while the transports are still held.
    shutdown();
    mTransports.release();
}

bool MediaStackImpl::initialize() {
    if (mEngine) return true;
    mEngine = EngineInterfaces::shared({.layer = mConfig.audioLayer,
                                        .encoderThreads = mConfig.numAudioEncoderThreads,
                                        .inputFile = mInputFile,
                                        .outputFile = mOutputFile});
    if (!mEngine) return false;
    // The exchange marks the shared engine, so only the first phone with audio output sets the
    // defaults; a later one would overwrite what others have changed since. With the output
    // disabled the mark is not touched and the defaults are left to the next phone.
    if (!mConfig.audioOutputDisabled && !std::exchange(mEngine->cleansMicrophone, true)) {
        LOG_AT(Info, kStreamLog,
               "Setting audio processing defaults: SetNsStatus(true, NsModerateSuppression)");
        AudioProcessing::defaults().applyTo(*mEngine->audioProcessing);
    }
    // After the defaults, so that what changeProcessing() has collected has the last word.
    mProcessing.applyTo(*mEngine->audioProcessing);
    return true;
}

// The order counts: streams end while their channels and the engine still exist, then the
// channels, and the engine goes last. Without an engine there is nothing to do, so the destructor
// may follow an explicit call.
void MediaStackImpl::shutdown() {
    if (!mEngine) return;
    forEachStream([](AudioRtpStream& stream) {
        stream.setCloseAudioDeviceDelay(0);
        stream.shutdown(false);
    });
    // The list is already empty when the first channel ends, so nothing that this sets off can
    // find a half-ended channel in it.
    for (const auto& channel : std::exchange(mChannels, {})) channel->end(false);
    for (const auto& weak : std::exchange(mVideoStreams, {})) {
        if (const auto stream = weak.lock()) stream->shutdown(false);
    }
    mMixer->forgetEngine();
    mEngine.reset();
}

bool MediaStackImpl::canUse(webrtc::AudioLayer layer) const {
    return EngineInterfaces::isFree(layer, mEngine);
}

std::shared_ptr<recon::RtpStream> MediaStackImpl::createRtpStream(
    int mixId, int mediaType, std::shared_ptr<flowmanager::Flow> rtp,
    std::shared_ptr<flowmanager::Flow> rtcp) {
    if (!mEngine || !rtp) return nullptr;
    // Only 1 makes video; other types go on as audio.
    if (mediaType == 1) return createVideoStream(mixId, std::move(rtp), std::move(rtcp));
    const auto channel =
        std::make_shared<VoiceChannel>(*mEngine, mWorker, std::move(rtp), std::move(rtcp));
    // A negative number means that there is no usable channel.
    if (channel->number() < 0) return nullptr;
    LOG_AT(Debug, kStreamLog,
           "RtpStreamImpl::internalInit() - created channel " << channel->number());
    auto stream = std::make_shared<AudioRtpStream>(*this, channel, mixId);
    // The setters reach only streams in mStreams, so without this a new stream would miss a mute
    // that was set before it.
    stream->applySettings();

    // Both lists are tidied only here, when an audio stream is added. A channel whose stream is
    // gone stays until its number turns negative.
    std::erase_if(mStreams, [](const auto& weak) { return weak.expired(); });
    std::erase_if(mChannels, [](const auto& ended) { return ended->number() < 0; });
    mStreams.push_back(stream);
    mChannels.push_back(channel);
    return stream;
}

// The caller has checked that there is an engine.
std::shared_ptr<recon::RtpStream> MediaStackImpl::createVideoStream(
    int mixId, std::shared_ptr<flowmanager::Flow> rtp, std::shared_ptr<flowmanager::Flow> rtcp) {
    const auto stream = std::make_shared<VideoRtpStream>(*this, mEngine->video(), mixId,
                                                         std::move(rtp), std::move(rtcp));
    std::erase_if(mVideoStreams, [](const auto& weak) { return weak.expired(); });
    mVideoStreams.push_back(stream);
    return stream;
}

std::shared_ptr<recon::Mixer> MediaStackImpl::getMixer() {
    return mMixer;
}
std::shared_ptr<recon::CodecFactory> MediaStackImpl::getCodecFactory() {
    return mCodecs;
}

// Counts audio streams alone; one that is still held but has no channel any more is left out.
int MediaStackImpl::numActiveRtpStreams() const {
    return static_cast<int>(std::count_if(mStreams.begin(), mStreams.end(), [](const auto& weak) {
        const auto stream = weak.lock();
        return stream && stream->channel() >= 0;
    }));
}

void MediaStackImpl::forEachStream(const std::function<void(AudioRtpStream&)>& call) {
    // Runs over a copy, since a call may lead to a new stream and so change mStreams. The lock
    // keeps each stream alive during its call.
    for (const auto& weak : std::vector(mStreams)) {
        if (const auto stream = weak.lock()) call(*stream);
    }
}

void MediaStackImpl::applySettings() {
    forEachStream([](AudioRtpStream& stream) { stream.applySettings(); });
}

void MediaStackImpl::setMicMute(bool muted) {
    mSettings.micMuted = muted;
    applySettings();
}

void MediaStackImpl::setMoHEnabled(bool enabled) {
    mSettings.musicOnHold = enabled;
    applySettings();
}

void MediaStackImpl::setRxGainBoost(bool on) {
    mSettings.rxGainBoost = on;
    applySettings();
}

// Does not call applySettings() as the setters above do, because streams take these values when
// they start.
void MediaStackImpl::setVadSettings(bool enabled, int mode) {
    mSettings.vadEnabled = enabled;
    mSettings.vadMode = mode;
}

// Only initialize() reads these names, so a running engine goes on with the files it has.
void MediaStackImpl::setAudioDeviceFile(const std::string& input, const std::string& output) {
    mInputFile = input;
    mOutputFile = output;
}

// The change goes into the phone's own copy first and so outlasts the engine; the whole set is
// then applied again, not just the difference.
void MediaStackImpl::changeProcessing(const std::function<void(AudioProcessing&)>& change) {
    change(mProcessing);
    if (mEngine) mProcessing.applyTo(*mEngine->audioProcessing);
}

}  // namespace webrtc_recon
