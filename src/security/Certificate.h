#pragma once

#include <vector>

#include "OpenSsl.h"
#include "base/Data.h"

namespace resip {

/// What a certificate says.
namespace Certificate {

/// The names of the host that it stands for, by RFC 5922 7.1: the SIP URIs without a user among the
/// alternative names, else the DNS names and addresses there, else the common name.
std::vector<Data> hostNames(const X509& certificate);

/// The DNS names and URIs among the alternative names, as they are written there.
std::vector<Data> alternativeNames(const X509& certificate);

/// The common name, then the DNS names and the names of other services (RFC 6120, 13.7.1.4) among
/// the alternative ones.
std::vector<Data> serviceNames(const X509& certificate);

/// user@host from the last SIP URI with a user among the alternative names; "" without one.
Data sipIdentity(const X509& certificate);

/// The common names of who issued it and of whom it stands for. Of several the last counts, which
/// is the most specific one.
Data issuer(const X509& certificate);
Data subject(const X509& certificate);

/// Base64 of the DER SubjectPublicKeyInfo, the form in which keys are pinned.
Data publicKey(const X509& certificate);

}  // namespace Certificate

/// A certificate with its key, and those between it and its root.
struct TlsIdentity {
    OpenSslPtr<X509> certificate;
    OpenSslPtr<EVP_PKEY> key;
    std::vector<OpenSslPtr<X509>> chain;

    /// Reads PEM text; what is not there stays null. The key may be in the same text.
    static TlsIdentity fromPem(const Data& certificates, const Data& key, const Data& passPhrase);

    bool isComplete() const noexcept { return certificate && key; }
    /// False when key and certificate do not belong together, or OpenSSL takes them for too weak.
    bool use(SSL* ssl) const;
};

}  // namespace resip
