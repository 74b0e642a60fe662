/*
 * Keeps one TLS context together with the certificates, keys and exceptions that decide whom it
 * accepts. OpenSSL calls verify during a handshake; that finds the Peer which openSession or
 * attach has tied to the session, and accepts fills its TlsConnectionInfo and gives the verdict.
 * Identities are kept by name in lower case and may be built up from a certificate and a key in
 * either order. The settings are read without a lock at each handshake, so changing them and
 * shaking hands belong on one thread.
 */
#include "BaseSecurity.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include "ChainCheck.h"
#include "SecurityHelper.h"
#include "base/Log.h"
#include "base/Random.h"
#include "base/Utf8.h"

namespace resip {
namespace {

OpenSslPtr<X509> readDer(std::string_view der) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(der.data());
    OpenSslPtr<X509> certificate(d2i_X509(nullptr, &bytes, static_cast<long>(der.size())));
    if (!certificate) {
        // Errors left in OpenSSL's queue could be taken for those of a later call on this thread,
        // as SSL_get_error looks there.
        ERR_clear_error();
        throw BaseSecurity::Exception("Could not read DER certificate ");
    }
    return certificate;
}

bool contains(const std::vector<Data>& keys, const Data& key) {
    return std::find(keys.begin(), keys.end(), key) != keys.end();
}

/// Not as OpenSSL's configuration has it, where a comma would begin another name.
bool addAlternativeName(X509& certificate, const Data& uri) {
    GENERAL_NAME* const name = GENERAL_NAME_new();
    ASN1_IA5STRING* const text = ASN1_IA5STRING_new();
    ASN1_STRING_set(text, uri.data(), static_cast<int>(uri.size()));
    // From here name owns text, and after the push names owns name, so the one free below releases
    // all three. The certificate holds an encoded copy.
    GENERAL_NAME_set0_value(name, GEN_URI, text);
    GENERAL_NAMES* const names = GENERAL_NAMES_new();
    sk_GENERAL_NAME_push(names, name);
    const bool added = X509_add1_ext_i2d(&certificate, NID_subject_alt_name, names, 0, 0) == 1;
    GENERAL_NAMES_free(names);
    return added;
}

bool denyAuthority(X509& certificate) {
    BASIC_CONSTRAINTS* const none = BASIC_CONSTRAINTS_new();
    const bool added = X509_add1_ext_i2d(&certificate, NID_basic_constraints, none, 0, 0) == 1;
    BASIC_CONSTRAINTS_free(none);
    return added;
}

bool describe(X509& certificate, EVP_PKEY& key, const Data& aor, int days) {
    constexpr long kDay = 24 * 60 * 60;
    X509_set_version(&certificate, X509_VERSION_3);
    ASN1_INTEGER_set_int64(X509_get_serialNumber(&certificate), Random::getRandom());
    X509_gmtime_adj(X509_getm_notBefore(&certificate), -kDay);  // clocks differ
    // For 365 days this is 31536000 seconds from now; with the day before now the certificate
    // spans 366 days.
    X509_gmtime_adj(X509_getm_notAfter(&certificate), days * kDay);
    X509_set_pubkey(&certificate, &key);
    X509_NAME* const name = X509_get_subject_name(&certificate);
    // RFC 5280, appendix A.1: no common name is longer. The alternative one has no limit.
    const std::string shown = Orvane::inUtf8(aor.substr(0, ub_common_name));
    const auto* text = reinterpret_cast<const unsigned char*>(shown.data());
    // The issuer is copied from the subject, so the common name must be in it by then. The aor
    // "a@b" gives the alternative name "sip:a@b", in full even where the common name was cut.
    return X509_NAME_add_entry_by_NID(name, NID_commonName, MBSTRING_UTF8, text,
                                      static_cast<int>(shown.size()), -1, 0) == 1 &&
           X509_set_issuer_name(&certificate, name) == 1 &&
           addAlternativeName(certificate, "sip:" + aor) && denyAuthority(certificate);
}

/// Where a session keeps its peer. The place for "app data" belongs to whoever made the session.
int peerIndex() {
    static const int index = SSL_get_ex_new_index(0, nullptr, nullptr, nullptr, nullptr);
    return index;
}

bool isForHost(const X509& certificate, const Data& host) {
    auto* const x509 = const_cast<X509*>(&certificate);  // OpenSSL caches extensions in it
    // Both calls can return negative numbers for errors, so only 1 counts as a match.
    return X509_check_host(x509, host.c_str(), host.size(), 0, nullptr) == 1 ||
           X509_check_ip_asc(x509, host.c_str(), 0) == 1;
}

}  // namespace

BaseSecurity::BaseSecurity(const Data& ciphers, SecurityTypes::SSLType type)
    : mContext(SecurityHelper::createContext(type, ciphers, SecurityTypes::Tls)) {
    // A write may end after part of the data, and a repeated one may bring the same bytes at
    // another address.
    SSL_CTX_set_mode(mContext.get(),
                     SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    SSL_CTX_set_verify(mContext.get(), SSL_VERIFY_PEER, nullptr);
    // Takes the place of OpenSSL's own chain check. The context keeps this as a bare pointer, so
    // no handshake may run on it after the object is gone.
    SSL_CTX_set_cert_verify_callback(mContext.get(), &BaseSecurity::verify, this);
}

// ---- Certificates

void BaseSecurity::addRoot(X509& certificate) {
    X509_STORE_add_cert(SSL_CTX_get_cert_store(mContext.get()), &certificate);
}

void BaseSecurity::addRootCert(std::string_view der) {
    addRoot(*readDer(der));
}

void BaseSecurity::addUserCertDER(const Data& aor, std::string_view der) {
    // Read first: if it throws, no empty entry is left in the map.
    auto certificate = readDer(der);
    auto& identity = mIdentities[aor.toLower()];
    if (!identity) identity = std::make_shared<TlsIdentity>();
    // Changes the shared object in place: whoever got it from findIdentity sees the new
    // certificate, and so do the other hosts that addIdentity put it under.
    identity->certificate = std::move(certificate);
}

void BaseSecurity::addUserKey(const Data& aor, OpenSslPtr<EVP_PKEY> key) {
    auto& identity = mIdentities[aor.toLower()];
    if (!identity) identity = std::make_shared<TlsIdentity>();
    identity->key = std::move(key);
}

void BaseSecurity::addIdentity(TlsIdentity identity) {
    const auto shared = std::make_shared<TlsIdentity>(std::move(identity));
    // Needs a certificate in identity. One that names a user is filed under that user alone; with
    // several hosts, their entries share one object; with neither it is filed nowhere.
    const Data user = Certificate::sipIdentity(*shared->certificate);
    if (!user.empty()) {
        mIdentities[user.toLower()] = shared;
        return;
    }
    for (const Data& host : Certificate::hostNames(*shared->certificate)) {
        mIdentities[host.toLower()] = shared;
    }
}

void BaseSecurity::setIdentity(const Data& aor, const Data& passPhrase) {
    mIdentity = aor.toLower();
    mPassPhrase = passPhrase;
}

std::shared_ptr<const TlsIdentity> BaseSecurity::findIdentity(const Data& domain) const {
    // An incomplete entry for the domain is passed over, and our own identity is tried next.
    for (const Data& name : {domain.toLower(), mIdentity}) {
        const auto entry = mIdentities.find(name);
        if (entry != mIdentities.end() && entry->second->isComplete()) return entry->second;
    }
    return nullptr;
}

TlsIdentity BaseSecurity::generateUserCert(const Data& aor, int days, int bits) {
    TlsIdentity identity;
    identity.key.reset(EVP_RSA_gen(static_cast<unsigned>(bits)));
    identity.certificate.reset(X509_new());
    // isComplete comes first because describe gets references to both parts. The signature comes
    // last, since it covers what describe has written.
    if (!identity.isComplete() || !describe(*identity.certificate, *identity.key, aor, days) ||
        !X509_sign(identity.certificate.get(), identity.key.get(), EVP_sha256())) {
        logOpenSslErrors();
        return {};
    }
    return identity;
}

// ---- Peers

void BaseSecurity::setVerificationBypass(bool bypass) {
    mBypass = bypass;
    if (!bypass) return;
    LOG_AT(Warning, Subsystem::RESIP,
           "Attention, certificate verification and name match for TLS will be bypassed");
}

OpenSslPtr<SSL> BaseSecurity::openSession(Peer& peer) const {
    OpenSslPtr<SSL> session(SSL_new(mContext.get()));
    if (!session) throw Exception("no TLS session can be made");
    attach(session.get(), peer);
    return session;
}

void BaseSecurity::attach(SSL* session, Peer& peer) const {
    SSL_set_ex_data(session, peerIndex(), &peer);
}

int BaseSecurity::verify(X509_STORE_CTX* chain, void* self) {
    auto* const session =
        static_cast<SSL*>(X509_STORE_CTX_get_ex_data(chain, SSL_get_ex_data_X509_STORE_CTX_idx()));
    // Relies on attach having set the peer, so each session of this context must go through it
    // before its handshake.
    return static_cast<const BaseSecurity*>(self)->accepts(
        chain, *static_cast<Peer*>(SSL_get_ex_data(session, peerIndex())));
}

/// RFC 5922 knows no wildcards, but hosted services have certificates with them.
bool BaseSecurity::hasName(const Peer& peer) const {
    if (peer.name.empty()) return true;
    return std::any_of(
        peer.info.peerNames.begin(), peer.info.peerNames.end(), [&](const Data& name) {
            return ChainCheck::namesHost(name, peer.name) ||
                   std::any_of(mPeerNames.begin(), mPeerNames.end(),
                               [&](const Data& other) { return name.equalsNoCase(other); });
        });
}

bool BaseSecurity::accepts(X509_STORE_CTX* chain, Peer& peer) const {
    const X509& certificate = *X509_STORE_CTX_get0_cert(chain);
    TlsConnectionInfo& info = peer.info;
    info.issuer = Certificate::issuer(certificate);
    info.server = Certificate::subject(certificate);
    info.publicKey = Certificate::publicKey(certificate);
    // For valid chains alone: others may be made to take long.
    const auto dropForeignNames = [&] {
        std::erase_if(info.peerNames,
                      [&](const Data& name) { return !ChainCheck::allowsHost(chain, name); });
    };
    // The bypass, the additional names and the key lists have no say on this path; decide alone
    // gives the verdict, with the failures to judge by.
    if (peer.decide) {
        info.peerNames = Certificate::serviceNames(certificate);
        info.failures = ChainCheck::failures(chain);
        if (!info.failures) dropForeignNames();
        if (peer.isWebHost && !isForHost(certificate, peer.name)) {
            info.failures |= ChainCheck::OtherHost;
        }
        const bool accepted = peer.decide(info);
        // The stored error must agree with the return value, as SSL_get_verify_result reports the
        // former.
        X509_STORE_CTX_set_error(chain, accepted ? X509_V_OK : X509_V_ERR_CERT_REJECTED);
        return accepted;
    }
    info.peerNames = Certificate::hostNames(certificate);
    if (!ChainCheck::accepts(chain)) {
        info.certificateStatus = X509_STORE_CTX_get_error(chain);
    } else {
        dropForeignNames();
        if (!hasName(peer)) info.certificateStatus = X509_V_ERR_HOSTNAME_MISMATCH;
    }
    bool accepted = !info.certificateStatus || mBypass || contains(mAcceptedKeys, info.publicKey);
    // Comes last so that it overrules the rest: with the bypass on and a key outside a non-empty
    // list, accepted goes from true to false, and the status becomes X509_V_ERR_CERT_REJECTED
    // whatever it was.
    if (!mRequiredKeys.empty() && !contains(mRequiredKeys, info.publicKey)) {
        info.certificateStatus = X509_V_ERR_CERT_REJECTED;
        accepted = false;
    }
    if (info.certificateStatus) {
        LOG_AT(Warning, Subsystem::RESIP,
               "certificate of " << (peer.name.empty() ? info.server : peer.name)
                                 << (accepted ? " accepted although: " : " refused: ")
                                 << X509_verify_cert_error_string(info.certificateStatus));
    }
    // After an exception the session reports X509_V_OK, while info.certificateStatus keeps the
    // reason. A refusal always has a status other than 0 here.
    X509_STORE_CTX_set_error(chain, accepted ? X509_V_OK : info.certificateStatus);
    return accepted;
}

}  // namespace resip
