#pragma once

#include "base/Data.h"
#include "security/Certificate.h"

namespace dtls {

/// Our certificate and the DTLS context of everybody who shows it.
class DtlsFactory {
public:
    /// Throws std::exception for settings that cannot be had; see SecurityHelper::createContext.
    DtlsFactory(const resip::TlsIdentity& identity, int tlsVersion, const resip::Data& ciphers,
                const resip::Data& dhParameters);

    /// SHA-256, 95 characters: "0A:1B:...".
    const resip::Data& getMyCertFingerprint() const noexcept { return mFingerprint; }
    SSL_CTX* context() const noexcept { return mContext.get(); }

private:
    resip::OpenSslPtr<SSL_CTX> mContext;
    resip::Data mFingerprint;
};

}  // namespace dtls
