#pragma once

#include "Forward.h"

namespace webrtc {
inline namespace engine {

/// Digits and tones, to the peer and to the own ear.
class VoEDtmf {
public:
    static VoEDtmf* GetInterface(VoiceEngine* engine);

    /// Events queue up, 100 ms apart. In band 0 to 38, as telephone events (RFC 4733) 0 to 15;
    /// attenuation 0 to 36 dB.
    virtual int SendTelephoneEvent(int channel, int event, bool outOfBand, int ms,
                                   int attenuationDb) = 0;
    virtual int SetSendTelephoneEventPayloadType(int channel, unsigned char type) = 0;

    /// Whether digits that are sent are heard here too.
    virtual int SetDtmfFeedbackStatus(bool on, bool direct = false) = 0;

    /// Local tones; a channel must play.
    virtual int PlayDtmfTone(int event, int ms, int attenuationDb) = 0;
    virtual int StartPlayingDtmfTone(int event, int attenuationDb) = 0;
    virtual int StopPlayingDtmfTone() = 0;
    /// Until the time of `PlayDtmfTone` is over. It stands still until the speaker is open.
    virtual int RemainingDtmfToneMs() const = 0;

    /// A pair of frequencies in place of the microphone, until it is stopped. Twice 0 is silence.
    /// It may begin before the channel sends.
    virtual int SendDtmfTone(int channel, int tone1, int tone2, int attenuationDb) = 0;
    virtual int StopSendingDtmfTone(int channel) = 0;

protected:
    ~VoEDtmf() = default;
};

}  // namespace engine
}  // namespace webrtc
