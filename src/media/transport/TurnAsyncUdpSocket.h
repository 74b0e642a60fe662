#pragma once

#include <deque>
#include <memory>

#include "DatagramSocket.h"
#include "Resolver.h"
#include "TurnAllocation.h"
#include "TurnAsyncSocket.h"
#include "reactor/Reactor.h"

namespace reTurn {

struct IncomingCheck;
class TurnAsyncSocketHandler;

/// A TurnAsyncSocket over UDP.
class TurnAsyncUdpSocket final : public TurnAsyncSocket,
                                 public std::enable_shared_from_this<TurnAsyncUdpSocket>,
                                 private resip::ReactorSocket,
                                 private resip::ResolverHandler,
                                 private StunTransactions::Owner {
public:
    /// Reads from its first turn on the reactor on.
    static std::shared_ptr<TurnAsyncUdpSocket> create(resip::Reactor& reactor,
                                                      std::shared_ptr<resip::Resolver> resolver,
                                                      TurnAsyncSocketHandler& handler,
                                                      const StunTuple& local,
                                                      const TurnPeriods& periods);
    ~TurnAsyncUdpSocket() override;

    void disableTurnAsyncHandler() override;
    void close() override;
    asio_error_code bindError() const override { return mBindError; }
    StunTuple getLocalTuple() const override { return mLocal; }
    int getSocketDescriptor() const override { return mSocket ? mSocket->descriptor() : -1; }
    void setDscp(int dscp) override;

    void setCredentials(const resip::Data& user, const resip::Data& password,
                        bool shortTerm) override;
    void setTurnCredentials(const resip::Data& user, const resip::Data& password,
                            bool shortTerm) override;
    void setLocalPassword(const resip::Data& password) override { mLocalPassword = password; }
    void setLocalUsername(const resip::Data& name) override { mLocalUsername = name; }

    void connect(const resip::Data& host, std::uint16_t port) override;
    void setConnectedTuple(const StunTuple& peer) override;
    bool useNextServerAddress() override;
    void hurryServer() override { mAllocation.hurry(); }
    StunTuple getConnectedTuple() const override { return mConnected; }

    void sendBindRequest() override;
    resip::Data sendConnectivityCheck(const ConnectivityCheck& check) override;
    void retriggerConnectivityCheck(const resip::Data& id) override;
    void cancelPendingChecks() override;

    void createAllocation(unsigned lifetime, unsigned bandwidth, std::uint8_t portProperties,
                          std::uint64_t reservationToken) override;
    void destroyAllocation() override;
    bool hasAllocation() const override { return mAllocation.isActive(); }
    void admitToRelay(const StunTuple& peer) override { mAllocation.admit(peer); }
    void doSetActiveDestination(const StunTuple& peer) override;

    void sendDirect(const StunTuple& peer, std::span<const std::uint8_t> data) override;
    void sendViaRelay(const StunTuple& peer, std::span<const std::uint8_t> data) override;
    bool describeRoute(flowmanager::SendRoute& route) const override;

private:
    TurnAsyncUdpSocket(resip::Reactor& reactor, std::shared_ptr<resip::Resolver> resolver,
                       TurnAsyncSocketHandler& handler, const StunTuple& local,
                       const TurnPeriods& periods);

    // From the reactor and the transactions.
    void onReadable() override;
    void transmit(const StunTransaction& transaction) override;
    void onTimeout(const StunTransaction& transaction) override;

    void onResolved(unsigned short, const std::vector<resip::Tuple>& addresses, void*,
                    int error) override;

    void finishClose();
    void finishCloseIfIdle();
    void handleReceivedData(const StunTuple& source, std::span<std::uint8_t> data);
    void handleChannelData(const StunTuple& source, std::span<std::uint8_t> data);
    void handleDataIndication(const StunMessage& message, const StunTuple& source,
                              std::span<std::uint8_t> buffer);
    void handleRelayedData(const StunTuple& peer, std::span<std::uint8_t> data);
    void handleStunMessage(const StunMessage& message, const StunTuple& source, bool viaRelay);
    void handleResponse(const StunMessage& response, const StunTuple& source, bool viaRelay);
    void handleBindResponse(const StunMessage& response, const StunTuple& source, bool viaRelay);
    void handleRequest(const StunMessage& request, const StunTuple& source, bool viaRelay);
    bool isSignedForUs(const StunMessage& request) const;
    void answer(StunMessage response, const StunTuple& to, bool viaRelay);

    resip::Reactor& mReactor;
    const std::shared_ptr<resip::Resolver> mResolver;
    TurnAsyncSocketHandler* mHandler;
    StunTuple mLocal;
    asio_error_code mBindError;
    std::shared_ptr<flowmanager::DatagramSocket> mSocket;  ///< null once closed, or never bound
    StunTuple mConnected;
    std::deque<StunTuple> mServers;  ///< further addresses of the server

    StunCredentials mServerCredentials, mIceCredentials;
    resip::Data mLocalPassword, mLocalUsername;
    bool mHasSkippedRelayedCheck = false;
    bool mIsClosing = false;
    bool mUsesRelay = false;  ///< media go by the allocation
    StunTransactions mTransactions;
    TurnAllocation mAllocation;
};

}  // namespace reTurn
