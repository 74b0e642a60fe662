/*
 * Makes a separate 10 ms block for each sending channel from the adjusted microphone and has it
 * encoded, by the pool if there is one, otherwise at once on the calling thread. The owner's
 * thread adds and removes senders while the record thread goes round them through mSenders.
 */
#include "TransmitMixer.h"

namespace webrtc {
inline namespace engine {

void TransmitMixer::add(Channel& channel) {
    mSenders.add({&channel, mPool ? &mPool->add(channel.id(), channel.sendPath()) : nullptr});
}

void TransmitMixer::remove(Channel& channel) {
    const auto& senders = mSenders.entries();
    const auto sender = std::find_if(senders.begin(), senders.end(),
                                     [&](const Sender& s) { return s.channel == &channel; });
    if (sender == senders.end()) return;
    // Copied first, because removing the entry ends the iterator. The sender leaves the loop
    // before its queue goes, so no later round can hand a block to that queue.
    EncoderPool::Queue* const queue = sender->queue;
    mSenders.remove(static_cast<std::size_t>(sender - senders.begin()));
    if (queue) mPool->remove(channel.id(), *queue);
}

bool TransmitMixer::has(const Channel& channel) const {
    const auto& senders = mSenders.entries();
    return std::any_of(senders.begin(), senders.end(),
                       [&](const Sender& sender) { return sender.channel == &channel; });
}

Block TransmitMixer::adjust(BlockView microphone) const {
    // Starts as zeros, which is what a switched-off microphone gives.
    Block heard{};
    if (mMicrophoneOn) std::copy(microphone.begin(), microphone.end(), heard.begin());
    scale(heard, mSoftwareVolume);
    return heard;
}

void TransmitMixer::process(BlockView heard) {
    mInputLevel.measure(heard);
    mConference.nextBlock();
    mSenders.round([&](const Sender& sender) {
        const auto& [channel, queue] = sender;
        // A fresh copy per sender keeps one channel's file or tone out of the next one's block.
        Block block;
        std::copy(heard.begin(), heard.end(), block.begin());
        channel->replaceMicrophone(block);
        mConference.addOthers(channel->id(), block);
        channel->tone().Get10msTone(block);
        if (queue) {
            mPool->handOver(channel->id(), *queue, block);
        } else {
            channel->sendPath().encode(block);
        }
    });
    mRecorders.microphone(heard);
    // Woken once, after the whole round has been queued.
    if (mPool) mPool->wake();
}

}  // namespace engine
}  // namespace webrtc
