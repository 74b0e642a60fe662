#include "XWinSecurity.h"

#include <openssl/ssl.h>

#include <cstdlib>

#include "base/Log.h"

namespace resip {
namespace {

std::string personalFolder() {
    const char* const data = std::getenv("XDG_DATA_HOME");
    const char* const home = std::getenv("HOME");
    const std::string parent =
        data && *data ? data : std::string(home ? home : "") + "/.local/share";
    return parent + "/orvane/certificates";
}

}  // namespace

XWinSecurity::XWinSecurity(const Data& folder, std::uint16_t sources, const Data& ciphers,
                           SecurityTypes::SSLType type)
    : Security(folder, ciphers, type), mSources(sources) {}

const char* XWinSecurity::systemRoots() {
    const char* const chosen = std::getenv(X509_get_default_cert_dir_env());
    return chosen ? chosen : X509_get_default_cert_dir();
}

void XWinSecurity::lendRoots(SSL_CTX* context, const Data& folder, bool folderOnly) {
    std::uint16_t sources = FromSystem;
    if (!folder.empty()) sources = folderOnly ? FromFolder : FromFolder | FromSystem;
    XWinSecurity security(folder, sources, "DEFAULT", SecurityTypes::TLS_HIGHEST);
    security.preload();
    X509_STORE* const roots = SSL_CTX_get_cert_store(security.getContext());
    X509_STORE_up_ref(roots);
    SSL_CTX_set_cert_store(context, roots);
}

void XWinSecurity::preload() {
    if (mSources & FromFolder) {
        LOG_AT(Info, Subsystem::RESIP, "Load certificates from folder");
        Security::preload();
    }
    if (mSources & FromSystem) {
        LOG_AT(Info, Subsystem::RESIP, "Load certificates from system certificate store");
        // By hash, when a chain needs them: to read the whole bundle takes 30 ms.
        X509_STORE_load_path(SSL_CTX_get_cert_store(getContext()), systemRoots());
        loadFolder(personalFolder(), false);
    }
}

Data XWinSecurity::readPem(const Data& name, PemKind kind) const {
    return isInFolder(kind) ? Security::readPem(name, kind) : Data();
}

void XWinSecurity::writePem(const Data& name, PemKind kind, const Data& pem) const {
    if (isInFolder(kind)) Security::writePem(name, kind, pem);
}

void XWinSecurity::removePem(const Data& name, PemKind kind) const {
    if (isInFolder(kind)) Security::removePem(name, kind);
}

}  // namespace resip
