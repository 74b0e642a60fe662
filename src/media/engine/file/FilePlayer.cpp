#include "FilePlayer.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <vector>

#include "../BlockRing.h"
#include "../Resampler.h"
#include "base/ThreadIf.h"

namespace webrtc {
inline namespace engine {

/// Owns all that it touches: whoever waits for a source that hangs may leave it behind.
class FilePlayer::Reader final {
public:
    Reader(std::unique_ptr<SoundSource> source, bool loop, float scaling, std::size_t ahead)
        : mSource(std::move(source)),
          mLoop(loop),
          mScaling(scaling),
          mResampler(mSource->sampleRate(), kSampleRate),
          mRead(static_cast<std::size_t>(mSource->sampleRate() / 100)),
          mSound(3 * kBlockSize),  // 10 ms and the rest of the 10 ms before
          mBlocks(ahead) {}

    /// On a thread of its own, until the end.
    void run() {
        const std::chrono::milliseconds period(mBlocks.capacity());  // a tenth of what is ahead
        for (std::unique_lock lock(mMutex, std::defer_lock); !mEnded; lock.unlock()) {
            while (!mEnded && mBlocks.size() < mBlocks.capacity()) {
                if (!readMore()) mEnded = true;
            }
            lock.lock();
            if (!mEnded) mWaking.wait_for(lock, period);
        }
    }
    void end() {
        const std::lock_guard lock(mMutex);
        mEnded = true;
        mWaking.notify_all();
    }

    bool endsByItself() const { return mSource->endsByItself(); }

    bool next(MutableBlockView block);

private:
    bool readMore();

    const std::unique_ptr<SoundSource> mSource;
    const bool mLoop;
    const float mScaling;
    Resampler mResampler;
    std::vector<std::int16_t> mRead, mSound;
    std::size_t mFilled = 0;  // samples in `mSound`
    BlockRing mBlocks;
    std::mutex mMutex;  // for the wait between two looks
    std::condition_variable mWaking;
    std::atomic<bool> mEnded{false};
};

bool FilePlayer::Reader::readMore() {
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

bool FilePlayer::Reader::next(MutableBlockView block) {
    const bool ended = mEnded;  // before the ring is looked at: nothing comes afterwards
    if (const Block* ready = mBlocks.front()) {
        std::copy(ready->begin(), ready->end(), block.begin());
        mBlocks.pop();
        // An audio thread that makes up for a pause takes many at once.
        if (mBlocks.size() <= mBlocks.capacity() / 2) mWaking.notify_one();
        return true;
    }
    std::fill(block.begin(), block.end(), std::int16_t{0});
    return !ended;
}

FilePlayer::FilePlayer(std::unique_ptr<SoundSource> source, bool loop, float scaling,
                       std::size_t ahead)
    : mReader(std::make_shared<Reader>(std::move(source), loop, scaling, ahead)),
      mThread([reader = mReader] {
          resip::nameThisThread("VoiceFile");
          reader->run();
      }) {}

FilePlayer::~FilePlayer() {
    mReader->end();
    mThread.end(std::chrono::seconds(mReader->endsByItself() ? 0 : 1));
}

bool FilePlayer::next(MutableBlockView block) {
    return mReader->next(block);
}

}  // namespace engine
}  // namespace webrtc
