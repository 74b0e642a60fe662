/*
 * Runs the client's side of TLS over two memory buffers, so that the caller moves the bytes. The
 * constructor begins the handshake, and its first message then waits for takeOutput. Each read
 * feeds in the server's bytes, carries the handshake on until it is done and then decrypts. What
 * has to be sent gathers in the output buffer, which the caller must empty after it has read or
 * written. During the handshake a callback checks the host's name, adds version and cipher, and
 * leaves the verdict to the caller.
 */
#include "TlsLayer.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include <algorithm>

#include "base/GenericIPAddress.h"
#include "base/LogSubsystem.h"
#include "security/ChainCheck.h"

namespace Orvane::Xmpp {
namespace {

/// The first of all that is wrong, as OpenSSL numbers it.
int errorOf(unsigned failures) {
    namespace Check = resip::ChainCheck;
    // The order decides: NotTrusted and Expired together give the issuer's error. Bits not named
    // here, such as OtherHost, end as unspecified.
    if (failures & Check::NotTrusted) return X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY;
    if (failures & Check::Expired) return X509_V_ERR_CERT_HAS_EXPIRED;
    if (failures & Check::NotYetValid) return X509_V_ERR_CERT_NOT_YET_VALID;
    return failures ? X509_V_ERR_UNSPECIFIED : X509_V_OK;
}

/// Whether a handshake failed because the server got half of a message: OpenSSL says so when a
/// router on the way hangs up on the server alone. Other failures are there again the next time.
bool isLineLost(unsigned long error) {
    return ERR_GET_REASON(error) == SSL_R_TLSV1_ALERT_DECODE_ERROR;
}

void logChain(unsigned failures) {
    if (!failures) {
        LOG_AT(Debug, LogSubsystem::XMPP_OPENSSL,
               "peer supplied a certificate, but it has not been checked or it was checked "
               "successfully");
        return;
    }
    LOG_AT(Err, LogSubsystem::XMPP_OPENSSL,
           "peer certificate validation failure: "
               << X509_verify_cert_error_string(errorOf(failures)));
    LOG_AT(Debug, LogSubsystem::XMPP_OPENSSL,
           "additional validation checks may have failed but only one is ever logged - please "
           "check peer certificate carefully");
}

}  // namespace

TlsLayer::TlsLayer(std::shared_ptr<resip::BaseSecurity> security, const std::string& host,
                   std::function<bool(resip::TlsConnectionInfo&)> decide)
    : mSecurity(std::move(security)) {
    mPeer.name = host;
    mPeer.decide = [this, host, decide = std::move(decide)](resip::TlsConnectionInfo& info) {
        // Logged before OtherHost is added below, so a wrong name shows in the
        // matchCertificateName lines and not in this one.
        logChain(info.failures);
        const auto isOurs = [&](const resip::Data& name) {
            const bool result = resip::ChainCheck::namesHost(name, host);
            LOG_AT(Debug, LogSubsystem::XMPP_OPENSSL,
                   "matchCertificateName: name=" << name << ", server=" << host
                                                 << ", result=" << result);
            return result;
        };
        if (std::none_of(info.peerNames.begin(), info.peerNames.end(), isOurs)) {
            info.failures |= resip::ChainCheck::OtherHost;
        }
        info.protocol = resip::Data(SSL_get_version(mSession.get()));
        // The handshake is still running, so the new cipher is pending and not yet the current
        // one.
        const SSL_CIPHER* const cipher = SSL_get_pending_cipher(mSession.get());
        info.cipher = resip::Data(SSL_CIPHER_get_name(cipher));
        return decide(info);
    };
    mSession = mSecurity->openSession(mPeer);
    SSL* const session = mSession.get();
    SSL_set_bio(session, BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    SSL_set_mode(session, SSL_MODE_RELEASE_BUFFERS);
    SSL_set_connect_state(session);
    // The server name extension takes host names, not IP addresses.
    if (!resip::GenericIPAddress::parse(host)) SSL_set_tlsext_host_name(session, host.c_str());
    handshake();
}

TlsLayer::Result TlsLayer::resultOf(int returned) const {
    switch (SSL_get_error(mSession.get(), returned)) {
        case SSL_ERROR_NONE:
        case SSL_ERROR_WANT_READ:
        case SSL_ERROR_WANT_WRITE:
            return Result::Good;
        case SSL_ERROR_ZERO_RETURN:
            return Result::Closed;
        default:
            const unsigned long error = ERR_peek_last_error();
            const char* const text = ERR_reason_error_string(error);
            LOG_AT(Err, LogSubsystem::XMPP_OPENSSL, "TLS error: " << (text ? text : "unknown"));
            // handshake sets mIsSecure before it asks for the result, so a failed handshake is
            // judged by its error, while on a secure session each fatal error counts as closed.
            return mIsSecure || isLineLost(error) ? Result::Closed : Result::Failed;
    }
}

TlsLayer::Result TlsLayer::handshake() {
    // SSL_get_error also looks at the thread's error queue: an old error left there would turn a
    // mere wait for bytes into a failure.
    ERR_clear_error();
    const int result = SSL_do_handshake(mSession.get());
    mIsSecure = result == 1;
    return resultOf(result);
}

TlsLayer::Result TlsLayer::read(std::string_view encrypted, std::string& plain) {
    BIO_write(SSL_get_rbio(mSession.get()), encrypted.data(), static_cast<int>(encrypted.size()));
    if (!mIsSecure) {
        const Result result = handshake();
        // Bytes behind the last handshake message may already hold data, so a finished handshake
        // goes on to SSL_read.
        if (!mIsSecure) return result;
    }
    ERR_clear_error();
    char buffer[16'384];
    int size;
    while ((size = SSL_read(mSession.get(), buffer, sizeof buffer)) > 0) {
        plain.append(buffer, static_cast<std::size_t>(size));
    }
    return resultOf(size);
}

bool TlsLayer::write(std::string_view plain) {
    ERR_clear_error();
    while (!plain.empty()) {
        std::size_t written = 0;
        if (!SSL_write_ex(mSession.get(), plain.data(), plain.size(), &written)) return false;
        plain.remove_prefix(written);
    }
    return true;
}

std::string TlsLayer::takeOutput() {
    BIO* const out = SSL_get_wbio(mSession.get());
    char* bytes = nullptr;
    const long size = BIO_get_mem_data(out, &bytes);
    // bytes points into the buffer itself, so it is copied before the reset.
    std::string result(bytes, static_cast<std::size_t>(size));
    BIO_reset(out);
    return result;
}

std::string TlsLayer::channelBinding() const {
    if (SSL_version(mSession.get()) >= TLS1_3_VERSION) return {};
    char finished[EVP_MAX_MD_SIZE];
    // Our own Finished message. The call fills the buffer before the string is built from it.
    return {finished, SSL_get_finished(mSession.get(), finished, sizeof finished)};
}

std::string TlsLayer::sessionId() const {
    unsigned length = 0;
    const unsigned char* const id = SSL_SESSION_get_id(SSL_get0_session(mSession.get()), &length);
    return resip::Data(reinterpret_cast<const char*>(id), length).hex().toString();
}

}  // namespace Orvane::Xmpp
