#include "EncoderPool.h"

#include <algorithm>

#include "base/trace/Trace.h"
#include "device/AudioThread.h"

namespace webrtc {
inline namespace engine {

EncoderPool::EncoderPool(int threads) {
    const auto processors = static_cast<int>(std::max(std::thread::hardware_concurrency(), 1U));
    for (int i = 0; i < std::min(threads, processors); ++i) {
        mWorkers.push_back(std::make_unique<Worker>());
    }
}

EncoderPool::~EncoderPool() = default;

EncoderPool::Queue& EncoderPool::add(int channel, SendPath& path) {
    Worker& worker = workerOf(channel);
    const auto queue = std::make_shared<Queue>(path);
    worker.queues.add(queue);
    if (!worker.thread.joinable()) {
        worker.stop = false;
        worker.thread = std::thread([&worker] { run(worker); });
    }
    return *queue;
}

void EncoderPool::remove(int channel, Queue& queue) {
    Worker& worker = workerOf(channel);
    const auto& queues = worker.queues.entries();
    const auto entry = std::find_if(queues.begin(), queues.end(),
                                    [&](const auto& owned) { return owned.get() == &queue; });
    worker.queues.remove(static_cast<std::size_t>(entry - queues.begin()));
    if (!queues.empty()) return;
    worker.stop = true;
    worker.work.release();
    worker.thread.join();
}

void EncoderPool::handOver(int channel, Queue& queue, BlockView block) {
    if (!queue.mBlocks.push(block) && !std::exchange(mHasWarned, true)) {
        Trace::write(TraceKind::Warning, "VoiceEngine", channel,
                     "the encoder threads cannot keep up: sound is lost");
    }
    workerOf(channel).isAsked = true;
}

void EncoderPool::wake() {
    for (const auto& worker : mWorkers) {
        if (std::exchange(worker->isAsked, false)) worker->work.release();
    }
}

void EncoderPool::run(Worker& worker) {
    AudioThread::begin("webrtc_audio_encoder_thread");
    for (;;) {
        worker.work.acquire();
        while (worker.work.try_acquire()) {  // one round does for all that has come
        }
        if (worker.stop) return;
        worker.queues.serveAll([](const std::shared_ptr<Queue>& queue) {
            // What comes meanwhile has to wait: others do, too.
            for (std::size_t blocks = queue->mBlocks.size(); blocks > 0; --blocks) {
                queue->mPath.encode(*queue->mBlocks.front());
                queue->mBlocks.pop();
            }
        });
    }
}

}  // namespace engine
}  // namespace webrtc
