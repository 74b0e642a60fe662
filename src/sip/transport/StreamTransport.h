#pragma once

#include <map>
#include <vector>

#include "Connection.h"

namespace resip {

/// What TCP and TLS have in common: a socket that listens, and connections that are used again.
class StreamTransport : public Transport, private Connection::Owner {
public:
    /// Throws Transport::Exception when it is to listen and the port is taken.
    StreamTransport(const Tuple& address, const TransportOptions& options, Listener& listener,
                    const SocketHooks& hooks);
    ~StreamTransport() override;

    std::uint64_t send(const Tuple& destination, std::string_view bytes,
                       const Data& transactionId) override;
    void buildFdSet(FdSet& fds) override;
    void process(FdSet& fds) override;
    std::uint32_t getTimeTillNextProcessMS() const override;
    void reset() override;
    /// One over which a call of ours may still be answered stays open for that.
    void closeConnections() override;
    void hurryConnection(std::uint64_t flowKey) override;
    void closeConnection(std::uint64_t flowKey) override;

protected:
    virtual std::unique_ptr<Channel> makeChannel(int socket, const Tuple& peer,
                                                 Connection::Side side) = 0;

private:
    void listen();
    void accept();
    void makeRoom();
    void limitUnfinished();
    void onFrame(Connection& connection, StreamFramer::Frame frame) override;
    void onEnd(Connection& connection, TransportFailure reason, int detail) override;
    void forget(const Connection& connection, TransportFailure reason, int detail);
    void receive(Connection& connection, std::string bytes);
    static void noteAlias(Connection& connection, const SipMessage& message);

    bool leadsTo(const Connection& connection, const Tuple& destination) const;
    Connection* find(const Tuple& destination) const;
    Tuple named(Tuple destination) const;
    int openTo(const Tuple& destination, int localPort) const;
    int reopenTo(const Tuple& destination) const;
    Connection* connect(const Tuple& destination, const Data& transactionId);
    void noteFormerPort(const Connection& connection, TransportFailure reason, int detail);
    Connection& add(int socket, Tuple peer, Connection::Side side);

    int mSocket = -1;  ///< listens; none: connections are only made from here
    std::uint64_t mAcceptAgainMs = 0;
    std::vector<std::unique_ptr<Connection>> mConnections;
    std::map<GenericIPAddress, Data> mProvenNames;  ///< of servers whose connections have ended

    struct FormerPort {
        int port;
        std::uint64_t untilMs;
    };
    std::map<GenericIPAddress, FormerPort> mFormerPorts;  ///< ours, by servers that have hung up
};

}  // namespace resip
