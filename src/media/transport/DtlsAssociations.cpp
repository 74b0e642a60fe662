/*
 * Runs the DTLS handshakes of one component, several side by side if need be, and settles on the
 * one whose certificate has the fingerprint that was set for the peer. A record goes to the
 * association it belongs to, or opens a new one if it is a ClientHello. A finished handshake
 * yields a pair of SRTP sessions and is judged by the fingerprint, at once or when the fingerprint
 * arrives, as either may come first. The winner moves out of the open list and replaces the former
 * keys, which serve until then. Those that fail are taken out and destroyed, and the owner hears
 * of it unless other keys are in use.
 */
#include "DtlsAssociations.h"

#include "DtlsFactory.h"
#include "SrtpSession.h"
#include "TransportLog.h"
#include "base/Clock.h"

namespace flowmanager {

using dtls::DtlsSocket;

namespace {

// Anybody can send a ClientHello, and each costs a signature.
constexpr std::size_t kMostOpen = 4;
// At most ten handshakes a second are opened for addresses other than the current path.
constexpr std::uint64_t kBetweenStrangersMs = 100;

bool areSameHost(const DtlsAssociations::Peer& a, const DtlsAssociations::Peer& b) {
    return a.address.getAddress().isSameHost(b.address.getAddress());
}

}  // namespace

// One handshake with one peer, and the keys it yields. The callbacks for failure and closing
// destroy this object before they return, and the one for completion may do so, so nothing in them
// may touch a member after the call to `mAll`.
class DtlsAssociations::Association final : private DtlsSocket::Handler {
public:
    Association(DtlsAssociations& all, const Peer& peer, DtlsSocket::Role role)
        : peer(peer), mAll(all), socket(all.mReactor, *all.mFactory, role, *this) {}

    bool isClient() const { return socket.role() == DtlsSocket::Role::Client; }
    // Both directions must have a session; `judge` rejects a handshake that has only one, even if
    // the fingerprint fits.
    bool isFinished() const { return outbound && inbound; }

    Peer peer;
    std::shared_ptr<SrtpSession> outbound, inbound;

private:
    void sendRecord(DtlsSocket&, std::span<const std::uint8_t> bytes) override {
        mAll.mOwner.sendRecord(peer, bytes);
    }
    void onHandshakeCompleted(DtlsSocket&, const DtlsSocket::SrtpKeys& keys) override {
        outbound = SrtpSession::create(SrtpSession::Direction::Outbound, keys.outbound);
        inbound = SrtpSession::create(SrtpSession::Direction::Inbound, keys.inbound);
        mAll.onHandshakeCompleted(*this);
    }
    void onHandshakeFailed(DtlsSocket&) override { mAll.onEnded(*this, DtlsFailure::Handshake); }
    void onClosed(DtlsSocket&) override { mAll.onEnded(*this, DtlsFailure::Closed); }

    DtlsAssociations& mAll;

public:
    DtlsSocket socket;  ///< says goodbye at its end: the rest must still be there
};

DtlsAssociations::DtlsAssociations(resip::Reactor& reactor,
                                   std::shared_ptr<dtls::DtlsFactory> factory, unsigned component,
                                   Owner& owner)
    : mReactor(reactor), mFactory(std::move(factory)), mComponent(component), mOwner(owner) {}

DtlsAssociations::~DtlsAssociations() = default;

std::shared_ptr<SrtpSession> DtlsAssociations::outboundSession() const {
    // While a new handshake is under way, the keys taken over earlier go on being used.
    return mEstablished ? mEstablished->outbound : mFormer.outbound;
}

std::shared_ptr<SrtpSession> DtlsAssociations::inboundSession() const {
    return mEstablished ? mEstablished->inbound : mFormer.inbound;
}

DtlsAssociations::Keys DtlsAssociations::handOver() {
    // With nothing established, the former keys are passed on and forgotten here. Otherwise the
    // sessions are shared, and the association keeps its own pointers to them.
    if (!mEstablished) return std::exchange(mFormer, {});
    mEstablished->socket.leave();
    return {mEstablished->outbound, mEstablished->inbound, mFingerprint};
}

DtlsAssociations::Association& DtlsAssociations::open(const Peer& peer, DtlsSocket::Role role) {
    const char* const side = role == DtlsSocket::Role::Client ? "Client" : "Server";
    LOG_AT(Info, FLOWMANAGER,
           "Flow::createDtlsSocket" << side << "(): Creating DTLS " << side
                                    << " socket, componentId=" << mComponent
                                    << ", endpoint=" << peer.address);
    // Makes room by dropping the oldest server that is not on the current path; new ones are
    // appended, so the first match is the oldest. Our client and the peer on the path are spared,
    // and if there is nobody else the list grows past four.
    if (mOpen.size() >= kMostOpen) {
        const auto oldest = std::find_if(mOpen.begin(), mOpen.end(), [this](const auto& one) {
            return !one->isClient() && one->peer != mPath;
        });
        if (oldest != mOpen.end()) mOpen.erase(oldest);
    }
    return *mOpen.emplace_back(std::make_unique<Association>(*this, peer, role));
}

DtlsAssociations::Association* DtlsAssociations::client() const {
    const auto one =
        std::find_if(mOpen.begin(), mOpen.end(), [](const auto& open) { return open->isClient(); });
    return one == mOpen.end() ? nullptr : one->get();
}

void DtlsAssociations::createClient(const std::optional<Peer>& moved) {
    // An established association is enough unless the peer has moved to another address. The
    // client starts without a peer: `setPeer` gives it one and starts it.
    const bool isNeeded = !mEstablished || (moved && *moved != mEstablished->peer);
    if (isNeeded && !client()) open({}, DtlsSocket::Role::Client);
}

void DtlsAssociations::endClient() {
    // Only open handshakes are searched, so an established association stays even if it began as
    // the client.
    std::erase_if(mOpen, [](const auto& one) { return one->isClient(); });
}

void DtlsAssociations::setPeer(const Peer& peer) {
    mPath = peer;
    if (mEstablished) mEstablished->peer = peer;
    if (Association* const one = client()) {
        // The address must be there before the start, since records are sent to `peer`.
        one->peer = peer;
        one->socket.startClient();
    }
}

void DtlsAssociations::askToBeginAnew() {
    if (!mPath) return;
    // Stays set: each server that `handleRecord` opens from now on wants a cookie first.
    mHasAsked = true;
    mOwner.sendRecord(*mPath, DtlsSocket::requestToBeginAnew());
}

DtlsAssociations::Association* DtlsAssociations::find(const Peer& source, bool isClientHello,
                                                      Whose whose) const {
    // An exact match of the address wins, whatever the record is. A ClientHello from elsewhere
    // finds nothing, so that it gets an association of its own.
    for (const auto& one : mOpen) {
        if (one->peer == source) return one.get();
    }
    if (isClientHello) return nullptr;
    // A path may move, and a NAT may choose another port for the answer. Until there are keys,
    // anybody could end the handshake.
    if (mEstablished) return mEstablished.get();
    if (whose == Whose::Stranger) return nullptr;
    Association* const ours = client();
    // When it is not known whose record this is, only our client may have it, and only from the
    // same host; the port may differ.
    if (whose == Whose::Unknown) {
        return ours && areSameHost(ours->peer, source) ? ours : nullptr;
    }
    // For a record known to be the peer's, the client comes first, then the server opened last;
    // null if nothing is open.
    return ours || mOpen.empty() ? ours : mOpen.back().get();
}

bool DtlsAssociations::hasBegun() const {
    // Handshakes that others have begun from addresses off the path do not count.
    return mEstablished || std::any_of(mOpen.begin(), mOpen.end(), [this](const auto& one) {
               return one->isClient() || one->peer == mPath;
           });
}

bool DtlsAssociations::isWelcome(const Peer& source) {
    // The peer on the path is never held up and does not use up the turn of the others. If one of
    // those was let in at 1000 ms, the next may come at 1100.
    if (source == mPath) return true;
    const std::uint64_t now = resip::Clock::monoMs();
    if (now < mStrangerMs + kBetweenStrangersMs) return false;
    mStrangerMs = now;
    return true;
}

void DtlsAssociations::handleRecord(const Peer& source, std::span<const std::uint8_t> datagram,
                                    Whose whose) {
    const bool begins = DtlsSocket::isClientHello(datagram);
    Association* one = find(source, begins, whose);
    if (!one) {
        // Only a ClientHello may open an association; other records without a home are dropped.
        if (!begins || whose == Whose::Stranger || !isWelcome(source)) return;
        one = &open(source, DtlsSocket::Role::Server);
        if (mHasAsked) one->socket.wantCookie();
    }
    one->socket.handlePacket(datagram);
}

// Hands the association over to the caller. It must be either the established one or in the open
// list, since the search result is used unchecked.
DtlsAssociations::AssociationPtr DtlsAssociations::take(const Association& one) {
    if (mEstablished.get() == &one) return std::move(mEstablished);
    const auto place = std::find_if(mOpen.begin(), mOpen.end(),
                                    [&](const auto& open) { return open.get() == &one; });
    auto taken = std::move(*place);
    mOpen.erase(place);
    return taken;
}

void DtlsAssociations::onHandshakeCompleted(Association& one) {
    const resip::Data shown = one.socket.remoteFingerprint();
    // The description that names it may still come: the peer's first one, or that of whoever is to
    // take his place.
    const bool isFirst = mFingerprint.empty();
    // A server handshake with another certificate may belong to the next peer if there are keys
    // already or it comes from off the path. It then waits in the open list for
    // `setRemoteFingerprint` instead of failing.
    const bool mayBeNext = !one.isClient() && (outboundSession() || one.peer != mPath);
    if (isFirst || (mayBeNext && shown != mFingerprint)) {
        LOG_AT(Info, FLOWMANAGER,
               "Remote fingerprint = " << shown << "  ComponentId=" << mComponent);
        return;
    }
    judge(one);
}

void DtlsAssociations::judge(Association& one) {
    const resip::Data shown = one.socket.remoteFingerprint();
    if (shown == mFingerprint && one.isFinished()) return establish(one);
    LOG_AT(Err, FLOWMANAGER,
           "DtlsSocket::checkFingerprint(): " << &one.socket << ": fingerprint mismatch: " << shown
                                              << " vs. " << mFingerprint);
    onEnded(one, DtlsFailure::Fingerprint);
}

void DtlsAssociations::establish(Association& one) {
    LOG_AT(Info, FLOWMANAGER,
           "Remote fingerprint = " << mFingerprint << " is valid!  ComponentId=" << mComponent);
    // The new keys must be in place before the owner is told, so that it gets them if it asks for
    // the sessions in its callback.
    mEstablished = take(one);
    mFormer = {};
    mOwner.onDtlsEstablished();
}

void DtlsAssociations::setRemoteFingerprint(const resip::Data& fingerprint) {
    // The same fingerprint again, or none, must not cost the keys in use.
    if (fingerprint.empty() || fingerprint == mFingerprint) return;
    mFingerprint = fingerprint;
    mEstablished = nullptr;
    // Former keys outlive the change only if they were agreed under this very fingerprint.
    if (mFormer.fingerprint != fingerprint) mFormer = {};
    // Of several that have finished meanwhile, the right one may be any.
    Association* wrong = nullptr;
    for (const auto& one : mOpen) {
        if (!one->isFinished()) continue;
        // Leave the loop at once: `establish` erases the entry from the list being walked.
        if (one->socket.remoteFingerprint() == fingerprint) return establish(*one);
        wrong = one.get();
    }
    // None fits: the last finished one is judged, which fails and is reported as a wrong
    // fingerprint.
    if (wrong) judge(*wrong);
}

void DtlsAssociations::onEnded(Association& one, DtlsFailure why) {
    // Decide this before `take`, which empties `mEstablished` and with it the answer of
    // `outboundSession`.
    const bool isOfNoAccount = outboundSession() && mEstablished.get() != &one;
    // Held until the end of the method, so that the peer's address is still valid during the
    // owner's callback.
    const auto ended = take(one);
    if (!isOfNoAccount) mOwner.onDtlsFailed(ended->peer, why);
}

}  // namespace flowmanager
