#pragma once

#include <atomic>
#include <memory>
#include <semaphore>
#include <thread>
#include <vector>

#include "BlockRing.h"
#include "ChannelLoop.h"
#include "SendPath.h"

namespace webrtc {
inline namespace engine {

/// Encodes for many channels on threads of its own, so that none of them delays the microphone.
/// A channel always has the same thread, by its number. Threads run while they have channels.
class EncoderPool {
public:
    /// What a channel has waiting. It holds a third of a second: a thread that is late loses
    /// nothing.
    class Queue {
    public:
        explicit Queue(SendPath& path) : mPath(path) {}

    private:
        friend EncoderPool;
        SendPath& mPath;
        BlockRing mBlocks{32};
    };

    /// At most as many threads as there are processors.
    explicit EncoderPool(int threads);
    ~EncoderPool();

    // The owner's thread.
    Queue& add(int channel, SendPath& path);

    /// Drops what waits; returns when nothing of it is being encoded.
    void remove(int channel, Queue& queue);

    // The record thread.

    /// Copies the block; `wake` lets all that was handed over since the last time be encoded.
    void handOver(int channel, Queue& queue, BlockView block);
    void wake();

private:
    struct Worker {
        ChannelLoop<std::shared_ptr<Queue>> queues;
        bool isAsked = false;  // the record thread's: blocks were handed over
        std::counting_semaphore<> work{0};
        std::atomic<bool> stop{false};
        std::thread thread;
    };
    Worker& workerOf(int channel) {
        return *mWorkers[static_cast<std::size_t>(channel) % mWorkers.size()];
    }
    static void run(Worker& worker);

    std::vector<std::unique_ptr<Worker>> mWorkers;
    bool mHasWarned = false;  // the record thread's
};

}  // namespace engine
}  // namespace webrtc
