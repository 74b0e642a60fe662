#pragma once

#include <orvane/IpVersion.h>

#include <chrono>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "StreamEnd.h"
#include "base/ConnectRace.h"
#include "dns/DnsStub.h"
#include "reactor/DeadlineTimer.h"
#include "reactor/Reactor.h"

namespace Orvane::Xmpp {

/// A TCP connection that finds its server by itself. It lives on the worker, where all of its calls
/// come; one of the receive threads reads its socket.
class XmppConnectionTcpClient final : private resip::DnsResultSink,
                                      private resip::ReactorEventHandler,
                                      private resip::ReactorSocket,
                                      private resip::DeadlineTimerHandler {
public:
    struct Target {
        std::string host;  ///< a name or an address
        int port = 0;      ///< 0: by the SRV records of "_xmpp-client._tcp", else 5222
        IpVersion ipVersion = IpVersion_V4;
        unsigned int timeoutSeconds = 10;  ///< for each address; 0: as long as the system tries
        resip::DnsStub::DnsSettings dns;
    };

    /// May close the connection from inside a call, but not delete it.
    class Handler {
    public:
        virtual void onConnected() = 0;
        virtual void onReceived(std::string_view bytes) = 0;
        /// `sendSoon` asked for it: the last moment to `send` what shall go out together.
        virtual void onSending() {}
        /// The system has taken all that was sent.
        virtual void onSent() {}
        /// It is over, or never came about: Closed, IoError, DnsError or ConnectionRefused. Not
        /// called after `close`.
        virtual void onDisconnected(StreamEnd::Reason reason) = 0;

    protected:
        ~Handler() = default;
    };

    XmppConnectionTcpClient(resip::Reactor* worker, Handler& handler);
    ~XmppConnectionTcpClient() override;

    /// Tries the addresses of a server side by side, each a little after the one before, and those
    /// of the next server when none has answered for a while.
    void connect(const Target& target);
    /// Takes over a socket that is connected, as XmppConnectionTcpServer gives it.
    void adopt(int socket);
    /// What the system does not take at once follows when it does.
    void send(std::string_view bytes);
    /// How long the other side may take nothing of what waits for it. Longer, and it is dead.
    void setPatience(std::chrono::milliseconds patience);
    /// Has `onSending` called once this turn of the worker has said all that it has to say.
    void sendSoon();
    /// Whether nothing waits to be sent.
    bool isWritable() const { return mUnsent.empty(); }
    void close();
    /// No more will be sent. The other side learns it behind all that waits, and closes; that is
    /// what the handler hears of next.
    void finish();
    /// Its handler hears no more, but what waits is still sent, until the other side closes or this
    /// is deleted.
    void retire();

    bool isConnected() const { return mReader != nullptr; }
    /// "192.0.2.1:5222"; "" while there is no connection.
    std::string remote() const;
    const resip::GenericIPAddress& remoteAddress() const { return mAddress; }

private:
    class Reader;

    template <typename Record>
    void lookup(const resip::Data& name, int port);
    void lookupHost(const resip::Data& name, int port);
    void add(resip::GenericIPAddress address, int port);
    void tryNext();
    void tryNextServer();
    void endRace();
    void connected();
    void finishLookup();
    void end(StreamEnd::Reason reason);
    void flush();
    void received(std::string_view bytes);

    // resip::DnsResultSink
    void onDnsResult(const resip::DnsAnswer<resip::DnsSrvRecord>& answer) override;
    void onDnsResult(const resip::DnsAnswer<resip::DnsHostRecord>& answer) override;
    void onDnsResult(const resip::DnsAnswer<resip::DnsAAAARecord>& answer) override;
    template <typename Record>
    void takeAddresses(const resip::DnsAnswer<Record>& answer);
    // resip::ReactorEventHandler, for the resolver
    void process(resip::FdSet& fds) override { mDns->process(fds); }
    void buildFdSet(resip::FdSet& fds) override { mDns->buildFdSet(fds); }
    std::uint32_t timeTillNext() override { return mDns->getTimeTillNextProcessMS(); }
    const char* name() const override { return "XmppConnectionTcpClient"; }
    // resip::ReactorSocket, for the race
    void onReadable() override;
    // resip::DeadlineTimerHandler
    void onTimer(unsigned short, void*) override { tryNextServer(); }

    resip::Reactor* const mWorker;
    Handler* mHandler;  ///< null once retired

    // While connecting.
    Target mTarget;
    std::unique_ptr<resip::DnsStub> mDns;
    int mLookups = 0;                          ///< that are not answered yet
    std::deque<resip::DnsSrvRecord> mServers;  ///< that have not been tried
    resip::DeadlineTimer mHeadStart;           ///< armed while there are some
    std::optional<resip::ConnectRace> mRace;

    int mSocket = -1;
    resip::GenericIPAddress mAddress;
    std::shared_ptr<Reader> mReader;  ///< once connected
    std::string mUnsent;
    bool mIsFlushDue = false;  ///< it is posted, or waits for room
    bool mIsFinishing = false;
};

}  // namespace Orvane::Xmpp
