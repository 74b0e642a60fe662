#pragma once

#include <map>
#include <memory>

#include "StunTransactions.h"
#include "TurnPeriods.h"

namespace flowmanager {
struct SendRoute;
}

namespace reTurn {

class TurnAsyncSocketHandler;

/// The relay address that a TURN server lends to a socket, with the peers that may use it. Renews
/// all of it in time. Lives on the reactor.
class TurnAllocation final : private resip::DeadlineTimerHandler {
public:
    TurnAllocation(resip::Reactor& reactor, StunTransactions& transactions,
                   const TurnPeriods& periods, TurnAsyncSocketHandler& handler);
    ~TurnAllocation();

    void disableHandler() { mHandler = nullptr; }
    void setCredentials(StunCredentials credentials) { mCredentials = std::move(credentials); }

    /// Whether there are other servers: then one that is silent is not waited for.
    void setHasSubstitute(bool has) { mHasSubstitute = has; }
    /// The first answer is not waited for either when the owner can do without the server.
    void hurry() { mIsHurried = true; }
    /// Asks `server`; see TurnAsyncSocket::createAllocation.
    void create(const StunTuple& server, bool isOverIpv6, unsigned lifetime, unsigned bandwidth,
                std::uint8_t portProperties, std::uint64_t reservationToken);
    /// Gives it back, at once.
    void destroy();
    bool isActive() const noexcept { return mState == State::Active; }
    bool isHurried() const noexcept { return mIsHurried || mHasSubstitute; }
    /// Whether the server still owes an answer: that there is one, or that it is given back.
    bool isBusy() const noexcept { return mState == State::Asked || mState == State::Ending; }
    const StunTuple& server() const noexcept { return mServer; }

    /// The server lets his data through from now on.
    void admit(const StunTuple& address) {
        if (isActive()) peer(address);
    }
    /// Media go to this peer, on a channel as soon as there is one.
    void setActivePeer(const StunTuple& peer);
    /// How data get to the active peer. False: there is none.
    bool describe(flowmanager::SendRoute& route) const;
    /// The same for anybody. The server lets his data through from now on.
    bool describe(const StunTuple& peer, flowmanager::SendRoute& route);
    /// The server has brought something from a peer.
    void onData();
    /// Whose data come on a channel; nothing for an unknown one.
    std::optional<StunTuple> peerOf(std::uint16_t channel) const;

    void onResponse(const StunTransaction& transaction, const StunMessage& response);
    void onTimeout(const StunTransaction& transaction);

private:
    enum class State { None, Asked, Active, Ending };
    struct Peer;

    void onTimer(unsigned short timerId, void* peer) override;
    void ask(StunMessage request);
    void refresh(unsigned lifetime);
    void renew(Peer& peer);
    Peer& peer(const StunTuple& address);
    Peer* peerOf(const StunMessage& request);
    void fill(flowmanager::SendRoute& route, const Peer& peer) const;
    void onAllocated(const StunMessage& response);
    void onRefreshed(const StunMessage& response);
    void onPeerAnswered(const StunMessage& request, int error);
    void onFailed(const StunMessage& request, int error);
    /// Whether the server knows no more of the allocation that it has not renewed.
    bool isLost(int error) const;
    void startTimer(std::uint32_t ms);
    void end(int error);

    resip::Reactor& mReactor;
    StunTransactions& mTransactions;
    const TurnPeriods mPeriods;
    TurnAsyncSocketHandler* mHandler;
    StunCredentials mCredentials;
    State mState = State::None;
    StunTuple mServer;
    bool mHasSubstitute = false;
    bool mIsHurried = false;
    unsigned mLifetime = 0;       ///< seconds
    std::uint64_t mExpiryMs = 0;  ///< when the server forgets it
    std::uint64_t mDataMs = 0;    ///< when it last brought something
    std::map<StunTuple, std::unique_ptr<Peer>> mPeers;
    Peer* mActivePeer = nullptr;
    std::uint16_t mLastChannel;
    resip::DeadlineTimer mTimer;
};

}  // namespace reTurn
