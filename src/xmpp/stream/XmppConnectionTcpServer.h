#pragma once

#include <functional>

#include "reactor/DeadlineTimer.h"

namespace Orvane::Xmpp {

/// Listens for connections from others. Of the worker.
class XmppConnectionTcpServer final : private resip::ReactorSocket,
                                      private resip::DeadlineTimerHandler {
public:
    /// Hears of each connection; gives its socket to XmppConnectionTcpClient::adopt, or closes it.
    using Accepted = std::function<void(int socket)>;

    XmppConnectionTcpServer(resip::Reactor* worker, Accepted accepted)
        : mWorker(worker), mAccepted(std::move(accepted)), mRest(worker) {}
    ~XmppConnectionTcpServer();
    XmppConnectionTcpServer(const XmppConnectionTcpServer&) = delete;
    XmppConnectionTcpServer& operator=(const XmppConnectionTcpServer&) = delete;

    /// On all addresses of this host. 0: any port. False when it is taken.
    bool listen(int port);
    int port() const { return mPort; }

private:
    void onReadable() override;
    void onTimer(unsigned short, void*) override;

    resip::Reactor* const mWorker;
    const Accepted mAccepted;
    resip::DeadlineTimer mRest;  ///< from a failure to accept until the next attempt
    int mSocket = -1;
    int mPort = 0;
};

}  // namespace Orvane::Xmpp
