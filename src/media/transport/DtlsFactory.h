#pragma once

#include <cstdint>

#include "base/Data.h"
#include "security/Certificate.h"

namespace dtls {

/// Our certificate and the DTLS context of everybody who shows it.
class DtlsFactory {
public:
    /// Clients that begin anew because a server wants it repeat what he has given them. This proves
    /// nothing: certificates do.
    static constexpr std::uint8_t kCookie = 1;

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
