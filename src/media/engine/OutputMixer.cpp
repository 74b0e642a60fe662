#include "OutputMixer.h"

namespace webrtc {
inline namespace engine {

void OutputMixer::add(Channel& channel) {
    auto channels = mChannels;
    channels.push_back(&channel);
    const std::lock_guard lock(mProcessing);
    mChannels.swap(channels);
}

void OutputMixer::remove(Channel& channel) {
    const std::lock_guard lock(mProcessing);
    std::erase(mChannels, &channel);
    channel.clearOutputLevel();
}

bool OutputMixer::has(const Channel& channel) const {
    return std::find(mChannels.begin(), mChannels.end(), &channel) != mChannels.end();
}

void OutputMixer::process(MutableBlockView speaker) {
    WideBlock sum{};
    {
        const std::lock_guard lock(mProcessing);
        for (Channel* const channel : mChannels) {
            Block block;
            channel->pull(block);
            mRecorders.received(*channel, block);
            if (channel->isMixed()) {
                mConference.received(channel->id(), block);
                channel->scaleForSpeaker(block);
                addTo(sum, block);
            }
            if (channel->nextOfLocalFile(block)) addTo(sum, block);
        }
    }
    mRecorders.endOfReceived();
    Block tone;
    if (mTone.Get10msTone(tone)) addTo(sum, tone);
    if (!mSpeakerOn) sum.fill(0);
    mLimiter.limit(sum, speaker);
}

}  // namespace engine
}  // namespace webrtc
