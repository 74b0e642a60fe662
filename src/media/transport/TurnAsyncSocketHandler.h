#pragma once

#include <cstdint>
#include <span>

#include "StunTuple.h"
#include "asio_error_code.h"

namespace reTurn {

/// A connectivity check that a peer has sent to us, signed with our password.
struct IncomingCheck {
    enum class PeerRole { None, Controlled, Controlling };

    StunTuple source;
    bool viaRelay = false;
    std::uint32_t priority = 0;  ///< 0: none given
    bool useCandidate = false;
    PeerRole role = PeerRole::None;
    std::uint64_t tieBreaker = 0;
};

/// Hears from a TurnAsyncSocket, on its reactor. From inside a call the socket may be used, and
/// closed. `id` names a Binding request as the call that sent it did.
class TurnAsyncSocketHandler {
public:
    // ---- connect
    virtual void onConnectSuccess(const StunTuple& server) = 0;
    virtual void onConnectFailure(const asio_error_code& error) = 0;

    // ---- sendBindRequest, sendConnectivityCheck. `from`: who answered, or should have.
    virtual void onBindSuccess(const StunTuple& reflexive, const StunTuple& from, bool viaRelay,
                               const resip::Data& id) = 0;
    virtual void onBindFailure(const asio_error_code& error, const StunTuple& from, bool viaRelay,
                               const resip::Data& id) = 0;

    // ---- The allocation
    virtual void onAllocationSuccess(const StunTuple& reflexive, const StunTuple& relayed,
                                     unsigned lifetime, unsigned bandwidth,
                                     std::uint64_t reservationToken) = 0;
    virtual void onAllocationFailure(const asio_error_code& error) = 0;
    /// Lifetime 0: the allocation has ended.
    virtual void onRefreshSuccess(unsigned lifetime) = 0;
    /// The allocation lives on until its time is over, unless `error` is 437.
    virtual void onRefreshFailure(const asio_error_code& error) = 0;
    virtual void onChannelBindSuccess(std::uint16_t channel) = 0;
    virtual void onChannelBindFailure(const asio_error_code& error) = 0;

    // ---- What peers send
    /// Before a check is answered: false answers it with 487, Role Conflict (RFC 8445 7.3.1.1).
    virtual bool acceptsRoleOf(const IncomingCheck& check) = 0;
    /// The check has been answered.
    virtual void onIncomingBindRequestProcessed(const IncomingCheck& check) = 0;
    /// Everything that is not STUN. The bytes may be changed, and are good for the time of the
    /// call.
    virtual void onReceiveSuccess(const StunTuple& source, bool viaRelay,
                                  std::span<std::uint8_t> data) = 0;
    virtual void onReceiveFailure(const asio_error_code& error) = 0;

protected:
    ~TurnAsyncSocketHandler() = default;
};

}  // namespace reTurn
