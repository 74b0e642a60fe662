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
    virtual int SendTelephoneEvent(int /*channel*/, int /*event*/, bool /*outOfBand*/, int /*ms*/,
                                   int /*attenuationDb*/) {
        return -1;
    }
    virtual int SetSendTelephoneEventPayloadType(int /*channel*/, unsigned char /*type*/) {
        return -1;
    }

    /// Whether digits that are sent are heard here too.
    virtual int SetDtmfFeedbackStatus(bool /*on*/, bool /*direct*/ = false) { return -1; }

    /// Local tones; a channel must play.
    virtual int PlayDtmfTone(int /*event*/, int /*ms*/, int /*attenuationDb*/) { return -1; }
    virtual int StartPlayingDtmfTone(int /*event*/, int /*attenuationDb*/) { return -1; }
    virtual int StopPlayingDtmfTone() { return -1; }

    /// A pair of frequencies in place of the microphone, until it is stopped. Twice 0 is silence.
    virtual int SendDtmfTone(int /*channel*/, int /*tone1*/, int /*tone2*/, int /*attenuationDb*/) {
        return -1;
    }
    virtual int StopSendingDtmfTone(int /*channel*/) { return -1; }

protected:
    ~VoEDtmf() = default;
};

}  // namespace engine
}  // namespace webrtc
