#pragma once

#include <orvane/WindowsVideoControl.h>

namespace webrtc {
inline namespace engine {

/// A registered control for as long as one of its callbacks is called: it is not removed meanwhile.
/// Another control may have its id later, but never its registration.
class ControlCall {
public:
    using Details = Orvane::WindowsVideoControl::WindowsVideoControlDetails;

    /// `registration` 0: whichever control has the id.
    explicit ControlCall(unsigned id, unsigned registration = 0);
    ~ControlCall();
    ControlCall(const ControlCall&) = delete;
    ControlCall& operator=(const ControlCall&) = delete;

    /// Null when there is no such control.
    const Details* details() const { return mDetails; }
    unsigned registration() const { return mRegistration; }
    /// Whether there is one on this thread: who stops what is seen waits for it.
    static bool isUnderWay();

private:
    const unsigned mId;
    unsigned mRegistration = 0;
    const Details* mDetails = nullptr;
};

}  // namespace engine
}  // namespace webrtc
