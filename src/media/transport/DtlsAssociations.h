#pragma once

#include <memory>
#include <vector>

#include "DtlsSocket.h"
#include "MediaStreamHandler.h"

namespace flowmanager {

class SrtpSession;

/// The DTLS associations of one flow. One of them at most is established: finished, and with the
/// certificate that the peer's description names. Its keys serve the flow wherever its path leads.
/// Lives on the flow's reactor.
class DtlsAssociations {
public:
    struct Peer {
        reTurn::StunTuple address;
        bool viaRelay = false;

        friend bool operator==(const Peer&, const Peer&) = default;
    };

    /// Whose an address is.
    enum class Whose {
        Peers,    ///< he has several, and may send from each
        Unknown,  ///< his, or anybody's
        Stranger,
    };

    /// What was agreed on with the peer that shows this certificate.
    struct Keys {
        std::shared_ptr<SrtpSession> outbound, inbound;
        resip::Data fingerprint;
    };

    class Owner {
    public:
        virtual void sendRecord(const Peer& peer, std::span<const std::uint8_t> bytes) = 0;
        // The associations may be deleted from inside these.
        virtual void onDtlsEstablished() = 0;
        virtual void onDtlsFailed(const Peer& peer, DtlsFailure why) = 0;

    protected:
        ~Owner() = default;
    };

    /// `component`: the flow's, for the log.
    DtlsAssociations(resip::Reactor& reactor, std::shared_ptr<dtls::DtlsFactory> factory,
                     unsigned component, Owner& owner);
    ~DtlsAssociations();

    /// What comes from another is worth nothing any more. An empty one changes nothing.
    void setRemoteFingerprint(const resip::Data& fingerprint);
    /// Waits for `setPeer`. There is one at most, and none where something is established, unless
    /// the peer has `moved` away from there: the old keys serve until he has agreed on new ones.
    void createClient(const std::optional<Peer>& moved = {});
    /// Unless it is established.
    void endClient();
    /// Where the flow's path leads now: the client begins there, the established one goes along.
    void setPeer(const Peer& peer);
    /// For a peer who has begun at another address of ours, and waits for an answer there.
    void askToBeginAnew();
    /// Strangers begin nothing. One that is not the peer of `setPeer` may do so now and then.
    void handleRecord(const Peer& source, std::span<const std::uint8_t> datagram, Whose whose);

    /// For the flow that takes the place of this one. The peer hears no goodbye.
    Keys handOver();
    /// RFC 8842 4 has both sides agree on new keys when our address changes, but many peers go on
    /// with those that they have. These serve until there are others.
    void inherit(Keys former) { mFormer = std::move(former); }

    bool isEmpty() const noexcept { return !outboundSession() && mOpen.empty(); }
    /// Whether we or the peer of `setPeer` have begun, and not just a stranger.
    bool hasBegun() const;
    bool isEstablished() const noexcept { return mEstablished != nullptr; }
    /// Null: nothing is established, here or before.
    std::shared_ptr<SrtpSession> outboundSession() const;
    std::shared_ptr<SrtpSession> inboundSession() const;

private:
    class Association;
    using AssociationPtr = std::unique_ptr<Association>;

    Association& open(const Peer& peer, dtls::DtlsSocket::Role role);
    Association* find(const Peer& source, bool isClientHello, Whose whose) const;
    Association* client() const;
    bool isWelcome(const Peer& source);
    AssociationPtr take(const Association& one);
    void onHandshakeCompleted(Association& one);
    /// By the fingerprint that the peer's description names.
    void judge(Association& one);
    void onEnded(Association& one, DtlsFailure why);
    void establish(Association& one);

    resip::Reactor& mReactor;
    const std::shared_ptr<dtls::DtlsFactory> mFactory;
    const unsigned mComponent;
    Owner& mOwner;
    resip::Data mFingerprint;
    std::optional<Peer> mPath;      ///< where the flow's path leads
    bool mHasAsked = false;         ///< the peer, who may have begun anew since then
    std::uint64_t mStrangerMs = 0;  ///< when somebody else began last
    AssociationPtr mEstablished;
    Keys mFormer;  ///< of the flow before this one; none once something is established
    std::vector<AssociationPtr> mOpen;  ///< the others, oldest first
};

}  // namespace flowmanager
