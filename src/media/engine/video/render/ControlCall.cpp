#include "ControlCall.h"

#include <condition_variable>
#include <map>
#include <mutex>

namespace {

using Orvane::WindowsVideoControl::WindowsVideoControlDetails;

struct Control {
    WindowsVideoControlDetails* details = nullptr;  // null: on its way out
    int calls = 0;
};

/// Of the whole process, to its end: renderers may outlive static objects.
struct Registry {
    std::mutex mutex;
    std::condition_variable returned;
    std::map<unsigned, Control> controls;
};

Registry& registry() {
    static auto* const only = new Registry;
    return *only;
}

const WindowsVideoControlDetails* beginCall(unsigned id) {
    const std::lock_guard lock(registry().mutex);
    const auto control = registry().controls.find(id);
    if (control == registry().controls.end() || !control->second.details) return nullptr;
    ++control->second.calls;
    return control->second.details;
}

/// Returns when none of its callbacks is under way.
void takeOut(unsigned id, std::unique_lock<std::mutex>& lock) {
    auto& controls = registry().controls;
    if (controls.count(id) == 0) return;
    controls[id].details = nullptr;
    registry().returned.wait(lock, [&] { return controls[id].calls == 0; });
    controls.erase(id);
}

}  // namespace

namespace webrtc {
inline namespace engine {

ControlCall::ControlCall(unsigned id) : mId(id), mDetails(beginCall(id)) {}

ControlCall::~ControlCall() {
    if (!mDetails) return;
    {
        const std::lock_guard lock(registry().mutex);
        --registry().controls[mId].calls;
    }
    registry().returned.notify_all();
}

}  // namespace engine
}  // namespace webrtc

namespace Orvane {
namespace WindowsVideoControl {

void VideoControlList::addDX9ExVideoControl(unsigned int id, WindowsVideoControlDetails* details) {
    std::unique_lock lock(registry().mutex);
    takeOut(id, lock);
    registry().controls[id].details = details;
}

WindowsVideoControlDetails* VideoControlList::getDX9EXVideoControlDetails(unsigned int id) {
    const std::lock_guard lock(registry().mutex);
    const auto control = registry().controls.find(id);
    return control == registry().controls.end() ? nullptr : control->second.details;
}

void VideoControlList::removeDX9ExVideoControl(unsigned int id) {
    std::unique_lock lock(registry().mutex);
    takeOut(id, lock);
}

}  // namespace WindowsVideoControl
}  // namespace Orvane
