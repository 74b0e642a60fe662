#pragma once

#include <memory>
#include <optional>

#include "../Block.h"
#include "../ModuleThread.h"
#include "SoundSource.h"
#include "base/LooseThread.h"

namespace webrtc {
inline namespace engine {

/// Reads a source up to `ahead` blocks ahead, so that an audio thread always has its next one.
class FilePlayer final {
public:
    /// On the thread of all files, which this source must not let wait.
    FilePlayer(std::unique_ptr<SoundSource> source, bool loop, float scaling, std::size_t ahead,
               ModuleThread& files);
    /// On a thread of its own, for a source that may be as slow as it likes.
    FilePlayer(std::unique_ptr<SoundSource> source, float scaling, std::size_t ahead);

    /// Returns when the source is not being read, or after a second: then it ends by itself.
    ~FilePlayer();

    /// An audio thread's. False at the end; silence while a slow source gives nothing.
    bool next(MutableBlockView block);

private:
    class Reader;
    const std::shared_ptr<Reader> mReader;
    ModuleThread* const mFiles = nullptr;
    std::optional<resip::LooseThread> mThread;
};

}  // namespace engine
}  // namespace webrtc
