#pragma once

#include <poll.h>

#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <list>
#include <nlohmann/json.hpp>
#include <optional>

#include "Program.h"
#include "TestAuthority.h"
#include "base/Clock.h"

namespace Orvane {

/// A server that does what a test tells it: a WebSocket server (service.py), or another script of
/// this folder that takes orders in the same way.
class MockService {
public:
    using Json = nlohmann::json;

    explicit MockService(const std::optional<resip::TestAuthority::Pair>& identity = {},
                         const std::string& script = "service.py")
        : mIsSecure(identity.has_value()) {
        int ends[2];
        ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends);
        mOrders = ends[0];
        ::fcntl(ends[1], F_SETFD, 0);
        std::vector<std::string> command{"/usr/bin/python3", MOCK_SERVICES "/" + script,
                                         std::to_string(port), std::to_string(ends[1])};
        if (identity) {
            command.push_back(write("certificate", identity->certificate));
            command.push_back(write("key", identity->key));
        }
        mProgram.emplace(std::move(command));
        ::close(ends[1]);
        await("ready");
        for (const std::string& file : mFiles) ::unlink(file.c_str());
    }
    ~MockService() { ::close(mOrders); }
    MockService(const MockService&) = delete;
    MockService& operator=(const MockService&) = delete;

    std::string url(const std::string& scheme = "ws", const std::string& path = "/") const {
        return scheme + (mIsSecure ? "s" : "") + "://localhost:" + std::to_string(port) + path;
    }

    // ---- Orders. The server has obeyed when these return.

    /// From now on every request of that name gets these answers, each with its request's id.
    void answer(const std::string& name, const std::vector<Json>& answers) {
        order({{"on", name}, {"answers", answers}});
    }
    void answer(const std::string& name, const char* json) { answer(name, {Json::parse(json)}); }
    void send(const Json& message) { order({{"send", message}}); }
    void send(const char* json) { send(Json::parse(json)); }
    void close(int code) { order({{"close", code}}); }
    void cut() { order({{"cut", true}}); }
    /// For so many seconds the line is as good as dead.
    void mute(int seconds = 60) { order({{"mute", seconds}}); }
    /// With this HTTP status; 0 lets people in again.
    void refuse(int status) { order({{"refuse", status}}); }
    void order(const Json& order) {
        const std::string line = order.dump() + "\n";
        for (std::size_t sent = 0; sent < line.size();) {
            const auto count = ::write(mOrders, line.data() + sent, line.size() - sent);
            if (count <= 0) throw std::runtime_error("the mock service is gone");
            sent += static_cast<std::size_t>(count);
        }
        await("done");
    }

    // ---- What happened there. Each is told once, and waited for.

    /// The next request of that name.
    Json next(const std::string& name) {
        return take(name, [&](const Json& event) {
            if (event.value("event", "") != "message" || !event["message"].is_object())
                return false;
            const Json& message = event["message"];
            return message.value("cmd", "") == name ||
                   message.value("functionObject", Json::object()).value("functionName", "") ==
                       name;
        })["message"];
    }
    /// "open" with its "path", "closed" with "code" and "reason", "refused".
    Json await(const std::string& event) {
        return take(event, [&](const Json& one) { return one.value("event", "") == event; });
    }
    /// What has happened so far is not told any more.
    void forget() {
        order(Json::object());  // its answer comes after all that
        mEvents.clear();
    }
    /// Whether no request of that name has come within this time.
    bool isSilent(const std::string& name, int ms) {
        mPatience = ms;
        try {
            next(name);
        } catch (const std::runtime_error&) {
            mPatience = kPatience;
            return true;
        }
        mPatience = kPatience;
        return false;
    }

    const int port = resip::freePort();

private:
    static constexpr int kPatience = 15'000;

    Json take(const std::string& what, const std::function<bool(const Json&)>& isIt) {
        const auto end = resip::Clock::monoMs() + static_cast<std::uint64_t>(mPatience);
        for (;;) {
            for (auto event = mEvents.begin(); event != mEvents.end(); ++event) {
                if (!isIt(*event)) continue;
                Json result = std::move(*event);
                mEvents.erase(event);
                return result;
            }
            const auto now = resip::Clock::monoMs();
            pollfd socket{mOrders, POLLIN, 0};
            if (now >= end || ::poll(&socket, 1, static_cast<int>(end - now)) <= 0) {
                throw std::runtime_error("the mock service has not seen: " + what);
            }
            readMore();
        }
    }
    void readMore() {
        char buffer[65'536];
        const auto count = ::read(mOrders, buffer, sizeof buffer);
        if (count <= 0) throw std::runtime_error("the mock service has ended");
        mLine.append(buffer, static_cast<std::size_t>(count));
        for (std::size_t end; (end = mLine.find('\n')) != std::string::npos;) {
            mEvents.push_back(Json::parse(mLine.substr(0, end)));
            mLine.erase(0, end + 1);
        }
    }
    std::string write(const char* name, const resip::Data& text) {
        const std::string file =
            testing::TempDir() + "mock-" + std::to_string(port) + "-" + name + ".pem";
        std::ofstream(file) << text;
        mFiles.push_back(file);
        return file;
    }

    const bool mIsSecure;
    int mOrders;
    int mPatience = kPatience;
    std::string mLine;
    std::list<Json> mEvents;
    std::vector<std::string> mFiles;
    std::optional<resip::Program> mProgram;
};

}  // namespace Orvane
