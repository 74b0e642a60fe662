#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "GenericIPAddress.h"

namespace resip {

/// Connects to addresses side by side, each a little after the one before, and gives out the
/// sockets in the order in which they connect (RFC 8305, 5). It closes the others when it goes.
///
/// Any loop can drive it: wait until `descriptor` can be read, and call `process`.
class ConnectRace {
public:
    /// `patience`: for each address; 0: for as long as the system tries.
    explicit ConnectRace(std::chrono::milliseconds patience = std::chrono::milliseconds(0));
    ~ConnectRace();
    ConnectRace(const ConnectRace&) = delete;
    ConnectRace& operator=(const ConnectRace&) = delete;

    /// Also while others are under way, as the answers of the DNS come. `tag` comes back with the
    /// socket.
    void add(const GenericIPAddress& address, std::uint64_t tag = 0);

    /// -1 when the system has none left.
    int descriptor() const { return mPoll; }
    void process();

    struct Connected {
        int socket;  ///< non-blocking; its taker closes it
        GenericIPAddress address;
        std::uint64_t tag;
    };
    std::optional<Connected> take();
    /// Whether all that were added have been taken or have failed.
    bool isOver() const { return mWaiting.empty() && mRunning.empty() && mConnected.empty(); }
    /// Why the last one failed (errno); 0 when none did.
    int error() const { return mError; }

private:
    using Clock = std::chrono::steady_clock;
    struct Runner {
        Connected line;
        Clock::time_point start;
    };

    void startNext(Clock::time_point now);
    void finish(int socket);
    void giveUpOld(Clock::time_point now);
    void fail(int socket, int error);
    void arm(Clock::time_point now);

    const std::chrono::milliseconds mPatience;
    const int mTimer;
    const int mPoll;
    std::deque<Connected> mWaiting;  ///< without sockets
    std::vector<Runner> mRunning;    ///< the first to start is the first
    std::deque<Connected> mConnected;
    Clock::time_point mNextStart;
    int mError = 0;
};

}  // namespace resip
