#pragma once

#include <poll.h>
#include <sys/socket.h>

#include <atomic>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include "Program.h"
#include "base/Socket.h"
#include "sip/message/Responses.h"

namespace Orvane {
namespace SipAccount {

/// A registrar on a UDP port of this host that gives the first request the answer that
/// it is told, and accepts all others.
class ScriptedRegistrar {
public:
    struct Answer {
        int code;  ///< 0: none
        std::string headers = {};
    };

    ScriptedRegistrar() : ScriptedRegistrar(Answer{200}) {}
    /// `seenHost` and `seenPort`: the address that requests seem to come from.
    explicit ScriptedRegistrar(Answer first, std::string seenHost = {}, int seenPort = 0,
                               int port = resip::freePort())
        : port(port),
          mAnswer(std::move(first)),
          mSeenHost(std::move(seenHost)),
          mSeenPort(seenPort) {
        const resip::Tuple address("127.0.0.1", port, resip::TransportType::UDP);
        mSocket = resip::createSocketFor(address);
        ::bind(mSocket, &address.getSockaddr(), address.length());
        mThread = std::thread([this] { run(); });
    }
    ~ScriptedRegistrar() {
        mStops = true;
        mThread.join();
        resip::closeSocket(mSocket);
    }

    /// Every request of that method so far, without copies.
    std::vector<resip::SipMessage> requests(resip::MethodTypes method = resip::REGISTER) {
        std::lock_guard lock(mMutex);
        std::vector<resip::SipMessage> result;
        for (const auto& request : mRequests) {
            if (request.method() == method) result.push_back(request);
        }
        return result;
    }

    /// From now on requests of that method get this answer.
    void answer(resip::MethodTypes method, int code) {
        std::lock_guard lock(mMutex);
        mCodes[method] = code;
    }

    const int port;

private:
    void run() {
        std::string bytes(65536, 0);
        while (!mStops) {
            pollfd fd{mSocket, POLLIN, 0};
            if (::poll(&fd, 1, 20) <= 0) continue;
            sockaddr_storage from{};
            socklen_t length = sizeof from;
            const auto size = ::recvfrom(mSocket, bytes.data(), bytes.size(), 0,
                                         reinterpret_cast<sockaddr*>(&from), &length);
            if (size < 10) continue;  // a keep-alive
            const auto request =
                resip::SipMessage::fromWire(bytes.substr(0, static_cast<std::size_t>(size)));
            const std::string answer = answerTo(*request, ntohs(((sockaddr_in&)from).sin_port));
            if (answer.empty()) continue;
            ::sendto(mSocket, answer.data(), answer.size(), 0, reinterpret_cast<sockaddr*>(&from),
                     length);
        }
    }

    std::string answerTo(const resip::SipMessage& request, int fromPort) {
        std::lock_guard lock(mMutex);
        const auto& id = request.getTransactionId();
        const bool isCopy = !mRequests.empty() && mRequests.back().getTransactionId() == id;
        if (!isCopy) {
            const auto code = mCodes.find(request.method());
            if (code != mCodes.end()) {
                mAnswer = {code->second};
            } else if (!mRequests.empty()) {
                mAnswer = {200};
            }
            mRequests.push_back(request);
        }
        if (!mAnswer.code) return {};
        auto response = resip::makeResponse(request, mAnswer.code);
        resip::Via& via = response->header(resip::h_Vias).front();
        via.setParam("received", mSeenHost.empty() ? "127.0.0.1" : mSeenHost);
        via.setParam("rport", std::to_string(mSeenPort ? mSeenPort : fromPort));
        if (request.method() == resip::REGISTER && mAnswer.code == 200 &&
            request.header(resip::h_Expires).number() > 0) {
            response->header(resip::h_Contacts) = request.header(resip::h_Contacts);
            response->header(resip::h_Expires) = request.header(resip::h_Expires);
        }
        std::string text = response->toWire();
        return text.insert(text.find("\r\n\r\n") + 2, mAnswer.headers);
    }

    Answer mAnswer;  ///< to the latest request
    const std::string mSeenHost;
    const int mSeenPort;
    std::map<resip::MethodTypes, int> mCodes;
    std::vector<resip::SipMessage> mRequests;
    std::mutex mMutex;
    std::atomic<bool> mStops{false};
    int mSocket;
    std::thread mThread;
};

}  // namespace SipAccount
}  // namespace Orvane
