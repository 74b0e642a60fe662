#pragma once

#include <sys/socket.h>
#include <sys/un.h>

#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>

#include "Program.h"

namespace resip {

/// A PulseAudio of the test's own, without hardware: a speaker, and a microphone that hears what is
/// played to "room". While it lives, this process and its children use no other.
class SoundServer {
public:
    SoundServer() {
        std::filesystem::create_directories(folder);
        for (const char* const name : {"HOME", "XDG_RUNTIME_DIR"}) {
            ::setenv(name, folder.c_str(), 1);
        }
        ::setenv("PULSE_SERVER", ("unix:" + mSocket).c_str(), 1);
        start();
    }
    ~SoundServer() {
        mProgram.reset();
        ::unsetenv("PULSE_SERVER");
        std::filesystem::remove_all(folder);
    }

    static bool isInstalled() { return Program::isInstalled("pulseaudio"); }

    /// Also after `kill`.
    void start() {
        mProgram = std::make_unique<Program>(std::vector<std::string>{
            "pulseaudio", "-n", "--daemonize=no", "--exit-idle-time=-1", "--use-pid-file=no", "-L",
            "module-native-protocol-unix auth-anonymous=1 socket=" + mSocket, "-L",
            "module-null-sink sink_name=speaker", "-L", "module-null-sink sink_name=room", "-L",
            "module-remap-source master=room.monitor source_name=microphone", "-L",
            "module-null-sink sink_name=headset"});
        for (int i = 0; i < 500 && !answers(); ++i) ::usleep(10'000);
        control("set-default-sink speaker");
        control("set-default-source microphone");
    }
    void kill() { mProgram.reset(); }

    /// Stops it in its tracks, as a server that hangs, until `resume`.
    void hang() { ::kill(mProgram->id(), SIGSTOP); }
    void resume() { ::kill(mProgram->id(), SIGCONT); }

    /// A command of pactl: plugs, unplugs, changes the default.
    static bool control(const std::string& command) {
        return std::system(("pactl " + command + " >/dev/null 2>&1").c_str()) == 0;
    }

    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("sound-" + std::to_string(::getpid()));

private:
    bool answers() const {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        mSocket.copy(address.sun_path, sizeof address.sun_path - 1);
        const int fd = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const bool isThere =
            ::connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
        ::close(fd);
        return isThere && control("info");
    }

    const std::string mSocket = folder / "socket";
    std::unique_ptr<Program> mProgram;
};

}  // namespace resip
