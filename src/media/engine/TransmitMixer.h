#pragma once

#include <atomic>
#include <memory>

#include "Block.h"
#include "Channel.h"
#include "ChannelLoop.h"
#include "Conference.h"
#include "EncoderPool.h"
#include "LevelMeter.h"
#include "file/Recorders.h"

namespace webrtc {
inline namespace engine {

/// Gives each sending channel its own 10 ms: the microphone, or what stands in for it.
class TransmitMixer {
public:
    /// `pool` may be null; then the record thread encodes.
    TransmitMixer(Conference& conference, Recorders& recorders, EncoderPool* pool)
        : mConference(conference), mRecorders(recorders), mPool(pool) {}

    // The owner's thread.
    void add(Channel& channel);

    /// Returns when no block is under way to the channel.
    void remove(Channel& channel);
    bool has(const Channel& channel) const;
    bool isEmpty() const { return mSenders.entries().empty(); }

    // Any thread.
    void setMicrophoneOn(bool on) { mMicrophoneOn = on; }
    bool isMicrophoneOn() const { return mMicrophoneOn; }
    void setSoftwareVolume(float factor) { mSoftwareVolume = factor; }

    /// Of the microphone, muted channels or not.
    unsigned inputLevel() const { return mInputLevel.level(); }
    void clearInputLevel() { mInputLevel.clear(); }

    // The record thread.

    /// The microphone as its switch and its software volume leave it.
    Block adjust(BlockView microphone) const;
    void process(BlockView heard);

private:
    struct Sender {
        Channel* channel;
        EncoderPool::Queue* queue;
    };

    Conference& mConference;
    Recorders& mRecorders;
    EncoderPool* const mPool;
    ChannelLoop<Sender> mSenders;
    std::atomic<bool> mMicrophoneOn{true};
    std::atomic<float> mSoftwareVolume{1};
    LevelMeter mInputLevel;
};

}  // namespace engine
}  // namespace webrtc
