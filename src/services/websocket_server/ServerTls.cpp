/*
 * Builds the TLS context of the server from certificate, key and cipher settings, and keeps it for
 * as long as they yield the same text. Each request reads the settings again, files included, and
 * compares the result with what the present context was made of. A failure on the way is thrown as
 * std::runtime_error or passes through from the helpers, and leaves the kept context as it was.
 */
#include "ServerTls.h"

#include <openssl/ssl.h>

#include <boost/asio/ssl/context.hpp>
#include <stdexcept>

#include "base/LocalFile.h"
#include "net/BoostTlsHelper.h"
#include "security/Certificate.h"

namespace Orvane::WebSocketServer {
namespace {

/// What a setting stands for, as complete PEM text.
resip::Data readPem(const orv::string& setting, const std::string& label) {
    // A setting that ends in ".pem" is a file name. Other text is PEM itself, or its bare Base64
    // body, which gets the first and last line here.
    std::string text(setting);
    if (text.ends_with(".pem")) {
        return {readFile(text)};
    }
    const std::string begin = "-----BEGIN " + label + "-----\n";
    const std::string end = "-----END " + label + "-----\n";
    // Somebody who has written a first line of another kind knows what he has.
    if (!text.starts_with("-----BEGIN ")) text.insert(0, begin);
    // The line break has to come before the next test, since the last line is compared with its
    // own line break included.
    if (!text.ends_with('\n')) text += '\n';
    if (text.starts_with(begin) && !text.ends_with(end)) text += end;
    return {text};
}

std::shared_ptr<boost::asio::ssl::context> make(const resip::Data& certificate,
                                                const resip::Data& key, const char* ciphers) {
    const auto identity = resip::TlsIdentity::fromPem(certificate, key, "");
    if (!identity.certificate) throw std::runtime_error("error setting certificate");
    if (!identity.key) throw std::runtime_error("error setting private key");

    const auto context = BoostTlsHelper::createTlsContext(resip::SecurityTypes::TLS_NON_DEPRECATED,
                                                          "", resip::SecurityTypes::TlsServer);
    SSL_CTX* const tls = context->native_handle();
    SSL_CTX_set_session_cache_mode(tls, SSL_SESS_CACHE_OFF);  // guests keep their own tickets
    // The second takes lists for TLS 1.3 alone.
    if (SSL_CTX_set_cipher_list(tls, ciphers) != 1 && SSL_CTX_set_ciphersuites(tls, ciphers) != 1) {
        resip::logOpenSslErrors();
        throw std::runtime_error("error setting ciphers");
    }
    // The certificate goes in first: OpenSSL checks the key against it, and the chain below is
    // attached to the certificate that is current.
    if (SSL_CTX_use_certificate(tls, identity.certificate.get()) != 1 ||
        SSL_CTX_use_PrivateKey(tls, identity.key.get()) != 1) {
        resip::logOpenSslErrors();
        throw std::runtime_error(
            "error setting private key: certificate and private key cannot be used together");
    }
    // add1 takes a reference of its own, so the context keeps these certificates after identity is
    // gone.
    for (const auto& between : identity.chain) SSL_CTX_add1_chain_cert(tls, between.get());
    return context;
}

}  // namespace

std::shared_ptr<boost::asio::ssl::context> ServerTls::get(const WebSocketServerSettings& settings) {
    const resip::Data certificate = readPem(settings.certificate, "CERTIFICATE");
    const resip::Data key = readPem(settings.privateKey, "PRIVATE KEY");
    // Compares contents and not file names, so a certificate file replaced on disk leads to a new
    // context at the next call. Whoever holds the old one keeps it through his shared_ptr.
    const std::string madeOf = (certificate + key + settings.ciphers.view()).toString();
    if (!mContext || madeOf != mMadeOf) {
        // When this throws, neither member has changed, and the next call tries again.
        mContext = make(certificate, key, settings.ciphers.c_str());
        mMadeOf = madeOf;
    }
    return mContext;
}

}  // namespace Orvane::WebSocketServer
