// What an audio stream plays to its peer and to the application.
#include "AudioRtpStream.h"
#include "EngineInterfaces.h"
#include "MediaStackImpl.h"
#include "MoHSequenceCtl.h"
#include "StreamLog.h"
#include "VoiceChannel.h"
#include "media/engine/VoEDtmf.h"
#include "media/engine/VoEFile.h"

namespace webrtc_recon {
namespace {

constexpr int kUsualDigitMs = 160;
constexpr int kHighestRtpEvent = 15;  // as our session descriptions promise
constexpr int kLowestDynamicType = 96;

}  // namespace

void AudioRtpStream::playTelephoneEvent(int event, bool playLocally, bool allowInband,
                                        bool useRfc2833, int ms, int attenuationDb) {
    if (!mChannel || mSendPaused || (!useRfc2833 && !allowInband)) return;
    webrtc::VoEDtmf& dtmf = *mChannel->engine().dtmf;
    const int channel = mChannel->number();

    const bool asRtpEvent =
        useRfc2833 && mTelephoneEventType >= kLowestDynamicType && event <= kHighestRtpEvent;
    dtmf.SetDtmfFeedbackStatus(playLocally);
    dtmf.SendTelephoneEvent(channel, event, asRtpEvent, ms > 0 ? ms : kUsualDigitMs, attenuationDb);
}

void AudioRtpStream::playTone(int tone1, int tone2, int attenuationDb) {
    if (!mChannel) return;
    LOG_AT(Info, kStreamLog,
           "playTone remotely tone1 = " << tone1 << " tone2 = " << tone2
                                        << " attenuationDb = " << attenuationDb);
    if (mChannel->engine().dtmf->SendDtmfTone(mChannel->number(), tone1, tone2, attenuationDb)) {
        LOG_AT(Info, kStreamLog, "Error playing tone");
    }
}

int AudioRtpStream::startPlayingTone(int event, int attenuationDb) {
    if (!mChannel || mSendPaused) return -1;
    return mChannel->engine().dtmf->StartPlayingDtmfTone(event, attenuationDb);
}

void AudioRtpStream::stopTone() {
    if (!mChannel) return;
    const int channel = mChannel->number();
    webrtc::VoEDtmf& dtmf = *mChannel->engine().dtmf;
    LOG_AT(Info, kStreamLog, "stop playing tone remotely ");
    if (dtmf.StopPlayingDtmfTone() != 0) {
        LOG_AT(Info, kStreamLog, "Error stopping locally played DTMF tone");
    }
    if (dtmf.StopSendingDtmfTone(channel) != 0) {
        LOG_AT(Info, kStreamLog, "Error stopping sent DTMF tone for channel " << channel);
    }
}

int AudioRtpStream::playFile(const resip::Data& path, bool loop) {
    if (!mChannel) return -1;
    stopFile();
    LOG_AT(Info, kStreamLog, "play MoH file");
    const int result = mChannel->engine().file->StartPlayingFileAsMicrophone(
        mChannel->number(), path.toString(), loop, false);
    if (result != 0) {
        LOG_AT(Err, kStreamLog,
               "StartPlayingFileAsMicrophone failed for channel " << mChannel->number());
    }
    return result;
}

int AudioRtpStream::playFileStream(std::shared_ptr<webrtc::InStream> source) {
    if (!mChannel || !source) return -1;
    stopFile();
    LOG_AT(Info, kStreamLog, "play MoH file");
    return mChannel->engine().file->StartPlayingFileAsMicrophone(mChannel->number(),
                                                                 std::move(source), true);
}

void AudioRtpStream::stopFile() {
    if (!mChannel) return;
    mChannel->engine().file->StopPlayingFileAsMicrophone(mChannel->number());
}

void AudioRtpStream::playSeq(const resip::Data& sequence, bool loop) {
    if (!mChannel) return;
    stopSeq();
    LOG_AT(Info, kStreamLog, "play MoH sequence");
    const EngineInterfaces& engine = mChannel->engine();
    mSequence =
        std::make_unique<MoHSequenceCtl>(*engine.dtmf, *engine.file, mChannel->number(),
                                         mStack.worker(), MoHSequenceCtl::parse(sequence), loop);
    if (mSending) mSequence->start();
}

void AudioRtpStream::stopSeq() {
    if (!mSequence) return;
    LOG_AT(Info, kStreamLog, "stop MoH sequence");
    mSequence.reset();
}

void AudioRtpStream::recordChannelOutput(webrtc::OutStream& sink, int rate) {
    if (rate != 8000 && rate != 16000 && rate != 32000 && rate != 48000) {
        LOG_AT(Err, kStreamLog,
               "Invalid frequency " << rate
                                    << " for recordChannelOutput; expected 8000, 16000, 32000, or "
                                       "48000");
        return;
    }
    if (!mChannel) return;
    LOG_AT(Info, kStreamLog, "StartRecordingPlayout: " << mChannel->number());
    mChannel->engine().file->StartRecordingPlayout(mChannel->number(), sink, rate);
}

}  // namespace webrtc_recon
