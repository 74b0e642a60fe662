/*
 * Stands between a sender and a receiver on the loopback: what comes to `port` goes on to the port
 * given, and what comes to the next one goes to the one after that. One thread receives, queues
 * and sends, so the queue needs no lock, and only the atomic flag is shared with the owner. The
 * sockets are bound before the thread starts and closed after it has been joined.
 */
#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <deque>
#include <string>
#include <thread>

#include "Program.h"
#include "base/Clock.h"

namespace Orvane::SipConversation {

/// Takes RTP and RTCP on a pair of ports and hands them on, late, and without every tenth packet.
class BadLine {
public:
    explicit BadLine(int to) : mTo(to) {
        for (int i = 0; i < 2; ++i) {
            mSockets[i] = ::socket(AF_INET, SOCK_DGRAM, 0);
            const sockaddr_in address = resip::loopback(port + i);
            EXPECT_EQ(
                ::bind(mSockets[i], reinterpret_cast<const sockaddr*>(&address), sizeof address),
                0);
        }
        mThread = std::thread([this] { run(); });
    }
    ~BadLine() {
        mEnds = true;
        mThread.join();
        for (const int fd : mSockets) ::close(fd);
    }

    // Made even, as RTP takes the even port and RTCP the odd one after it: 40001 becomes 40000.
    const int port = resip::freePort() & ~1;

private:
    static constexpr std::uint64_t kDelayMs = 300;
    struct Packet {
        std::uint64_t due;
        int component;
        std::string bytes;
    };

    void run() {
        std::deque<Packet> late;
        // The poll gives up after 5 ms, so late packets are sent and the end is noticed even when
        // nothing arrives.
        for (int count = 0; !mEnds;) {
            pollfd sockets[] = {{mSockets[0], POLLIN, 0}, {mSockets[1], POLLIN, 0}};
            ::poll(sockets, 2, 5);
            for (int i = 0; i < 2; ++i) {
                char buffer[2048];
                const auto size = ::recv(mSockets[i], buffer, sizeof buffer, MSG_DONTWAIT);
                // Only RTP that has really arrived is counted, so the 10th, 20th and so on are
                // dropped, and RTCP passes whole.
                if (size <= 0 || (i == 0 && ++count % 10 == 0)) continue;
                late.push_back({resip::Clock::monoMs() + kDelayMs, i,
                                std::string(buffer, static_cast<std::size_t>(size))});
            }
            // The delay is the same for each packet, so the queue is in the order of `due` and
            // looking at its front is enough.
            for (; !late.empty() && late.front().due <= resip::Clock::monoMs(); late.pop_front()) {
                const Packet& packet = late.front();
                const sockaddr_in to = resip::loopback(mTo + packet.component);
                ::sendto(mSockets[packet.component], packet.bytes.data(), packet.bytes.size(), 0,
                         reinterpret_cast<const sockaddr*>(&to), sizeof to);
            }
        }
    }

    const int mTo;
    int mSockets[2];
    std::atomic<bool> mEnds{false};
    std::thread mThread;
};

}  // namespace Orvane::SipConversation
