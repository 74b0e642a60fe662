#pragma once

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <thread>
#include <vector>

#include "OwnNetwork.h"
#include "Program.h"

namespace resip {

/// A peer of the kind that browsers are, of another make. In each turn it offers or answers.
class AiortcPeer {
public:
    /// Enters a network of its own. Null, or what is missing.
    static const char* prepare() {
        if (std::system("/usr/bin/python3 -c 'import aiortc' 2>/dev/null") != 0) {
            return "needs python3-aiortc";
        }
        return enterOwnNetwork() ? nullptr : "needs a network of its own";
    }

    /// "offer" or "answer" for each turn; "video" before them, for pictures in place of sound;
    /// "robot", for two cameras and a data channel besides.
    explicit AiortcPeer(std::vector<std::string> roles) {
        std::vector<std::string> command{"/usr/bin/python3", AIORTC_PEER, mFolder.string()};
        command.insert(command.end(), roles.begin(), roles.end());
        mProgram = std::make_unique<Program>(command);
    }
    ~AiortcPeer() {
        mProgram.reset();
        std::filesystem::remove_all(mFolder);
    }

    void write(const std::string& description, int turn = 0) {
        std::ofstream(mFolder / "new") << description;
        std::filesystem::rename(mFolder / "new", mFolder / ("ours" + std::to_string(turn)));
    }
    std::string read(int turn = 0) const {
        return wait("theirs" + std::to_string(turn), "a=fingerprint");
    }
    /// Whether this comes within ten seconds: "connected", "heard", "turn 0".
    bool says(const std::string& word) const { return !wait("log", word).empty(); }

private:
    std::string wait(const std::string& name, const std::string& word) const {
        for (int i = 0; i < 1000; ++i) {
            std::ifstream file(mFolder / name);
            std::string text{std::istreambuf_iterator<char>(file), {}};
            if (text.find(word) != text.npos) return text;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return {};
    }

    const std::filesystem::path mFolder = [] {
        char name[] = "/tmp/aiortc-XXXXXX";
        return std::filesystem::path(::mkdtemp(name));
    }();
    std::unique_ptr<Program> mProgram;
};

}  // namespace resip
