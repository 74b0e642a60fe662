#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "xmpp/stream/XmppConnectionTcpClient.h"

namespace Orvane::XmppFileTransfer {

/// Somebody through whom a SOCKS5 stream can go: one of its two ends, or a proxy of a server.
struct StreamHost {
    std::string jid;
    std::string host;
    int port = 0;
};

/// A SOCKS5 stream between two people (XEP-0065): a TCP connection whose destination is not a host,
/// but a digest that only the two know. Of one reactor.
class SOCKS5Bytestream final : private Xmpp::XmppConnectionTcpClient::Handler,
                               private resip::DeadlineTimerHandler {
public:
    /// May close the stream from inside a call, but not delete it.
    class Handler {
    public:
        virtual void onBytestreamOpen() = 0;
        virtual void onBytestreamData(std::string_view bytes) = 0;
        /// The system has taken all that was sent.
        virtual void onBytestreamSent() = 0;
        /// It is over, or could not be opened. Not orderly: what was sent last may be lost.
        virtual void onBytestreamClosed(bool isOrderly) = 0;

    protected:
        ~Handler() = default;
    };

    explicit SOCKS5Bytestream(resip::Reactor* reactor)
        : mConnection(reactor, *this), mTimer(reactor) {}

    void setHandler(Handler* handler) { mHandler = handler; }
    /// Tries the hosts one after the other.
    void connect(const std::vector<StreamHost>& hosts, std::string destination);
    /// Through whom the stream goes, once it is open.
    const StreamHost& host() const { return mHost; }

    /// Says whether somebody who asks for this destination may go on.
    using Admission = std::function<bool(const std::string& destination)>;
    /// Takes a socket whose other end has connected to us. Who does not say in time what he wants,
    /// or is not admitted, is cut off.
    void accept(int socket, Admission admission);

    void send(std::string_view bytes) { mConnection.send(bytes); }
    /// See XmppConnectionTcpClient::finish.
    void finish() { mConnection.finish(); }
    void close();
    bool isOpen() const { return mState == State::Open; }
    bool isClosed() const { return mState == State::Closed; }

private:
    enum class State {
        Closed,
        Connecting,
        AwaitingMethod,   ///< of the host, for our login
        AwaitingReply,    ///< of the host, to our destination
        AwaitingMethods,  ///< of who has connected to us
        AwaitingRequest,
        Open,
    };

    void tryNext();
    void fail();
    void arm();
    void open();
    bool greet();
    bool takeRequest(const std::string& message);
    /// What has come, once it is as long as `length` says.
    std::optional<std::string> take(std::size_t length);

    // Xmpp::XmppConnectionTcpClient::Handler
    void onConnected() override;
    void onReceived(std::string_view bytes) override;
    void onSent() override;
    void onDisconnected(Xmpp::StreamEnd::Reason reason) override;
    // resip::DeadlineTimerHandler
    void onTimer(unsigned short, void*) override { fail(); }

    Xmpp::XmppConnectionTcpClient mConnection;
    resip::DeadlineTimer mTimer;
    Handler* mHandler = nullptr;
    State mState = State::Closed;
    StreamHost mHost;
    std::deque<StreamHost> mHosts;  ///< still to try
    std::string mDestination;
    Admission mAdmission;
    std::string mReceived;  ///< before it is open
};

}  // namespace Orvane::XmppFileTransfer
