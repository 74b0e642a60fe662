#include "ConnectRace.h"

#include <sys/epoll.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "Socket.h"

namespace resip {
namespace {

/// RFC 8305, 8: "Connection Attempt Delay".
constexpr std::chrono::milliseconds kHeadStart{250};

void watch(int poll, int fd, std::uint32_t events) {
    epoll_event event{};
    event.events = events;
    event.data.fd = fd;
    ::epoll_ctl(poll, EPOLL_CTL_ADD, fd, &event);
}

}  // namespace

ConnectRace::ConnectRace(std::chrono::milliseconds patience)
    : mPatience(patience),
      mTimer(::timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC)),
      mPoll(mTimer < 0 ? -1 : ::epoll_create1(EPOLL_CLOEXEC)) {  // without one nothing begins
    watch(mPoll, mTimer, EPOLLIN);
}

ConnectRace::~ConnectRace() {
    for (const Runner& runner : mRunning) closeSocket(runner.line.socket);
    for (const Connected& line : mConnected) closeSocket(line.socket);
    ::close(mTimer);
    ::close(mPoll);
}

void ConnectRace::add(const GenericIPAddress& address, std::uint64_t tag) {
    mWaiting.push_back({-1, address, tag});
    arm(Clock::now());
}

std::optional<ConnectRace::Connected> ConnectRace::take() {
    if (mConnected.empty()) return std::nullopt;
    const Connected line = mConnected.front();
    mConnected.pop_front();
    return line;
}

void ConnectRace::process() {
    epoll_event events[16];
    const int count = ::epoll_wait(mPoll, events, std::size(events), 0);
    for (int i = 0; i < count; ++i) {
        if (events[i].data.fd != mTimer) finish(events[i].data.fd);
    }
    std::uint64_t expirations;
    [[maybe_unused]] const auto size = ::read(mTimer, &expirations, sizeof expirations);
    const Clock::time_point now = Clock::now();
    giveUpOld(now);
    while (!mWaiting.empty() && mNextStart <= now) startNext(now);
    arm(now);
}

void ConnectRace::startNext(Clock::time_point now) {
    Connected line = mWaiting.front();
    mWaiting.pop_front();
    line.socket = createSocketFor(Tuple(line.address, TransportType::TCP));
    if (line.socket < 0) {
        mError = errno;  // no IPv6 here, perhaps
        return;
    }
    mNextStart = now + kHeadStart;
    mRunning.push_back({line, now});
    int result;
    do {
        result = ::connect(line.socket, &line.address.getSockaddr(), line.address.length());
    } while (result != 0 && errno == EINTR);
    if (result != 0 && errno != EINPROGRESS) return fail(line.socket, errno);
    watch(mPoll, line.socket, EPOLLOUT);
}

void ConnectRace::finish(int socket) {
    int error = 0;
    socklen_t length = sizeof error;
    if (::getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &length) != 0) error = errno;
    if (error) return fail(socket, error);
    ::epoll_ctl(mPoll, EPOLL_CTL_DEL, socket, nullptr);
    const auto runner = std::find_if(mRunning.begin(), mRunning.end(),
                                     [=](const Runner& one) { return one.line.socket == socket; });
    mConnected.push_back(runner->line);
    mRunning.erase(runner);
}

void ConnectRace::giveUpOld(Clock::time_point now) {
    while (mPatience.count() && !mRunning.empty() && mRunning.front().start + mPatience <= now) {
        fail(mRunning.front().line.socket, ETIMEDOUT);
    }
}

void ConnectRace::fail(int socket, int error) {
    mError = error;
    mNextStart = {};  // nobody waits for one that has failed
    std::erase_if(mRunning, [=](const Runner& one) { return one.line.socket == socket; });
    closeSocket(socket);
}

void ConnectRace::arm(Clock::time_point now) {
    auto due = Clock::time_point::max();
    if (!mWaiting.empty()) due = mNextStart;
    if (mPatience.count() && !mRunning.empty()) {
        due = std::min(due, mRunning.front().start + mPatience);
    }
    itimerspec timer{};  // zero: never
    if (due != Clock::time_point::max()) {
        const auto wait =
            std::max<std::chrono::nanoseconds>(due - now, std::chrono::nanoseconds(1));
        timer.it_value.tv_sec = std::chrono::duration_cast<std::chrono::seconds>(wait).count();
        timer.it_value.tv_nsec = (wait % std::chrono::seconds(1)).count();
    }
    ::timerfd_settime(mTimer, 0, &timer, nullptr);
}

}  // namespace resip
