/*
 * Makes a root certificate with its key in memory, and from it certificates for hosts, each with a
 * fresh key. `issue` turns a wish into the choice of signer and issuer, `make` builds and signs
 * the certificate for root and hosts alike, and `pem` turns the results into text.
 */
#pragma once

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <ctime>

#include "base/Data.h"
#include "security/OpenSsl.h"

namespace resip {

/// Issues certificates for tests.
class TestAuthority {
public:
    struct Pair {
        Data certificate;
        Data key;
    };
    struct Wish {
        Data names;  ///< "DNS:example.org,URI:sip:example.org"
        // May be negative for an expired one: -1 ends it yesterday. Validity starts ten days ago,
        // so below -10 it would end before it starts.
        int daysLeft = 1;
        bool isSelfSigned = false;
        bool isForged = false;  ///< says that it comes from here, with a signature of its own key
    };

    explicit TestAuthority(int daysLeft = 1)
        : mKey(EVP_EC_gen("P-256")), mRoot(make({}, daysLeft, *mKey, *mKey, nullptr, "CA:TRUE")) {}

    Pair issue(const Wish& wish) const {
        const OpenSslPtr<EVP_PKEY> key(EVP_EC_gen("P-256"));
        // A plain wish takes the root's key and name, a forged one its own key under the root's
        // name, a self-signed one its own key and name. With both flags set, self-signed wins.
        const auto certificate =
            make(wish.names, wish.daysLeft, *key, wish.isSelfSigned || wish.isForged ? *key : *mKey,
                 wish.isSelfSigned ? nullptr : mRoot.get(), "CA:FALSE");
        return {pemOf(*certificate), pem([&](BIO* out) {
                    PEM_write_bio_PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
                })};
    }

    Data rootPem() const { return pemOf(*mRoot); }
    std::string rootDer() const {
        unsigned char* der = nullptr;
        const int length = i2d_X509(mRoot.get(), &der);
        const std::string text(reinterpret_cast<char*>(der), static_cast<std::size_t>(length));
        OPENSSL_free(der);
        return text;
    }

private:
    static Data pemOf(X509& certificate) {
        return pem([&](BIO* out) { PEM_write_bio_X509(out, &certificate); });
    }

    template <typename Writer>
    static Data pem(Writer write) {
        BIO* const out = BIO_new(BIO_s_mem());
        write(out);
        char* text = nullptr;
        // `text` points into the BIO's own memory, so it is copied before the BIO is freed.
        const long length = BIO_get_mem_data(out, &text);
        const Data result(text, static_cast<std::size_t>(length));
        BIO_free(out);
        return result;
    }

    static OpenSslPtr<X509> make(const Data& names, int daysLeft, EVP_PKEY& key, EVP_PKEY& signer,
                                 X509* issuer, const char* constraints) {
        constexpr long kDay = 24 * 60 * 60;
        OpenSslPtr<X509> certificate(X509_new());
        X509* const x509 = certificate.get();
        X509_set_version(x509, X509_VERSION_3);
        // Counted across all authorities of the process, so roots differ in name as well: after
        // "Test root 1" and three issued certificates comes "Test root 5".
        ASN1_INTEGER_set(X509_get_serialNumber(x509), ++sSerial);
        X509_gmtime_adj(X509_getm_notBefore(x509), -10 * kDay);
        X509_gmtime_adj(X509_getm_notAfter(x509), daysLeft * kDay);
        X509_set_pubkey(x509, &key);
        const std::string name = issuer ? "Test host" : "Test root " + std::to_string(sSerial);
        X509_NAME_add_entry_by_NID(X509_get_subject_name(x509), NID_commonName, MBSTRING_ASC,
                                   reinterpret_cast<const unsigned char*>(name.c_str()), -1, -1, 0);
        // Needs the subject to be set already, since without an issuer the certificate names
        // itself.
        X509_set_issuer_name(x509, X509_get_subject_name(issuer ? issuer : x509));
        const auto extend = [&](int type, const char* value) {
            X509_EXTENSION* const extension = X509V3_EXT_conf_nid(nullptr, nullptr, type, value);
            X509_add_ext(x509, extension, -1);
            X509_EXTENSION_free(extension);
        };
        extend(NID_basic_constraints, constraints);
        if (!names.empty()) extend(NID_subject_alt_name, names.c_str());
        // Comes last, because the signature covers all that was set above.
        X509_sign(x509, &signer, EVP_sha256());
        return certificate;
    }

    static inline long sSerial = 0;
    // Has to stay before mRoot, which is signed with it during construction.
    const OpenSslPtr<EVP_PKEY> mKey;
    const OpenSslPtr<X509> mRoot;
};

}  // namespace resip
