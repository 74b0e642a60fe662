#pragma once

#include <functional>
#include <vector>

#include "MediaStream.h"
#include "TurnSocketFactory.h"
#include "base/BaseException.h"

namespace dtls {
class DtlsFactory;
}
namespace resip {
class DnsStub;
class Reactor;
struct ReactorFactory;
}  // namespace resip

namespace flowmanager {

class FlowManagerException final : public resip::BaseException {
public:
    using BaseException::BaseException;
    const char* name() const noexcept override { return "FlowManagerException"; }
};

/// Makes the media streams of one conversation manager or peer-connection manager, and outlives
/// them. Lives on the phone's worker.
class FlowManager {
public:
    /// Throws FlowManagerException when the SRTP library does not start.
    explicit FlowManager(resip::ReactorFactory& reactors);
    ~FlowManager();
    FlowManager(const FlowManager&) = delete;
    FlowManager& operator=(const FlowManager&) = delete;

    /// RTCP gets the port behind the one of `localRtp`. `server`, `user` and `password` are those
    /// of a STUN or TURN server; an empty host is none. `turnInIce`: ICE may go by a relay.
    /// `mediaKind` goes to the socket factory: 0 audio.
    MediaStreamPtr createMediaStream(MediaStreamHandler& handler, const reTurn::StunTuple& localRtp,
                                     bool rtcp, MediaStream::NatTraversalMode mode,
                                     const resip::Data& serverHost, std::uint16_t serverPort,
                                     const resip::Data& user, const resip::Data& password,
                                     bool turnInIce, unsigned mediaKind);
    /// After MediaStream::resetFlows.
    void reinitializeMediaStream(MediaStream& stream, bool rtcp, const reTurn::StunTuple& localRtp);

    // ---- DTLS

    /// How to make key and certificate, which happens when one of the others is first called. A
    /// second call changes nothing, unless that has failed. `tlsVersion` is a
    /// SecurityTypes::SSLType.
    void initializeDtlsFactory(const resip::Data& aor, int tlsVersion, const resip::Data& ciphers,
                               const resip::Data& dhParameters);
    /// Waits for the key. Null: no DTLS.
    dtls::DtlsFactory* getDtlsFactory() const;
    /// The fingerprint for our descriptions, as `getDtlsFactory` has it; "" without DTLS.
    resip::Data getMyCertFingerprint() const;
    /// Calls `ready` on `worker` once the key is there or cannot be made.
    void whenDtlsReady(resip::Reactor& worker, std::function<void()> ready);

    // ---- Names of servers

    /// Once: streams made from then on look up their servers there.
    void setSipDnsStub(std::shared_ptr<resip::DnsStub> stub);
    void updateStaticDnsCache(const resip::Data& host, const std::vector<resip::Tuple>& addresses);

    /// For streams made from then on. Null changes nothing.
    void setTurnSocketFactory(std::unique_ptr<TurnSocketFactory> factory);

private:
    class Impl;
    const std::unique_ptr<Impl> mImpl;
};

}  // namespace flowmanager
