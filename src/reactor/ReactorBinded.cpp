#include "ReactorBinded.h"

#include <atomic>
#include <mutex>
#include <unordered_set>

#include "Reactor.h"

namespace resip {
namespace {

struct LiveObjects {
    std::mutex mutex;
    std::unordered_set<LivenessKey> keys;
};

// Objects may still be released while the process exits, so this is never destroyed.
LiveObjects& liveObjects() {
    static auto* const objects = new LiveObjects;
    return *objects;
}

LivenessKey enter() {
    static std::atomic<LivenessKey> last{0};
    const LivenessKey key = ++last;
    auto& live = liveObjects();
    std::lock_guard lock(live.mutex);
    live.keys.insert(key);
    return key;
}

bool leave(LivenessKey key) {
    auto& live = liveObjects();
    std::lock_guard lock(live.mutex);
    return live.keys.erase(key) > 0;
}

/// Ends its target once everything queued before it has run. It names the target by its key, so a
/// second one, queued for an object that is gone by then, touches nothing.
class ReadCallbackReactorSafeReleaseAfter final : public ReadCallbackBase {
public:
    ReadCallbackReactorSafeReleaseAfter(ReactorBinded* target, Reactor* reactor)
        : mKey(target->livenessKey()), mTarget(target), mReactor(reactor) {}

    void operator()() override {
        if (ReactorBinded::isAlive(mKey)) mTarget->releaseOnReactor(mReactor);
    }
    bool releasesTarget() const override { return true; }

private:
    const LivenessKey mKey;
    ReactorBinded* const mTarget;
    Reactor* const mReactor;
};

}  // namespace

ReactorBinded::ReactorBinded() : mKey(enter()) {}

ReactorBinded::~ReactorBinded() {
    leave(mKey);
}

bool ReactorBinded::isAlive(LivenessKey key) {
    auto& live = liveObjects();
    std::lock_guard lock(live.mutex);
    return live.keys.contains(key);
}

void ReactorBinded::releaseOnReactor(Reactor* reactor) {
    if (!leave(mKey)) return;
    // A reactor that has ended runs nothing any more, so nothing can race with the caller.
    if (!reactor->post(makeStaticReadCallback([this] { release(); }))) release();
}

void ReactorBinded::releaseAfterQueued(Reactor* reactor) {
    if (!reactor->post(new ReadCallbackReactorSafeReleaseAfter(this, reactor))) {
        releaseOnReactor(reactor);
    }
}

}  // namespace resip
