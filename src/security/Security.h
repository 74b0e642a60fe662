#pragma once

#include "BaseSecurity.h"

namespace resip {

/// Takes certificates from a folder of PEM files. A file with a private key says who we are, and
/// counts only when nobody else may read it; the others hold trusted roots.
class Security : public BaseSecurity {
public:
    Security(const Data& folder, const Data& ciphers, SecurityTypes::SSLType type);

    void preload() override;
    Data readPem(const Data& name, PemKind kind) const override;
    void writePem(const Data& name, PemKind kind, const Data& pem) const override;
    void removePem(const Data& name, PemKind kind) const override;

protected:
    void loadFolder(const std::string& folder, bool withRoots);
    const std::string& folder() const noexcept { return mFolder; }

private:
    std::string fileOf(const Data& name) const;

    const std::string mFolder;
};

}  // namespace resip
