#pragma once

#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

#include "Program.h"
#include "TestAuthority.h"

namespace Orvane::OpenLdap {

/// A directory server of another make, with `ou=people,dc=example,dc=org`: "Ann 0", "Ann 1" and so
/// on.
class Slapd {
public:
    struct Wish {
        int people = 3;
        std::string options;  ///< of the database: "sizelimit 10"
        std::string entries;  ///< more of them, as LDIF
        resip::TestAuthority::Pair certificate;
    };
    static constexpr const char* kAdministrator = "cn=admin,dc=example,dc=org";

    explicit Slapd(const Wish& wish) {
        std::filesystem::create_directories(mFolder / "data");
        std::ofstream file(mFolder / "slapd.conf");
        for (const char* name : {"core", "cosine", "inetorgperson"}) {
            file << "include /etc/ldap/schema/" << name << ".schema\n";
        }
        file << "modulepath /usr/lib/ldap\nmoduleload back_mdb\n";
        if (!wish.certificate.key.empty()) {
            std::ofstream(mFolder / "certificate") << wish.certificate.certificate;
            std::ofstream(mFolder / "key") << wish.certificate.key;
            file << "TLSCACertificateFile " << path("certificate") << "\nTLSCertificateFile "
                 << path("certificate") << "\nTLSCertificateKeyFile " << path("key") << '\n';
        }
        file << "database mdb\nmaxsize 1073741824\nsuffix dc=example,dc=org\ndirectory "
             << path("data") << "\nrootdn " << kAdministrator << "\nrootpw secret\n"
             << wish.options << '\n';
        file.close();
        fill(wish);
        start();
    }
    ~Slapd() {
        mProgram.reset();
        std::filesystem::remove_all(mFolder);
    }

    static bool isInstalled() { return resip::Program::isInstalled("slapd"); }

    void stop() { mProgram.reset(); }
    void start() {
        mProgram = std::make_unique<resip::Program>(
            std::vector<std::string>{"slapd", "-f", path("slapd.conf"), "-d", "0", "-h",
                                     "ldap://127.0.0.1:" + std::to_string(port) +
                                         " ldaps://127.0.0.1:" + std::to_string(tlsPort)});
        resip::waitForPort(port);
        resip::waitForPort(tlsPort);
    }

    const int port = resip::freePort();
    const int tlsPort = resip::freePort();

private:
    std::string path(const char* name) const { return (mFolder / name).string(); }

    void fill(const Wish& wish) const {
        std::ofstream ldif(mFolder / "people.ldif");
        ldif << "dn: dc=example,dc=org\nobjectClass: domain\ndc: example\n\n"
                "dn: ou=people,dc=example,dc=org\nobjectClass: organizationalUnit\nou: people\n\n";
        for (int i = 0; i < wish.people; ++i) {
            ldif << "dn: uid=" << i << ",ou=people,dc=example,dc=org\nobjectClass: inetOrgPerson\n"
                 << "uid: " << i << "\ncn: Ann " << i << "\nsn: Smith\ntelephoneNumber: +1 555 "
                 << i << "\n\n";
        }
        ldif << wish.entries;
        ldif.close();
        resip::Program fill({"slapadd", "-q", "-f", path("slapd.conf"), "-l", path("people.ldif")});
        if (fill.wait() != 0) throw std::runtime_error("slapadd does not take the people");
    }

    const std::filesystem::path mFolder = [] {
        char name[] = "/tmp/slapd-XXXXXX";
        return std::filesystem::path(::mkdtemp(name));
    }();
    std::unique_ptr<resip::Program> mProgram;
};

}  // namespace Orvane::OpenLdap
