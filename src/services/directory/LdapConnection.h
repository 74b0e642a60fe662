#pragma once

#include <orvane/LdapHandler.h>

#include <memory>
#include <string>
#include <vector>

#include "LdapServer.h"

struct ldap;
struct ldap_conncb;
struct ldapcontrol;
struct ldapmsg;

namespace Orvane {

class AsioHolder;

namespace OpenLdap {

class DirectoryCall;

/// What the application looks for.
struct LdapSearch {
    orv::string filter;
    orv::string base;
    LdapSearchScope scope = LdapSearchScope_Subtree;
    int timeout = 0;  ///< seconds; 0: no limit
    int maxEntries = 0;
    bool acceptOperationsError = false;
};

/// Where else to look, as a server says it (RFC 4511, 4.1.10).
struct LdapReferral {
    LdapServer server;
    LdapSearch wish;
    std::string url;
};

/// One answer of a server.
struct LdapAnswer {
    enum class Result {
        Complete,
        Broken,  ///< there is more, but the server gives no more
        NoSuchObject,
        Elsewhere,  ///< others have it
        NoPaging,   ///< the server cannot do pages after all
        Lost,       ///< the server has ended the connection
        Failed
    };

    Result result = Result::Failed;
    std::string text{};  ///< the result in words
    orv::vector<LdapDataMap> entries{};
    std::string cookie{};  ///< asks for the next page; "" after the last
    int totalCount = 0;
    std::vector<LdapReferral> referrals{};

    /// Whether it says something, even if nothing was found.
    bool isUseful() const {
        return result == Result::Complete || result == Result::Broken ||
               result == Result::Elsewhere;
    }
};

/// Of all that is said of these people.
std::size_t lengthOf(const orv::vector<LdapDataMap>& people);

/// A connection to a directory server. Its calls wait for the server, on the client's thread, until
/// somebody cuts `call`.
class LdapConnection {
public:
    LdapConnection(AsioHolder& asio, DirectoryCall& call);
    ~LdapConnection();

    // ---- In this order, inside one `call`. They give back what the problem is, or "".

    std::string open(const LdapServer& server);
    std::string logIn(const orv::string& name, const orv::string& password);
    /// Whether the server itself has said no to the login.
    bool isRefused() const { return mIsRefused; }

    // ---- Each a `call` of its own.

    /// Whether the server offers results in pages. One that does not say so in time does not.
    bool offersPages(int seconds);
    /// Everything at once.
    LdapAnswer search(const LdapSearch& wish, const LdapDataMap& attributes);
    /// A page of so many entries. The first has no cookie.
    LdapAnswer searchPage(const LdapSearch& wish, const LdapDataMap& attributes, int size,
                          const std::string& cookie);

    /// False once the server has closed it, or a call was cut.
    bool isAlive() const;

private:
    struct Message;

    std::string secure(LdapEncryption encryption);
    Message ask(const LdapSearch& wish, const std::vector<const char*>& attributes, int sizeLimit,
                ldapcontrol* page);
    LdapAnswer read(const Message& message, const LdapSearch& wish, const LdapDataMap& attributes);
    orv::vector<LdapDataMap> readEntries(ldapmsg* message, const LdapDataMap& attributes);
    std::vector<LdapReferral> readReferrals(const Message& message, const LdapSearch& wish);
    bool readPage(ldapmsg* message, LdapAnswer& answer);

    AsioHolder& mAsio;
    DirectoryCall& mCall;
    const std::unique_ptr<ldap_conncb> mWatch;  ///< libldap tells it when it closes its socket
    ldap* mLdap = nullptr;
    long mAllowance = 0;     ///< how much of an answer is still read
    int mDuplicate = -1;     ///< of that socket
    bool mIsClosed = false;  ///< or of no more use
    bool mIsRefused = false;
    bool mIsSecure = false;
};

}  // namespace OpenLdap
}  // namespace Orvane
