/*
 * Finds the display to work with, and lets callers ask it without hanging on a dead server.
 * shared() prefers a living X connection and turns to Wayland without one. ask() runs the question
 * on another thread and gives up after its patience; a counter under a mutex remembers questions
 * left behind.
 */
#include "Display.h"

#include <chrono>
#include <mutex>

#include "WaylandDisplay.h"
#include "XDisplay.h"
#include "base/LooseThread.h"

namespace Orvane {

std::shared_ptr<Display> Display::shared() {
    static std::mutex mutex;
    static std::weak_ptr<XDisplay> running;
    const std::lock_guard lock(mutex);
    if (auto display = running.lock(); display && display->isAlive()) return display;
    auto display = std::make_shared<XDisplay>();
    if (!display->isAlive()) {
        // Not kept in `running`, which holds X connections only: each such call makes another
        // object.
        return WaylandDisplay::isThere() ? std::make_shared<WaylandDisplay>() : nullptr;
    }
    running = display;
    return display;
}

bool Display::ask(std::function<void(Display&)> question) {
    constexpr std::chrono::seconds kPatience(1);
    static std::mutex mutex;
    static int unanswered = 0;  // of those that nobody waits for any more
    struct State {
        bool isAnswered = false, isLeft = false, hasServer = false;
    };
    {
        const std::lock_guard lock(mutex);
        // One hanging question is enough; more would only pile up threads.
        if (unanswered > 0) return false;
    }
    const auto state = std::make_shared<State>();
    resip::LooseThread thread([state, question = std::move(question)] {
        const auto display = shared();
        if (display) question(*display);
        const std::lock_guard lock(mutex);
        state->hasServer = display != nullptr;
        state->isAnswered = true;
        // Whoever takes the mutex second settles the count: a late answer takes back what its
        // asker added on leaving.
        if (state->isLeft) --unanswered;
    });
    thread.end(kPatience);
    const std::lock_guard lock(mutex);
    if (!state->isAnswered) {
        state->isLeft = true;
        ++unanswered;
    }
    return state->isAnswered && state->hasServer;
}

}  // namespace Orvane
