#include "CustomVideoSource.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "base/ThreadIf.h"

namespace Orvane {
namespace Media {
namespace {

using namespace std::chrono_literals;

constexpr int kWidth = 1920, kHeight = 1080;
constexpr auto kPeriod = 40ms;
constexpr auto kFirstGap = 400ms;

webrtc::VideoFramePtr makeBlack() {
    const auto picture = webrtc::VideoFramePool(1).take(kWidth, kHeight);
    for (std::size_t i = 0; i < 3; ++i) {
        std::fill(picture->planes[i].begin(), picture->planes[i].end(),
                  static_cast<std::uint8_t>(i == 0 ? 0 : 128));
    }
    return picture;
}

/// Has its thread while it has inputs.
class Pump {
public:
    void add(webrtc::PictureInput& input) {
        const std::lock_guard owner(mOwner);
        const std::lock_guard lock(mMutex);
        mInputs.push_back(&input);
        if (!mThread.joinable()) mThread = std::thread([this] { run(); });
    }
    void remove(webrtc::PictureInput& input) {
        const std::lock_guard owner(mOwner);
        {
            const std::lock_guard lock(mMutex);
            std::erase(mInputs, &input);
            if (!mInputs.empty()) return;
        }
        mChanged.notify_all();
        mThread.join();
    }

private:
    void run() {
        resip::nameThisThread("CustomVideo");
        const webrtc::VideoFramePtr black = makeBlack();
        auto due = std::chrono::steady_clock::now() + kFirstGap;
        std::unique_lock lock(mMutex);
        while (!mInputs.empty()) {
            for (auto* input : mInputs) input->push(black);
            mChanged.wait_until(lock, due, [this] { return mInputs.empty(); });
            due = std::max(due + kPeriod, std::chrono::steady_clock::now());
        }
    }

    std::mutex mOwner;  // one change at a time, so that a thread ends before the next
    std::mutex mMutex;  // held while pictures are given
    std::condition_variable mChanged;
    std::vector<webrtc::PictureInput*> mInputs;
    std::thread mThread;
};

Pump& pump() {
    static auto* const only = new Pump;  // the process may exit while somebody is seen
    return *only;
}

}  // namespace

CustomVideoSource::CustomVideoSource(webrtc::PictureInput& input) : mInput(input) {
    pump().add(input);
}
CustomVideoSource::~CustomVideoSource() {
    pump().remove(mInput);
}

}  // namespace Media
}  // namespace Orvane
