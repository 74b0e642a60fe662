#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "Program.h"
#include "base/Socket.h"

namespace Orvane {

namespace fs = std::filesystem;

/// Waits until somebody listens on that port of this host.
inline void waitForPort(int port) {
    const resip::Tuple address("127.0.0.1", port, resip::TransportType::TCP);
    for (int i = 0; i < 500; ++i) {
        const int fd = ::socket(AF_INET, SOCK_STREAM, 0);
        const bool listens = ::connect(fd, &address.getSockaddr(), address.length()) == 0;
        resip::closeSocket(fd);
        if (listens) return;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

/// A folder that ends with the test.
class TestFolder {
public:
    TestFolder() {
        char name[] = "/tmp/orvane-test-XXXXXX";
        mPath = ::mkdtemp(name);
    }
    ~TestFolder() { fs::remove_all(mPath); }
    TestFolder(const TestFolder&) = delete;
    TestFolder& operator=(const TestFolder&) = delete;

    std::string write(const std::string& name, std::string_view text) const {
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
        waitForPort(port);
    }

private:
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
