/*
 * Keeps a table of controls by id, and keeps the details of each in place while a ControlCall uses
 * them. A ControlCall counts itself in for as long as it lives; takeOut first hides the details
 * from new calls, then waits until the count is 0. One mutex guards the table for all threads,
 * while tCalls counts for its own thread.
 */
#include "ControlCall.h"

#include <condition_variable>
#include <map>
#include <mutex>

namespace {

using Orvane::WindowsVideoControl::WindowsVideoControlDetails;

struct Control {
    WindowsVideoControlDetails* details = nullptr;  // null: on its way out
    unsigned registration = 0;
    int calls = 0;
};

/// Of the whole process, to its end: renderers may outlive static objects.
struct Registry {
    std::mutex mutex;
    std::condition_variable returned;
    std::map<unsigned, Control> controls;
    unsigned registrations = 0;
};

Registry& registry() {
    static auto* const only = new Registry;
    return *only;
}

thread_local int tCalls = 0;

/// Returns when none of its callbacks is under way.
void takeOut(unsigned id, std::unique_lock<std::mutex>& lock) {
    auto& controls = registry().controls;
    if (controls.count(id) == 0) return;
    controls[id].details = nullptr;
    // Waiting gives up the mutex, which the destructor of ControlCall needs to count itself out.
    // On a thread that itself holds a call to this id the wait would not end; isUnderWay tells
    // beforehand.
    registry().returned.wait(lock, [&] { return controls[id].calls == 0; });
    controls.erase(id);
}

}  // namespace

namespace webrtc {
inline namespace engine {

ControlCall::ControlCall(unsigned id, unsigned registration) : mId(id) {
    const std::lock_guard lock(registry().mutex);
    const auto found = registry().controls.find(id);
    if (found == registry().controls.end() || !found->second.details) return;
    Control& control = found->second;
    // 0 takes whichever control has the id now. Another number must match, so a caller that knew
    // an earlier control of the same id is refused.
    if (registration != 0 && registration != control.registration) return;
    ++control.calls;
    ++tCalls;
    mRegistration = control.registration;
    mDetails = control.details;
}

ControlCall::~ControlCall() {
    if (!mDetails) return;
    // tCalls belongs to the thread, so a ControlCall must end on the thread where it began.
    --tCalls;
    {
        const std::lock_guard lock(registry().mutex);
        --registry().controls[mId].calls;
    }
    registry().returned.notify_all();
}

bool ControlCall::isUnderWay() {
    return tCalls > 0;
}

}  // namespace engine
}  // namespace webrtc

namespace Orvane {
namespace WindowsVideoControl {

void VideoControlList::addDX9ExVideoControl(unsigned int id, WindowsVideoControlDetails* details) {
    std::unique_lock lock(registry().mutex);
    takeOut(id, lock);
    // Numbers begin at 1, which leaves 0 free for callers that do not mind which registration they
    // get.
    registry().controls[id] = {details, ++registry().registrations};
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
