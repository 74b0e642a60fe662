#pragma once

#include <orvane/WindowsVideoControl.h>

namespace webrtc {
inline namespace engine {

/// A registered control for as long as one of its callbacks is called: it is not removed meanwhile.
class ControlCall {
public:
    using Details = Orvane::WindowsVideoControl::WindowsVideoControlDetails;

    explicit ControlCall(unsigned id);
    ~ControlCall();
    ControlCall(const ControlCall&) = delete;
    ControlCall& operator=(const ControlCall&) = delete;

    /// Null when there is no such control.
    const Details* details() const { return mDetails; }

private:
    const unsigned mId;
    const Details* const mDetails;
};

}  // namespace engine
}  // namespace webrtc
