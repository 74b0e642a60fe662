#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "../BlockRing.h"
#include "../ModuleThread.h"
#include "../Resampler.h"
#include "WavWriter.h"

namespace webrtc {
inline namespace engine {

/// Writes blocks to a file behind an audio thread, on the file thread.
class FileSink final : private ModuleThread::Module {
public:
    FileSink(std::unique_ptr<WavWriter> writer, ModuleThread& files);

    /// Writes what waits and closes the file.
    ~FileSink();

    /// An audio thread's. Does nothing once the file cannot be written, or its disk is 10 s behind.
    void write(BlockView block);

private:
    void process() override;

    std::unique_ptr<WavWriter> mWriter;
    ModuleThread& mFiles;
    Resampler mResampler;
    std::vector<std::int16_t> mSound;
    BlockRing mBlocks;
    std::atomic<bool> mFailed{false};
};

}  // namespace engine
}  // namespace webrtc
