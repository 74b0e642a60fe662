/*
 * Adds a hundred modules, each called once before the next one joins, and checks that the first is
 * still called regularly afterwards.
 */
#include "media/engine/ModuleThread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <list>

namespace webrtc {
namespace {

using namespace std::chrono_literals;

struct Counter final : ModuleThread::Module {
    void process() override { ++calls; }
    std::atomic<int> calls{0};
};

TEST(ModuleThread, KeepsItsPeriodWhenManyModulesComeAtOnce) {
    // Declared before the thread, so that the thread is destroyed first and finds its modules
    // alive.
    std::list<Counter> modules(100);
    ModuleThread thread("Test", 10ms);
    for (Counter& module : modules) {
        thread.add(module);
        while (module.calls == 0) std::this_thread::yield();
    }
    const int before = modules.front().calls;
    std::this_thread::sleep_for(300ms);
    EXPECT_GT(modules.front().calls, before + 5);
}

}  // namespace
}  // namespace webrtc
