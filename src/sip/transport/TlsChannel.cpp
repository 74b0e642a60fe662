/*
 * Runs a TLS session over a given socket and tells the caller what to wait for. OpenSSL reaches
 * the socket through a custom BIO, which records errno and end of stream in mSocket; resultOf
 * combines these with OpenSSL's verdict into a Channel::Result. Handshake, read and write first
 * empty the thread's error queue, because SSL_get_error looks at it and would take an old entry
 * for a failure of this call. The constructor settles role, certificate and verification before
 * the first handshake step.
 */
#include "TlsChannel.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include <cerrno>

#include "base/Log.h"

namespace resip {

/// How OpenSSL reaches the socket.
class TlsChannel::SocketMethod {
public:
    static BIO* attach(Socket& socket) {
        static const SocketMethod method;
        BIO* const bio = BIO_new(method.mMethod);
        BIO_set_data(bio, &socket);
        BIO_set_init(bio, 1);
        return bio;
    }

private:
    SocketMethod() : mMethod(BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "socket")) {
        BIO_meth_set_write(mMethod, [](BIO* bio, const char* bytes, int size) {
            Socket& socket = socketOf(bio);
            const auto sent =
                ::send(socket.fd, bytes, static_cast<std::size_t>(size), MSG_NOSIGNAL);
            // After EAGAIN or EINTR the retry flag makes SSL_get_error say WANT_WRITE, which
            // becomes WantWrite. Without it a full send buffer would look like a broken
            // connection.
            if (sent < 0 && !isOver(socket)) BIO_set_retry_write(bio);
            return static_cast<int>(sent);
        });
        BIO_meth_set_read(mMethod, [](BIO* bio, char* buffer, int size) {
            Socket& socket = socketOf(bio);
            const auto received = ::recv(socket.fd, buffer, static_cast<std::size_t>(size), 0);
            if (received < 0 && !isOver(socket)) BIO_set_retry_read(bio);
            // Zero bytes mean that the peer has closed. No retry flag is set, so OpenSSL reports
            // an error, and resultOf needs this mark to answer Closed instead of Failed.
            if (received == 0) socket.isClosed = true;
            return static_cast<int>(received);
        });
        BIO_meth_set_ctrl(mMethod, [](BIO*, int command, long, void*) {
            // Nothing is buffered here, so a flush has nothing left to do. OpenSSL flushes during
            // the handshake and would fail it on 0.
            return command == BIO_CTRL_FLUSH ? 1L : 0L;
        });
    }

    static Socket& socketOf(BIO* bio) {
        BIO_clear_retry_flags(bio);
        return *static_cast<Socket*>(BIO_get_data(bio));
    }
    static bool isOver(Socket& socket) {
        if (errno == EAGAIN || errno == EINTR) return false;
        socket.error = errno;
        return true;
    }

    BIO_METHOD* const mMethod;
};

// The BIO and the certificate callback keep pointers to mSocket and mLacksCertificate, so the
// object must stay at its address while the session lives. mPeer is declared before mSession
// because openSession takes it.
TlsChannel::TlsChannel(int socket, Connection::Side side, BaseSecurity& security,
                       const TlsIdentity* identity, const Data& peerName, bool verifyClient)
    : mSocket{socket},
      mSecurity(security),
      mPeer{peerName, {}},
      mSession(security.openSession(mPeer)) {
    SSL* const ssl = mSession.get();
    BIO* const bio = SocketMethod::attach(mSocket);
    SSL_set_bio(ssl, bio, bio);
    if (identity) {
        identity->use(ssl);
    } else {
        // For a client, OpenSSL calls this when the server asks for a certificate. Returning 1
        // lets the handshake go on without one; if the server then refuses, explain() uses the
        // flag to name the cause.
        const auto noteRequest = [](SSL*, void* lacksCertificate) {
            *static_cast<bool*>(lacksCertificate) = true;
            return 1;
        };
        SSL_set_cert_cb(ssl, noteRequest, &mLacksCertificate);
    }
    if (side == Connection::Side::Client) {
        SSL_set_connect_state(ssl);
        // Servers with many names choose their certificate by this one. An address is none.
        if (!GenericIPAddress::parse(peerName)) SSL_set_tlsext_host_name(ssl, peerName.c_str());
    } else {
        SSL_set_accept_state(ssl);
        // SSL_VERIFY_PEER alone would still admit a client that shows no certificate; the second
        // flag turns it away. The null callback leaves the session's own in place.
        SSL_set_verify(
            ssl, verifyClient ? SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT : SSL_VERIFY_NONE,
            nullptr);
    }
}

TlsChannel::~TlsChannel() = default;

Channel::Result TlsChannel::handshake() {
    ERR_clear_error();
    const auto result = resultOf(SSL_do_handshake(mSession.get()));
    // The handshake is called again while it wants to read or write, so details are kept only once
    // it has succeeded or failed.
    if (result != Result::WantRead && result != Result::WantWrite) note();
    return result;
}

Channel::Result TlsChannel::read(char* buffer, std::size_t& size) {
    ERR_clear_error();
    return resultOf(SSL_read_ex(mSession.get(), buffer, size, &size));
}

Channel::Result TlsChannel::write(std::string_view bytes, std::size_t& written) {
    ERR_clear_error();
    return resultOf(SSL_write_ex(mSession.get(), bytes.data(), bytes.size(), &written));
}

void TlsChannel::shutdown() {
    ERR_clear_error();
    SSL_shutdown(mSession.get());
}

// True only for a peer that has shown a key, whose certificate status is 0 (X509_V_OK), and that
// bears this name. Case does not matter, but a wildcard among the names is not expanded.
bool TlsChannel::isPeer(std::string_view name) const {
    const auto& info = mPeer.info;
    return !info.publicKey.empty() && !info.certificateStatus &&
           std::any_of(info.peerNames.begin(), info.peerNames.end(),
                       [&](const Data& one) { return one.equalsNoCase(name); });
}

Channel::Result TlsChannel::resultOf(int returned) {
    switch (SSL_get_error(mSession.get(), returned)) {
        case SSL_ERROR_NONE:
            return Result::Done;
        case SSL_ERROR_WANT_READ:
            return Result::WantRead;
        case SSL_ERROR_WANT_WRITE:
            return Result::WantWrite;
        case SSL_ERROR_ZERO_RETURN:
            return Result::Closed;
        default:
            if (mSocket.isClosed) return Result::Closed;
            mFailure = explain();
            return Result::Failed;
    }
}

Channel::Failure TlsChannel::explain() const {
    // The socket's own error comes first, so that the failure carries its errno, such as
    // ECONNRESET.
    if (mSocket.error) return {TransportFailure::ConnectionException, mSocket.error};
    const auto error = ERR_peek_last_error();
    const char* const text = ERR_reason_error_string(error);
    LOG_AT(Info, Subsystem::RESIP,
           "TLS with " << mPeer.name << ": " << (text ? text : "unknown error"));
    switch (ERR_GET_REASON(error)) {
        case SSL_R_CERTIFICATE_VERIFY_FAILED:
            return {mPeer.info.certificateStatus == X509_V_ERR_HOSTNAME_MISMATCH
                        ? TransportFailure::CertificateNameMismatch
                        : TransportFailure::CertificateValidationFailure};
        case SSL_R_TLSV13_ALERT_CERTIFICATE_REQUIRED:
            return {TransportFailure::ClientCertificateRequired};
        case SSL_R_SSLV3_ALERT_HANDSHAKE_FAILURE:
            // Before TLS 1.3 the same alert says so.
            if (mLacksCertificate) return {TransportFailure::ClientCertificateRequired};
            return {TransportFailure::NoSharedCipher};
        case SSL_R_TLSV1_ALERT_INSUFFICIENT_SECURITY:
        case SSL_R_NO_SHARED_CIPHER:
        case SSL_R_NO_CIPHERS_AVAILABLE:
            return {TransportFailure::NoSharedCipher};
        // A peer that does not speak TLS ends up here as well: its plain text is read as a record
        // header, whose version bytes then make no sense.
        case SSL_R_WRONG_VERSION_NUMBER:
        case SSL_R_HTTP_REQUEST:
        case SSL_R_BAD_RECORD_TYPE:
        case SSL_R_PACKET_LENGTH_TOO_LONG:
        case SSL_R_UNSUPPORTED_PROTOCOL:
        case SSL_R_NO_PROTOCOLS_AVAILABLE:
        case SSL_R_TLSV1_ALERT_PROTOCOL_VERSION:
            return {TransportFailure::ProtocolMismatch};
        default:
            return {TransportFailure::ConnectionException};
    }
}

/// Keeps what is known of the connection for those who ask why.
void TlsChannel::note() {
    SSL* const ssl = mSession.get();
    mPeer.info.protocol = SSL_get_version(ssl);
    // Null when the handshake failed before a cipher was agreed; the field then stays as it was.
    if (const auto* cipher = SSL_get_current_cipher(ssl)) {
        mPeer.info.cipher = SSL_CIPHER_get_name(cipher);
    }
    if (const auto* compression = SSL_get_current_compression(ssl)) {
        mPeer.info.compression = SSL_COMP_get_name(compression);
    }
    mSecurity.setLastConnection(mPeer.info);
}

}  // namespace resip
