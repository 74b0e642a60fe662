#pragma once

#include "Channel.h"
#include "Connection.h"
#include "security/BaseSecurity.h"

namespace resip {

/// TLS over TCP. Checks who the peer is before anything is said.
class TlsChannel final : public Channel {
public:
    /// `identity` may be null. `peerName` "": whoever it is.
    TlsChannel(int socket, Connection::Side side, BaseSecurity& security,
               const TlsIdentity* identity, const Data& peerName, bool verifyClient);
    ~TlsChannel() override;

    Result handshake() override;
    Result read(char* buffer, std::size_t& size) override;
    Result write(std::string_view bytes, std::size_t& written) override;
    void shutdown() override;
    Failure failure() const override { return mFailure; }
    bool isPeer(std::string_view name) const override;

private:
    struct Socket {
        int fd;
        int error = 0;
        bool isClosed = false;
    };
    class SocketMethod;  ///< OpenSSL's own would raise SIGPIPE

    Result resultOf(int returned);
    void note();
    Failure explain() const;

    Socket mSocket;
    BaseSecurity& mSecurity;
    BaseSecurity::Peer mPeer;
    const OpenSslPtr<SSL> mSession;
    bool mLacksCertificate = false;  ///< the peer asked for one
    Failure mFailure;
};

}  // namespace resip
