#pragma once

#include <vector>

#include "base/Data.h"
#include "media/engine/Forward.h"
#include "reactor/DeadlineTimer.h"

namespace webrtc_recon {

/// Plays a sequence of files, tones and silences to the peer in place of the microphone: what
/// somebody on hold hears. Phone's worker; stops with its destructor.
///
///     anno=/usr/share/greeting.wav,length=4000;silence=500;tone=440,480,2000
///
/// Lengths are milliseconds, and the elements of a tone its two frequencies and its length.
class MoHSequenceCtl final : public resip::DeadlineTimerHandler {
public:
    struct Element {
        enum class Kind { Announcement, Tone, Silence };
        Kind kind = Kind::Silence;
        int ms = 0;
        resip::Data file;
        int tone1 = 0;
        int tone2 = 0;
    };
    /// What is no element is left out, with a line in the log.
    static std::vector<Element> parse(std::string_view sequence);

    /// The channel must outlive this. With `repeat` it plays until it is stopped; a sequence
    /// without any length plays once.
    MoHSequenceCtl(webrtc::VoEDtmf& dtmf, webrtc::VoEFile& file, int channel,
                   resip::Reactor& worker, std::vector<Element> elements, bool repeat);
    ~MoHSequenceCtl();

    /// Once the channel sends. A second time does nothing.
    void start();

private:
    void onTimer(unsigned short timerId, void* userData) override;
    void playNext();
    void stopCurrent();

    webrtc::VoEDtmf& mDtmf;
    webrtc::VoEFile& mFile;
    const int mChannel;
    const std::vector<Element> mElements;
    const bool mRepeat;
    std::size_t mNext = 0;
    const Element* mCurrent = nullptr;
    std::uint64_t mDueMs = 0;  ///< when the current element ends: late timers do not add up
    resip::DeadlineTimer mTimer;
};

}  // namespace webrtc_recon
