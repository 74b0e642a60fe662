#pragma once

// One `poll` for the terminal and the phone, in place of a turn every few milliseconds.

#include <orvane/PhoneInternal.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

/// Can be read when an event of the phone waits for `process`. An event loop of GTK, Qt or your own
/// can watch such a descriptor as well. It has to outlive the phone.
class PhoneSignal {
public:
    PhoneSignal() = default;
    ~PhoneSignal() { ::close(mEvents); }
    PhoneSignal(const PhoneSignal&) = delete;
    PhoneSignal& operator=(const PhoneSignal&) = delete;

    void watch(Orvane::Phone* phone) {
        // Called on the phone's own thread, which has better things to do than to run handlers.
        dynamic_cast<Orvane::PhoneInternal*>(phone)->setCallbackHook(
            [](void* self) { ::eventfd_write(static_cast<PhoneSignal*>(self)->mEvents, 1); }, this);
    }

    /// Returns when the phone has events, a signal came or, if `typing`, a line was typed.
    void wait(bool typing) {
        pollfd sources[] = {{mEvents, POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
        ::poll(sources, typing ? 2 : 1, -1);
        eventfd_t count;
        ::eventfd_read(mEvents, &count);  // before `process`: what comes meanwhile wakes us again
    }

private:
    const int mEvents = ::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
};
