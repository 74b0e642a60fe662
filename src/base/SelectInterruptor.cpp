/*
 * An eventfd and an atomic state together wake a loop that waits on an FdSet. The loop calls
 * `buildFdSet` before each wait and `process` after it, while `interrupt` may come from other
 * threads and writes to the descriptor only when the state says that the loop waits.
 */
#include "SelectInterruptor.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <system_error>

namespace resip {

SelectInterruptor::SelectInterruptor() : mEvent(::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {
    if (mEvent < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
}

SelectInterruptor::~SelectInterruptor() {
    ::close(mEvent);
}

void SelectInterruptor::interrupt() {
    if (mState.exchange(State::Notified) != State::Waiting) return;
    // It can only fail when the counter is full, and then the reader is awake anyway.
    const std::uint64_t one = 1;
    [[maybe_unused]] const auto written = ::write(mEvent, &one, sizeof one);
}

void SelectInterruptor::buildFdSet(FdSet& fds) {
    fds.setRead(mEvent);
    State state = State::Working;
    // An `interrupt` during the work left Notified but wrote nothing, so the descriptor would not
    // end this wait. The state stays Notified until `process`.
    if (!mState.compare_exchange_strong(state, State::Waiting) && state == State::Notified) {
        fds.returnAtOnce();
    }
}

void SelectInterruptor::process(FdSet& fds) {
    mState = State::Working;
    if (!fds.canRead(mEvent)) return;
    std::uint64_t count;
    // One read sets the counter back to zero, however many writes it holds.
    [[maybe_unused]] const auto read = ::read(mEvent, &count, sizeof count);
}

}  // namespace resip
