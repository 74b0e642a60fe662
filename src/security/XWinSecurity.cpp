#include "XWinSecurity.h"

#include <openssl/ssl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <filesystem>

#include "base/LocalFile.h"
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

/// Whether OpenSSL finds all certificates in the folder, by names like "3513523f.0". Those are
/// often links, which lead nowhere in a container or sandbox that was lent the folder alone.
bool hasHashes(const char* folder) {
    std::error_code error;
    bool hasAny = false;
    for (const auto& file : Orvane::entriesOf(folder, error)) {
        const std::string name = file.path().filename();
        if (name.size() <= 9 || name.find_first_not_of("0123456789abcdef") != 8 || name[8] != '.')
            continue;
        if (!Orvane::isRegularFile(file)) return false;
        hasAny = true;
    }
    return hasAny;
}

/// Where a context keeps whom it belongs to. Its place for "app data" is Boost.Asio's.
int ownerIndex() {
    static const int index = SSL_CTX_get_ex_new_index(0, nullptr, nullptr, nullptr, nullptr);
    return index;
}

/// Has `roots` trust the certificates of a file. They are read once for all: 140 of them take 30 ms
/// and a megabyte, and some servers have hundreds of accounts.
bool addFile(X509_STORE& roots, const std::string& file) {
    static std::mutex mutex;
    static std::string knownFile;
    static std::filesystem::file_time_type knownTime;
    static std::shared_ptr<X509_STORE> known;
    const std::lock_guard lock(mutex);
    std::error_code ignored;
    const auto time = std::filesystem::last_write_time(file, ignored);
    if (file != knownFile || time != knownTime) {
        const std::shared_ptr<X509_STORE> read(X509_STORE_new(), X509_STORE_free);
        if (!read || !X509_STORE_load_file(read.get(), file.c_str())) return false;
        known = read;
        knownFile = file;
        knownTime = time;
    }
    const auto* const all = X509_STORE_get0_objects(known.get());
    for (int i = 0; i < sk_X509_OBJECT_num(all); ++i) {
        X509* const root = X509_OBJECT_get0_X509(sk_X509_OBJECT_value(all, i));
        if (root) X509_STORE_add_cert(&roots, root);
    }
    return true;
}

const char* chosenRootsFile() {
    return std::getenv(X509_get_default_cert_file_env());
}

/// Where distributions keep all of them together.
std::array<const char*, 6> usualRootsFiles() {
    return {
        X509_get_default_cert_file(),       "/etc/ssl/certs/ca-certificates.crt",
        "/etc/pki/tls/certs/ca-bundle.crt", "/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem",
        "/etc/ssl/ca-bundle.pem",           "/etc/ssl/cert.pem",
    };
}

}  // namespace

XWinSecurity::XWinSecurity(const Data& folder, std::uint16_t sources, const Data& ciphers,
                           SecurityTypes::SSLType type)
    : Security(folder, ciphers, type), mSources(sources) {}

const char* XWinSecurity::systemRoots() {
    const char* const chosen = std::getenv(X509_get_default_cert_dir_env());
    return chosen ? chosen : X509_get_default_cert_dir();
}

std::string XWinSecurity::systemRootsFile() {
    if (const char* const chosen = chosenRootsFile()) return chosen;
    if (hasHashes(systemRoots())) return {};
    const auto files = usualRootsFiles();
    const auto found = std::ranges::find_if(files, Orvane::isRegularFile);
    return found == files.end() ? "" : *found;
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

XWinSecurity::Times XWinSecurity::fileTimes() const {
    Times times;
    std::error_code ignored;
    const auto add = [&](const std::filesystem::path& path) {
        struct stat file {};
        ::stat(path.c_str(), &file);
        // A key that others could read, and that is the owner's alone by now, was not written anew.
        times.emplace_back(file.st_ctim.tv_sec, file.st_ctim.tv_nsec);
    };
    const auto addFolder = [&](const std::string& path) {
        add(path);
        for (const auto& file : Orvane::entriesOf(path, ignored)) add(file);
    };
    if (mSources & FromFolder) addFolder(folder());
    if (mSources & FromSystem) {
        add(systemRoots());
        if (const char* const chosen = chosenRootsFile()) add(chosen);
        for (const char* const file : usualRootsFiles()) add(file);
        addFolder(personalFolder());
    }
    return times;
}

/// A phone runs for months. Authorities change their keys, and its own certificate is renewed.
std::shared_ptr<const XWinSecurity> XWinSecurity::renewed() const {
    const std::lock_guard lock(mMutex);
    if (auto times = fileTimes(); times != mFileTimes) {
        mFileTimes = std::move(times);
        const auto next = std::make_shared<XWinSecurity>(folder(), mSources, "DEFAULT",
                                                         SecurityTypes::TLS_HIGHEST);
        next->setIdentity(identity(), passPhrase());
        next->preload();
        mRenewed = next;
    }
    return mRenewed;
}

/// OpenSSL never looks again for a name that it has found once.
void XWinSecurity::renewRoots(SSL* session) const {
    if (const auto now = renewed()) {
        SSL_set1_verify_cert_store(session, SSL_CTX_get_cert_store(now->getContext()));
    }
}

std::shared_ptr<const TlsIdentity> XWinSecurity::findIdentity(const Data& domain) const {
    const auto now = renewed();
    return now ? now->Security::findIdentity(domain) : Security::findIdentity(domain);
}

void XWinSecurity::preload() {
    mFileTimes = fileTimes();
    SSL_CTX_set_ex_data(getContext(), ownerIndex(), this);
    SSL_CTX_set_info_callback(getContext(), [](const SSL* session, int event, int) {
        if (!(event & SSL_CB_HANDSHAKE_START)) return;
        const void* const owner = SSL_CTX_get_ex_data(SSL_get_SSL_CTX(session), ownerIndex());
        static_cast<const XWinSecurity*>(owner)->renewRoots(const_cast<SSL*>(session));
    });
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
        if (!file.empty() && !addFile(*roots, file)) {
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
