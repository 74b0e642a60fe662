/*
 * Keeps what belongs to a call's sound apart from the stream that carries it, so that it can be
 * put on another stream later. Recorders, the device delay and the current sound are stored first,
 * and reach the engine only while there is a stream with a channel; `follow` hands them to a new
 * one. The sound is a closure that can start on whatever stream it is given, and its time runs
 * from the moment a stream sends. `end` takes everything off again and needs the stream to be
 * still set for that.
 */
#include "CallStreams.h"

#include "base/Clock.h"
#include "base/LogSubsystem.h"
#include "media/devices/SoundResource.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoEDtmf.h"
#include "media/engine/VoEFile.h"
#include "media/engine/file/WavReader.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MoHSequenceCtl.h"
#include "reactor/Reactor.h"

namespace Orvane {
namespace SipConversation {
namespace {

using webrtc_recon::RtpStreamImpl;

constexpr int kWhistleHz = 1000;
constexpr int kDigitMs = 200;
constexpr int kAttenuationDb = 10;

}  // namespace

CallStreams::~CallStreams() {
    end();
    // `end` has only told the sounds to stop. One may still be in use by then, so this blocks
    // until the last is free.
    for (const auto& sound : mApplicationSounds) sound->waitUntilUnused();
}

std::shared_ptr<RtpStreamImpl> CallStreams::audio() const {
    auto stream = mAudio.lock();
    // A stream that still exists but has no channel counts as none, so callers need not check the
    // channel themselves.
    return stream && stream->channel() >= 0 ? stream : nullptr;
}

int CallStreams::channel() const {
    const auto stream = audio();
    return stream ? stream->channel() : -1;
}

bool CallStreams::follow(const std::shared_ptr<recon::RtpStream>& stream) {
    const auto audio = std::dynamic_pointer_cast<RtpStreamImpl>(stream);
    if (!audio || audio->mediaType() != 0) return false;
    if (audio == mAudio.lock()) {
        // Nothing is attached twice to the same stream, but it may have begun to send since the
        // last look, and that starts the sound's time.
        noteBegin(*audio);
        return false;
    }
    mAudio = audio;
    audio->setCloseAudioDeviceDelay(mCloseDeviceDelayMs);
    // `addRecorder` inserts into the set that this loop walks. The number is already in it, so the
    // set stays as it is and the iterator valid.
    for (const int recorder : mRecorders) addRecorder(recorder);
    // The sound starts from its beginning on the new stream, but its end time stays. If 10 s of
    // sound were first sent at 5 s, the end is 15 s: a move at 12 s starts it again, one at 16 s
    // does not.
    const bool isOver = mSoundEndsMs && resip::Clock::monoMs() >= *mSoundEndsMs;
    if (mSound && !isOver) mSound(*audio);
    noteBegin(*audio);
    return true;
}

resip::Data CallStreams::end() {
    // Sound and recorders go before `mAudio` is reset, because both are taken off by way of its
    // stream.
    stopSound();
    // Walks a copy, since `removeRecorder` erases from the set.
    for (const int recorder : std::set(mRecorders)) removeRecorder(recorder);
    // Not by `audio()`: a stream that has lost its channel still has its report to give.
    const auto stream = mAudio.lock();
    mAudio.reset();
    if (!stream) return {};
    stream->setErrorCallback(nullptr);
    stream->endVQmonCalls();
    return stream->getVQmonSessionReport();
}

// ---- Recorders

void CallStreams::addRecorder(int recorder) {
    mRecorders.insert(recorder);
    if (channel() < 0 || !mStack->engine()) return;  // it hears the stream to come
    mStack->engine()->file->AddChannelToFileRecorder(recorder, channel());
}

void CallStreams::removeRecorder(int recorder) {
    // The erasing comes first, so that a recorder removed while there is no channel does not
    // return with the next stream.
    if (!mRecorders.erase(recorder) || channel() < 0 || !mStack->engine()) return;
    mStack->engine()->file->RemoveChannelFromFileRecorder(recorder, channel());
}

void CallStreams::setCloseDeviceDelay(int ms) {
    mCloseDeviceDelayMs = ms;
    if (const auto stream = audio()) stream->setCloseAudioDeviceDelay(ms);
}

// ---- Sounds

bool CallStreams::play(Sound sound, std::uint64_t ms) {
    stopSound();
    mSound = std::move(sound);
    mSoundMs = ms;
    mSoundEndsMs.reset();
    const auto stream = audio();
    // Here true means only that the sound is kept; `follow` starts it.
    if (!stream) return true;
    noteBegin(*stream);
    return mSound(*stream);
}

void CallStreams::noteBegin(const RtpStreamImpl& stream) {
    // The end is set once, by the first stream found sending; later streams do not prolong the
    // sound.
    if (mSound && !mSoundEndsMs && stream.isSending()) {
        mSoundEndsMs = resip::Clock::monoMs() + mSoundMs;
    }
}

bool CallStreams::playSound(const orv::string& resource, bool repeat) {
    LOG_AT(Debug, LogSubsystem::SIP_CALL, "playSound invoke media stack api: " << resource);
    switch (Media::getSoundSourceType(resource.view())) {
        case Media::SoundSourceType::Tone:
            return play([](RtpStreamImpl& stream) {
                stream.playTone(kWhistleHz, kWhistleHz, kAttenuationDb);
                return true;
            });
        case Media::SoundSourceType::Silence:
            return play([](RtpStreamImpl& stream) {
                stream.playTone(0, 0, kAttenuationDb);
                return true;
            });
        case Media::SoundSourceType::File: {
            const resip::Data file = Media::soundFile(resource.view());
            // Opened to learn the length and whether it can be read. A failure returns before
            // `play`, so the sound before it goes on.
            const auto wav = webrtc::WavReader::open(file.toString());
            if (!wav) return false;
            return play([file, repeat](
                            RtpStreamImpl& stream) { return stream.playFile(file, repeat) == 0; },
                        repeat ? kEndless : wav->lengthMs());
        }
        case Media::SoundSourceType::Sequence: {
            // Without a colon `find` gives npos, and npos + 1 is 0, so the whole text is taken as
            // the sequence.
            const resip::Data sequence(resource.view().substr(resource.view().find(':') + 1));
            const auto elements = webrtc_recon::MoHSequenceCtl::parse(sequence);
            if (elements.empty()) return false;
            std::uint64_t ms = 0;
            // The length of one round: elements of 400 and 200 ms make 600.
            for (const auto& element : elements) ms += static_cast<std::uint64_t>(element.ms);
            return play(
                [sequence, repeat](RtpStreamImpl& stream) {
                    stream.playSeq(sequence, repeat);
                    return true;
                },
                repeat ? kEndless : ms);
        }
        case Media::SoundSourceType::Other:
            break;
    }
    return false;
}

void CallStreams::playStream(PlaySoundStream* stream) {
    LOG_AT(Debug, LogSubsystem::SIP_CALL, "playSoundStream invoke media stack api");
    stopSound();
    if (!stream) return;
    const auto& sounds = applicationSounds();
    // The same object may have been stopped just now and still be in use; its former wrapper then
    // goes to the new one. The iterator has to be read before `push_back`, which can invalidate
    // it.
    const auto former = std::find_if(sounds.begin(), sounds.end(),
                                     [&](const auto& sound) { return sound->isOf(stream); });
    const auto source =
        std::make_shared<ApplicationSound>(stream, former == sounds.end() ? nullptr : *former);
    play([source](RtpStreamImpl& audio) { return audio.playFileStream(source) == 0; });
    mApplicationSounds.push_back(source);
}

const std::vector<std::shared_ptr<ApplicationSound>>& CallStreams::applicationSounds() {
    std::erase_if(mApplicationSounds, [](const auto& sound) { return !sound->isInUse(); });
    return mApplicationSounds;
}

void CallStreams::stopSound() {
    if (!std::exchange(mSound, nullptr)) return;
    for (const auto& sound : applicationSounds()) sound->stop();
    const auto stream = audio();
    if (!stream) return;
    LOG_AT(Debug, LogSubsystem::SIP_CALL, "stopPlaySound invoke media stack api");
    // Which kind of sound was playing is not recorded, so all three are stopped.
    stream->stopFile();
    stream->stopTone();
    stream->stopSeq();
}

void CallStreams::playDigit(int event, bool asRtpEvent, bool asSound, bool locally) {
    const auto stream = audio();
    if (!stream) return;
    stream->playTelephoneEvent(event, locally, asSound, asRtpEvent, kDigitMs, kAttenuationDb);
}

void CallStreams::playDigitHere(int event) {
    constexpr int kUntilSilentMs = 250;
    webrtc_recon::EngineInterfaces* const engine = mStack->engine();
    if (!engine) return;
    // One that plays, so that the sound device runs.
    const int player = engine->base->CreateChannel();
    if (player < 0) return;
    engine->base->StartPlayout(player);
    engine->dtmf->PlayDtmfTone(event, kDigitMs, kAttenuationDb);
    // Holds the stack and not this object, as the call may be gone when the timer fires. The
    // channel number means something only to the engine that gave it, hence the comparison.
    const auto end = [stack = mStack, engine, player] {
        if (stack->engine() == engine) engine->base->DeleteChannel(player);
    };
    mStack->worker().postMS(resip::makeStaticReadCallback(end), kUntilSilentMs);
}

}  // namespace SipConversation
}  // namespace Orvane
