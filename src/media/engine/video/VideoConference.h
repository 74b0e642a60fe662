#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "VideoFrame.h"
#include "VideoSender.h"
#include "render/Composer.h"

namespace webrtc {
inline namespace engine {

/// Groups of channels whose peers see each other. A member sends its own picture and the latest of
/// the other members: one whole, up to four in quarters, up to nine in thirds.
class VideoConference {
public:
    // The owner's thread.
    void join(int channel, int group, VideoSender& sender);
    void leave(int channel);

    /// On the channel's decoding thread. Null, on any: others see the member no more.
    void received(int channel, const VideoFramePtr& picture);

    /// What a channel sends, on its coding thread; null without any picture. Who is in no group, or
    /// alone in it, sends its own.
    VideoFramePtr compose(int channel, const VideoFramePtr& own);

private:
    struct Member {
        int group = 0;
        VideoSender* sender = nullptr;
        VideoFramePtr latest;
    };
    /// What a composing thread keeps.
    struct Canvas {
        Composer composer;
        VideoFramePool pool{3};
    };

    VideoFramePtr farewell(int channel);

    std::mutex mMutex;
    std::map<int, Member> mMembers;
    std::map<int, std::shared_ptr<Canvas>> mCanvases;
    std::set<int> mShowOthers;  ///< channels that have sent others
    VideoFramePtr mBlack;       ///< once somebody needed it
};

}  // namespace engine
}  // namespace webrtc
