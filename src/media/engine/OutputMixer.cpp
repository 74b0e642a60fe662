#include "OutputMixer.h"

namespace webrtc {
inline namespace engine {

void OutputMixer::add(Channel& channel) {
    mChannels.add(&channel);
}

void OutputMixer::remove(Channel& channel) {
    const auto& channels = mChannels.entries();
    const auto entry = std::find(channels.begin(), channels.end(), &channel);
    if (entry != channels.end()) {
        mChannels.remove(static_cast<std::size_t>(entry - channels.begin()));
    }
    channel.clearOutputLevel();
}

bool OutputMixer::has(const Channel& channel) const {
    const auto& channels = mChannels.entries();
    return std::find(channels.begin(), channels.end(), &channel) != channels.end();
}

void OutputMixer::process(MutableBlockView speaker) {
    WideBlock sum{};
    mChannels.round([&](Channel* channel) {
        Block block;
        channel->pull(block);
        mRecorders.received(*channel, block);
        const bool isMixed = channel->isMixed();
        if (isMixed) mConference.received(channel->id(), block);
        channel->scaleForSpeaker(block);  // which measures it, whoever hears it
        if (isMixed) addTo(sum, block);
        if (channel->nextOfLocalFile(block)) addTo(sum, block);
    });
    mRecorders.endOfReceived();
    Block tone;
    if (mTone.Get10msTone(tone)) addTo(sum, tone);
    if (!mSpeakerOn) sum.fill(0);
    mLimiter.limit(sum, speaker);
}

}  // namespace engine
}  // namespace webrtc
