/*
 * Declares the class behind the VoEDtmf interface, which covers sending events and tones on a
 * channel as well as playing them locally. Beside the core reference it holds only the feedback
 * settings.
 */
#pragma once

#include "../EngineCore.h"
#include "../VoEDtmf.h"

namespace webrtc {
inline namespace engine {

class VoEDtmfImpl final : public VoEDtmf {
public:
    explicit VoEDtmfImpl(EngineCore& core) : mCore(core) {}

    int SendTelephoneEvent(int channel, int event, bool outOfBand, int ms,
                           int attenuationDb) override;
    int SetSendTelephoneEventPayloadType(int channel, unsigned char type) override;
    int SetDtmfFeedbackStatus(bool on, bool direct) override;
    int PlayDtmfTone(int event, int ms, int attenuationDb) override;
    int StartPlayingDtmfTone(int event, int attenuationDb) override;
    int StopPlayingDtmfTone() override;
    int RemainingDtmfToneMs() const override { return mCore.output.tone().remainingMs(); }
    int SendDtmfTone(int channel, int tone1, int tone2, int attenuationDb) override;
    int StopSendingDtmfTone(int channel) override;

private:
    bool canPlay(const char* operation) const;

    // One pair of flags serves all channels. Off and off is the start state; mDirectFeedback
    // matters only while mFeedback is true.
    bool mFeedback = false, mDirectFeedback = false;
    EngineCore& mCore;
};

}  // namespace engine
}  // namespace webrtc
