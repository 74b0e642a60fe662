#pragma once

#include <functional>
#include <map>
#include <string_view>
#include <vector>

#include "Certificate.h"
#include "SecurityTypes.h"
#include "base/BaseException.h"

namespace resip {

/// What a TLS connection showed of its peer.
struct TlsConnectionInfo {
    /// 0, or the X509_V_ERR_ number of what is wrong with the certificate. It may have been
    /// accepted all the same.
    int certificateStatus = 0;
    unsigned failures = 0;  ///< all that is wrong (ChainCheck::Failure), for who decides himself
    Data issuer;
    Data server;
    std::vector<Data> peerNames;
    Data protocol;  ///< "TLSv1.3"
    Data cipher;
    Data compression;
    Data publicKey;  ///< base64 of the DER SubjectPublicKeyInfo
};

/// Whom we trust over TLS, and who we are. Of one thread.
///
/// A peer is accepted when its certificate has a valid chain to a trusted root and carries the name
/// that was asked for (RFC 5922), or when one of the exceptions below holds.
class BaseSecurity {
public:
    class Exception : public BaseException {
    public:
        using BaseException::BaseException;
        const char* name() const noexcept override { return "BaseSecurity::Exception"; }
    };

    virtual ~BaseSecurity() = default;

    /// Loads all certificates. Once, before the first connection.
    virtual void preload() = 0;

    enum class PemKind { TrustedRoot, Identity };
    // PEM text that is kept by name. What is not there reads as "".
    virtual Data readPem(const Data& name, PemKind kind) const = 0;
    virtual void writePem(const Data& name, PemKind kind, const Data& pem) const = 0;
    virtual void removePem(const Data& name, PemKind kind) const = 0;

    /// Serves connections of both directions. Its certificate store may be borrowed by reference
    /// count and survives this object.
    SSL_CTX* getContext() const noexcept { return mContext.get(); }

    // ---- Certificates

    /// Throws Exception for what is no certificate, as addUserCertDER does.
    void addRootCert(std::string_view der);
    void addUserCertDER(const Data& aor, std::string_view der);
    void addUserKey(const Data& aor, OpenSslPtr<EVP_PKEY> key);
    /// Under the user that the certificate names, else under its hosts.
    void addIdentity(TlsIdentity identity);

    /// Who we are when a transport has no certificate of its own. The pass phrase opens the keys
    /// that `preload` finds.
    void setIdentity(const Data& aor, const Data& passPhrase);
    /// The certificate and key of that domain, else ours; null without.
    virtual std::shared_ptr<const TlsIdentity> findIdentity(const Data& domain) const;

    /// An RSA key of that many bits and a certificate for it, signed by itself. Incomplete on
    /// failure.
    static TlsIdentity generateUserCert(const Data& aor, int days = 365, int bits = 2048);

    // ---- Exceptions

    /// Accepts every certificate whose key is not refused.
    void setVerificationBypass(bool bypass);
    /// A certificate for one of these will do as well.
    void setAdditionalPeerNames(std::vector<Data> names) { mPeerNames = std::move(names); }
    /// Whoever holds one of these keys is accepted, whatever the certificate says.
    void setAcceptedPublicKeys(std::vector<Data> keys) { mAcceptedKeys = std::move(keys); }
    /// Nobody else is accepted, not even with the bypass. Empty: no such limit.
    void setRequiredPublicKeys(std::vector<Data> keys) { mRequiredKeys = std::move(keys); }

    // ---- Connections

    struct Peer {
        Data name;  ///< that its certificate must carry; "": any
        TlsConnectionInfo info;
        /// Decides in place of the name and the exceptions above, about a certificate whose chain
        /// has been checked. `peerNames` are then Certificate::serviceNames.
        std::function<bool(TlsConnectionInfo&)> decide = {};
        /// `failures` then holds OtherHost when the certificate does not stand for the host `name`
        /// by RFC 6125, as browsers see it.
        bool isWebHost = false;
    };
    /// A session that checks the certificate of `peer`, which must outlive it.
    OpenSslPtr<SSL> openSession(Peer& peer) const;
    /// The same for a session that somebody else has made of our context.
    void attach(SSL* session, Peer& peer) const;

    /// Of the last connection, whether it came about or not.
    const TlsConnectionInfo& lastConnection() const noexcept { return mLastConnection; }
    void setLastConnection(const TlsConnectionInfo& info) { mLastConnection = info; }

protected:
    /// Throws std::invalid_argument for a version that there is not.
    BaseSecurity(const Data& ciphers, SecurityTypes::SSLType type);

    void addRoot(X509& certificate);
    const Data& identity() const noexcept { return mIdentity; }
    const Data& passPhrase() const noexcept { return mPassPhrase; }

private:
    static int verify(X509_STORE_CTX* chain, void* self);
    bool accepts(X509_STORE_CTX* chain, Peer& peer) const;
    bool hasName(const Peer& peer) const;

    const OpenSslPtr<SSL_CTX> mContext;
    std::map<Data, std::shared_ptr<TlsIdentity>> mIdentities;  ///< by name, in lower case
    Data mIdentity;
    Data mPassPhrase;
    bool mBypass = false;
    std::vector<Data> mPeerNames;
    std::vector<Data> mAcceptedKeys;
    std::vector<Data> mRequiredKeys;
    TlsConnectionInfo mLastConnection;
};

}  // namespace resip
