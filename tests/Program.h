#pragma once

#include <fcntl.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

namespace resip {

/// A server or a client of another make that a test starts, and ends with itself.
class Program {
public:
    explicit Program(std::vector<std::string> arguments) {
        // Before the fork: another thread may hold the lock of the memory then.
        std::vector<char*> argv;
        for (auto& argument : arguments) argv.push_back(argument.data());
        argv.push_back(nullptr);
        mProcess = ::fork();
        ::setpgid(mProcess, 0);  // by both, since nobody knows who comes first
        if (mProcess != 0) return;
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);  // even if the test crashes
        const int nowhere = ::open("/dev/null", O_RDWR);
        for (int fd = 0; fd < 3; ++fd) ::dup2(nowhere, fd);
        ::execvp(argv[0], argv.data());
        ::_exit(127);
    }
    ~Program() {
        if (mProcess <= 0) return;
        ::kill(-mProcess, SIGKILL);
        wait();
    }
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    pid_t process() const { return mProcess; }

    bool isRunning() const {
        siginfo_t ended{};
        ::waitid(P_PID, static_cast<id_t>(mProcess), &ended, WEXITED | WNOHANG | WNOWAIT);
        return ended.si_pid == 0;
    }
    pid_t id() const { return mProcess; }

    /// The exit code, once it has ended by itself.
    int wait() {
        int status = 0;
        ::waitpid(std::exchange(mProcess, -1), &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    static bool isInstalled(const std::string& name) {
        return std::system(("command -v " + name + " >/dev/null 2>&1").c_str()) == 0;
    }

private:
    pid_t mProcess;
};

/// A port of this machine, as the system's calls want it.
inline sockaddr_in loopback(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

/// A UDP and TCP port that nobody has right now. Neither other tests nor the system, for whoever
/// wants any port, give it out, so that it is still free when the program comes to take it.
inline int freePort() {
    static int next = ::getpid() * 16;
    for (;;) {
        const int port = 10'000 + next++ % 22'000;
        const sockaddr_in address = loopback(port);
        bool isFree = true;
        for (const int type : {SOCK_STREAM, SOCK_DGRAM}) {
            const int fd = ::socket(AF_INET, type, 0);
            isFree &= ::bind(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
            ::close(fd);
        }
        if (isFree) return port;
    }
}

/// Waits for a program that takes connections there. On a busy machine its start takes seconds.
inline void waitForPort(int port) {
    const sockaddr_in address = loopback(port);
    for (int i = 0; i < 2000; ++i) {
        const int fd = ::socket(AF_INET, SOCK_STREAM, 0);
        const bool listens =
            ::connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
        ::close(fd);
        if (listens) return;
        ::usleep(10'000);
    }
}

}  // namespace resip
