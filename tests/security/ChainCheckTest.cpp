/*
 * Checks which certificates a TLS client accepts: first the matching of host names alone, then
 * whole handshakes against roots in a temporary folder, and last when a separate file of system
 * roots is needed. The handshakes share `accepts`, which plays both client and server in memory,
 * so no network is involved.
 */
#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>

#include <filesystem>
#include <thread>

#include "security/ChainCheck.h"
#include "security/XWinSecurity.h"

namespace resip {
namespace {

TEST(ChainCheck, AWildcardIsOneLabel) {
    struct Case {
        const char* name;
        const char* host;
        bool matches;
    };
    // Case does not matter, and the star stands for exactly one label: not for none, as in
    // "example.org", nor for two, as in "a.b". A star with nothing behind its dot matches nothing.
    for (const auto& [name, host, matches] : std::initializer_list<Case>{
             {"Example.org", "example.ORG", true},
             {"*.example.org", "a.example.org", true},
             {"*.example.org", "example.org", false},
             {"*.example.org", "a.b.example.org", false},
             {"*.", "a.", false},
             {"", "example.org", false},
         }) {
        EXPECT_EQ(ChainCheck::namesHost(name, host), matches) << name << " " << host;
    }
}

/// Whether the client accepts the certificate, over a line in memory.
bool accepts(const BaseSecurity& client, const TlsIdentity& identity) {
    BaseSecurity::Peer peer{"example.org", {}}, nobody;
    const XWinSecurity server("", 0, "DEFAULT", SecurityTypes::TLS_HIGHEST);
    const auto ours = client.openSession(peer), theirs = server.openSession(nobody);
    identity.use(theirs.get());
    // The server asks for no certificate, so the client alone does the judging.
    SSL_set_verify(theirs.get(), SSL_VERIFY_NONE, nullptr);
    SSL_set_connect_state(ours.get());
    SSL_set_accept_state(theirs.get());
    BIO *left = nullptr, *right = nullptr;
    BIO_new_bio_pair(&left, 0, &right, 0);
    // What one end of the pair writes, the other reads. Each session takes over its end and frees
    // it.
    SSL_set_bio(ours.get(), left, left);
    SSL_set_bio(theirs.get(), right, right);
    // Neither side blocks: a handshake call returns when it needs more from the other, so the two
    // take turns. After a refusal the client never finishes, and the result is false.
    for (int i = 0; i < 4; ++i) {
        SSL_do_handshake(ours.get());
        SSL_do_handshake(theirs.get());
    }
    return SSL_is_init_finished(ours.get());
}

TEST(XWinSecurity, TrustsTheNextKeyOfTheSameName) {
    // An array, because `mkdtemp` writes the final name into it.
    char name[] = "/tmp/orvane-roots-XXXXXX";
    const std::string folder = ::mkdtemp(name);
    const auto trust = [&](const TlsIdentity& identity) {
        FILE* const file = std::fopen((folder + "/root.pem").c_str(), "w");
        PEM_write_X509(file, identity.certificate.get());
        std::fclose(file);
    };
    // Same name but different keys, so the name alone cannot decide which of the two is trusted.
    const auto before = BaseSecurity::generateUserCert("example.org");
    const auto after = BaseSecurity::generateUserCert("example.org");
    trust(before);
    // Reading it fails, as of a file on a damaged disk.
    std::filesystem::create_symlink("/proc/self/mem", folder + "/damaged.pem");
    XWinSecurity security(folder, XWinSecurity::FromFolder, "DEFAULT", SecurityTypes::TLS_HIGHEST);
    security.preload();
    EXPECT_TRUE(accepts(security, before));
    EXPECT_FALSE(accepts(security, after));
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // file systems count in steps
    // Overwrites the root under the same security object, which must notice the change, take the
    // new key and drop the old one.
    trust(after);
    EXPECT_TRUE(accepts(security, after));
    EXPECT_FALSE(accepts(security, before));
    std::filesystem::remove_all(folder);
}

/// Where a sandbox was lent the system's folder, but not what its links lead to.
TEST(XWinSecurity, FolderWithBrokenLinksNeedsTheFileToo) {
    if (!std::filesystem::exists("/etc/ssl/certs/ca-certificates.crt")) GTEST_SKIP();
    char name[] = "/tmp/orvane-roots-XXXXXX";
    const std::string folder = ::mkdtemp(name);
    ::setenv("SSL_CERT_DIR", folder.c_str(), 1);
    ::unsetenv("SSL_CERT_FILE");
    // A link that leads somewhere: the folder is enough, and no file is named.
    std::filesystem::create_symlink("/proc/self/exe", folder + "/0123abcd.0");
    EXPECT_EQ(XWinSecurity::systemRootsFile(), "");
    // A single dangling link changes the answer, although the other one still works.
    std::filesystem::create_symlink("/nowhere", folder + "/4567abcd.0");
    EXPECT_NE(XWinSecurity::systemRootsFile(), "");
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace resip
