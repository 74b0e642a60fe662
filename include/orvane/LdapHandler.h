#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane {
namespace OpenLdap {

using LdapClientHandle = unsigned int;

enum LdapEncryption : int {
    LdapEncryption_None = 0,      ///< name and password travel in the clear
    LdapEncryption_TLS = 1,       ///< from the start, at port 636
    LdapEncryption_StartTLS = 2,  ///< before anything else is said, at port 389
};

/// They count from the next login on.
struct LdapClientSettings {
    /// Whatever the server takes: "cn=ann,dc=example,dc=org". Without a name or without a password
    /// the search is anonymous.
    orv::string userName;
    orv::string password;
    /// "ldap.example.org", with a port if it is another than usual. "ldaps://" before it means TLS
    /// from the start, whatever `encryption` says.
    orv::string serverUrl;
    LdapEncryption encryption = LdapEncryption_StartTLS;
    int certStrategy = 0;  ///< changes nothing: a certificate is always checked
    /// Seconds, for everything until the client is connected. 0: 30 seconds.
    int connectionTimeout = 0;
    /// Asks the servers that this one names, too, without a login, and by TLS if this one is asked
    /// so. Active Directory names some to whoever searches from its root, and they refuse guests:
    /// every search tells of an error then.
    bool chaseReferrals = true;
    bool arecExclusive = false;  ///< changes nothing: names are looked up by address alone
};

/// A person. As a data map it holds the names of the attributes that the directory has for each
/// field, "telephoneNumber" or so; what is empty is not asked for.
struct LdapDataMap {
    orv::string displayName;
    orv::string firstName;
    orv::string lastName;
    orv::string jobTitle;
    orv::string company;
    orv::string department;
    orv::string workPhone;
    orv::string mobilePhone;
    orv::string homePhone;
    orv::string ipPhone;
    orv::string fax;
    orv::string email;
    orv::string sipAddress;
    orv::string imAddress;
    orv::string street;
    orv::string city;
    orv::string country;
    orv::string note;
};

enum LdapSearchScope : int {
    LdapSearchScope_Base = 0,      ///< the base alone
    LdapSearchScope_OneLevel = 1,  ///< what is right below it
    LdapSearchScope_Subtree = 2,
};

enum LdapState : int {
    LdapState_Disconnected = 0,
    LdapState_Connecting = 1,  ///< logging in
    LdapState_Connected = 2,
};

enum LdapError : int {
    LdapError_None = 0,  ///< follows every `search` that found somebody
    LdapError_Connection = 1,
    LdapError_Search = 2,
    LdapError_NoResults = 3,  ///< nobody found, or no such base
};

struct ErrorEvent {
    int errorType = LdapError_None;
    orv::string errorText;
};

struct OnStateChangedEvent {
    int state = LdapState_Disconnected;
};

/// Several values of one attribute are separated by "|"; more than 1,021 bytes of them come empty.
struct LdapDataEvent {
    orv::vector<LdapDataMap> entries;
};

struct LdapDataPageEvent {
    orv::vector<LdapDataMap> entries;
    int pageIndex = 0;  ///< empty pages are left out, and counted
    bool isLastPage = false;
    int totalCount = 0;  ///< the server's estimate, or 0
};

class ORVANE_API LdapHandler {
public:
    virtual int onSearchCompleted(LdapClientHandle, const LdapDataEvent&) { return 0; }
    virtual int onStateChanged(LdapClientHandle, const OnStateChangedEvent&) { return 0; }
    virtual int onError(LdapClientHandle, const ErrorEvent&) { return 0; }
    virtual int onSearchPageReceived(LdapClientHandle, const LdapDataPageEvent&) { return 0; }
    virtual ~LdapHandler() = default;
};

}  // namespace OpenLdap
}  // namespace Orvane
