#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "DnsReply.h"
#include "base/FdSet.h"

struct ares_channeldata;

namespace resip {

/// Asks one DNS server, by datagram and where that is too small by stream.
/// The resolver library underneath guards against forged answers.
class NameServer {
public:
    struct Result {
        DnsQuestion question;
        DnsReply
            reply;  ///< kDnsNoResponse: the server kept silent for five seconds, or is not there
    };
    using SocketHook = std::function<void(int fd)>;

    /// Throws a BaseException when the library fails. `onSocketCreated` outlives this.
    NameServer(const GenericIPAddress& address, const SocketHook& onSocketCreated);
    ~NameServer();
    NameServer(const NameServer&) = delete;
    NameServer& operator=(const NameServer&) = delete;

    /// The servers that the system is set up with.
    static std::vector<GenericIPAddress> systemServers();

    const GenericIPAddress& address() const noexcept { return mAddress; }

    /// What this host's own file of hosts says; empty when that is nothing. Asks no server.
    DnsReply lookUpHostsFile(const DnsQuestion& question) const;

    /// `isLast`: no other server is asked when this one fails.
    void ask(const DnsQuestion& question, bool isLast);
    bool hasResults() const noexcept { return !mResults.empty(); }
    std::vector<Result> takeResults() { return std::exchange(mResults, {}); }

    void buildFdSet(FdSet& fds) const;
    void process(const FdSet& fds);
    std::uint32_t getTimeTillNextProcessMS() const;

private:
    struct Open;
    struct Asked;
    struct Wanted {
        bool toRead;
        bool toWrite;
    };
    void repeatQuestions();
    void send(std::shared_ptr<Open> open, bool hasOptions);
    static void onAnswer(void* asked, int status, int timeouts, unsigned char* bytes, int length);
    static void onSocketState(void* server, int fd, int toRead, int toWrite);
    static int onSocket(int fd, int type, void* self);

    const GenericIPAddress mAddress;
    const SocketHook& mOnSocketCreated;
    ares_channeldata* mChannel = nullptr;
    std::deque<std::pair<std::uint64_t, std::shared_ptr<Open>>> mRepeats;  ///< when, what
    bool mTakesOptions = true;  ///< until it answers only without
    std::map<int, Wanted> mSockets;
    std::vector<Result> mResults;
};

}  // namespace resip
