#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <string>

#include "SOCKS5Bytestream.h"
#include "xmpp/stream/XmppConnectionTcpServer.h"

namespace Orvane::XmppFileTransfer {

/// The thread on which the files of all XMPP accounts of a phone move, so that a slow disk holds
/// nobody else up, and the port where peers can fetch them directly.
class FilesThread {
public:
    FilesThread();
    ~FilesThread();
    FilesThread(const FilesThread&) = delete;
    FilesThread& operator=(const FilesThread&) = delete;

    resip::Reactor& reactor() const { return *mReactor; }

    /// Opens the port, if one is free. It stays open for as long as somebody keeps the result.
    /// Worker only.
    std::shared_ptr<void> listen();
    /// 0 while there is none. Any thread.
    int port() const { return mPort; }

    // ---- On the thread itself

    /// Hears of whoever connects to us for this destination, and takes the stream, or leaves it: it
    /// is refused then. A peer may try several of our addresses.
    using Guest = std::function<void(std::unique_ptr<SOCKS5Bytestream>&)>;
    void expect(const std::string& destination, Guest guest);
    void forget(const std::string& destination) { mExpected.erase(destination); }

private:
    template <typename Work>
    void post(Work work) {
        mReactor->post(resip::makeStaticReadCallback(std::move(work)));
    }
    void open();
    void close();
    void receive(int socket);
    bool admit(const SOCKS5Bytestream& guest, const std::string& destination);

    resip::Reactor* const mReactor;
    std::weak_ptr<void> mListening;  ///< of the worker
    std::atomic<int> mPort{0};

    // Of the thread.
    std::unique_ptr<Xmpp::XmppConnectionTcpServer> mServer;
    std::map<std::string, Guest> mExpected;
    std::list<std::unique_ptr<SOCKS5Bytestream>> mGuests;  ///< have not said yet what they want
};

}  // namespace Orvane::XmppFileTransfer
