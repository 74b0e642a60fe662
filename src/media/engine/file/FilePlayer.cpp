#include "FilePlayer.h"

namespace webrtc {
inline namespace engine {

FilePlayer::FilePlayer(std::unique_ptr<SoundSource> source, bool loop, float scaling,
                       std::size_t ahead, ModuleThread& files)
    : mSource(std::move(source)),
      mLoop(loop),
      mScaling(scaling),
      mReader(files),
      mResampler(mSource->sampleRate(), kSampleRate),
      mRead(static_cast<std::size_t>(mSource->sampleRate() / 100)),
      mSound(3 * kBlockSize),  // 10 ms and the rest of the 10 ms before
      mBlocks(ahead) {
    mReader.add(*this);
}

FilePlayer::FilePlayer(std::unique_ptr<SoundSource> source, float scaling, std::size_t ahead,
                       std::unique_ptr<ModuleThread> reader)
    : FilePlayer(std::move(source), false, scaling, ahead, *reader) {
    mOwnReader = std::move(reader);
}

FilePlayer::~FilePlayer() {
    mEnded = true;  // a slow source is not read on until the ring is full
    mReader.remove(*this);
}

void FilePlayer::process() {
    while (!mEnded && mBlocks.size() < mBlocks.capacity()) {
        if (!readMore()) mEnded = true;
    }
}

bool FilePlayer::readMore() {
    std::size_t count = mSource->read(mRead);
    if (count == 0 && mLoop && mSource->rewind()) count = mSource->read(mRead);
    const bool ended = count == 0;
    if (ended) {
        std::fill(mSound.begin() + static_cast<std::ptrdiff_t>(mFilled), mSound.end(),
                  std::int16_t{0});
        if (mFilled != 0) mFilled = kBlockSize;
    } else {
        mFilled += mResampler.process({mRead.data(), count}, std::span(mSound).subspan(mFilled));
    }
    if (mFilled < kBlockSize) return !ended;
    const MutableBlockView block(mSound.data(), kBlockSize);
    scale(block, mScaling);
    mBlocks.push(block);
    mFilled -= kBlockSize;
    std::copy_n(mSound.begin() + kBlockSize, mFilled, mSound.begin());
    return !ended;
}

bool FilePlayer::next(MutableBlockView block) {
    const bool ended = mEnded;  // before the ring is looked at: nothing comes afterwards
    if (const Block* ready = mBlocks.front()) {
        std::copy(ready->begin(), ready->end(), block.begin());
        mBlocks.pop();
        return true;
    }
    std::fill(block.begin(), block.end(), std::int16_t{0});
    return !ended;
}

}  // namespace engine
}  // namespace webrtc
