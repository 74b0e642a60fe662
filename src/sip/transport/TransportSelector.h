#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "Transport.h"

namespace resip {

class SipMessage;

/// The transports of one stack. It picks the one for a destination, fills in what only then is
/// known, and sends.
class TransportSelector {
public:
    explicit TransportSelector(SocketHooks hooks) : mHooks(std::move(hooks)) {}

    const SocketHooks& hooks() const noexcept { return mHooks; }
    Transport* add(std::unique_ptr<Transport> transport);
    const std::vector<std::unique_ptr<Transport>>& transports() const noexcept {
        return mTransports;
    }

    void buildFdSet(FdSet& fds);
    void process(FdSet& fds);
    std::uint32_t getTimeTillNextProcessMS() const;

    /// Whether anything could be sent that way.
    bool has(TransportType type, IpVersion version) const;

    /// Opens every datagram socket anew. Throws when one failed, after it has tried them all.
    void resetTransports();
    /// The machine's own addresses may be others now. resetTransports knows that.
    void forgetRoutes() { mRoutes.clear(); }

    /// How a server on the internet sees us. Contacts for others there say it if a NAT hides the
    /// address that we send from.
    void setOutsideAddress(const GenericIPAddress& address) { mOutsideAddress = address; }

    struct Sent {
        TransportFailure failure = TransportFailure::None;
        Transport* transport = nullptr;
        std::string bytes;  ///< for sending again to the same place
        std::uint64_t flowKey = 0;
    };
    /// Sends `message` to `destination`, which gets the key of the transport that was chosen. Empty
    /// places in the top Via and in the Contacts are filled in, the decorator is called, then the
    /// message is written. What fails later is told to the transports' listener.
    Sent transmit(SipMessage& message, Tuple& destination, const Data& transactionId);

    /// The same bytes to the same place. Gives back the key of the flow.
    std::uint64_t retransmit(const Tuple& destination, std::string_view bytes,
                             const Data& transactionId);

private:
    Transport* choose(const Tuple& destination) const;
    Tuple sourceFor(const Transport& transport, const Tuple& destination);
    GenericIPAddress contactAddress(const SipMessage& message, const Tuple& source,
                                    const Tuple& destination) const;
    void complete(SipMessage& message, const Transport& transport, const Tuple& source,
                  const Tuple& destination) const;

    const SocketHooks mHooks;
    std::vector<std::unique_ptr<Transport>> mTransports;
    std::map<GenericIPAddress, GenericIPAddress> mRoutes;  ///< destination to local address
    std::optional<GenericIPAddress> mOutsideAddress;
};

}  // namespace resip
