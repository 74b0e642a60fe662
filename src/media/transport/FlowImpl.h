#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "DtlsAssociations.h"
#include "Flow.h"
#include "FurtherReceivers.h"
#include "MediaReceiver.h"
#include "PeerWatch.h"
#include "RouteSender.h"
#include "TurnAsyncSocket.h"
#include "TurnAsyncSocketHandler.h"
#include "reactor/Reactor.h"

namespace flowmanager {

class MediaStreamImpl;
struct IceCandidatePair;

/// The flow behind a Flow: finds out its addresses, and keeps the route up to date by which its
/// media leave. All but the public face runs on the reactor.
class FlowImpl final : public Flow,
                       public std::enable_shared_from_this<FlowImpl>,
                       private reTurn::TurnAsyncSocketHandler,
                       private DtlsAssociations::Owner {
public:
    /// `component`: kRtp or kRtcp.
    FlowImpl(MediaStreamImpl& stream, unsigned component, const reTurn::StunTuple& local);

    // ---- Any thread

    std::shared_ptr<FlowSender> sender() const override { return mSender; }
    void setHandler(std::shared_ptr<FlowHandler> handler) override;
    void beginReceiving() override;
    void setIceRole(bool controlling) override;
    void setPriority(std::uint32_t priority) override;
    void setActiveDestination(const resip::Data& address, std::uint16_t port,
                              std::vector<reTurn::IceCandidate> remote,
                              std::vector<reTurn::IceCandidate> remoteCandidatesAttribute,
                              bool credentialsChanged) override;
    void setRemoteSDPFingerprint(const resip::Data& fingerprint) override;
    void createDtlsClient(const resip::Data& address, std::uint16_t port) override;
    void leaveDtlsToPeer() override;
    void startDtlsClient() override;
    void setDscp(int dscp) override;
    void setRedundancyFactor(unsigned factor) override;
    void addAdditionalDestinationWithQos(const resip::Data& address, std::uint16_t port,
                                         int dscp) override;
    void removeAdditionalDestination(const resip::Data& address, std::uint16_t port) override;
    void pauseTxMedia(const resip::Data& address, std::uint16_t port) override;
    reTurn::StunTuple getLocalTuple() const override;
    reTurn::StunTuple getReflexiveTuple() const override;
    reTurn::StunTuple getRelayTuple() const override;
    bool isRtcpMuxed() const override { return mMuxed; }

    // ---- For the stream

    /// Opens the socket.
    void initialize();
    /// Gathers addresses. A reservation token stands for the port that another flow's allocation
    /// has reserved.
    void activate(std::uint8_t portProperties, std::uint64_t reservationToken = 0);
    bool isReady() const noexcept { return mState == State::Ready; }
    bool isActivated() const noexcept { return mState != State::Unconnected; }
    std::uint64_t reservationToken() const noexcept { return mReservationToken; }
    /// Where the peer shall send.
    reTurn::StunTuple getSessionTuple() const;
    /// RTCP goes by the RTP flow from now on.
    void setRtcpMuxed();
    void releaseAllocation();
    /// Media go another way, but the peer may still be checking this one.
    void releaseAllocationSoon();
    /// Lets the checks of the peer come in by the relay.
    void openRelay();
    void setIceCredentials(const resip::Data& user, const resip::Data& password);
    void setLocalIcePassword(const resip::Data& password);
    /// The path that ICE has found.
    void usePath(const IceCandidatePair& pair);
    /// Whether that is where the peer's description leads without ICE.
    bool isDescribed(const reTurn::StunTuple& peer) const;
    /// ICE has found none: media go to the address that the peer's description names.
    void goByDescription();
    /// Begins without any association: when our key is there at last, and when the peer turns out
    /// to want no DTLS.
    void resetDtls();
    DtlsAssociations::Keys handOverDtls();
    void inheritDtls(DtlsAssociations::Keys former);
    bool isDtlsEstablished() const { return mDtls && mDtls->isEstablished(); }
    reTurn::TurnAsyncSocket& socket() const noexcept { return *mSocket; }
    void publishRoute();
    /// The last call: the flow lets everything go.
    void shutdown();

private:
    enum class State {
        Unconnected,
        ConnectingServer,  ///< looking for the STUN or TURN server
        Binding,
        Allocating,
        Ready,  ///< the addresses are known
        Failed,
    };
    struct Destination {
        resip::Data address;
        std::uint16_t port = 0;
        std::vector<reTurn::IceCandidate> remote, remoteCandidatesAttribute;
        bool credentialsChanged = false;
    };

    // From the socket.
    void onConnectSuccess(const reTurn::StunTuple& server) override;
    void onConnectFailure(const reTurn::asio_error_code& error) override;
    void onBindSuccess(const reTurn::StunTuple& reflexive, const reTurn::StunTuple& from,
                       bool viaRelay, const resip::Data& id) override;
    void onBindFailure(const reTurn::asio_error_code& error, const reTurn::StunTuple& from,
                       bool viaRelay, const resip::Data& id) override;
    void onAllocationSuccess(const reTurn::StunTuple& reflexive, const reTurn::StunTuple& relayed,
                             unsigned lifetime, unsigned bandwidth,
                             std::uint64_t reservationToken) override;
    void onAllocationFailure(const reTurn::asio_error_code& error) override;
    void onRefreshSuccess(unsigned lifetime) override;
    void onRefreshFailure(const reTurn::asio_error_code& error) override;
    void onChannelBindSuccess(std::uint16_t channel) override;
    void onChannelBindFailure(const reTurn::asio_error_code& error) override;
    bool acceptsRoleOf(const reTurn::IncomingCheck& check) override;
    void onIncomingBindRequestProcessed(const reTurn::IncomingCheck& check) override;
    void onReceiveSuccess(const reTurn::StunTuple& source, bool viaRelay,
                          std::span<std::uint8_t> data) override;
    void onReceiveFailure(const reTurn::asio_error_code& error) override;

    // From the DTLS associations.
    void sendRecord(const DtlsAssociations::Peer& peer,
                    std::span<const std::uint8_t> bytes) override;
    void onDtlsEstablished() override;
    void onDtlsFailed(const DtlsAssociations::Peer& peer, DtlsFailure why) override;

    /// Runs `work` on the reactor, unless the flow has been shut down by then.
    template <typename Work>
    void post(Work work);
    static const char* nameOf(State state);
    void enter(State next);
    void logFailure(const char* step, const reTurn::asio_error_code& error) const;
    void askServer();
    /// Goes on without one when it does not come soon.
    void waitForRelay();
    void becomeReady();
    void fail(const reTurn::asio_error_code& error);
    void connectTo(Destination destination);
    void connectByIce(const Destination& destination);
    void connectDirectly(const Destination& destination);
    /// Nothing when no packet could get there.
    std::optional<DtlsAssociations::Peer> peerAt(const resip::GenericIPAddress& told) const;
    void setPath(const std::optional<DtlsAssociations::Peer>& path);
    void watchPeer();
    void beginDtls();
    /// RFC 5763 6.7.2: firewalls on our side drop his handshake until something has left for him.
    void letPeerIn(int sent);
    /// Whether a packet may leave or come in without a key.
    bool mayBeClear() const;
    std::shared_ptr<const SendRoute> makeRoute() const;
    /// Media of the peer have come from there.
    void answer(const reTurn::StunTuple& source);
    void receiveMedia(const DtlsAssociations::Peer& source, std::span<std::uint8_t> data);

    const std::shared_ptr<resip::Reactor> mReactor;
    const std::shared_ptr<RouteSender> mSender = std::make_shared<RouteSender>();
    const unsigned mComponent;
    std::atomic<bool> mMuxed{false};

    mutable std::mutex mAddressMutex;  ///< written by the reactor, read by everybody
    reTurn::StunTuple mLocal, mReflexive, mRelay;

    // Of the reactor alone.
    MediaStreamImpl* mStream;  ///< null after `shutdown`
    std::shared_ptr<reTurn::TurnAsyncSocket> mSocket;
    MediaReceiver mReceiver;
    std::unique_ptr<PeerWatch> mWatch;  ///< null: nobody, or somebody whom ICE has found
    State mState = State::Unconnected;
    std::uint8_t mPortProperties = reTurn::TurnAsyncSocket::kNoPortProperties;
    std::uint64_t mReservationToken = 0;
    std::uint64_t mAskedMs = 0;                   ///< when the server was asked
    std::optional<Destination> mPending;          ///< came while the addresses were not known
    std::optional<Destination> mWithoutIce;       ///< for when it fails
    bool mLooksForPeer = false;                   ///< the peer's address is a name
    std::optional<DtlsAssociations::Peer> mPath;  ///< where media go
    std::unique_ptr<DtlsAssociations> mDtls;      ///< null: no certificate
    unsigned mCopies = 1;
    bool mIsPaused = false;
    FurtherReceivers mFurther;
};

}  // namespace flowmanager
