/*
 * Sends telephone events and tones on a channel, and plays tones on the local output. Events are
 * queued on the channel's digits object, continuous tone pairs go to the channel's own tone
 * generator, and local tones go to the one that belongs to the output. The feedback flags decide
 * whether a sent event is also heard locally, and by which path.
 */
#include "VoEDtmfImpl.h"

#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kLoudest = 0, kQuietest = 36;  // dB of attenuation

// Both ends count: 0 and 36 pass, -1 and 37 do not.
bool isAttenuation(int db) {
    return db >= kLoudest && db <= kQuietest;
}

}  // namespace

int VoEDtmfImpl::SendTelephoneEvent(int id, int event, bool outOfBand, int ms, int attenuationDb) {
    const auto channel = mCore.channel(id, "SendTelephoneEvent");
    if (!channel) return -1;
    if (!mCore.transmit.has(*channel)) {
        return mCore.fail(8027, "SendTelephoneEvent() sending is not active");
    }
    // The number of valid events depends on the path, and the limit is exclusive: an out-of-band
    // event must be below kDigits, another below kEvents.
    const int events = outOfBand ? DtmfInbandExt::kDigits : DtmfInbandExt::kEvents;
    constexpr int kLongest = 60'000;  // ms
    // A duration of 1 to 60000 ms is accepted; 0 and 60001 are refused. All values are checked
    // before anything is queued, so a refused call has no effect on the channel's digits.
    if (event < 0 || event >= events || ms <= 0 || ms > kLongest || !isAttenuation(attenuationDb)) {
        return mCore.fail(8005, "SendTelephoneEvent() invalid parameter(s)");
    }
    // The last value is true only if feedback is on and not direct. Direct feedback is left to the
    // next line, so at most one of the two paths is chosen for an event.
    channel->digits().add({event, outOfBand, ms, attenuationDb, mFeedback && !mDirectFeedback});
    if (mFeedback && mDirectFeedback) mCore.output.tone().AddTone(event, ms, attenuationDb);
    return 0;
}

int VoEDtmfImpl::SetSendTelephoneEventPayloadType(int id, unsigned char type) {
    const auto channel = mCore.channel(id, "SetSendTelephoneEventPayloadType");
    if (!channel) return -1;
    // The payload type field of RTP has seven bits, so 127 is the largest value that fits. The
    // argument is unsigned and needs no lower check.
    if (type > 127) return mCore.fail(8005, "SetSendTelephoneEventPayloadType() invalid type");
    channel->setTelephoneEventType(type);
    return 0;
}

// The direct flag is stored even if feedback is off; it then has no effect, because
// SendTelephoneEvent() tests it together with mFeedback.
int VoEDtmfImpl::SetDtmfFeedbackStatus(bool on, bool direct) {
    if (!mCore.isInitialised()) return mCore.fail(8026, "SetDtmfFeedbackStatus");
    mFeedback = on;
    mDirectFeedback = direct;
    return 0;
}

int VoEDtmfImpl::PlayDtmfTone(int event, int ms, int attenuationDb) {
    if (!canPlay("PlayDtmfTone")) return -1;
    // Any result other than 0 becomes error 8005 here, whereas StartPlayingDtmfTone() returns the
    // generator's result as it is.
    if (mCore.output.tone().AddTone(event, ms, attenuationDb) == 0) return 0;
    return mCore.fail(8005, "PlayDtmfTone() invalid parameter(s)");
}

int VoEDtmfImpl::StartPlayingDtmfTone(int event, int attenuationDb) {
    if (!canPlay("StartPlayingDtmfTone")) return -1;
    return mCore.output.tone().StartTone(event, attenuationDb);
}

int VoEDtmfImpl::StopPlayingDtmfTone() {
    if (!mCore.isInitialised()) return mCore.fail(8026, "StopPlayingDtmfTone");
    return mCore.output.tone().StopTone();
}

// Records the error itself, so callers need only return -1. The engine's state is tested first,
// and the output is asked only once the engine is initialised.
bool VoEDtmfImpl::canPlay(const char* operation) const {
    if (!mCore.isInitialised()) {
        mCore.fail(8026, operation);
    } else if (mCore.output.isEmpty()) {
        mCore.fail(8005, "no channel plays");
    } else {
        return true;
    }
    return false;
}

int VoEDtmfImpl::SendDtmfTone(int id, int tone1, int tone2, int attenuationDb) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", id,
                 "SendDtmfTone(channel = %d tone1 = %d, tone2 = %d, attenuationDb=%d)", id, tone1,
                 tone2, attenuationDb);
    const auto channel = mCore.channel(id, "SendDtmfTone");
    if (!channel) return -1;
    if (!isAttenuation(attenuationDb)) {
        return mCore.fail(8005, "SendDtmfTone() invalid tone parameter(s)");
    }
    // Only the attenuation is checked above; the two tone values go on as given, and the
    // generator's result is the caller's answer.
    return channel->tone().StartTone(tone1, tone2, attenuationDb);
}

int VoEDtmfImpl::StopSendingDtmfTone(int id) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", id, "StopSendingDtmfTone()");
    const auto channel = mCore.channel(id, "SendDtmfTone");
    return channel ? channel->tone().StopTone() : -1;
}

}  // namespace engine
}  // namespace webrtc
