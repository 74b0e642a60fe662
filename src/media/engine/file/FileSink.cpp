/*
 * Takes blocks from an audio thread through a ring, and `process` resamples them and writes them
 * out.
 */
#include "FileSink.h"

namespace webrtc {
inline namespace engine {

FileSink::FileSink(std::unique_ptr<WavWriter> writer, ModuleThread& files)
    : mWriter(std::move(writer)),
      mFiles(files),
      mResampler(kSampleRate, mWriter->sampleRate()),
      mSound(kBlockSize),
      mBlocks(1000) {
    mFiles.add(*this);
}

FileSink::~FileSink() {
    mFiles.remove(*this);
    process();
}

void FileSink::write(BlockView block) {
    // The flag is never reset: after one block that finds no room, no later one enters, so the
    // file has no gap in its middle.
    if (!mFailed && !mBlocks.push(block)) mFailed = true;
}

void FileSink::process() {
    while (const Block* block = mBlocks.front()) {
        const auto count = mResampler.process(*block, mSound);
        mBlocks.pop();
        if (!mWriter) continue;
        if (!mWriter->write({mSound.data(), count})) {
            mWriter.reset();
            mFailed = true;
        }
    }
}

}  // namespace engine
}  // namespace webrtc
