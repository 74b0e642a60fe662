/*
 * Decides which certificate a TLS connection shows and which name it expects of the peer. A
 * certificate from the options is read and tried at construction or in setCertificate, so that a
 * useless one throws there and not during a handshake. Without one, makeChannel asks the security
 * object for the domain's identity each time.
 */
#include "TlsTransport.h"

#include "TlsChannel.h"

namespace resip {
namespace {

TlsIdentity readIdentity(const TransportOptions& options, const BaseSecurity& security) {
    if (options.certificatePem.empty() || options.certificatePem == "none") return {};
    auto identity =
        TlsIdentity::fromPem(options.certificatePem, options.privateKeyPem, options.keyPassPhrase);
    if (!identity.certificate) throw BaseSecurity::Exception("Could not read the certificate");
    if (!identity.key) throw BaseSecurity::Exception("Could not read the private key");
    // This session is opened only to try certificate and key together, and is freed at once.
    BaseSecurity::Peer nobody;
    if (!identity.use(security.openSession(nobody).get())) {
        throw BaseSecurity::Exception("The private key does not belong to the certificate");
    }
    return identity;
}

}  // namespace

TlsTransport::TlsTransport(const Tuple& address, const TransportOptions& options,
                           Listener& listener, const SocketHooks& hooks, BaseSecurity& security)
    : StreamTransport(address, options, listener, hooks),
      mSecurity(security),
      mDomain(options.tlsDomain),
      mVerifiesClients(options.verifyClients),
      mIdentity(readIdentity(options, security)) {}

void TlsTransport::setCertificate(const TransportOptions& options) {
    // When readIdentity throws, nothing is assigned and the former certificate stays in use.
    mIdentity = readIdentity(options, mSecurity);
}

std::unique_ptr<Channel> TlsTransport::makeChannel(int socket, const Tuple& peer,
                                                   Connection::Side side) {
    // Keeps the shared identity alive while the channel is made; TlsChannel uses the bare pointer
    // only in its constructor.
    std::shared_ptr<const TlsIdentity> ofDomain;
    if (!mIdentity.certificate) ofDomain = mSecurity.findIdentity(mDomain);
    const TlsIdentity* const identity = mIdentity.certificate ? &mIdentity : ofDomain.get();
    Data name;
    if (side == Connection::Side::Client) {
        name = peer.targetDomain().empty() ? peer.addressText() : peer.targetDomain();
    }
    return std::make_unique<TlsChannel>(socket, side, mSecurity, identity, name, mVerifiesClients);
}

}  // namespace resip
