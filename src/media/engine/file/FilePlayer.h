#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "../BlockRing.h"
#include "../ModuleThread.h"
#include "../Resampler.h"
#include "SoundSource.h"

namespace webrtc {
inline namespace engine {

/// Reads a source ahead on another thread, so that an audio thread always has its next block.
class FilePlayer final : private ModuleThread::Module {
public:
    /// Up to `ahead` blocks. `files` reads others, too, so that this source must not let it wait.
    FilePlayer(std::unique_ptr<SoundSource> source, bool loop, float scaling, std::size_t ahead,
               ModuleThread& files);
    /// For a source that may be as slow as it likes, with a reader of its own.
    FilePlayer(std::unique_ptr<SoundSource> source, float scaling, std::size_t ahead,
               std::unique_ptr<ModuleThread> reader);

    /// Returns when the source is not being read.
    ~FilePlayer();

    /// An audio thread's. False at the end; silence while a slow source gives nothing.
    bool next(MutableBlockView block);

private:
    void process() override;
    bool readMore();

    const std::unique_ptr<SoundSource> mSource;
    const bool mLoop;
    const float mScaling;
    std::unique_ptr<ModuleThread> mOwnReader;
    ModuleThread& mReader;
    Resampler mResampler;
    std::vector<std::int16_t> mRead, mSound;
    std::size_t mFilled = 0;  // samples in `mSound`
    BlockRing mBlocks;
    std::atomic<bool> mEnded{false};
};

}  // namespace engine
}  // namespace webrtc
