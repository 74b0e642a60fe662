/*
 * Writes a configuration for kamailio into a folder of its own and runs the server from it. The
 * constructor only prepares the folder and the file; start() launches the process and stop() ends
 * it, so a test can start it again with the same port and configuration. The destructor stops it
 * and removes the folder.
 */
#pragma once

#include <filesystem>
#include <fstream>

#include "Program.h"
#include "base/TransportType.h"

namespace resip {

/// A kamailio of the test's own, on a free port of 127.0.0.1.
class Kamailio {
public:
    /// `configuration` goes on from the lines that every one needs. "$FOLDER" is its own folder,
    /// "$PORT" its port.
    explicit Kamailio(std::string configuration, TransportType type = TransportType::UDP)
        : type(type) {
        std::filesystem::create_directories(mFolder);
        replace(configuration, "$FOLDER", mFolder);
        replace(configuration, "$PORT", std::to_string(port));
        // The temporary stream is closed at the end of this statement, so the file is complete
        // before start() can run.
        std::ofstream(mFolder + "/kamailio.cfg") << kHead << configuration;
    }
    ~Kamailio() {
        // The process has its runtime files in the folder, so it must end first.
        stop();
        std::filesystem::remove_all(mFolder);
    }

    static bool isInstalled(const std::string& module = "tm") {
        return Program::isInstalled("kamailio") &&
               std::filesystem::exists(std::string(kModules) + module + ".so");
    }
    const std::string& folder() const { return mFolder; }

    void start() {
        mProgram = std::make_unique<Program>(std::vector<std::string>{
            "kamailio", "-DD", "-E", "-f", mFolder + "/kamailio.cfg", "-l",
            std::string(transportParameter(type)) + ":127.0.0.1:" + std::to_string(port), "-m",
            "16", "-M", "4", "-Y", mFolder});
        // With UDP this returns at once, perhaps before the server listens.
        if (type != TransportType::UDP) waitForPort(port);
    }
    void stop() { mProgram.reset(); }

    const int port = freePort();
    const TransportType type;

private:
    static constexpr const char* kModules = "/usr/lib/x86_64-linux-gnu/kamailio/modules/";
    // The text begins right after the parenthesis because #!KAMAILIO has to be the first line of
    // the file.
    static constexpr const char* kHead = R"(#!KAMAILIO
debug=2
log_stderror=yes
fork=no
children=2
auto_aliases=no
dns=no
rev_dns=no
mpath="/usr/lib/x86_64-linux-gnu/kamailio/modules/"
loadmodule "pv.so"
loadmodule "textops.so"
loadmodule "sl.so"
loadmodule "tm.so"
loadmodule "rr.so"
loadmodule "maxfwd.so"
loadmodule "auth.so"
loadmodule "siputils.so"
modparam("auth", "qop", "auth")
modparam("auth", "nonce_expire", 30)
)";

    static void replace(std::string& text, const std::string& what, const std::string& by) {
        // The search goes on where the new text begins, so `by` must not contain `what`, or the
        // loop would not end.
        for (auto at = text.find(what); at != std::string::npos; at = text.find(what, at)) {
            text.replace(at, what.size(), by);
        }
    }

    // Named after the process, so two of them in one process at a time would share the folder.
    const std::string mFolder =
        (std::filesystem::temp_directory_path() / ("kamailio-" + std::to_string(::getpid())))
            .string();
    std::unique_ptr<Program> mProgram;
};

}  // namespace resip
