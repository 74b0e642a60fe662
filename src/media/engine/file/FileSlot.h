#pragma once

#include <memory>
#include <mutex>

#include "FilePlayer.h"

namespace webrtc {
inline namespace engine {

/// Where a channel plays one file after the other: the owner puts them in, an audio thread hears
/// them out, and the module thread learns of their end.
class FileSlot {
public:
    /// Gives back the file before, so that the caller ends it without a lock.
    std::unique_ptr<FilePlayer> exchange(std::unique_ptr<FilePlayer> player);

    /// False when nothing plays.
    bool next(MutableBlockView block);
    bool isPlaying() const;

    /// The file that has come to its end, once; else null.
    std::unique_ptr<FilePlayer> takeEnded();

private:
    mutable std::mutex mMutex;  // for a block, or for a swap
    std::unique_ptr<FilePlayer> mPlayer;
    bool mEnded = false;
};

}  // namespace engine
}  // namespace webrtc
