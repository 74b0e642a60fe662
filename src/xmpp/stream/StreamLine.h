#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "XmppConnectionTcpClient.h"
#include "reactor/DeadlineTimer.h"

namespace resip {
class BaseSecurity;
struct TlsConnectionInfo;
}  // namespace resip

namespace Orvane::Xmpp {

class TlsLayer;
class ZlibLayer;

/// What a stream says and hears, on one connection after the other: text here, encrypted and
/// compressed bytes there.
class StreamLine final : private XmppConnectionTcpClient::Handler,
                         private resip::DeadlineTimerHandler {
public:
    /// May drop the line from inside a call, but not delete it.
    class Owner {
    public:
        virtual void onLineOpen() = 0;
        /// From here on all is encrypted.
        virtual void onLineSecure() = 0;
        /// False: no more of it.
        virtual bool onLineText(std::string_view text) = 0;
        /// What came cannot be unpacked, or its owner wanted no more.
        virtual void onLineUnreadable() = 0;
        virtual void onLineEnded(StreamEnd::Reason reason) = 0;
        /// How long the server may take nothing of what waits for it.
        virtual std::chrono::milliseconds patience() const = 0;

    protected:
        ~Owner() = default;
    };

    StreamLine(resip::Reactor* worker, Owner& owner);
    ~StreamLine();

    void connect(const XmppConnectionTcpClient::Target& target);
    /// Goes out with all that the worker says in this turn: to encrypt many stanzas at once costs
    /// little more than one.
    void write(std::string_view text);
    /// Sends what was written now, before the next layer begins.
    void flush();
    void encrypt(std::shared_ptr<resip::BaseSecurity> security, const std::string& host,
                 std::function<bool(resip::TlsConnectionInfo&)> onCertificate);
    void compress();
    /// Behind the end of the stream: leaves it to the server to close the connection.
    void close();
    /// Lets go of the connection. What was written still goes out; the owner hears nothing.
    void drop();

    /// Null without.
    const TlsLayer* tls() const { return mTls.get(); }
    bool isCompressed() const { return mZlib != nullptr; }
    /// Null without.
    const XmppConnectionTcpClient* connection() const { return mConnection.get(); }
    // Of all connections.
    std::uint64_t bytesIn() const { return mBytesIn; }
    std::uint64_t bytesOut() const { return mBytesOut; }

private:
    void release();
    // XmppConnectionTcpClient::Handler
    void onConnected() override { mOwner.onLineOpen(); }
    void onReceived(std::string_view bytes) override;
    void onSending() override { flush(); }
    void onDisconnected(StreamEnd::Reason reason) override;
    // resip::DeadlineTimerHandler
    void onTimer(unsigned short, void*) override { unpack(); }

    void takePlain(std::string_view plain);
    void unpack();
    void endBehindAll(StreamEnd::Reason reason);
    void flushTls();
    void send(std::string_view bytes);

    resip::Reactor* const mWorker;
    Owner& mOwner;
    std::unique_ptr<XmppConnectionTcpClient> mConnection;
    std::unique_ptr<TlsLayer> mTls;
    std::unique_ptr<ZlibLayer> mZlib;
    std::string mUnsent;
    std::string mPacked;                       ///< what has yet to be unpacked
    std::optional<StreamEnd::Reason> mEndDue;  ///< once that is done
    resip::DeadlineTimer mUnpackTimer;
    std::uint64_t mBytesIn = 0;
    std::uint64_t mBytesOut = 0;
};

}  // namespace Orvane::Xmpp
