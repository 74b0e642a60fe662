/*
 * Races TCP connections on the loopback interface between ports that accept, refuse or stay
 * silent, and checks the order of the winners and the final error. The helper run() drives a race
 * as an event loop would: take what is ready, stop if it is over, else wait on the descriptor and
 * process.
 */
#include "base/ConnectRace.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/resource.h>

#include "SilentPort.h"

namespace resip {
namespace {

/// What the race comes to: the next socket, or nothing.
std::optional<ConnectRace::Connected> run(ConnectRace& race) {
    for (;;) {
        // Taking comes before the question whether the race is over, so a socket that is ready is
        // still handed out.
        if (const auto connected = race.take()) return connected;
        if (race.isOver()) return std::nullopt;
        pollfd wait{race.descriptor(), POLLIN, 0};
        ::poll(&wait, 1, 10'000);
        race.process();
    }
}

TEST(ConnectRace, WhoeverAnswersFirstWins) {
    const SilentPort silent;
    const Tuple own("127.0.0.1", freePort(), TransportType::TCP);
    const int listener = createSocketFor(own);
    ::bind(listener, &own.getSockaddr(), own.length());
    ::listen(listener, 2);
    const auto at = [](int port) { return *GenericIPAddress::parse("127.0.0.1", port); };

    ConnectRace race(std::chrono::seconds(1));
    race.add(at(silent.port), 1);
    race.add(at(freePort()), 2);  // refuses
    race.add(at(silent.port), 3);
    race.add(at(own.getPort()), 4);
    race.add(at(own.getPort()), 5);
    for (const std::uint64_t tag : {4, 5}) {
        const auto connected = run(race);
        ASSERT_TRUE(connected);
        EXPECT_EQ(connected->tag, tag);
        sockaddr_in peer{};
        socklen_t length = sizeof peer;
        EXPECT_EQ(::getpeername(connected->socket, reinterpret_cast<sockaddr*>(&peer), &length), 0);
        // A socket that was taken belongs to the caller, who has to close it.
        closeSocket(connected->socket);
    }
    EXPECT_FALSE(run(race));  // the silent ones get a second
    EXPECT_EQ(race.error(), ETIMEDOUT);
    closeSocket(listener);
}

TEST(ConnectRace, SaysThatItCannotBegin) {
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    // dup() yields the lowest free number. If that is 5, a limit of 6 leaves descriptor 5 as the
    // last to be had, which is not enough for a race.
    const int next = ::dup(0);
    closeSocket(next);
    const rlimit one{static_cast<rlim_t>(next) + 1, usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &one);
    EXPECT_EQ(ConnectRace().descriptor(), -1);
    ::setrlimit(RLIMIT_NOFILE, &usual);
}

}  // namespace
}  // namespace resip
