#include "EncoderPool.h"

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
    auto queue = std::make_unique<Queue>(path);
    Queue& added = *queue;
    {
        const std::lock_guard lock(worker.encoding);
        worker.queues.push_back(std::move(queue));
    }
    if (!worker.thread.joinable()) {
        worker.stop = false;
        worker.thread = std::thread([&worker] { run(worker); });
    }
    return added;
}

void EncoderPool::remove(int channel, Queue& queue) {
    Worker& worker = workerOf(channel);
    {
        const std::lock_guard lock(worker.encoding);
        std::erase_if(worker.queues, [&](const auto& owned) { return owned.get() == &queue; });
        if (!worker.queues.empty()) return;
    }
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
        const std::lock_guard lock(worker.encoding);
        for (const auto& queue : worker.queues) {
            while (const Block* block = queue->mBlocks.front()) {
                queue->mPath.encode(*block);
                queue->mBlocks.pop();
            }
        }
    }
}

}  // namespace engine
}  // namespace webrtc
