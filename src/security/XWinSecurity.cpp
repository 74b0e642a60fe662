#include "XWinSecurity.h"

#include <openssl/ssl.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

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

/// Whether OpenSSL finds any certificate in the folder: they have names like "3513523f.0".
bool hasHashes(const char* folder) {
    std::error_code error;
    const std::filesystem::directory_iterator files(folder, error);
    return std::any_of(begin(files), end(files), [](const auto& file) {
        const std::string name = file.path().filename();
        return name.size() > 9 && name.find_first_not_of("0123456789abcdef") == 8 && name[8] == '.';
    });
}

/// Where distributions keep all of them together.
constexpr const char* kRootsFiles[] = {"/etc/ssl/certs/ca-certificates.crt",
                                       "/etc/pki/tls/certs/ca-bundle.crt", "/etc/ssl/cert.pem"};

}  // namespace

XWinSecurity::XWinSecurity(const Data& folder, std::uint16_t sources, const Data& ciphers,
                           SecurityTypes::SSLType type)
    : Security(folder, ciphers, type), mSources(sources) {}

const char* XWinSecurity::systemRoots() {
    const char* const chosen = std::getenv(X509_get_default_cert_dir_env());
    return chosen ? chosen : X509_get_default_cert_dir();
}

std::string XWinSecurity::systemRootsFile() {
    if (const char* const chosen = std::getenv(X509_get_default_cert_file_env())) return chosen;
    if (hasHashes(systemRoots())) return {};
    std::error_code error;
    const auto exists = [&](const char* file) { return std::filesystem::exists(file, error); };
    if (exists(X509_get_default_cert_file())) return X509_get_default_cert_file();
    const auto found = std::ranges::find_if(kRootsFiles, exists);
    return found == std::end(kRootsFiles) ? "" : *found;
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
        X509_STORE* const roots = SSL_CTX_get_cert_store(getContext());
        X509_STORE_load_path(roots, systemRoots());
        const std::string file = systemRootsFile();
        if (!file.empty() && !X509_STORE_load_file(roots, file.c_str())) {
            LOG_AT(Warning, Subsystem::RESIP, "no certificates can be read from " << file);
        }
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
