/*
 * Runs a headless browser in a network namespace of its own and answers a test's questions through
 * its page. The constructor makes a veth pair, starts an HTTP server thread, then the browser, and
 * hands it the far end. `ask` leaves a question in the state that mMutex guards; the page fetches
 * it with GET /question and sends the result with POST /answer, which wakes `ask`. `prepare` has
 * to succeed first, since the constructor changes the network that the process is in.
 */
#pragma once

#include <poll.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <string>
#include <thread>

#include "OwnNetwork.h"
#include "Program.h"
#include "SoundServer.h"

namespace resip {

/// A real browser without a screen, on a page that does what the test tells it. The page knows
/// browser.js. It lives on a network of its own, with a wire to that of the test.
class Browser {
public:
    static constexpr const char* kTestAddress = "10.9.9.1";

    /// Enters a network of the test's own. Null, or what is missing.
    static const char* prepare(const std::string& name) {
        // Looks for the programs first, since entering the network cannot be undone here. Call it
        // before other threads start: without root, the kernel refuses a new user namespace to a
        // process with several threads.
        if (!Program::isInstalled(name)) return "needs the browser";
        if (!SoundServer::isInstalled()) return "needs pulseaudio";
        return enterEmptyNetwork() ? nullptr : "needs a network of its own";
    }

    /// "chromium" or "firefox-esr"
    explicit Browser(const std::string& name) {
        run("ip link add near type veth peer name far && ip link set near up && "
            "ip address add 10.9.9.1/24 dev near");
        listen();
        const std::string page = "http://10.9.9.1:" + std::to_string(mPort) + "/";
        const std::string home = mHome.string();
        // The shell waits until the far end is in its network, so that the browser finds it there.
        // `exec` keeps the process id, by which `move` later enters that network.
        std::string command = "until ip link set far up; do sleep .01; done 2>/dev/null\n" +
                              addressCommand() + " && HOME=" + home + " exec " + name;
        if (name == "chromium") {
            command += " --headless=new --no-sandbox --disable-gpu --user-data-dir=" + home +
                       " --autoplay-policy=no-user-gesture-required"
                       " --disable-features=WebRtcHideLocalIpsWithMdns ";
        } else {
            std::ofstream(mHome / "user.js")
                << "user_pref('media.autoplay.default', 0);\n"
                   "user_pref('media.autoplay.blocking_policy', 0);\n"
                   "user_pref('media.peerconnection.ice.obfuscate_host_addresses', false);\n"
                   "user_pref('media.gmp-manager.url', '');\n";
            command += " --headless --no-remote --profile " + home + " ";
        }
        mProgram = std::make_unique<Program>(
            std::vector<std::string>{"unshare", "-n", "sh", "-c", command + page});
        // Until `unshare` has run, the child still shares the test's network, and the far end
        // would stay here. A link that cannot be read gives an empty path, which differs too, so
        // the loop also ends when the child has died.
        const auto isThere = [&] {  // on its network
            const std::string own = "/proc/" + std::to_string(mProgram->id()) + "/ns/net";
            std::error_code gone;
            return std::filesystem::read_symlink(own, gone) !=
                   std::filesystem::read_symlink("/proc/self/ns/net");
        };
        while (!isThere()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        run("ip link set far netns " + std::to_string(mProgram->id()));
    }
    ~Browser() {
        // The browser goes first, so that it writes nothing into its folder while that is deleted.
        // The thread notices mHasEnded after its current request or 50 ms of polling, and is
        // joined before its listener closes.
        mProgram.reset();
        mHasEnded = true;
        mServer.join();
        ::close(mListener);
        std::error_code ignored;
        std::filesystem::remove_all(mHome, ignored);
    }

    /// What an expression of the page gives: "" when it takes too long, and "Error…" when it
    /// throws.
    std::string ask(const std::string& expression, int seconds = 20) {
        std::unique_lock lock(mMutex);
        // This wait has no limit; `seconds` counts only from here on.
        mChanged.wait(lock, [&] { return mHasBegun; });  // a busy machine needs half a minute
        // The number sets equal expressions apart, since a question may be handed out several
        // times: asking 1+1 twice gives "1 1+1" and "2 1+1".
        mQuestion = std::to_string(++mCount) + " " + expression;
        mHasAnswer = false;
        mChanged.notify_all();
        mChanged.wait_for(lock, std::chrono::seconds(seconds), [&] { return mHasAnswer; });
        return mHasAnswer ? mAnswer : "";
    }

    /// Gives its computer another address, in place of the one that it had.
    void move() {
        run("nsenter -t " + std::to_string(mProgram->id()) +
            " -n sh -c 'ip address flush dev far; " + addressCommand() + "'");
    }

private:
    static void run(const std::string& command) {
        if (std::system(command.c_str()) != 0) std::abort();
    }
    std::string addressCommand() {
        return "ip address add 10.9.9." + std::to_string(++mAddress) +
               "/24 dev far && ip route add default via 10.9.9.1";
    }

    void listen() {
        mPort = freePort();
        mListener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_ANY);
        address.sin_port = htons(static_cast<std::uint16_t>(mPort));
        ::bind(mListener, reinterpret_cast<sockaddr*>(&address), sizeof address);
        ::listen(mListener, 8);
        mServer = std::thread([this] { serve(); });
    }

    /// One request after the other. The page asks for its next question again and again.
    void serve() {
        while (!mHasEnded) {
            pollfd waiting{mListener, POLLIN, 0};
            if (::poll(&waiting, 1, 50) <= 0) continue;
            const int client = ::accept4(mListener, nullptr, nullptr, SOCK_CLOEXEC);
            // Clients are served one at a time, so one that connects and stays silent must not
            // hold up the others for long.
            const timeval patience{1, 0};
            ::setsockopt(client, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
            std::string request;
            for (char bytes[4096]; !isComplete(request);) {
                const auto count = ::recv(client, bytes, sizeof bytes, 0);
                if (count <= 0) break;
                request.append(bytes, static_cast<std::size_t>(count));
            }
            const std::string body = answer(request);
            const std::string reply =
                "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Type: text/html\r\n"
                "Content-Length: " +
                std::to_string(body.size()) + "\r\n\r\n" + body;
            ::send(client, reply.data(), reply.size(), MSG_NOSIGNAL);
            ::close(client);
        }
    }

    static bool isComplete(const std::string& request) {
        const auto end = request.find("\r\n\r\n");
        if (end == request.npos) return false;
        for (const char* name : {"Content-Length: ", "content-length: "}) {
            const auto field = request.find(name);
            if (field >= end) continue;
            // 16 is the length of the field's name with colon and space, 4 that of the blank line:
            // with `end` at 100 and a length of 5, 109 bytes are needed.
            return request.size() >=
                   end + 4 + std::strtoul(request.c_str() + field + 16, nullptr, 10);
        }
        return true;
    }

    std::string answer(const std::string& request) {
        if (request.starts_with("GET / ")) {
            std::ifstream script(BROWSER_SCRIPT);
            return "<!doctype html><meta charset=utf-8><script>" +
                   std::string(std::istreambuf_iterator<char>(script), {}) + "</script>";
        }
        std::unique_lock lock(mMutex);
        if (request.starts_with("POST /answer ")) {
            mAnswer = request.substr(request.find("\r\n\r\n") + 4);
            mQuestion.clear();
            mHasAnswer = true;
            mChanged.notify_all();
        } else if (request.starts_with("GET /question ")) {
            if (!std::exchange(mHasBegun, true)) mChanged.notify_all();
            // Kept short, because the thread takes no other request meanwhile. The wait lets go of
            // mMutex, so `ask` can put its question; when none comes, the page gets an empty body.
            mChanged.wait_for(lock, std::chrono::milliseconds(100),
                              [&] { return !mQuestion.empty(); });
            return mQuestion;  // again and again, since this may not arrive
        }
        return "";
    }

    const std::filesystem::path mHome = [] {
        char name[] = "/tmp/browser-XXXXXX";
        return std::filesystem::path(::mkdtemp(name));
    }();
    int mPort = 0, mListener = -1;
    int mAddress = 1;
    std::atomic<bool> mHasEnded{false};
    std::thread mServer;
    // Made before the constructor's body runs, so the browser inherits its PULSE_SERVER.
    const SoundServer mSpeaker;  ///< without one, no sound moves in firefox
    std::unique_ptr<Program> mProgram;

    std::mutex mMutex;  ///< guards the rest
    std::condition_variable mChanged;
    std::string mQuestion, mAnswer;
    int mCount = 0;
    bool mHasBegun = false;  ///< the page is there
    bool mHasAnswer = false;
};

}  // namespace resip
