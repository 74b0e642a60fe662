/*
 * Makes media streams and supplies them with what they share: a reactor, a resolver, a socket
 * factory and the DTLS key. createMediaStream() draws a reactor from the factory, builds the
 * stream on it, initializes it by the same route as a later reinitializeMediaStream(), and then
 * registers for the key without waiting for it. The setters only change what is stored here, so
 * they have to come before the streams that shall use it. The calls that ask for the DTLS factory
 * or its fingerprint do wait.
 */
#include "FlowManager.h"

#include "DtlsFactoryMaker.h"
#include "MediaStreamImpl.h"
#include "ReactorFactory.h"
#include "Resolver.h"
#include "SrtpSession.h"
#include "TransportLog.h"

namespace flowmanager {

using reTurn::StunTuple;

namespace {

/// The port behind the one for RTP; empty without RTCP.
StunTuple rtcpTuple(bool rtcp, const StunTuple& rtp) {
    // RTP on port 5004 gives 5005 for RTCP. Port 0 names no port yet and stays 0, as 1 would be a
    // particular port.
    if (!rtcp) return {};
    auto address = rtp.getAddress();
    if (address.getPort() != 0) address.setPort(address.getPort() + 1);
    return StunTuple(rtp.getTransportType(), address);
}

}  // namespace

class FlowManager::Impl {
public:
    // Takes a reference of its own, which Release gives back; the factory is counted and must not
    // be deleted from here.
    explicit Impl(resip::ReactorFactory& factory) : reactors(&factory) { factory.addRef(); }

    struct Release {
        void operator()(resip::ReactorFactory* factory) const { factory->release(); }
    };
    /// Goes last: whoever waits for the DTLS key waits on one of its reactors.
    const std::unique_ptr<resip::ReactorFactory, Release> reactors;
    std::shared_ptr<TurnSocketFactory> sockets = std::make_shared<TurnSocketFactory>();
    DtlsFactoryMaker dtls;

    /// The reactor's, or one that asks where the phone asks.
    std::shared_ptr<resip::Resolver> resolver(resip::Reactor& reactor) {
        // With a stub the map is asked, and a reactor seen for the first time leaves a null entry
        // there that the next block fills.
        auto found = dnsStub ? resolvers[&reactor] : reactors->getResolver(&reactor);
        if (!found) {
            found = std::make_shared<resip::Resolver>(reactor, dnsStub);
            resolvers[&reactor] = found;
        }
        // Repeated for a resolver that exists already, so hosts named since the last stream reach
        // it now and not before.
        for (const auto& [host, addresses] : knownHosts) found->updateStaticCache(host, addresses);
        return found;
    }

    std::shared_ptr<resip::DnsStub> dnsStub;
    std::map<resip::Reactor*, std::shared_ptr<resip::Resolver>> resolvers;
    std::map<resip::Data, std::vector<resip::Tuple>> knownHosts;
};

FlowManager::FlowManager(resip::ReactorFactory& reactors) : mImpl(new Impl(reactors)) {
    // If this throws, mImpl is already built and its destructor gives the factory's reference
    // back.
    if (!SrtpSession::startLibrary()) {
        throw FlowManagerException("Unable to initialize SRTP engine");
    }
}

// Defined here because the unique_ptr needs the complete Impl to destroy it.
FlowManager::~FlowManager() = default;

MediaStreamPtr FlowManager::createMediaStream(
    MediaStreamHandler& handler, const StunTuple& localRtp, bool rtcp,
    MediaStream::NatTraversalMode mode, const resip::Data& serverHost, std::uint16_t serverPort,
    const resip::Data& user, const resip::Data& password, bool turnInIce, unsigned mediaKind) {
    resip::Reactor* const reactor = mImpl->reactors->getReactor();
    // The reference taken here belongs to the shared_ptr below, whose deleter releases it instead
    // of deleting the reactor.
    reactor->addRef();
    auto stream = MediaStreamImpl::create(
        std::shared_ptr<resip::Reactor>(reactor, [](resip::Reactor* used) { used->release(); }),
        mImpl->resolver(*reactor), mImpl->sockets, handler,
        {mode, serverHost, serverPort, user, password, turnInIce, mediaKind});
    reinitializeMediaStream(*stream, rtcp, localRtp);
    // Many streams never need the key. Before our description leaves, nobody begins DTLS.
    const auto weak = static_cast<MediaStreamImpl&>(*stream).weak_from_this();
    // The callback holds the stream weakly: waiting for the key keeps no stream alive, and one
    // that has gone by then is skipped.
    mImpl->dtls.ifMade(*reactor, weak, [weak](const auto& dtls) {
        if (const auto open = weak.lock()) open->enableDtls(dtls);
    });
    return stream;
}

void FlowManager::reinitializeMediaStream(MediaStream& stream, bool rtcp,
                                          const StunTuple& localRtp) {
    static_cast<MediaStreamImpl&>(stream).initialize(localRtp, rtcpTuple(rtcp, localRtp));
}

void FlowManager::initializeDtlsFactory(const resip::Data& aor, int tlsVersion,
                                        const resip::Data& ciphers,
                                        const resip::Data& dhParameters) {
    if (mImpl->dtls.prepare(aor, tlsVersion, ciphers, dhParameters)) return;
    LOG_AT(Debug, FLOWMANAGER,
           "initializeDtlsFactory called when DtlsFactory is already initialized.");
}

dtls::DtlsFactory* FlowManager::getDtlsFactory() const {
    return mImpl->dtls.get().get();
}

resip::Data FlowManager::getMyCertFingerprint() const {
    const auto dtls = mImpl->dtls.get();
    return dtls ? dtls->getMyCertFingerprint() : resip::Data();
}

void FlowManager::whenDtlsReady(resip::Reactor& worker, std::function<void()> ready) {
    // `ready` is not told whether there is a key, so it has to ask getDtlsFactory() and allow for
    // null.
    mImpl->dtls.whenReady(worker, [ready = std::move(ready)](const auto&) { ready(); });
}

void FlowManager::setSipDnsStub(std::shared_ptr<resip::DnsStub> stub) {
    if (mImpl->dnsStub) {
        LOG_AT(Warning, FLOWMANAGER, "mSipDnsStub was already set; ignoring");
        return;
    }
    mImpl->dnsStub = std::move(stub);
}

void FlowManager::updateStaticDnsCache(const resip::Data& host,
                                       const std::vector<resip::Tuple>& addresses) {
    mImpl->knownHosts[host] = addresses;
}

void FlowManager::setTurnSocketFactory(std::unique_ptr<TurnSocketFactory> factory) {
    if (factory) mImpl->sockets = std::move(factory);
}

}  // namespace flowmanager
