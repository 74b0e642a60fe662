/*
 * Gives a test a folder of its own under /tmp and an nginx that runs from it; the folder must
 * outlive the server, whose configuration, pid file and temporary files lie in it.
 */
#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "Program.h"
#include "base/Socket.h"

namespace Orvane {

namespace fs = std::filesystem;

/// A folder that ends with the test.
class TestFolder {
public:
    TestFolder() {
        // mkdtemp writes the final name over the X's, so this has to be an array and not a pointer
        // to a literal.
        char name[] = "/tmp/orvane-test-XXXXXX";
        mPath = ::mkdtemp(name);
    }
    ~TestFolder() { fs::remove_all(mPath); }
    TestFolder(const TestFolder&) = delete;
    TestFolder& operator=(const TestFolder&) = delete;

    std::string write(const std::string& name, std::string_view text) const {
        // The temporary stream closes at the end of this statement, so the file is complete before
        // its path is handed out.
        std::ofstream(mPath / name) << text;
        return mPath / name;
    }
    std::string path() const { return mPath; }

private:
    fs::path mPath;
};

/// An nginx with the given server blocks. Its files are those of `folder`.
class Nginx {
public:
    static bool isInstalled() { return resip::Program::isInstalled("nginx"); }

    Nginx(const TestFolder& folder, const std::string& servers, int port)
        : mProgram({"nginx", "-e", "stderr", "-p", folder.path(), "-c",
                    folder.write("nginx.conf", kFrame + servers + "}")}) {
        resip::waitForPort(port);
    }

private:
    // The http block stays open here; the constructor adds the server blocks and the last brace.
    // With daemon off, nginx stays in the process that was started instead of moving to one of its
    // own.
    static inline const std::string kFrame = R"(
        daemon off; master_process off; pid nginx.pid;
        events {}
        http {
            access_log off; client_body_temp_path body; proxy_temp_path proxy;
            fastcgi_temp_path fastcgi; uwsgi_temp_path uwsgi; scgi_temp_path scgi;
            root .;
    )";

    resip::Program mProgram;
};

}  // namespace Orvane
