/*
 * Starts a private ejabberd on a free local port and registers its users through the control
 * program. The constructor writes all files into a temporary folder, hands them to the server's
 * user, starts the server and waits for its port before it registers anybody. The server and the
 * registrations share one command line prefix, so they agree on node, configuration and folders.
 */
#pragma once

#include "xmpp/Prosody.h"

namespace Orvane::Xmpp {

/// An ejabberd for the domain example.test, with users alice and bob, whose password is "secret".
/// The certificate is of Prosody's authority. It takes some seconds to start.
class Ejabberd {
public:
    /// Debian's runs as its own user only, so root alone can start it.
    static bool isInstalled() {
        return ::getuid() == 0 && resip::Program::isInstalled("ejabberdctl");
    }

    /// `global`: more lines of the configuration.
    explicit Ejabberd(const std::string& global = "") {
        const auto pair = Prosody::authority().issue({"DNS:example.test"});
        const std::string& folder = mFolder.path();
        mFolder.write("certificate.pem", pair.certificate.toString() + pair.key.toString());
        mFolder.write("inetrc",
                      "{lookup,[\"file\",\"native\"]}.\n{host,{127,0,0,1}, "
                      "[\"localhost\"]}.\n{file, resolv, \"/etc/resolv.conf\"}.\n");
        // The files are of no interest, but writing them creates the folders that the command line
        // names.
        mFolder.write("logs/none", "");
        mFolder.write("spool/none", "");
        // The port is part of the node name, so servers side by side do not clash: port 5300 gives
        // xmpp5300@localhost.
        mFolder.write("ejabberdctl.cfg",
                      "ERLANG_NODE=xmpp" + std::to_string(port) + "@localhost\nERL_DIST_PORT=" +
                          std::to_string(resip::freePort()) + "\nINET_DIST_INTERFACE=127.0.0.1\n");
        mFolder.write(
            "ejabberd.yml",
            R"(
hosts: [ "example.test" ]
loglevel: info
certfiles: [ ")" +
                folder +
                R"(/certificate.pem" ]
auth_password_format: plain
listen:
  - { port: )" + std::to_string(port) +
                R"(, ip: "127.0.0.1", module: ejabberd_c2s, starttls_required: true, zlib: true }
modules:
  mod_adhoc: {}
  mod_admin_extra: {}
  mod_disco: {}
  mod_last: {}
  mod_ping: {}
  mod_privacy: {}
  mod_private: {}
  mod_roster: {}
  mod_stream_mgmt: { resend_on_timeout: if_offline }
  mod_time: {}
)" + global + "\n");
        // The files belong to root so far, and the server could not use them. This has to come
        // after the last write and before the start.
        std::system(("chown -R ejabberd:ejabberd " + folder).c_str());
        mProgram.emplace(command({"foreground"}));
        resip::waitForPort(port);
        // Accounts are made by the running server, so an open port is needed first. An exit code
        // of 0 ends the tries for a user; otherwise there is a second's pause, up to 20 times.
        for (const char* user : {"alice", "bob"}) {
            // It may be slow to begin.
            for (int i = 0; i < 20; ++i) {
                resip::Program registration(command({"register", user, "example.test", "secret"}));
                if (registration.wait() == 0) break;
                std::this_thread::sleep_for(std::chrono::seconds(1));
            }
        }
    }

    // Empty as long as there is no log file.
    std::string log() const {
        std::ifstream file(mFolder.path() + "/logs/ejabberd.log");
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // Chosen before the constructor's body runs, which puts it into the configuration and the node
    // name.
    const int port = resip::freePort();

private:
    // setpriv gives up root for the server's user, and HOME moves into the folder, which that user
    // owns. The words in `last` follow the options and say what to do, such as "foreground" or
    // "register".
    std::vector<std::string> command(const std::vector<std::string>& last) const {
        const std::string& folder = mFolder.path();
        std::vector<std::string> result{"setpriv",
                                        "--reuid=ejabberd",
                                        "--regid=ejabberd",
                                        "--clear-groups",
                                        "env",
                                        "HOME=" + folder,
                                        "ejabberdctl",
                                        "--config-dir",
                                        folder,
                                        "--config",
                                        folder + "/ejabberd.yml",
                                        "--ctl-config",
                                        folder + "/ejabberdctl.cfg",
                                        "--logs",
                                        folder + "/logs",
                                        "--spool",
                                        folder + "/spool"};
        result.insert(result.end(), last.begin(), last.end());
        return result;
    }

    // Declared before the program, so it is destroyed after it: the folder is still there while
    // the program is being ended.
    TestFolder mFolder;
    std::optional<resip::Program> mProgram;
};

}  // namespace Orvane::Xmpp
