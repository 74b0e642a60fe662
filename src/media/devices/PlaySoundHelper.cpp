/*
 * Plays one tone or file on an engine of its own and reports when the sound has run out. start()
 * builds the engine, picks the device, opens a channel and then takes the tone or the file path. A
 * tone's end is reckoned with a timer, a file's comes as a call from the engine, and both go
 * through the same short drain wait before the owner's callback runs. A repeating tone sets no
 * timer, so nothing is reported for it.
 */
#include "PlaySoundHelper.h"

#include "SoundResource.h"
#include "base/LogSubsystem.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoEDtmf.h"

namespace Orvane {
namespace Media {

namespace {

/// What the device still has to play when the engine has given it everything.
constexpr int kDrainMs = 100;

bool fail(const std::string& why) {
    LOG_AT(Err, LogSubsystem::MEDIA, "playSound - " << why);
    return false;
}

}  // namespace

PlaySoundHelper::PlaySoundHelper(resip::Reactor& worker, std::function<void()> onEnd)
    : mWorker(worker), mOnEnd(std::move(onEnd)), mEndTimer(&worker) {}

PlaySoundHelper::~PlaySoundHelper() = default;  // the engine ends its channel

bool PlaySoundHelper::start(const webrtc_recon::EngineInterfaces::Options& options,
                            const resip::Data& resource, int device, bool repeat) {
    LOG_AT(Info, LogSubsystem::MEDIA, "playSound - " << resource);
    if (resource.empty()) return fail("resourceUri empty");
    mEngine = webrtc_recon::EngineInterfaces::own(options);
    if (!mEngine) return fail("could not create PlaySoundDevice");
    // Only a device chosen by its index has to be accepted. With -1 a refusal is passed over, and
    // the count of speakers below decides.
    if (mEngine->hardware->SetPlayoutDevice(device) != 0 && device >= 0) {
        return fail("unable to SetPlayoutDevice(..) with idx " + std::to_string(device));
    }
    int speakers = 0;
    mEngine->hardware->GetNumOfPlayoutDevices(speakers);
    // One that repeats goes on until it is stopped, and may meet a speaker by then.
    if (speakers == 0 && !repeat) return fail("there is no speaker");
    mChannel = mEngine->base->CreateChannel();
    if (mChannel < 0) return fail("could not CreateChannel");
    if (mEngine->base->StartPlayout(mChannel) != 0) return fail("could not StartPlayout");

    if (getSoundSourceType(resource) == SoundSourceType::Tone) return playTone(resource, repeat);
    mEngine->file->RegisterFileEventObserver(mChannel, *this);
    const std::string file = soundFile(resource).toString();
    return mEngine->file->StartPlayingFileLocally(mChannel, file, repeat) == 0 ||
           fail("could not StartPlayingFileLocally");
}

bool PlaySoundHelper::playTone(const resip::Data& resource, bool repeat) {
    const auto tone = parseToneUri(resource);
    if (!tone) return fail("invalid tone URI");
    if (repeat) {
        return mEngine->dtmf->StartPlayingDtmfTone(tone->event, tone->attenuationDb) == 0 ||
               fail("could not StartPlayingDtmfTone");
    }
    if (mEngine->dtmf->PlayDtmfTone(tone->event, tone->ms, tone->attenuationDb) != 0) {
        return fail("could not PlayDtmfTone");
    }
    wait(ToneIsOver, tone->ms);
    return true;
}

void PlaySoundHelper::wait(Due due, int ms) {
    mEndTimer.expires_from_now(static_cast<std::uint32_t>(ms));
    mEndTimer.async_wait(this, due, nullptr);
}

// Needs the engine that start() makes, as mEngine is null before.
void PlaySoundHelper::moveTo(int device) {
    mEngine->hardware->SetPlayoutDevice(device);
}

void PlaySoundHelper::onTimer(unsigned short due, void*) {
    // A tone of 200 ms is looked at after 200 ms. If the engine still has 60 ms of it, the timer
    // runs 60 ms more, then kDrainMs, and only then is the end reported.
    if (due == ToneIsOver) {  // unless the speaker had to wake up first
        const int restMs = mEngine->dtmf->RemainingDtmfToneMs();
        return restMs > 0 ? wait(ToneIsOver, restMs) : wait(DeviceHasPlayedAll, kDrainMs);
    }
    const auto onEnd = mOnEnd;  // which may delete this
    onEnd();
}

void PlaySoundHelper::OnLocallyPlayingFileFinished(int) {
    // The timer is left to the worker. The helper may be gone when the work runs, hence the weak
    // pointer. A shared_ptr must own the helper: without one, lock() gives null and the end of a
    // file goes unreported.
    mWorker.post(resip::makeStaticReadCallback([weak = weak_from_this()] {
        const auto self = weak.lock();
        if (!self) return;
        LOG_AT(Info, LogSubsystem::MEDIA, "PlaySoundHelper::onLocallyPlayingFileFinishedImpl");
        self->wait(DeviceHasPlayedAll, kDrainMs);
    }));
}

}  // namespace Media
}  // namespace Orvane
