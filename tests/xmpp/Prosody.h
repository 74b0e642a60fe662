/*
 * Runs a private Prosody from a temporary folder and supplies the certificate authority that the
 * test servers share. The constructor writes certificate, accounts and configuration first and
 * then starts the server, which reads them from disk. Port and folder stay the same for the life
 * of the object, so a test can stop the server, change files and start it again. Clients that use
 * OpenSSL's default locations accept the certificates after trust().
 */
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>
#include <string>
#include <thread>

#include "Program.h"
#include "TestAuthority.h"

namespace Orvane::Xmpp {

/// A folder that goes with its owner.
class TestFolder {
public:
    TestFolder() {
        // An array and not a literal, because mkdtemp writes the final name over the X's.
        char name[] = "/tmp/orvane-xmpp-XXXXXX";
        mPath = ::mkdtemp(name);
    }
    ~TestFolder() { std::filesystem::remove_all(mPath); }
    // A copy would delete the folder while the other owner still uses it.
    TestFolder(const TestFolder&) = delete;
    TestFolder& operator=(const TestFolder&) = delete;

    const std::string& path() const { return mPath; }
    // Creates missing folders on the way, replaces a file that exists and returns the full path.
    // The file is closed on return, so another program can read it at once.
    std::string write(const std::string& name, const std::string& text) const {
        const std::string file = mPath + "/" + name;
        std::filesystem::create_directories(std::filesystem::path(file).parent_path());
        std::ofstream(file) << text;
        return file;
    }

private:
    std::string mPath;
};

/// A prosody for the domain example.test, with users alice, bob and carol, whose password is
/// "secret".
class Prosody {
public:
    struct Options {
        std::string modules;  ///< more of them: "\"smacks\"; \"carbons\";"
        std::string global;   ///< more lines of the configuration
        std::string end;      ///< lines behind it: components
        std::string names = "DNS:example.test,DNS:*.example.test,IP:127.0.0.1";
        // A negative number gives a certificate that has already expired.
        int daysLeft = 1;  ///< of the certificate
    };
    static bool isInstalled() { return resip::Program::isInstalled("prosody"); }

    Prosody() : Prosody(Options()) {}
    explicit Prosody(const Options& options) {
        certify(options);
        for (const char* user : {"alice", "bob", "carol"}) setPassword(user, "secret");
        const std::string& folder = mFolder.path();
        // The place of the extra lines matters. `global` stands before VirtualHost, since settings
        // after that line belong to the host; `end` comes last, where components can open sections
        // of their own. internal_plain fits the accounts that setPassword() writes.
        mConfiguration = mFolder.write("prosody.cfg.lua", R"(
run_as_root = true
data_path = ")" + folder + R"(/data"
pidfile = ")" + folder + R"(/prosody.pid"
plugin_paths = { "/usr/lib/prosody/modules" }
interfaces = { "127.0.0.1" }
c2s_ports = { )" + std::to_string(port) + R"( }
s2s_ports = {}
modules_enabled = { "roster"; "saslauth"; "tls"; "disco"; "ping"; "time"; "version"; "smacks"; "private"; "csi"; )" +
                                                              options.modules + R"( }
modules_disabled = { "s2s" }
authentication = "internal_plain"
c2s_require_encryption = true
log = { debug = ")" + folder + R"(/log" }
)" + options.global + R"(
https_ssl = { key = ")" + folder + R"(/key.pem"; certificate = ")" +
                                                              folder + R"(/certificate.pem" }
VirtualHost "example.test"
ssl = { key = ")" + folder + R"(/key.pem"; certificate = ")" + folder +
                                                              R"(/certificate.pem" }
)" + options.end);
        start();
    }

    // Also restarts: emplace destroys a former program before it starts the new one, which finds
    // the same port, accounts and configuration.
    void start() {
        mProgram.emplace(std::vector<std::string>{"prosody", "-F", "--config", mConfiguration});
        resip::waitForPort(port);
    }
    void stop() { mProgram.reset(); }
    /// From the next start on.
    void certify(const Options& options) const {
        const auto pair = authority().issue({options.names, options.daysLeft});
        mFolder.write("certificate.pem", pair.certificate.toString());
        mFolder.write("key.pem", pair.key.toString());
    }
    // Writes the account file directly, without the server. The dot of the domain is written as
    // %2e in the folder's name. The password goes into a Lua string as it is, so it must not
    // contain quotes or backslashes.
    void setPassword(const std::string& user, const std::string& password) const {
        mFolder.write("data/example%2etest/accounts/" + user + ".dat",
                      "return { [\"password\"] = \"" + password + "\" };");
    }

    std::string log() const {
        std::ifstream file(mFolder.path() + "/log");
        return {std::istreambuf_iterator<char>(file), {}};
    }

    /// Whether somebody has logged in with this address, within ten seconds.
    bool awaitLogin(const std::string& address) const {
        // 1000 rounds of 10 ms make the ten seconds, not counting the time to read the log. The
        // whole log is searched each time, so an earlier login counts too, and an address without
        // a resource matches any resource.
        for (int i = 0; i < 1000; ++i) {
            if (log().find("Resource bound: " + address) != std::string::npos) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return false;
    }

    /// Who issued the certificate. The same for all servers of a test program.
    static const resip::TestAuthority& authority() {
        static const resip::TestAuthority authority(10);
        return authority;
    }
    /// For OpenSSL's SSL_CERT_DIR: makes this program trust the authority.
    static void trust() {
        // Static, because SSL_CERT_DIR points to the folder until the program ends.
        static const TestFolder folder;
        const std::string file = folder.write("root.pem", authority().rootPem().toString());
        // OpenSSL looks for roots by a hash of their subject, so root.pem is found only through
        // the links that this makes. It has to follow the write.
        std::system(("openssl rehash " + folder.path() + " >/dev/null 2>&1").c_str());
        ::setenv("SSL_CERT_DIR", folder.path().c_str(), 1);
    }

    const int port = resip::freePort();

private:
    // Outlives mProgram, which is declared later and so destroyed first.
    TestFolder mFolder;
    std::string mConfiguration;
    std::optional<resip::Program> mProgram;
};

}  // namespace Orvane::Xmpp
