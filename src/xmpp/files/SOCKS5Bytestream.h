#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "StreamHostRace.h"
#include "xmpp/stream/XmppConnectionTcpClient.h"

namespace Orvane::XmppFileTransfer {

/// A SOCKS5 stream between two people (XEP-0065): a TCP connection whose destination is not a host,
/// but a digest that only the two know. Of one reactor.
class SOCKS5Bytestream final : private Xmpp::XmppConnectionTcpClient::Handler,
                               private StreamHostRace::Handler,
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
        : mReactor(*reactor), mConnection(reactor, *this), mTimer(reactor), mDeadline(reactor) {}

    void setHandler(Handler* handler) { mHandler = handler; }
    /// Connects to all hosts side by side, and goes through the first that takes us. Gives up after
    /// 15 seconds, while there is still time for another way.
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
    /// What the other side's system has not confirmed of all that was sent.
    int bytesUnderWay() const;
    void close();
    /// The other side hears that something is wrong, and not only that it is over.
    void abort();
    bool isOpen() const { return mState == State::Open; }
    bool isClosed() const { return mState == State::Closed; }

private:
    enum class State {
        Closed,
        Connecting,       ///< to hosts, of which none has been greeted, or only in vain
        AwaitingMethod,   ///< of the host, for our login
        AwaitingReply,    ///< of the host, to our destination
        AwaitingMethods,  ///< of who has connected to us
        AwaitingRequest,
        Open,
    };

    enum Timer : unsigned short { Greeting, Deadline };

    void use(int socket);
    void greetNext();
    void giveUp();
    void fail();
    void arm(std::uint32_t ms);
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
    // StreamHostRace::Handler
    void onRaceNews() override;
    // resip::DeadlineTimerHandler
    void onTimer(unsigned short id, void*) override { id == Deadline ? giveUp() : fail(); }

    resip::Reactor& mReactor;
    Xmpp::XmppConnectionTcpClient mConnection;
    int mSocket = -1;                ///< of the connection, which closes it
    resip::DeadlineTimer mTimer;     ///< for the greeting
    resip::DeadlineTimer mDeadline;  ///< for all hosts together
    Handler* mHandler = nullptr;
    State mState = State::Closed;
    StreamHost mHost;
    std::unique_ptr<StreamHostRace> mRace;  ///< until one host has taken us
    std::string mDestination;
    Admission mAdmission;
    std::string mReceived;  ///< before it is open
};

}  // namespace Orvane::XmppFileTransfer
