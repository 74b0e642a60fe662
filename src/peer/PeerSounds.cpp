/*
 * Plays tones, silence, files and sequences to the peer and reports how each one ends. play checks
 * a request and keeps it in mSounds; begin starts it at once if its medium is usable, otherwise
 * onUsable does so later. An end comes from a timer, from the engine's file observer or from stop,
 * and goes through complete; errors go through fail. Both take the sound out of mSounds before
 * they send their event. The map has no lock, so the engine's file callback posts to the reactor
 * instead of touching it.
 */
#include "PeerSounds.h"

#include "media/devices/SoundResource.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MoHSequenceCtl.h"

namespace Orvane {
namespace PeerConnection {
namespace {

using Media::SoundSourceType;
using webrtc_recon::MoHSequenceCtl;

// Stands in for the length of a tone whose URI gives none above zero: such a tone ends after 160 +
// 50 = 210 ms.
constexpr int kShortestToneMs = 160;
constexpr int kDrainMs = 50;  // what is still on its way to the peer

// The resource must begin with "seq:", which its source type has to ensure first. The view points
// into the resource and must not outlive it.
std::string_view sequenceOf(std::string_view resource) {
    return resource.substr(std::string_view("seq:").size());
}

/// 0 when an element has no length, or is none.
int lengthOf(std::string_view sequence) {
    // The parser's result is checked against a count of the non-empty pieces between semicolons.
    // "a;;b" has two, so any other number of parsed elements means that some piece was not
    // understood, and the length is unknown.
    const auto elements = MoHSequenceCtl::parse(sequence);
    std::size_t words = 0;
    for (std::size_t at = 0; at < sequence.size();) {
        // Without another semicolon, find gives npos; min turns that into the end of the text, and
        // the loop stops after this piece.
        const auto end = std::min(sequence.find(';', at), sequence.size());
        if (end != at) ++words;
        at = end + 1;
    }
    if (words != elements.size()) return 0;
    int ms = 0;
    for (const auto& element : elements) {
        // Only a silence may last 0 ms. Any other element without a length makes the whole sum
        // meaningless.
        if (element.ms == 0 && element.kind != MoHSequenceCtl::Element::Kind::Silence) return 0;
        ms += element.ms;
    }
    return ms;
}

}  // namespace

// Events and media table are held by reference, so both must outlive this object.
PeerSounds::PeerSounds(PeerEvents& events, PeerConnectionHandle connection, const MediaTable& media,
                       std::shared_ptr<webrtc_recon::MediaStackImpl> stack)
    : mEvents(events), mConnection(connection), mMedia(media), mStack(std::move(stack)) {}

PeerSounds::~PeerSounds() {
    // Also takes this object off the engine's list of file observers, which would otherwise keep a
    // dangling reference.
    for (auto& [handle, sound] : mSounds) silence(sound);
}

// ---- Beginning

void PeerSounds::play(PlaySoundHandle handle, const orv::string& resource, bool repeat) {
    Sound sound;
    // Nothing is in mSounds yet, so fail finds no entry and only logs and sends the failure event.
    if (const char* const why = prepare(sound, resource, repeat)) return fail(handle, why);
    // Read before the move below, which leaves sound without its contents.
    const bool isUsable = mMedia.at(sound.medium).isUsable;
    mSounds.emplace(handle, std::move(sound));
    if (isUsable) begin(handle);
}

const char* PeerSounds::prepare(Sound& sound, const orv::string& resource, bool repeat) const {
    if (resource.empty()) return "resource URI is empty";
    // Takes the first audio entry in the table's order, even if a later one is already usable.
    const auto audio = std::find_if(mMedia.begin(), mMedia.end(), [](const auto& entry) {
        return entry.second.info.mediaType == MediaType_Audio;
    });
    if (audio == mMedia.end()) return "no audio media stream is configured";
    const auto stream = audio->second.stream.lock();
    if (!stream) return "audio stream is not available";
    if (stream->channel() < 0) return "audio channel is invalid";
    sound.resource = std::string(resource);
    sound.repeat = repeat;
    sound.medium = audio->first;
    sound.stream = stream;

    switch (Media::getSoundSourceType(sound.resource)) {
        case SoundSourceType::Tone:
            if (!Media::parseToneUri(sound.resource)) return "tone URI is invalid";
            return repeat ? "repeat=true is not supported for tone URIs" : nullptr;
        case SoundSourceType::Silence:
            // Silence has no length of its own and runs until it is stopped, so a request to play
            // it once could never complete.
            return repeat ? nullptr : "silence requires repeat=true";
        case SoundSourceType::File:
            return nullptr;
        case SoundSourceType::Sequence:
            // A sequence played once is ended by a timer, which needs its length. A repeated one
            // gets no timer, so an unknown length does not matter.
            return repeat || lengthOf(sequenceOf(sound.resource)) > 0
                       ? nullptr
                       : "sequence URI duration could not be determined";
        default:
            return "unsupported resource URI scheme";
    }
}

void PeerSounds::begin(PlaySoundHandle handle) {
    Sound& sound = mSounds.at(handle);
    // fail destroys the entry that sound refers to, so nothing may use it afterwards.
    if (const char* const why = start(handle, sound)) return fail(handle, why);
    // Set only once the start has worked: silence stops the stream only for sounds marked as
    // playing.
    sound.isPlaying = true;
    mEvents.fire("PeerConnectionHandler::onPlaySoundStarted",
                 &PeerConnectionHandler::onPlaySoundStarted, mConnection, handle);
}

const char* PeerSounds::start(PlaySoundHandle handle, Sound& sound) {
    const auto stream = sound.stream.lock();
    if (!stream) return "audio stream is not available";
    switch (Media::getSoundSourceType(sound.resource)) {
        case SoundSourceType::Tone: {
            // Dereferenced without a check because prepare has already parsed the same text with
            // success.
            const auto tone = *Media::parseToneUri(sound.resource);
            LOG_AT(Info, LogSubsystem::PEERCONNECTION,
                   "play tone toneId=" << tone.event << " durationMs=" << tone.ms
                                       << " attenuationDb=" << tone.attenuationDb);
            stream->playTelephoneEvent(tone.event, false, true, true, tone.ms, tone.attenuationDb);
            endAfter(tone.ms > 0 ? tone.ms : kShortestToneMs, handle, sound);
            return nullptr;
        }
        case SoundSourceType::Silence:
            LOG_AT(Info, LogSubsystem::PEERCONNECTION, "play silence");
            stream->playTone(0, 0);
            return nullptr;
        case SoundSourceType::File:
            return startFile(sound, *stream);
        // Only sequences get here, since prepare turns down unknown schemes.
        default: {
            const auto sequence = sequenceOf(sound.resource);
            LOG_AT(Info, LogSubsystem::PEERCONNECTION, "seq is: " << sequence);
            stream->playSeq(sequence, sound.repeat);
            if (!sound.repeat) endAfter(lengthOf(sequence), handle, sound);
            return nullptr;
        }
    }
}

const char* PeerSounds::startFile(Sound& sound, webrtc_recon::RtpStreamImpl& stream) {
    const int channel = stream.channel();
    const auto file = Media::soundFile(sound.resource);
    LOG_AT(Info, LogSubsystem::PEERCONNECTION, "playFile path: " << file);
    // The engine reports a file's end by channel alone, so two files on one channel could not be
    // told apart. The new sound still has fileChannel -1 and does not find itself.
    for (const auto& [handle, other] : mSounds) {
        if (other.fileChannel == channel) {
            return "concurrent file playback not supported on this audio channel";
        }
    }
    const auto* const engine = mStack->engine();
    if (!engine) return "failed to obtain VoEFile interface";
    // Registered before playback starts, so that the end of even a very short file is noticed.
    if (engine->file->RegisterFileEventObserver(channel, *this) != 0) {
        return "failed to register local file event observer";
    }
    // Set before playFile, so that if playback fails, silence knows which channel to deregister.
    sound.fileChannel = channel;
    return stream.playFile(file, sound.repeat) == 0 ? nullptr : "failed to start file playback";
}

// ---- Ending

void PeerSounds::endAfter(int ms, PlaySoundHandle handle, Sound& sound) {
    // The timer lives in the sound and goes away with it. The handle travels as the user pointer,
    // and onTimer turns it back.
    sound.end = std::make_unique<resip::DeadlineTimer>(mEvents.sdkReactor());
    sound.end->expires_from_now(static_cast<std::uint32_t>(ms + kDrainMs));
    sound.end->async_wait(this, 0, reinterpret_cast<void*>(std::uintptr_t{handle}));
}

void PeerSounds::onTimer(unsigned short, void* handle) {
    onEnd(static_cast<PlaySoundHandle>(reinterpret_cast<std::uintptr_t>(handle)));
}

void PeerSounds::OnLocallyPlayingFileFinished(int channel) {
    // Moves the work to the reactor that mSounds belongs to. The weak pointer lets this object be
    // destroyed before the posted call runs.
    mEvents.sdkReactor()->post(resip::makeStaticReadCallback([weak = weak_from_this(), channel] {
        const auto self = weak.lock();
        if (!self) return;
        for (const auto& [handle, sound] : self->mSounds) {
            // Must return right away: onEnd erases the entry this loop stands on.
            if (sound.fileChannel == channel) return self->onEnd(handle);
        }
    }));
}

void PeerSounds::onEnd(PlaySoundHandle handle) {
    // The stream has finished by itself. Cleared so that silence skips the stop calls, which name
    // no sound and could hit another one on the same stream.
    mSounds.at(handle).isPlaying = false;
    complete(handle);
}

void PeerSounds::silence(Sound& sound) {
    const auto* const engine = mStack->engine();
    // Goes by the stored channel, not the stream, so it works after the stream is gone and also
    // when registration succeeded but playback did not.
    if (sound.fileChannel >= 0 && engine) {
        engine->file->DeRegisterFileEventObserver(sound.fileChannel);
    }
    sound.fileChannel = -1;
    const auto stream = sound.stream.lock();
    if (!stream || !sound.isPlaying) return;
    switch (Media::getSoundSourceType(sound.resource)) {
        case SoundSourceType::File:
            return stream->stopFile();
        case SoundSourceType::Sequence:
            return stream->stopSeq();
        default:
            return stream->stopTone();
    }
}

void PeerSounds::complete(PlaySoundHandle handle) {
    auto sound = mSounds.extract(handle);
    // An unknown handle, or one that has already ended, sends no event, so a sound completes at
    // most once. One still waiting to start does complete here.
    if (sound.empty()) return;
    silence(sound.mapped());
    mEvents.fire("PeerConnectionHandler::onPlaySoundComplete",
                 &PeerConnectionHandler::onPlaySoundComplete, mConnection, handle);
}

void PeerSounds::fail(PlaySoundHandle handle, const char* why) {
    // Unlike complete, this reports even without an entry, because play can fail before it stores
    // one.
    auto sound = mSounds.extract(handle);
    if (!sound.empty()) silence(sound.mapped());
    LOG_AT(Err, LogSubsystem::PEERCONNECTION, "playSound - " << why << ", pc: " << mConnection);
    mEvents.fire("PeerConnectionHandler::onPlaySoundFailure",
                 &PeerConnectionHandler::onPlaySoundFailure, mConnection,
                 PlaySoundFailureEvent{handle, why});
}

// ---- News of the streams

void PeerSounds::onUsable(MediaStreamHandle medium) {
    // Handles are collected first, because begin may fail and erase its entry while the map is
    // being walked.
    std::vector<PlaySoundHandle> waiting;
    for (const auto& [handle, sound] : mSounds) {
        if (sound.medium == medium && !sound.isPlaying) waiting.push_back(handle);
    }
    for (const PlaySoundHandle handle : waiting) begin(handle);
}

void PeerSounds::onFailed(MediaStreamHandle medium, const char* why) {
    failAll(why, [medium](const Sound& sound) { return sound.medium == medium; });
}

void PeerSounds::onStreams() {
    const auto isLost = [](const Sound& sound) { return sound.stream.expired(); };
    // The order decides the reason given: sounds whose medium already has a new stream are failed
    // first, and the second pass takes what is left. The table must be up to date before this call
    // and still hold each lost sound's medium.
    failAll("audio channel remapped during renegotiation", [&](const Sound& sound) {
        return isLost(sound) && !mMedia.at(sound.medium).stream.expired();
    });
    failAll("audio stream is not available", isLost);
}

void PeerSounds::failAll(const char* why, const std::function<bool(const Sound&)>& matches) {
    // Collected first, since fail erases from the map.
    std::vector<PlaySoundHandle> lost;
    for (const auto& [handle, sound] : mSounds) {
        if (matches(sound)) lost.push_back(handle);
    }
    for (const PlaySoundHandle handle : lost) fail(handle, why);
}

}  // namespace PeerConnection
}  // namespace Orvane
