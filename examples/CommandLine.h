#pragma once

// What the examples that have a SIP account share: their options, and the terminal.

#include <arpa/inet.h>
#include <orvane/SipAccountSettings.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <map>
#include <set>
#include <string>

using Options = std::map<std::string, std::string>;

inline volatile std::sig_atomic_t interrupted = 0;
inline void endOnInterrupt() {
    std::signal(SIGINT, [](int) { interrupted = 1; });
}

/// --user alice --domain example.org [--password P] [--proxy HOST:PORT] [--transport udp|tcp|tls]
/// [--port N], and those in `others`. The password can also come from the environment, as
/// SIP_PASSWORD.
inline bool readOptions(int argc, char** argv, const std::set<std::string>& others,
                        Options& options, Orvane::SipAccount::SipAccountSettings& settings) {
    using namespace Orvane::SipAccount;
    const std::map<std::string, unsigned> transports{{"udp", SipAccountTransport_UDP},
                                                     {"tcp", SipAccountTransport_TCP},
                                                     {"tls", SipAccountTransport_TLS}};
    for (int i = 1; i < argc; i += 2) {
        const std::string name = argv[i];
        if (name.rfind("--", 0) != 0 || i + 1 == argc) return false;
        options[name.substr(2)] = argv[i + 1];
    }
    if (const char* password = std::getenv("SIP_PASSWORD")) settings.password = password;
    settings.ipVersion = Orvane::IpVersion_Auto;  // many mobile networks have IPv6 alone
    settings.useOptionsPing = true;  // or nobody calls once a firewall forgets the connection
    settings.optionsPingInterval = 30'000;
    for (const auto& [name, value] : options) {
        if (name == "user")
            settings.username = value;
        else if (name == "domain")
            settings.domain = value;
        else if (name == "password")
            settings.password = value;
        else if (name == "proxy")
            settings.outboundProxy = value;
        else if (name == "port")
            settings.minSipPort = settings.maxSipPort = std::atoi(value.c_str());
        else if (name == "transport" && transports.count(value))
            settings.sipTransportType = transports.at(value);
        else if (!others.count(name))
            return false;
    }
    return options.count("user") && options.count("domain");
}

/// An account without a server, for programs on this machine alone.
inline Orvane::SipAccount::SipAccountSettings localAccount(const char* user, int port) {
    Orvane::SipAccount::SipAccountSettings settings;
    settings.username = user;
    settings.domain = "127.0.0.1:" + std::to_string(port);
    settings.useRegistrar = false;
    settings.sipTransportType = Orvane::SipAccount::SipAccountTransport_UDP;
    settings.sourceAddress = "127.0.0.1";
    settings.minSipPort = settings.maxSipPort = port;
    return settings;
}

inline int freePort() {
    const int fd = ::socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    ::bind(fd, reinterpret_cast<sockaddr*>(&address), length);
    ::getsockname(fd, reinterpret_cast<sockaddr*>(&address), &length);
    ::close(fd);
    return ntohs(address.sin_port);
}

inline bool isLater(std::chrono::steady_clock::time_point start, int seconds) {
    return std::chrono::steady_clock::now() - start > std::chrono::seconds(seconds);
}

/// A line from the terminal, if there is one by now. False at the end of input.
inline bool readLine(std::string& line) {
    // Nothing may wait in a buffer, where poll does not see it.
    static const int unbuffered [[maybe_unused]] = std::setvbuf(stdin, nullptr, _IONBF, 0);
    pollfd input{STDIN_FILENO, POLLIN, 0};
    line.clear();
    return ::poll(&input, 1, 0) <= 0 || std::getline(std::cin, line);
}
