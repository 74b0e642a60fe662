#include "TransmitMixer.h"

namespace webrtc {
inline namespace engine {

void TransmitMixer::add(Channel& channel) {
    auto senders = mSenders;
    senders.push_back({&channel, mPool ? &mPool->add(channel.id(), channel.sendPath()) : nullptr});
    const std::lock_guard lock(mProcessing);
    mSenders.swap(senders);
}

void TransmitMixer::remove(Channel& channel) {
    const auto sender = std::find_if(mSenders.begin(), mSenders.end(),
                                     [&](const Sender& s) { return s.channel == &channel; });
    if (sender == mSenders.end()) return;
    EncoderPool::Queue* const queue = sender->queue;
    {
        const std::lock_guard lock(mProcessing);
        mSenders.erase(sender);
    }
    if (queue) mPool->remove(channel.id(), *queue);
}

bool TransmitMixer::has(const Channel& channel) const {
    return std::any_of(mSenders.begin(), mSenders.end(),
                       [&](const Sender& sender) { return sender.channel == &channel; });
}

Block TransmitMixer::adjust(BlockView microphone) const {
    Block heard{};
    if (mMicrophoneOn) std::copy(microphone.begin(), microphone.end(), heard.begin());
    scale(heard, mSoftwareVolume);
    return heard;
}

void TransmitMixer::process(BlockView heard) {
    mInputLevel.measure(heard);
    mRecorders.microphone(heard);

    const std::lock_guard lock(mProcessing);
    mConference.nextBlock();
    for (const auto& [channel, queue] : mSenders) {
        Block block;
        std::copy(heard.begin(), heard.end(), block.begin());
        channel->replaceMicrophone(block);
        mConference.addOthers(channel->id(), block);
        channel->tone().Get10msTone(block);
        if (queue) {
            mPool->encode(channel->id(), *queue, block);
        } else {
            channel->sendPath().encode(block);
        }
    }
}

}  // namespace engine
}  // namespace webrtc
