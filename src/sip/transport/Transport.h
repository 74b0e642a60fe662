#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "base/BaseException.h"
#include "base/FdSet.h"
#include "base/Tuple.h"
#include "sip/message/TransportFailure.h"

namespace resip {

class SipMessage;

/// What the owner of a stack wants to know of its sockets.
struct SocketHooks {
    /// Before a socket is bound or connected; false refuses it.
    std::function<bool(int fd, TransportType type)> onCreated;
    std::function<void(int fd)> onClosing;
};

struct TransportOptions {
    Data interfaceText;  ///< local address; "" for all
    bool listen = true;  ///< streams: also take connections

    // TLS alone
    Data tlsDomain;       ///< whose certificate, when the security object knows several
    Data certificatePem;  ///< "" or "none": one of the security object's, if it has any
    Data privateKeyPem;
    Data keyPassPhrase;
    bool verifyClients = false;  ///< ask those who connect for a certificate
};

/// One address on which the stack sends and receives. Owned by the stack, driven on its thread.
class Transport {
public:
    class Exception : public BaseException {
    public:
        using BaseException::BaseException;
        const char* name() const noexcept override { return "Transport::Exception"; }
    };
    class PortInUse : public Exception {
    public:
        using Exception::Exception;
    };

    /// What comes in, and what became of what went out. The transport selector implements it.
    class Listener {
    public:
        virtual void onMessage(std::unique_ptr<SipMessage> message) = 0;
        /// `transactionId` as given to `send`; `detail` is an errno or 0.
        virtual void onSendFailed(const Data& transactionId, TransportFailure reason,
                                  int detail) = 0;
        /// Whatever was sent over `flow` and waits for an answer will get none.
        virtual void onFlowFailed(const Tuple& flow, TransportFailure reason, int detail) = 0;
        /// An open connection has ended, though not through `closeConnections`.
        virtual void onConnectionTerminated(const Tuple& flow) = 0;
        /// A CRLF that answers a keep-alive.
        virtual void onPong(const Tuple& flow) = 0;

    protected:
        ~Listener() = default;
    };

    virtual ~Transport() = default;

    /// Where it is bound; its type and IP version.
    const Tuple& tuple() const noexcept { return mTuple; }
    int port() const noexcept { return mTuple.getPort(); }
    IpVersion ipVersion() const noexcept { return mTuple.ipVersion(); }
    TransportType transport() const noexcept { return mTuple.getType(); }
    /// The local address it is restricted to, or "".
    const Data& interfaceText() const noexcept { return mInterface; }
    /// Restricts it to another local address; "" takes back the one it was made with. A datagram
    /// socket follows with the next `reset`, streams with their next connection.
    void bindToAddress(const Data& address);
    /// One that is not in use still receives.
    bool isInUse() const noexcept { return mIsInUse; }
    void setInUse(bool inUse) noexcept { mIsInUse = inUse; }

    /// Shows the one of these options from the next connection on. Throws BaseSecurity::Exception
    /// when it is of no use.
    virtual void setCertificate(const TransportOptions&) {}

    /// Queues bytes for `destination`; its flow key, when set, names an open connection and no
    /// other will do. Gives back the key of the flow that they take. Failure is reported to the
    /// listener, never thrown.
    virtual std::uint64_t send(const Tuple& destination, std::string_view bytes,
                               const Data& transactionId) = 0;

    virtual void buildFdSet(FdSet& fds) = 0;
    virtual void process(FdSet& fds) = 0;
    /// Milliseconds until `process` is due whatever the sockets do.
    virtual std::uint32_t getTimeTillNextProcessMS() const { return 0xFFFFFFFF; }

    /// Opens the sockets anew on the same address, after the network changed. Streams keep their
    /// connections. Throws Exception when the address cannot be bound.
    virtual void reset() = 0;
    /// What waits for an answer on one fails with FlowGone.
    virtual void closeConnections() {}
    /// The one of that flow fails soon if it is not made by then.
    virtual void hurryConnection(std::uint64_t /*flowKey*/) {}
    /// Closes the one of that flow as if the peer had.
    virtual void closeConnection(std::uint64_t /*flowKey*/) {}

protected:
    Transport(const Tuple& tuple, const TransportOptions& options, Listener& listener,
              const SocketHooks& hooks);

    /// A new non-blocking socket of this transport's kind, bound to `address`. Throws Exception.
    int openSocket(const Tuple& address) const;
    void closeSocket(int fd) const;
    /// Takes over the port that the system chose for `fd`.
    void notePort(int fd);

    Tuple mTuple;  ///< its transport key names this transport, and no other in the process
    Data mInterface;
    Listener& mListener;
    const SocketHooks& mHooks;

private:
    const Data mFirstInterface;
    bool mIsInUse = true;
};

/// Never the same twice in a process, and never 0.
std::uint64_t newFlowKey();

/// Where transports of this thread receive: room for the largest datagram, until the next receipt.
/// Made when it is needed, so that an application's own threads pay nothing for it.
std::span<char> receiveBuffer();

}  // namespace resip
