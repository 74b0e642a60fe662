#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "StunTuple.h"
#include "asio_error_code.h"

namespace flowmanager {
struct SendRoute;
}

namespace reTurn {

/// An ICE connectivity check to a peer (RFC 8445 7.2).
struct ConnectivityCheck {
    StunTuple target;
    bool viaRelay = false;
    std::uint32_t priority = 0;
    bool controlling = false;
    std::uint64_t tieBreaker = 0;
    bool useCandidate = false;
    unsigned maxTransmissions = 7;
    unsigned intervalMs = 100;
};

/// The socket of one flow: it asks STUN and TURN servers, checks paths to peers and answers their
/// checks, and brings whatever else arrives. Media leave by the route that it describes.
///
/// Lives on its reactor and reports there to its TurnAsyncSocketHandler, never from inside a call
/// that the handler's owner makes, but for receiving.
class TurnAsyncSocket {
public:
    static constexpr unsigned kUnspecified = 0xFFFFFFFF;  ///< a lifetime, a bandwidth
    static constexpr std::uint8_t kNoPortProperties = 0xFF;

    virtual ~TurnAsyncSocket() = default;

    /// Nothing is reported any more.
    virtual void disableTurnAsyncHandler() = 0;
    /// Gives back the allocation at once, and lives on until the server has confirmed it, 2 s at
    /// most. The descriptor stays open as long as a route holds it.
    virtual void close() = 0;
    /// Success, or why the local address could not be bound.
    virtual asio_error_code bindError() const = 0;
    virtual StunTuple getLocalTuple() const = 0;
    /// -1: there is none.
    virtual int getSocketDescriptor() const = 0;
    /// Marks what is sent from now on.
    virtual void setDscp(int dscp) = 0;

    // ---- Credentials. With `shortTerm` the password itself signs (ICE); else the server's
    // challenge makes a key of it.

    virtual void setCredentials(const resip::Data& user, const resip::Data& password,
                                bool shortTerm) = 0;
    virtual void setTurnCredentials(const resip::Data& user, const resip::Data& password,
                                    bool shortTerm) = 0;
    /// A check must be signed with this password, and its USERNAME be this one: "ours:theirs". An
    /// empty one lets every name pass.
    virtual void setLocalPassword(const resip::Data& password) = 0;
    virtual void setLocalUsername(const resip::Data& name) = 0;

    // ---- The server, or outside ICE the peer

    /// Finds the host's address; onConnectSuccess or onConnectFailure follows.
    virtual void connect(const resip::Data& host, std::uint16_t port) = 0;
    /// The same for an address, at once and without a report.
    virtual void setConnectedTuple(const StunTuple& peer) = 0;
    /// Goes to the next address of the host. False when there is none.
    virtual bool useNextServerAddress() = 0;
    /// The owner can do without the server: it has two seconds for an answer, not eight.
    virtual void hurryServer() = 0;
    virtual StunTuple getConnectedTuple() const = 0;

    // ---- Binding requests

    virtual void sendBindRequest() = 0;
    virtual resip::Data sendConnectivityCheck(const ConnectivityCheck& check) = 0;
    /// Sends the open check with this id again, now.
    virtual void retriggerConnectivityCheck(const resip::Data& id) = 0;
    virtual void cancelPendingChecks() = 0;

    // ---- The relay

    virtual void createAllocation(unsigned lifetime, unsigned bandwidth,
                                  std::uint8_t portProperties, std::uint64_t reservationToken) = 0;
    virtual void destroyAllocation() = 0;
    virtual bool hasAllocation() const = 0;
    /// Lets through what this peer sends to the relay.
    virtual void admitToRelay(const StunTuple& peer) = 0;
    /// Media go to this peer through the relay. Binds a channel for it.
    virtual void doSetActiveDestination(const StunTuple& peer) = 0;

    // ---- Data

    /// Bytes that are no media, such as DTLS records.
    virtual void sendDirect(const StunTuple& peer, std::span<const std::uint8_t> data) = 0;
    virtual void sendViaRelay(const StunTuple& peer, std::span<const std::uint8_t> data) = 0;
    /// Fills in socket, address, and channel or indication, the way that media take now. False when
    /// there is none.
    virtual bool describeRoute(flowmanager::SendRoute& route) const = 0;
};

}  // namespace reTurn
