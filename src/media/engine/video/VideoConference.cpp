/*
 * Makes the picture that each channel sends: its own together with the latest ones of the other
 * members of its group, laid out as tiles. `received` stores a member's picture and wakes the
 * senders of the others; `compose` collects the pictures under the lock and draws them after
 * letting it go. Changes of membership wake senders too, so that whoever left disappears from
 * their pictures.
 */
#include "VideoConference.h"

#include <algorithm>

#include "PictureSize.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::size_t kMost = 9;
/// Where the channel has no picture of its own: none of the others says how large all are.
constexpr PictureSize kUsual{1280, 720};

/// Row by row, in a square of as few places as hold all.
std::vector<Tile> arrange(const std::vector<VideoFramePtr>& pictures) {
    const int side = pictures.size() <= 4 ? 2 : 3;
    const float size = 1.0F / static_cast<float>(side);
    std::vector<Tile> tiles;
    for (int i = 0; i < static_cast<int>(pictures.size()); ++i) {
        // Of five pictures the last has index 4: side 3 puts it in row 1, column 1, so it reaches
        // from 1/3 to 2/3 both ways.
        const int row = i / side;
        const float left = size * static_cast<float>(i % side);
        const float top = size * static_cast<float>(row);
        tiles.push_back(
            {pictures[static_cast<std::size_t>(i)], left, top, left + size, top + size});
    }
    return tiles;
}

VideoFramePtr makeBlack() {
    const auto black = VideoFramePool(1).take(kUsual.width, kUsual.height);
    for (std::size_t i = 0; i < 3; ++i) {
        // Luma 16 with both chroma planes at 128 is black in video range.
        std::ranges::fill(black->planes[i], std::uint8_t(i == 0 ? 16 : 128));
    }
    return black;
}

}  // namespace

void VideoConference::join(int channel, int group, VideoSender& sender) {
    const std::lock_guard lock(mMutex);
    Member& member = mMembers[channel];
    const int before = std::exchange(member.group, group);
    // Kept as a bare pointer: the sender must live until `leave`.
    member.sender = &sender;
    for (const auto& [id, other] : mMembers) {
        if (other.group == before) other.sender->wake();  // he is not to be seen there any more
    }
}

void VideoConference::leave(int channel) {
    const std::lock_guard lock(mMutex);
    const auto member = mMembers.find(channel);
    if (member == mMembers.end()) return;
    for (const auto& [id, other] : mMembers) {
        // The one who leaves is woken too. Nobody can compose before the erasing below, as the
        // lock is held.
        if (other.group == member->second.group) other.sender->wake();
    }
    mMembers.erase(member);
    mCanvases.erase(channel);
}

void VideoConference::received(int channel, const VideoFramePtr& picture) {
    const std::lock_guard lock(mMutex);
    const auto member = mMembers.find(channel);
    if (member == mMembers.end() || member->second.latest == picture) return;
    member->second.latest = picture;
    for (const auto& [id, other] : mMembers) {
        if (id != channel && other.group == member->second.group) other.sender->wake();
    }
}

/// Under the lock. The peer would go on to see who has left.
VideoFramePtr VideoConference::farewell(int channel) {
    // Succeeds once after others were shown, so black goes out a single time and null follows.
    if (mShowOthers.erase(channel) == 0) return nullptr;
    if (!mBlack) mBlack = makeBlack();
    return stamped(mBlack, EngineClock::ms());
}

VideoFramePtr VideoConference::compose(int channel, const VideoFramePtr& own) {
    std::vector<VideoFramePtr> pictures;
    std::shared_ptr<Canvas> canvas;
    if (own) pictures.push_back(own);
    {
        const std::lock_guard lock(mMutex);
        const auto member = mMembers.find(channel);
        if (member == mMembers.end()) return own ? own : farewell(channel);
        for (const auto& [id, other] : mMembers) {
            const bool isShown =
                id != channel && other.group == member->second.group && other.latest;
            // Own picture included, nine at most: eight others fit beside it.
            if (isShown && pictures.size() < kMost) pictures.push_back(other.latest);
        }
        if (pictures.empty()) return farewell(channel);
        if (pictures.size() > (own ? 1 : 0)) mShowOthers.insert(channel);
        auto& slot = mCanvases[channel];
        if (!slot) slot = std::make_shared<Canvas>();
        // Shared, so that `leave` can drop the canvas while this thread still draws on it.
        canvas = slot;
    }
    const std::int64_t nowMs = EngineClock::ms();
    if (pictures.size() == 1) return own ? own : stamped(pictures[0], nowMs);

    const PictureSize size = own ? PictureSize{own->width, own->height} : kUsual;
    const auto composite = canvas->pool.take(size.width, size.height);
    // The pool had no picture to give; this one is skipped.
    if (!composite) return nullptr;
    canvas->composer.compose(arrange(pictures), *composite);
    return stamped(composite, nowMs);
}

}  // namespace engine
}  // namespace webrtc
