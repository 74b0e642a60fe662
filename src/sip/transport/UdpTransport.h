#pragma once

#include "Transport.h"

namespace resip {

/// SIP in datagrams, one message in each.
class UdpTransport final : public Transport {
public:
    /// Port 0 leaves the choice to the system. Throws Transport::Exception.
    UdpTransport(const Tuple& address, const TransportOptions& options, Listener& listener,
                 const SocketHooks& hooks);
    ~UdpTransport() override;

    std::uint64_t send(const Tuple& destination, std::string_view bytes,
                       const Data& transactionId) override;
    void buildFdSet(FdSet& fds) override;
    void process(FdSet& fds) override;
    void reset() override;

private:
    /// Since the last reset, for the log.
    struct Counts {
        unsigned polls = 0;
        unsigned sends = 0;
        unsigned sent = 0;
        unsigned sendFailures = 0;
        unsigned receives = 0;
        unsigned received = 0;
        unsigned keepAlives = 0;
        unsigned handedOn = 0;
    };

    void open();
    void openAgain();
    void receive(std::string_view datagram, const Tuple& source);

    int mSocket = -1;  ///< none after a reset that failed; the next send tries again
    Counts mCounts;
};

}  // namespace resip
