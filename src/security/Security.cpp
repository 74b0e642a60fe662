/*
 * Keeps certificates as PEM files in one folder. preload hands what the files hold to the base
 * class as identities or roots, while readPem, writePem and removePem work on single files by
 * name. loadFolder decides by the content of a file, not by its name. fileOf makes the path for
 * the three single-file methods and throws on a bad name before any file is touched.
 */
#include "Security.h"

#include <fcntl.h>
#include <openssl/err.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "base/LocalFile.h"
#include "base/Log.h"

namespace resip {
namespace {

namespace fs = std::filesystem;

// A mode of 0600 passes, 0640 does not; a file whose status cannot be read counts as open to
// others.
bool isForOwnerAlone(const fs::path& file) {
    std::error_code error;
    const auto others = fs::perms::group_all | fs::perms::others_all;
    return (fs::status(file, error).permissions() & others) == fs::perms::none && !error;
}

}  // namespace

Security::Security(const Data& folder, const Data& ciphers, SecurityTypes::SSLType type)
    : BaseSecurity(ciphers, type), mFolder(folder.toString()) {}

void Security::preload() {
    loadFolder(mFolder, true);
}

void Security::loadFolder(const std::string& folder, bool withRoots) {
    std::error_code error;
    for (const auto& entry : Orvane::entriesOf(folder, error)) {
        if (!Orvane::isRegularFile(entry.path())) continue;
        const fs::path& file = entry.path();
        TlsIdentity identity = TlsIdentity::fromPem(Orvane::readFile(file), {}, passPhrase());
        if (!identity.certificate) continue;
        if (identity.key && !isForOwnerAlone(file)) {
            LOG_AT(Warning, Subsystem::RESIP,
                   file.native() << " holds a private key and can be read by others: left out");
        } else if (identity.key) {
            addIdentity(std::move(identity));
        } else if (withRoots) {
            addRoot(*identity.certificate);
            for (const auto& further : identity.chain) addRoot(*further);
        }
    }
    if (error && withRoots) {
        LOG_AT(Err, Subsystem::RESIP, "certificates in " << folder << ": " << error.message());
    }
}

std::string Security::fileOf(const Data& name) const {
    // A slash could lead out of the folder, and a null byte would end the path early when it
    // reaches open().
    if (name.empty() || name.find("/") != Data::npos || name.find(Data("\0", 1)) != Data::npos) {
        throw Exception("no name for a certificate: " + name);
    }
    return fs::path(mFolder) / (name.toString() + ".pem");
}

Data Security::readPem(const Data& name, PemKind) const {
    return Orvane::readFile(fileOf(name));
}

void Security::writePem(const Data& name, PemKind kind, const Data& pem) const {
    const std::string file = fileOf(name);
    const mode_t mode = kind == PemKind::Identity ? 0600 : 0644;
    const int fd = ::open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode);
    // open() applies its mode only to a new file, and less the umask; fchmod gives an old file the
    // right mode too, before the key is written.
    const bool written = fd >= 0 && ::fchmod(fd, mode) == 0 &&
                         ::write(fd, pem.data(), pem.size()) == static_cast<ssize_t>(pem.size());
    if (fd >= 0) ::close(fd);
    if (!written) throw Exception("cannot write " + Data(file));
}

void Security::removePem(const Data& name, PemKind) const {
    std::error_code error;
    // A file that is already gone is no failure.
    fs::remove(fileOf(name), error);
}

}  // namespace resip
