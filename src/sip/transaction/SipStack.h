#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "TransactionUser.h"
#include "base/FdSet.h"
#include "base/GenericIPAddress.h"
#include "base/SelectInterruptor.h"
#include "security/BaseSecurity.h"
#include "sip/transport/Transport.h"

namespace resip {

class DnsStub;

struct SipStackOptions {
    std::vector<GenericIPAddress> nameServers;  ///< before the system's
    bool useSystemNameServers = true;
    bool lookUpIpv6 = true;
    /// Woken when work is queued from outside `process`.
    AsyncProcessHandler* wakeUp = nullptr;
    SocketHooks sockets;
    /// Needed for TLS. The stack loads its certificates.
    std::unique_ptr<BaseSecurity> security;
};

/// Transports, DNS and transactions of one user agent (RFC 3261 17 and 18, RFC 3263).
///
/// It has no thread: its owner calls `buildFdSet`, waits, and calls `process`. Everything happens
/// on that thread. Several stacks live beside each other, each on its own.
class SipStack {
public:
    explicit SipStack(SipStackOptions options);
    ~SipStack();

    // ---- Driving it

    void buildFdSet(FdSet& fds);
    void process(FdSet& fds);
    /// Upper limit of the wait; 0: now.
    std::uint32_t getTimeTillNextProcessMS() const;

    // ---- Transports

    /// Port 0 leaves the choice to the system. Throws Transport::Exception when the port is taken,
    /// BaseSecurity::Exception for a bad certificate or key.
    Transport* addTransport(TransportType type, int port, IpVersion version,
                            const TransportOptions& options = {});
    void closeConnections(Transport* transport);
    /// Closes a connection over which nothing comes back. Users hear of it as of any other end.
    void closeConnection(const Tuple& flow);
    /// Sends from this local address alone; "" lifts that. UDP needs a reset for it.
    void bindToAddress(Transport* transport, const Data& address);
    /// One that is not in use still receives.
    void setTransportInUse(Transport* transport, bool inUse);
    bool isTransportInUse(const Transport* transport) const;
    void setPreferIpv6(bool prefer);
    bool preferIpv6() const;
    /// Opens every datagram socket anew. Tries all before it throws.
    void resetTransports();
    /// The machine's own addresses may be others now. resetTransports knows that.
    void forgetRoutes();

    /// How a server on the internet sees us: what Contacts say there when a NAT stands in between.
    void setOutsideAddress(const GenericIPAddress& address);

    /// Requests for this name are for us. Our own addresses always are.
    void addAlias(const Data& host, int port);
    bool isMyDomain(const Data& host, int port) const;

    // ---- Messages

    void registerTransactionUser(TransactionUser& user);
    void unregisterTransactionUser(TransactionUser& user);
    /// Requests open a transaction, responses answer one. `user` hears what comes of it.
    void send(std::unique_ptr<SipMessage> message, TransactionUser* user);
    /// Sends a response without taking it. Its empty places are filled in.
    void respond(SipMessage& response);
    /// Answers nothing, not even that it came: the peer repeats it, and each copy is a new request.
    void ignore(const SipMessage& request);
    /// Bytes as they are over an open flow, or to an address.
    void sendRaw(const Tuple& destination, std::string_view bytes);
    /// Hands `message` to `user` after `ms` milliseconds, unless it has gone by then.
    void postMS(std::unique_ptr<Message> message, std::uint32_t ms, TransactionUser* user);

    // ----

    AsyncProcessHandler* wakeUp() const;  ///< of the options
    BaseSecurity* security() const;       ///< may be null
    std::shared_ptr<DnsStub> dnsStub() const;
    /// Forgets records, results and marks.
    void clearDnsCache();
    void setRfc5626Version(int version);
    int rfc5626Version() const;

private:
    class Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace resip
