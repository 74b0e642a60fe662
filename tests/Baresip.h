#pragma once

#include <arpa/inet.h>
#include <poll.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "Program.h"

namespace resip {

/// A softphone of another make on a port of 127.0.0.1. It answers at once, speaks G.711, G.722 and
/// Opus, whistles 440 Hz and records what it hears.
class Baresip {
public:
    struct Sound {
        int rate = 0, channels = 0;
        std::vector<std::int16_t> samples;
    };

    /// `source` "aubridge,x" sends back what it hears. `account` is added to its account's
    /// parameters, `configuration` to its file.
    explicit Baresip(const std::string& source = "ausine,440", const std::string& account = "",
                     const std::string& configuration = "") {
        std::filesystem::create_directories(mFolder);
        std::ofstream(mFolder / "accounts")
            << "<sip:baresip@127.0.0.1:" << port << ">;regint=0;answermode=auto" << account << '\n';
        std::ofstream(mFolder / "contacts");
        std::ofstream(mFolder / "config")
            << "sip_listen 127.0.0.1:" << port << "\nnet_interface 127.0.0.1\naudio_source "
            << source << "\naudio_player aubridge,x\nausrc_srate 48000\nausrc_channels 2\nsnd_path "
            << mFolder.string() << "\nctrl_tcp_listen 127.0.0.1:" << mControlPort
            << "\nmodule_path /usr/lib/baresip/modules\n"
               "module g711.so\nmodule g722.so\nmodule opus.so\nmodule ausine.so\n"
               "module aubridge.so\nmodule sndfile.so\n"
               "module_tmp account.so\nmodule_app menu.so\nmodule_app ctrl_tcp.so\n"
            << configuration;
        mProgram =
            std::make_unique<Program>(std::vector<std::string>{"baresip", "-f", mFolder.string()});
        connect();
    }
    ~Baresip() {
        ::close(mControl);
        mProgram.reset();
        std::filesystem::remove_all(mFolder);
    }
    Baresip(const Baresip&) = delete;
    Baresip& operator=(const Baresip&) = delete;

    static bool isInstalled() { return Program::isInstalled("baresip"); }

    pid_t process() const { return mProgram->process(); }
    std::string uri() const { return "sip:baresip@127.0.0.1:" + std::to_string(port); }

    /// "dial" with a URI, "hold", "resume", "transfer" with a URI, "hangup".
    void command(const std::string& name, const std::string& parameters = "") {
        const std::string json =
            R"({"command":")" + name + R"(","params":")" + parameters + R"("})";
        const std::string netstring = std::to_string(json.size()) + ':' + json + ',';
        (void)!::send(mControl, netstring.data(), netstring.size(), MSG_NOSIGNAL);
    }

    /// All that it has told so far, as JSON: `"type":"CALL_ESTABLISHED"`, `"CALL_CLOSED"` ...
    const std::string& events() {
        char buffer[4096];
        for (;;) {
            const auto size = ::recv(mControl, buffer, sizeof buffer, MSG_DONTWAIT);
            if (size <= 0) return mEvents;
            mEvents.append(buffer, static_cast<std::size_t>(size));
        }
    }

    /// The digits that the peer pressed.
    std::string digits() {
        const std::string parameter = R"("param":")";
        std::string digits;
        for (auto at = events().find("CALL_DTMF_START"); at != mEvents.npos;
             at = mEvents.find("CALL_DTMF_START", at + 1)) {
            const auto digit = mEvents.find(parameter, at);
            if (digit != mEvents.npos) digits += mEvents[digit + parameter.size()];
        }
        return digits;
    }

    /// What it has heard, a piece for each time that its decoder was started.
    std::vector<Sound> heard() const {
        std::vector<std::filesystem::path> files;
        for (const auto& entry : std::filesystem::directory_iterator(mFolder)) {
            if (entry.path().string().ends_with("-dec.wav")) files.push_back(entry.path());
        }
        std::sort(files.begin(), files.end());
        std::vector<Sound> pieces;
        for (const auto& file : files) pieces.push_back(read(file));
        return pieces;
    }

    const int port = freePort();

private:
    void connect() {
        const sockaddr_in address = resip::loopback(mControlPort);
        for (int i = 0; i < 500 && mProgram->isRunning(); ++i) {
            mControl = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
            if (::connect(mControl, reinterpret_cast<const sockaddr*>(&address), sizeof address) ==
                0) {
                return;
            }
            ::close(std::exchange(mControl, -1));
            ::usleep(10'000);
        }
    }

    /// The header has 44 bytes. Its lengths are right only once the file is closed.
    static Sound read(const std::filesystem::path& path) {
        std::ifstream file(path, std::ios::binary);
        const std::string bytes{std::istreambuf_iterator<char>(file), {}};
        Sound sound;
        if (bytes.size() < 44) return sound;
        const auto byte = [&](std::size_t at) { return static_cast<std::uint8_t>(bytes[at]); };
        sound.channels = byte(22);
        sound.rate = byte(24) | byte(25) << 8;
        for (std::size_t at = 44; at + 1 < bytes.size(); at += 2) {
            sound.samples.push_back(static_cast<std::int16_t>(byte(at) | byte(at + 1) << 8));
        }
        return sound;
    }

    static inline int mCount = 0;
    const std::filesystem::path mFolder =
        std::filesystem::temp_directory_path() /
        ("baresip-" + std::to_string(::getpid()) + '-' + std::to_string(++mCount));
    [[maybe_unused]] const int mTlsPort = freePort();  ///< it takes the port after its own as well
    const int mControlPort = freePort();
    std::unique_ptr<Program> mProgram;
    int mControl = -1;
    std::string mEvents;
};

}  // namespace resip
