#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace webrtc {
inline namespace engine {

/// Calls its modules every 10 ms, one after the other: what must come in time but not to the
/// sample. It has a thread only while it has modules. Any thread but its own may call.
class ModuleThread {
public:
    class Module {
    public:
        virtual void process() = 0;

    protected:
        ~Module() = default;
    };

    explicit ModuleThread(std::string name) : mName(std::move(name)) {}
    ~ModuleThread();

    void add(Module& module);

    /// Returns when no call of the module is under way.
    void remove(Module& module);

private:
    void run();

    const std::string mName;
    std::mutex mOwner;  // one `add` or `remove` at a time, so that a thread ends before the next
    std::mutex mMutex;
    std::condition_variable mChanged;
    std::vector<Module*> mModules;
    Module* mCalled = nullptr;
    std::thread mThread;
};

}  // namespace engine
}  // namespace webrtc
