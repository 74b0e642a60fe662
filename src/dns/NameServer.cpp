/*
 * Wraps one c-ares channel that is set up for a single server and turns its callbacks into a list
 * of results. ask sends a question through send and notes it in mRepeats; process feeds ready
 * sockets and timeouts to the library, which calls onAnswer, and then repeats what is still open.
 * onAnswer may start a search with the system's domains before it closes a question and adds to
 * mResults, which the owner fetches with takeResults. The library reports its sockets to
 * onSocketState, and buildFdSet passes them on.
 */
#include "NameServer.h"

#include <ares.h>
#include <netdb.h>
#include <resolv.h>

#include "base/BaseException.h"
#include "base/Clock.h"
#include "base/Random.h"

namespace resip {
namespace {

constexpr int kPatienceMs = 5000;
constexpr int kRepeatAfterMs = 1500;
constexpr int kInternetClass = 1;
constexpr int kLargestDatagram = 1232;  // fits into one packet on any IPv6 path

void check(int status) {
    if (status != ARES_SUCCESS) {
        throw BaseException(Data("DNS library: ") + ares_strerror(status));
    }
}

/// Once for the process. It is never cleaned up: other threads may be at it until the end.
void prepareLibrary() {
    // The static is set by the first caller, even with several threads. A failure is kept as well,
    // so each later NameServer throws again.
    static const int status = ares_library_init(ARES_LIB_INIT_ALL);
    check(status);
}

// Makes a list of one, as node{} leaves the next pointer null. The node has no room for the
// interface of a link-local address; onSocket sees to that.
ares_addr_port_node toNode(const GenericIPAddress& address) {
    ares_addr_port_node node{};
    node.family = address.getSockaddr().sa_family;
    node.udp_port = node.tcp_port = address.getPort();
    if (address.isV4()) {
        node.addr.addr4 = reinterpret_cast<const sockaddr_in&>(address.getSockaddr()).sin_addr;
    } else {
        const auto& v6 = reinterpret_cast<const sockaddr_in6&>(address.getSockaddr());
        std::memcpy(&node.addr.addr6, &v6.sin6_addr, sizeof v6.sin6_addr);
    }
    return node;
}

/// Of a link-local address: the index of its interface; 0 for others.
int scopeOf(const GenericIPAddress& address) {
    if (address.isV4()) return 0;
    return static_cast<int>(
        reinterpret_cast<const sockaddr_in6&>(address.getSockaddr()).sin6_scope_id);
}

/// Of a question that ended without a message to read.
DnsStatus statusOf(int aresStatus) {
    switch (aresStatus) {
        case ARES_ENODATA:
            // The name exists but has no records of this type, which is a valid, empty answer.
            return kDnsOk;
        case ARES_ENOTFOUND:
        case ARES_EBADNAME:
            return kDnsNoSuchName;
        case ARES_ESERVFAIL:
            return kDnsServerFailed;
        default:
            return kDnsNoResponse;
    }
}

template <typename Address, typename Record>
void takeAddresses(const hostent& host, std::vector<Record>& records) {
    for (char** at = host.h_addr_list; *at; ++at) {
        Address address;
        // Copied because the list holds plain char pointers without promised alignment. Address
        // must fit the family that was looked up: 4 bytes for in_addr, 16 for in6_addr.
        std::memcpy(&address, *at, sizeof address);
        records.push_back({GenericIPAddress(address)});
    }
}

}  // namespace

// Shared by the datagrams of one question and its entry in mRepeats. The first conclusive answer
// sets isOver; whatever comes later finds it set and adds no second result.
struct NameServer::Open {
    DnsQuestion question;
    bool isLast;
    bool isOver = false;
    std::optional<DnsReply> asItStands;  ///< a failure; the name is tried with the system's domains
};

/// One datagram of it.
struct NameServer::Asked {
    NameServer& server;
    std::shared_ptr<Open> open;
    bool hasOptions;
    bool isSearch;
};

NameServer::NameServer(const GenericIPAddress& address, const SocketHook& onSocketCreated)
    : mAddress(address), mOnSocketCreated(onSocketCreated) {
    prepareLibrary();
    ares_options options{};
    // Whoever holds the list of servers decides which error makes another one worth a try.
    options.flags = ARES_FLAG_NOALIASES | ARES_FLAG_NOCHECKRESP | ARES_FLAG_EDNS;
    options.ednspsz = kLargestDatagram;
    options.timeout = kPatienceMs;
    // The library sends each datagram once and repeatQuestions does the repeating. With a silent
    // server the first datagram goes out at 0 ms and the repeat at 1500; the timeout of the first
    // ends the question at 5000.
    options.tries = 1;
    options.ndots = 15;  // a search begins with the domains: names with dots were asked before
    options.sock_state_cb = onSocketState;
    options.sock_state_cb_data = this;
    check(ares_init_options(&mChannel, &options,
                            ARES_OPT_FLAGS | ARES_OPT_EDNSPSZ | ARES_OPT_TIMEOUTMS |
                                ARES_OPT_TRIES | ARES_OPT_NDOTS | ARES_OPT_SOCK_STATE_CB));
    ares_addr_port_node node = toNode(address);
    if (const int status = ares_set_servers_ports(mChannel, &node); status != ARES_SUCCESS) {
        // The destructor does not run when a constructor throws, so the channel is released here.
        ares_destroy(mChannel);
        check(status);
    }
    ares_set_socket_configure_callback(mChannel, onSocket, this);
}

NameServer::~NameServer() {
    // Calls onAnswer with ARES_EDESTRUCTION for each pending question, which frees its Asked, and
    // onSocketState for sockets that close. Both still find the members alive here.
    ares_destroy(mChannel);
}

std::vector<GenericIPAddress> NameServer::systemServers() {
    // The C library knows the interface of link-local servers, which the other one drops.
    struct __res_state state {};
    if (res_ninit(&state) != 0) throw BaseException("the system's name servers are unknown");
    std::vector<GenericIPAddress> servers;
    for (int i = 0; i < state.nscount; ++i) {
        const sockaddr_in& v4 = state.nsaddr_list[i];
        const sockaddr_in6* const v6 = state._u._ext.nsaddrs[i];
        // An IPv6 server leaves its slot in nsaddr_list without AF_INET and is found through the
        // pointer in nsaddrs. res_nclose releases those, so it comes after the loop.
        if (v4.sin_family == AF_INET) {
            servers.emplace_back(reinterpret_cast<const sockaddr&>(v4));
        } else if (v6) {
            servers.emplace_back(reinterpret_cast<const sockaddr&>(*v6));
        }
    }
    res_nclose(&state);
    return servers;
}

// ---- Questions

DnsReply NameServer::lookUpHostsFile(const DnsQuestion& question) const {
    DnsReply reply(question.type, kDnsOk);
    auto* const v4 = std::get_if<std::vector<DnsHostRecord>>(&reply.records);
    auto* const v6 = std::get_if<std::vector<DnsAAAARecord>>(&reply.records);
    // The file is consulted for address records alone. Other types, like names it lacks, give
    // kDnsOk without records, and the caller takes that as a reason to ask a server.
    if (!v4 && !v6) return reply;
    hostent* host = nullptr;
    const int family = v4 ? AF_INET : AF_INET6;
    if (ares_gethostbyname_file(mChannel, question.name.c_str(), family, &host) == ARES_SUCCESS) {
        if (v4) takeAddresses<in_addr>(*host, *v4);
        if (v6) takeAddresses<in6_addr>(*host, *v6);
    }
    ares_free_hostent(host);
    return reply;
}

void NameServer::ask(const DnsQuestion& question, bool isLast) {
    auto open = std::make_shared<Open>(Open{question, isLast});
    // The delay is the same for all and the clock never runs backwards, so the queue stays sorted
    // by time and repeatQuestions need only look at its front. An entry is popped before it is
    // sent, so a question is repeated once at most.
    mRepeats.emplace_back(Clock::monoMs() + kRepeatAfterMs, open);
    send(std::move(open), mTakesOptions);
}

/// Datagrams get lost, and some home routers drop questions with options (RFC 6891).
void NameServer::repeatQuestions() {
    while (!mRepeats.empty() && mRepeats.front().first <= Clock::monoMs()) {
        const auto open = std::move(mRepeats.front().second);
        mRepeats.pop_front();
        if (!open->isOver) send(open, false);
    }
}

// The library may call onAnswer before the call below returns, and that frees the Asked. The
// parameter open keeps the question, and with it name, alive until the end.
void NameServer::send(std::shared_ptr<Open> open, bool hasOptions) {
    const DnsQuestion& question = open->question;
    const char* const name = question.name.c_str();
    // In offices the telephone system may be just "pbx", in clusters "pbx.phones": the system knows
    // the domains to add.
    const bool isShort = isForAddresses(question) && question.name.find(".") == Data::npos;
    const bool isSearch = isShort || open->asItStands;
    auto* const asked = new Asked{*this, open, hasOptions, isSearch};
    // With ARES_FLAG_EDNS both library functions add the options themselves. A plain question
    // without them is therefore built by hand, with a size of 0.
    if (isSearch || hasOptions) {
        const auto query = isSearch ? ares_search : ares_query;
        return query(mChannel, name, kInternetClass, question.type, onAnswer, asked);
    }
    unsigned char* message = nullptr;
    int length = 0;
    const auto id = static_cast<std::uint16_t>(Random::getCryptoRandom());
    const int status = ares_create_query(name, kInternetClass, question.type, id,
                                         /*recursion*/ 1, &message, &length, /*options*/ 0);
    if (status == ARES_SUCCESS) {
        ares_send(mChannel, message, length, onAnswer, asked);
    } else {
        // Goes the usual way, so that asked is freed and the question still gets an outcome;
        // ARES_EBADNAME, for one, becomes kDnsNoSuchName.
        onAnswer(asked, status, 0, nullptr, 0);
    }
    ares_free_string(message);
}

void NameServer::onAnswer(void* argument, int status, int, unsigned char* bytes, int length) {
    const std::unique_ptr<Asked> asked(static_cast<Asked*>(argument));
    if (status == ARES_EDESTRUCTION) return;
    NameServer& server = asked->server;
    Open& open = *asked->open;
    if (open.isOver) {
        // The question with options timed out although another datagram has settled it, for
        // example the bare repeat sent after 1500 ms. From now on this server gets its questions
        // without options at once.
        if (status == ARES_ETIMEOUT && asked->hasOptions) server.mTakesOptions = false;
        return;
    }
    const DnsQuestion& question = open.question;
    DnsReply reply(question.type, statusOf(status));
    if (bytes && length > 0) {
        reply = DnsReply::parse(question, {bytes, static_cast<std::size_t>(length)});
    }
    if (!asked->isSearch && reply.isEmpty()) {
        if (open.asItStands) return;  // the search is under way
        // Another server may know the name as it stands, and some domains have every name.
        const bool isUnknown =
            reply.status == kDnsNoSuchName || (reply.status == kDnsServerFailed && open.isLast);
        if (isUnknown && isForAddresses(question)) {
            open.asItStands = std::move(reply);
            return server.send(asked->open, asked->hasOptions);
        }
    }
    open.isOver = true;
    // The caller asked for the name as it stands. If that was kDnsNoSuchName and the search then
    // met silence, kDnsNoSuchName is reported, and the server does not count as silent.
    if (open.asItStands && reply.isEmpty()) reply = *open.asItStands;
    server.mResults.push_back({question, std::move(reply)});
}

// ---- Sockets

int NameServer::onSocket(int fd, int, void* self) {
    const auto& server = *static_cast<const NameServer*>(self);
    // Without its interface no link-local server can be reached, and the library connects without.
    const int interface = scopeOf(server.mAddress);
    // Index 0 means there is no interface to bind to. Returning -1 makes the library give up this
    // socket.
    if (interface &&
        setsockopt(fd, SOL_SOCKET, SO_BINDTOIFINDEX, &interface, sizeof interface) != 0) {
        return -1;
    }
    if (server.mOnSocketCreated) server.mOnSocketCreated(fd);
    return 0;
}

void NameServer::onSocketState(void* server, int fd, int toRead, int toWrite) {
    auto& sockets = static_cast<NameServer*>(server)->mSockets;
    if (toRead || toWrite) {
        sockets[fd] = {toRead != 0, toWrite != 0};
    } else {
        sockets.erase(fd);
    }
}

void NameServer::buildFdSet(FdSet& fds) const {
    for (const auto& [fd, wanted] : mSockets) {
        if (wanted.toRead) fds.setRead(fd);
        if (wanted.toWrite) fds.setWrite(fd);
    }
}

void NameServer::process(const FdSet& fds) {
    // ares_process_fd can call onSocketState, which adds and erases entries of mSockets and would
    // invalidate the iterator.
    const auto sockets = mSockets;  // changes underneath
    for (const auto& [fd, wanted] : sockets) {
        // An error counts as readable, because the library learns of it, such as a refused
        // datagram, by reading.
        const bool canRead = wanted.toRead && (fds.canRead(fd) || fds.hasError(fd));
        const bool canWrite = wanted.toWrite && fds.canWrite(fd);
        if (!canRead && !canWrite) continue;
        ares_process_fd(mChannel, canRead ? fd : ARES_SOCKET_BAD, canWrite ? fd : ARES_SOCKET_BAD);
    }
    ares_process_fd(mChannel, ARES_SOCKET_BAD, ARES_SOCKET_BAD);  // what takes too long
    // Comes last, so that questions answered just now are over and not sent again.
    repeatQuestions();
}

std::uint32_t NameServer::getTimeTillNextProcessMS() const {
    timeval timeout{};
    if (!ares_timeout(mChannel, nullptr, &timeout)) return 0xFFFFFFFF;
    // Rounded up: 1 s and 200 µs give 1001 ms. Rounded down, the last fraction would give 0 and
    // the caller would spin until the timeout is due.
    const auto wait =
        static_cast<std::uint64_t>(timeout.tv_sec * 1000 + (timeout.tv_usec + 999) / 1000);
    const std::uint64_t now = Clock::monoMs();
    const std::uint64_t repeat = mRepeats.empty() ? UINT64_MAX : mRepeats.front().first;
    return static_cast<std::uint32_t>(std::min(wait, repeat > now ? repeat - now : 0));
}

}  // namespace resip
