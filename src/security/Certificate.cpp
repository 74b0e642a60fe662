/*
 * Reads names and the public key out of an X.509 certificate, and loads a certificate with its key
 * and chain from PEM text to set them on a TLS session. hostNames, alternativeNames and
 * sipIdentity walk the alternative names through forEachAlternativeName, each with its own
 * handler. serviceNames walks them by itself, as it also takes GEN_OTHERNAME, which the shared
 * walk leaves out. TlsIdentity::fromPem fills the identity that use later needs.
 */
#include "Certificate.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include "base/GenericIPAddress.h"

namespace resip {
namespace {

struct AlternativeName {
    int type;
    std::string_view value;
};

/// Calls `handle` with each alternative name; false when there are none.
template <typename Handler>
bool forEachAlternativeName(const X509& certificate, Handler handle) {
    auto* const names = static_cast<GENERAL_NAMES*>(
        X509_get_ext_d2i(&certificate, NID_subject_alt_name, nullptr, nullptr));
    if (!names) return false;
    for (int i = 0; i < sk_GENERAL_NAME_num(names); ++i) {
        int type = 0;
        const auto* value = static_cast<const ASN1_STRING*>(
            GENERAL_NAME_get0_value(sk_GENERAL_NAME_value(names, i), &type));
        if (type != GEN_URI && type != GEN_DNS && type != GEN_IPADD) continue;
        // The view points into `names` and ends with GENERAL_NAMES_free below, so a handler must
        // not keep it.
        handle(AlternativeName{type,
                               {reinterpret_cast<const char*>(ASN1_STRING_get0_data(value)),
                                static_cast<std::size_t>(ASN1_STRING_length(value))}});
    }
    GENERAL_NAMES_free(names);
    // Also true when no name had one of the three types: hostNames then gives an empty list and
    // does not turn to the common name.
    return true;
}

/// user@host, or host, of a SIP URI; "" for any other.
Data addressOf(std::string_view uri) {
    constexpr std::string_view kScheme = "sip:";
    if (!equalsNoCase(uri.substr(0, kScheme.size()), kScheme)) return {};
    uri.remove_prefix(kScheme.size());
    uri = uri.substr(0, uri.find_first_of(";?"));
    // Without a user find gives npos, and npos + 1 wraps to 0, the start of the host.
    const auto host = uri.find('@') + 1;
    // The colon of a port is sought only behind the "]" of an IPv6 address, whose own colons would
    // cut it short. "sip:[2001:db8::1]:5061;transport=tls" is "[2001:db8::1]:5061" by now and
    // becomes "[2001:db8::1]". Without a port, npos keeps the whole.
    const auto port = uri.find(':', uri.find(']', host) == uri.npos ? host : uri.find(']', host));
    return uri.substr(0, port);
}

Data addressText(std::string_view bytes) {
    if (bytes.size() == sizeof(in_addr)) {
        in_addr v4;
        std::memcpy(&v4, bytes.data(), sizeof v4);
        return GenericIPAddress(v4).addressText();
    }
    in6_addr v6{};
    if (bytes.size() == sizeof v6) std::memcpy(&v6, bytes.data(), sizeof v6);
    return GenericIPAddress(v6).addressText();
}

Data commonName(const X509_NAME* name) {
    int index = -1;
    // Each search starts behind the entry found last. With common names at entries 1 and 3, `next`
    // runs through 1, 3 and -1, and `index` stays at 3.
    for (int next = -1; (next = X509_NAME_get_index_by_NID(name, NID_commonName, next)) >= 0;) {
        index = next;
    }
    if (index < 0) return {};
    unsigned char* text = nullptr;
    const int length =
        ASN1_STRING_to_UTF8(&text, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, index)));
    if (length < 0) return {};
    const Data result(reinterpret_cast<const char*>(text), static_cast<std::size_t>(length));
    OPENSSL_free(text);
    return result;
}

// OpenSSL calls this for an encrypted PEM block. It returns the count of bytes, at most `size`,
// with no terminating null; without a callback OpenSSL would ask at the terminal.
int givePassPhrase(char* buffer, int size, int, void* passPhrase) {
    const auto& text = *static_cast<const Data*>(passPhrase);
    return static_cast<int>(std::string_view(text).copy(buffer, static_cast<std::size_t>(size)));
}

// The BIO reads `text` in place, so `text` has to outlive it.
std::unique_ptr<BIO, decltype(&BIO_free)> reader(const Data& text) {
    return {BIO_new_mem_buf(text.data(), static_cast<int>(text.size())), BIO_free};
}

}  // namespace

std::vector<Data> Certificate::hostNames(const X509& certificate) {
    std::vector<Data> hosts;
    std::vector<Data> others;
    const bool hasNames = forEachAlternativeName(certificate, [&](const AlternativeName& name) {
        if (name.type == GEN_DNS) others.emplace_back(name.value);
        if (name.type == GEN_IPADD) others.push_back(addressText(name.value));
        if (name.type != GEN_URI) return;
        Data address = addressOf(name.value);
        // One with a user stands for a person, not for a host.
        if (!address.empty() && address.find("@") == Data::npos)
            hosts.push_back(std::move(address));
    });
    if (!hasNames) return {subject(certificate)};
    return hosts.empty() ? others : hosts;
}

std::vector<Data> Certificate::alternativeNames(const X509& certificate) {
    std::vector<Data> names;
    forEachAlternativeName(certificate, [&](const AlternativeName& name) {
        if (name.type != GEN_IPADD) names.emplace_back(name.value);
    });
    return names;
}

std::vector<Data> Certificate::serviceNames(const X509& certificate) {
    std::vector<Data> result{subject(certificate)};
    auto* const names = static_cast<GENERAL_NAMES*>(
        X509_get_ext_d2i(&certificate, NID_subject_alt_name, nullptr, nullptr));
    // For a null list the count is -1, so the loop is skipped, and freeing null does nothing.
    for (int i = 0; i < sk_GENERAL_NAME_num(names); ++i) {
        const GENERAL_NAME* const name = sk_GENERAL_NAME_value(names, i);
        const ASN1_STRING* text = nullptr;
        if (name->type == GEN_DNS) text = name->d.dNSName;
        // `d` is a union: a member may be read only after the type has been compared.
        if (name->type == GEN_OTHERNAME && name->d.otherName->value->type == V_ASN1_UTF8STRING) {
            text = name->d.otherName->value->value.utf8string;
        }
        if (text) {
            result.emplace_back(reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)),
                                static_cast<std::size_t>(ASN1_STRING_length(text)));
        }
    }
    GENERAL_NAMES_free(names);
    return result;
}

Data Certificate::sipIdentity(const X509& certificate) {
    Data identity;
    forEachAlternativeName(certificate, [&](const AlternativeName& name) {
        if (name.type != GEN_URI) return;
        Data address = addressOf(name.value);
        if (address.find("@") != Data::npos) identity = std::move(address);
    });
    return identity;
}

Data Certificate::issuer(const X509& certificate) {
    return commonName(X509_get_issuer_name(&certificate));
}

Data Certificate::subject(const X509& certificate) {
    return commonName(X509_get_subject_name(&certificate));
}

Data Certificate::publicKey(const X509& certificate) {
    unsigned char* der = nullptr;
    const int length = i2d_X509_PUBKEY(X509_get_X509_PUBKEY(&certificate), &der);
    if (length <= 0) return {};
    const Data key(reinterpret_cast<const char*>(der), static_cast<std::size_t>(length));
    OPENSSL_free(der);
    return key.toBase64();
}

TlsIdentity TlsIdentity::fromPem(const Data& certificates, const Data& key,
                                 const Data& passPhrase) {
    TlsIdentity identity;
    auto* const phrase = const_cast<Data*>(&passPhrase);
    const auto in = reader(certificates);
    // Blocks of other kinds, such as a key, are passed over; the end of the text or an unreadable
    // certificate stops the loop. Our own certificate must come first, as the rest become the
    // chain.
    while (OpenSslPtr<X509> one{PEM_read_bio_X509(in.get(), nullptr, givePassPhrase, phrase)}) {
        if (!identity.certificate) {
            identity.certificate = std::move(one);
        } else {
            identity.chain.push_back(std::move(one));
        }
    }
    // A new reader, since `in` has already been read to its end.
    identity.key.reset(PEM_read_bio_PrivateKey(reader(key.empty() ? certificates : key).get(),
                                               nullptr, givePassPhrase, phrase));
    return identity;
}

bool TlsIdentity::use(SSL* ssl) const {
    // Has to come first: chain certificates are attached to the certificate that was set last.
    if (SSL_use_certificate(ssl, certificate.get()) != 1) return false;
    // add1 takes a reference of its own, so the identity keeps its certificates and can serve
    // further sessions.
    for (const auto& one : chain) SSL_add1_chain_cert(ssl, one.get());
    return SSL_use_PrivateKey(ssl, key.get()) == 1 && SSL_check_private_key(ssl) == 1;
}

}  // namespace resip
