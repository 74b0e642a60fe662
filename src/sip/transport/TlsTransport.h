#pragma once

#include "StreamTransport.h"
#include "security/BaseSecurity.h"

namespace resip {

/// SIP over TLS.
class TlsTransport final : public StreamTransport {
public:
    /// Throws also BaseSecurity::Exception, when certificate or key are of no use.
    TlsTransport(const Tuple& address, const TransportOptions& options, Listener& listener,
                 const SocketHooks& hooks, BaseSecurity& security);

    void setCertificate(const TransportOptions& options) override;

private:
    std::unique_ptr<Channel> makeChannel(int socket, const Tuple& peer,
                                         Connection::Side side) override;

    BaseSecurity& mSecurity;
    const Data mDomain;
    const bool mVerifiesClients;
    TlsIdentity mIdentity;
};

}  // namespace resip
