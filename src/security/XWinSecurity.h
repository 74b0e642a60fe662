#pragma once

#include <ctime>
#include <mutex>
#include <utility>
#include <vector>

#include "Security.h"

namespace resip {

/// Takes certificates from the system, from a folder, or from both. Every TLS user has one.
class XWinSecurity final : public Security {
public:
    enum Source : std::uint16_t {
        /// The roots that the distribution trusts, and the user's own certificates with their keys
        /// in ~/.local/share/orvane/certificates.
        FromSystem = 1,
        FromFolder = 16
    };

    XWinSecurity(const Data& folder, std::uint16_t sources, const Data& ciphers,
                 SecurityTypes::SSLType type);

    /// The folder with the roots that the distribution trusts, each by its hash.
    static const char* systemRoots();
    /// The file with more of them, or with all where the folder lacks some, as in small containers.
    /// "" when there is none to read.
    static std::string systemRootsFile();

    /// Has `context` trust the roots of the system, of `folder`, or with `folderOnly` of that
    /// alone. Without a folder those of the system.
    static void lendRoots(SSL_CTX* context, const Data& folder, bool folderOnly);

    void preload() override;
    /// As the files have it by now.
    std::shared_ptr<const TlsIdentity> findIdentity(const Data& domain) const override;
    // Trusted roots of the folder, when that is a source; for the rest these do nothing.
    Data readPem(const Data& name, PemKind kind) const override;
    void writePem(const Data& name, PemKind kind, const Data& pem) const override;
    void removePem(const Data& name, PemKind kind) const override;

private:
    using Times = std::vector<std::pair<std::time_t, long>>;

    /// When the files with roots and identities, or the rights to them, were last changed.
    Times fileTimes() const;
    /// What the sources hold by now; null: the same as ever.
    std::shared_ptr<const XWinSecurity> renewed() const;
    /// Has a session that begins trust the roots that there are by now.
    void renewRoots(SSL* session) const;
    bool isInFolder(PemKind kind) const noexcept {
        return (mSources & FromFolder) && kind == PemKind::TrustedRoot;
    }

    const std::uint16_t mSources;
    mutable std::mutex mMutex;  ///< for those below: sessions begin on several threads
    mutable Times mFileTimes;
    mutable std::shared_ptr<const XWinSecurity> mRenewed;
};

}  // namespace resip
