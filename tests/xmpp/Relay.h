#pragma once

#include <poll.h>
#include <sys/socket.h>

#include <atomic>
#include <thread>
#include <vector>

#include "Program.h"
#include "base/Socket.h"

namespace Orvane::Xmpp {

/// A line to a port of this host that can break.
class Relay {
public:
    explicit Relay(int target) : mTarget("127.0.0.1", target) {
        const resip::Tuple own("127.0.0.1", port, resip::TransportType::TCP);
        mListener = resip::createSocketFor(own);
        ::bind(mListener, &own.getSockaddr(), own.length());
        ::listen(mListener, 8);
        mThread = std::thread([this] { run(); });
    }
    ~Relay() {
        mIsOver = true;
        mThread.join();
        cutNow();
        ::close(mListener);
    }

    /// Breaks all connections.
    void cut() {
        mIsCut = true;
        while (mIsCut) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }

    /// Lets nothing through any more on the connections that there are, and keeps them open.
    void silence() {
        mIsSilent = true;
        while (mIsSilent) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }

    /// Lets the server hear nothing any more. What it says still passes.
    void deafenServer() { mIsDeaf = true; }

    /// Hangs up on the server, as some routers do with old connections. What it says still passes.
    void hangUpOnServer() { mHangsUp = true; }

    const int port = resip::freePort();

private:
    struct Line {
        int ends[2];
        bool isSilent = false;
    };

    void run() {
        while (!mIsOver) {
            if (mIsCut) {
                cutNow();
                mIsCut = false;
            }
            if (mIsSilent) {
                for (Line& line : mLines) line.isSilent = true;
                mIsSilent = false;
            }
            if (mHangsUp.exchange(false)) {
                for (const Line& line : mLines) ::shutdown(line.ends[1], SHUT_WR);
            }
            std::vector<pollfd> fds{{mListener, POLLIN, 0}};
            for (const Line& line : mLines) {
                for (const int end : line.ends) fds.push_back({end, POLLIN, 0});
            }
            if (::poll(fds.data(), fds.size(), 5) <= 0) continue;
            for (std::size_t i = 1; i < fds.size(); ++i) {
                if (fds[i].revents) pass(mLines[(i - 1) / 2], (i - 1) % 2);
            }
            std::erase_if(mLines, [](const Line& line) { return line.ends[0] < 0; });
            if (fds[0].revents) accept();
        }
    }

    // Closed for programs that tests start meanwhile, or their copies would keep a line open.
    void accept() {
        const int server = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        ::connect(server, &mTarget.getSockaddr(), mTarget.length());
        mLines.push_back({{::accept4(mListener, nullptr, nullptr, SOCK_CLOEXEC), server}});
    }
    void pass(Line& line, std::size_t from) {
        char buffer[1 << 16];
        const auto size = line.ends[0] < 0 ? 0 : ::recv(line.ends[from], buffer, sizeof buffer, 0);
        if (size > 0 && (line.isSilent || (from == 0 && mIsDeaf))) return;
        if (size > 0) {
            ::send(line.ends[1 - from], buffer, static_cast<std::size_t>(size), MSG_NOSIGNAL);
        } else {
            close(line);
        }
    }
    static void close(Line& line) {
        for (int& end : line.ends) {
            if (end >= 0) ::close(std::exchange(end, -1));
        }
    }
    void cutNow() {
        for (Line& line : mLines) close(line);
        mLines.clear();
    }

    const resip::Tuple mTarget;
    int mListener;
    std::vector<Line> mLines;
    std::atomic<bool> mIsCut{false};
    std::atomic<bool> mIsSilent{false};
    std::atomic<bool> mIsDeaf{false};
    std::atomic<bool> mHangsUp{false};
    std::atomic<bool> mIsOver{false};
    std::thread mThread;
};

}  // namespace Orvane::Xmpp
