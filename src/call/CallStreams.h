#pragma once

#include <orvane/SipConversationHandler.h>

#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "ApplicationSound.h"
#include "media/stack/RtpStreamImpl.h"

namespace webrtc_recon {
class MediaStackImpl;
}

namespace Orvane {
namespace SipConversation {

/// The sound of a call, with all that the application has attached to it: recorders, and what the
/// peer is to hear. It goes over to the next stream when the call moves to another place or
/// network. On the phone's worker.
class CallStreams {
public:
    explicit CallStreams(std::shared_ptr<webrtc_recon::MediaStackImpl> stack)
        : mStack(std::move(stack)) {}
    /// The application's sounds are out of use then.
    ~CallStreams();
    CallStreams(const CallStreams&) = delete;
    CallStreams& operator=(const CallStreams&) = delete;

    /// False when it is no other stream than before, or none.
    bool follow(const std::shared_ptr<recon::RtpStream>& stream);
    /// Null when there is none (any more).
    std::shared_ptr<webrtc_recon::RtpStreamImpl> audio() const;
    /// Of the voice engine; -1 when there is none.
    int channel() const;
    /// Everything that was attached is out of use, apart from `applicationSounds`. Gives back how
    /// good the call was, as RFC 6035 writes it.
    resip::Data end();

    /// The numbers are the engine's own of recorders.
    void addRecorder(int recorder);
    void removeRecorder(int recorder);
    void setCloseDeviceDelay(int ms);

    // ---- One sound at a time.
    /// False for a text that names none, and for a file that cannot be read.
    bool playSound(const orv::string& resource, bool repeat);
    void playStream(PlaySoundStream* stream);
    void stopSound();
    /// Those that are played, and those whose `read` has not returned since they were stopped.
    const std::vector<std::shared_ptr<ApplicationSound>>& applicationSounds();

    /// 0 to 15, by these ways: see DtmfMode.
    void playDigit(int event, bool asRtpEvent, bool asSound, bool locally);
    /// For this side's user alone, also while the call has no sound.
    void playDigitHere(int event);

private:
    using Sound = std::function<bool(webrtc_recon::RtpStreamImpl&)>;
    /// `ms`: how long it lasts. What is over does not come again with the next stream.
    bool play(Sound sound, std::uint64_t ms = kEndless);
    void noteBegin(const webrtc_recon::RtpStreamImpl& stream);

    static constexpr std::uint64_t kEndless = std::numeric_limits<std::uint32_t>::max();

    const std::shared_ptr<webrtc_recon::MediaStackImpl> mStack;
    std::weak_ptr<webrtc_recon::RtpStreamImpl> mAudio;
    std::set<int> mRecorders;
    int mCloseDeviceDelayMs = 0;
    Sound mSound;
    std::vector<std::shared_ptr<ApplicationSound>> mApplicationSounds;
    std::uint64_t mSoundMs = 0;
    std::optional<std::uint64_t> mSoundEndsMs;  ///< none: the peer has not heard it yet
};

}  // namespace SipConversation
}  // namespace Orvane
