#pragma once

#include <atomic>

#include "Block.h"
#include "Channel.h"
#include "ChannelLoop.h"
#include "Conference.h"
#include "DtmfInbandExt.h"
#include "Limiter.h"
#include "file/Recorders.h"

namespace webrtc {
inline namespace engine {

/// Asks every playing channel for 10 ms and makes of them what the speaker plays.
class OutputMixer {
public:
    OutputMixer(Conference& conference, Recorders& recorders)
        : mConference(conference), mRecorders(recorders) {}

    // The owner's thread.
    void add(Channel& channel);

    /// Returns when no block is under way from the channel.
    void remove(Channel& channel);
    bool has(const Channel& channel) const;
    bool isEmpty() const { return mChannels.entries().empty(); }

    // Any thread.

    /// Tones that are heard here alone.
    DtmfInbandExt& tone() { return mTone; }

    /// Off: the speaker gets silence and all else goes on.
    void setSpeakerOn(bool on) { mSpeakerOn = on; }
    bool isSpeakerOn() const { return mSpeakerOn; }

    /// The playout thread.
    void process(MutableBlockView speaker);

private:
    Conference& mConference;
    Recorders& mRecorders;
    ChannelLoop<Channel*> mChannels;
    DtmfInbandExt mTone{-1};
    std::atomic<bool> mSpeakerOn{true};
    Limiter mLimiter;
};

}  // namespace engine
}  // namespace webrtc
