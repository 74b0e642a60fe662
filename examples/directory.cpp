// Finds people in a company directory.
//
//     directory --server ldap.example.org --base dc=example,dc=org [--user DN] [--tls no] ann
//
// The password comes from the environment, as LDAP_PASSWORD; without one the search is anonymous.
// "--tls no" sends everything in the clear, for servers that cannot do better.

#include <orvane/LdapManager.h>
#include <orvane/Phone.h>

#include <cstdlib>
#include <iostream>
#include <map>
#include <string>

using namespace Orvane;
using namespace Orvane::OpenLdap;

namespace {

/// What a person typed, so that it means nothing but itself in a filter (RFC 4515, 3).
std::string escape(const std::string& text) {
    std::string escaped;
    for (const char c : text) {
        if (c == '*')
            escaped += "\\2a";
        else if (c == '(')
            escaped += "\\28";
        else if (c == ')')
            escaped += "\\29";
        else if (c == '\\')
            escaped += "\\5c";
        else
            escaped += c;
    }
    return escaped;
}

class Search final : public LdapHandler {
public:
    ~Search() override { Phone::release(mPhone); }

    /// False when it failed.
    bool run(const LdapClientSettings& settings, const std::string& base, const std::string& name) {
        LdapDataMap columns;
        columns.displayName = "cn";
        columns.email = "mail";
        columns.workPhone = "telephoneNumber";
        columns.mobilePhone = "mobile";

        const LdapClientHandle company = mDirectory->createClient();
        mDirectory->setHandler(company, this);
        mDirectory->applySettings(company, settings);
        mDirectory->setDataMap(company, columns);
        mDirectory->connect(company);
        mDirectory->search(company, "(cn=*" + escape(name) + "*)", base, LdapSearchScope_Subtree,
                           10, 50, false);
        mDirectory->disconnect(company);  // its event comes when all the others have
        while (!mIsDone && mDirectory->process(LdapManager::kBlockingModeInfinite) == 0) {
        }
        return !mHasFailed;
    }

private:
    int onSearchCompleted(LdapClientHandle, const LdapDataEvent& event) override {
        for (const LdapDataMap& person : event.entries) {
            std::cout << person.displayName;
            for (const auto& detail : {person.workPhone, person.mobilePhone, person.email}) {
                if (!detail.empty()) std::cout << "  " << detail;
            }
            std::cout << "\n";
        }
        return 0;
    }
    int onStateChanged(LdapClientHandle, const OnStateChangedEvent& event) override {
        mIsDone |= event.state == LdapState_Disconnected;
        return 0;
    }
    int onError(LdapClientHandle, const ErrorEvent& event) override {
        mIsDone |= event.errorType == LdapError_Connection;
        if (event.errorType == LdapError_None) return 0;
        std::cerr << event.errorText << "\n";
        mHasFailed |= event.errorType != LdapError_NoResults;
        return 0;
    }

    Phone* const mPhone = Phone::create();
    LdapManager* const mDirectory = LdapManager::getInterface(mPhone);
    bool mIsDone = false;
    bool mHasFailed = false;
};

}  // namespace

int main(int argc, char** argv) {
    std::map<std::string, std::string> options;
    int i = 1;
    for (; i + 1 < argc && std::string(argv[i]).rfind("--", 0) == 0; i += 2) {
        options[argv[i]] = argv[i + 1];
    }
    if (i + 1 != argc || options["--server"].empty()) {
        std::cerr << "usage: directory --server HOST --base DN [--user DN] [--tls no] NAME\n";
        return 2;
    }
    LdapClientSettings settings;
    settings.serverUrl = options["--server"];
    settings.userName = options["--user"];
    if (const char* password = std::getenv("LDAP_PASSWORD")) settings.password = password;
    settings.chaseReferrals = false;  // those of Active Directory lead to no people, but to errors
    if (options["--tls"] == "no") settings.encryption = LdapEncryption_None;
    return Search().run(settings, options["--base"], argv[i]) ? 0 : 1;
}
