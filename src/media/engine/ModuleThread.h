#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace webrtc {
inline namespace engine {

/// Calls its modules again and again, one after the other: what must come in time but not to the
/// sample. It has a thread only while it has modules. Any thread but its own may call.
class ModuleThread {
public:
    class Module {
    public:
        virtual void process() = 0;

    protected:
        ~Module() = default;
    };

    ModuleThread(std::string name, std::chrono::milliseconds period)
        : mName(std::move(name)), mPeriod(period) {}
    ~ModuleThread();

    /// Calls it for the first time at once.
    void add(Module& module);

    /// Returns when no call of the module is under way.
    void remove(Module& module);

private:
    void run();

    const std::string mName;
    const std::chrono::milliseconds mPeriod;
    std::mutex mOwner;  // one `add` or `remove` at a time, so that a thread ends before the next
    std::mutex mMutex;
    std::condition_variable mChanged;
    std::vector<Module*> mModules;
    Module* mCalled = nullptr;
    bool mHasNewModule = false;
    std::thread mThread;
};

}  // namespace engine
}  // namespace webrtc
