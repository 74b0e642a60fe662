#pragma once

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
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

struct RegistrarScript {
    int code = 200;             ///< the answer to the first request; 0: none
    std::string headers = {};   ///< of that answer
    std::string seenHost = {};  ///< where requests seem to come from, if not from where they do
    int seenPort = 0;
    std::string address = "127.0.0.1";
    int port = resip::freePort();
    bool listsContacts = true;
};

/// A registrar over UDP that answers the first request as it is told, and accepts all others.
class ScriptedRegistrar {
public:
    explicit ScriptedRegistrar(RegistrarScript script = {})
        : port(script.port), mScript(std::move(script)) {
        const resip::Tuple address(mScript.address, port, resip::TransportType::UDP);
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
    /// From now on requests seem to come from this port.
    void seePort(int port) {
        std::lock_guard lock(mMutex);
        mScript.seenPort = port;
    }
    /// From now on requests seem to come from this host.
    void seeHost(const std::string& host) {
        std::lock_guard lock(mMutex);
        mScript.seenHost = host;
    }
    /// From now on it lists this contact, too.
    void list(const resip::NameAddr& contact) {
        std::lock_guard lock(mMutex);
        mBindings.push_back(contact);
    }
    /// From now on requests of that method get this answer, also one that still waits for any.
    void answer(resip::MethodTypes method, int code) {
        std::lock_guard lock(mMutex);
        mCodes[method] = code;
        if (!mCode && !mRequests.empty() && mRequests.back().method() == method) mCode = code;
    }

    const int port;

private:
    void run() {
        std::string bytes(65536, 0);
        while (!mStops) {
            pollfd fd{mSocket, POLLIN, 0};
            if (::poll(&fd, 1, 20) <= 0) continue;
            sockaddr_storage from{};
            auto* const sender = reinterpret_cast<sockaddr*>(&from);
            socklen_t length = sizeof from;
            const auto size = ::recvfrom(mSocket, bytes.data(), bytes.size(), 0, sender, &length);
            if (size < 10) continue;  // a keep-alive
            const auto request =
                resip::SipMessage::fromWire(bytes.substr(0, static_cast<std::size_t>(size)));
            const std::string answer = answerTo(*request, resip::GenericIPAddress(*sender));
            if (!answer.empty()) ::sendto(mSocket, answer.data(), answer.size(), 0, sender, length);
        }
    }

    std::string answerTo(const resip::SipMessage& request, const resip::GenericIPAddress& from) {
        std::lock_guard lock(mMutex);
        const bool isCopy =
            !mRequests.empty() && mRequests.back().getTransactionId() == request.getTransactionId();
        if (!isCopy) {
            const auto code = mCodes.find(request.method());
            mCode = mRequests.empty() ? mScript.code : code != mCodes.end() ? code->second : 200;
            mRequests.push_back(request);
        }
        if (!mCode) return {};
        auto response = resip::makeResponse(request, mCode);
        resip::Via& via = response->header(resip::h_Vias).front();
        via.setReceived(mScript.seenHost.empty() ? from.addressText()
                                                 : resip::Data(mScript.seenHost));
        via.setParam("rport", std::to_string(mScript.seenPort ? mScript.seenPort : from.getPort()));
        if (request.method() == resip::REGISTER && mCode == 200) {
            bind(request);
            if (!mBindings.empty() && mScript.listsContacts) {
                response->header(resip::h_Contacts) = mBindings;
            }
            response->header(resip::h_Expires) = request.header(resip::h_Expires);
        }
        if (mCode == 423) {  // whatever was asked for, it is too short
            const auto asked = request.header(resip::h_Expires).number();
            response->header(resip::h_MinExpires).setNumber(asked + 1);
        }
        std::string text = response->toWire();
        if (mRequests.size() == 1) text.insert(text.find("\r\n\r\n") + 2, mScript.headers);
        return text;
    }

    void bind(const resip::SipMessage& request) {
        const resip::NameAddr& contact = request.header(resip::h_Contacts).front();
        const auto known =
            std::find_if(mBindings.begin(), mBindings.end(), [&](const resip::NameAddr& binding) {
                return binding.uri().text() == contact.uri().text();
            });
        if (known != mBindings.end()) mBindings.erase(known);
        if (request.header(resip::h_Expires).number() > 0) mBindings.push_back(contact);
    }

    RegistrarScript mScript;
    resip::ParserContainer<resip::NameAddr> mBindings;
    std::map<resip::MethodTypes, int> mCodes;
    std::vector<resip::SipMessage> mRequests;
    int mCode = 200;  ///< for the latest one
    std::mutex mMutex;
    std::atomic<bool> mStops{false};
    int mSocket;
    std::thread mThread;
};

}  // namespace SipAccount
}  // namespace Orvane
