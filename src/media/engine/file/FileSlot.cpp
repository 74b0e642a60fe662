/*
 * Keeps one player and the flag for its end under one mutex; an ended player stays in the slot
 * until `takeEnded` or `exchange` gets it out.
 */
#include "FileSlot.h"

#include <utility>

namespace webrtc {
inline namespace engine {

std::unique_ptr<FilePlayer> FileSlot::exchange(std::unique_ptr<FilePlayer> player) {
    const std::lock_guard lock(mMutex);
    mEnded = false;
    return std::exchange(mPlayer, std::move(player));
}

bool FileSlot::next(MutableBlockView block) {
    const std::lock_guard lock(mMutex);
    if (!mPlayer || mEnded) return false;
    mEnded = !mPlayer->next(block);
    return !mEnded;
}

bool FileSlot::isPlaying() const {
    const std::lock_guard lock(mMutex);
    return mPlayer && !mEnded;
}

std::unique_ptr<FilePlayer> FileSlot::takeEnded() {
    const std::lock_guard lock(mMutex);
    // The flag is cleared with the taking, so a second call gives null.
    return std::exchange(mEnded, false) ? std::move(mPlayer) : nullptr;
}

}  // namespace engine
}  // namespace webrtc
