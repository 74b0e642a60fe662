/*
 * Passes encoded H.264 pictures from a receiving channel to the senders linked to it, and carries
 * key frame requests the other way. A sender has one source at most, while a source may feed
 * several senders. The mutex stays held during the calls into the channels, so a channel that is
 * being removed is no longer in use when remove returns.
 */
#include "VideoPassthrough.h"

#include "VideoChannel.h"
#include "coding/H264Units.h"

namespace webrtc {
inline namespace engine {

void VideoPassthrough::connect(VideoChannel& receive, VideoChannel& send) {
    const std::lock_guard lock(mMutex);
    mSources[&send] = &receive;
}

void VideoPassthrough::disconnect(VideoChannel& receive, VideoChannel& send) {
    const std::lock_guard lock(mMutex);
    const auto link = mSources.find(&send);
    // A sender that has been linked to another source since then keeps that link.
    if (link == mSources.end() || link->second != &receive) return;
    mSources.erase(link);
    send.sender().sendOwn();
}

void VideoPassthrough::remove(VideoChannel& channel) {
    const std::lock_guard lock(mMutex);
    mSources.erase(&channel);
    std::erase_if(mSources, [&](const auto& link) {
        if (link.second != &channel) return false;
        link.first->sender().sendOwn();
        return true;
    });
}

void VideoPassthrough::pass(VideoChannel& receive, const EncodedImage& image, VideoCodecType type) {
    if (type != VideoCodecType::H264) return;
    const std::lock_guard lock(mMutex);
    EncodedImage copy;
    for (const auto& [send, source] : mSources) {
        if (source != &receive || !send->sender().isStarted()) continue;
        // Copied and split once, for the first started sender, and shared by the rest. The units
        // are offsets into the copy's own bytes.
        if (copy.bytes.empty()) {
            copy = image;
            for (const auto unit : splitH264(copy.bytes)) {
                copy.nals.emplace_back(unit.data() - copy.bytes.data(), unit.size());
            }
        }
        send->sender().forward(copy, type);
    }
}

void VideoPassthrough::requestKeyFrame(VideoChannel& send) {
    const std::lock_guard lock(mMutex);
    const auto link = mSources.find(&send);
    if (link != mSources.end()) link->second->requestKeyFrame();
}

}  // namespace engine
}  // namespace webrtc
