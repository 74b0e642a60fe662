#pragma once

#include <orvane/LdapHandler.h>

namespace Orvane {

class Phone;

namespace OpenLdap {

/// People and their numbers from company directories.
///
///     const LdapClientHandle company = directory->createClient();
///     directory->setHandler(company, &handler);
///     directory->applySettings(company, settings);
///     directory->setDataMap(company, attributes);
///     directory->connect(company);
///     directory->search(company, "(cn=*ann*)", "dc=example,dc=org", LdapSearchScope_Subtree,
///                       10, 50, false);
///     while (directory->process(0) == 0) {}
///
/// Any thread. Calls return at once. Those of one client are carried out one after the other, so
/// that nobody has to wait for an event before the next call; no client waits for the server of
/// another.
class ORVANE_API LdapManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;
    static constexpr int kModuleDisabled = -1;

    /// Null for a null phone and for one that ends.
    static LdapManager* getInterface(Phone* phone);
    /// The same: directories always have a thread of their own.
    static LdapManager* getInterface(Phone* phone, bool ownThread);

    /// A client for one server. It lives as long as the phone.
    virtual LdapClientHandle createClient() = 0;
    virtual int applySettings(LdapClientHandle client, const LdapClientSettings& settings) = 0;
    /// Null removes the handler, which is out of use when this returns.
    virtual int setHandler(LdapClientHandle client, LdapHandler* handler) = 0;

    /// A client that is connected begins anew. Until `disconnect` it logs in again by itself for a
    /// search, when the connection has ended or never came about: not once its login was refused,
    /// nor within five seconds after the server could not be reached.
    ///
    /// Both wait for searches that were asked for before. Each has the `timeout` of one request
    /// left for all that it still does, or 30 seconds, and ends with an error then.
    virtual int connect(LdapClientHandle client) = 0;
    virtual int disconnect(LdapClientHandle client) = 0;

    /// Which attributes are asked for, and the fields that they come in.
    virtual int setDataMap(LdapClientHandle client, LdapDataMap attributes) = 0;

    /// Finds people, all in one event.
    ///
    /// In the filter, whatever a person typed has "*", "(", ")", "\" and zero bytes written as
    /// "\2a", "\28", "\29", "\5c" and "\00" (RFC 4515, 3). `timeout` is in seconds, for each
    /// request to the server; 0 for both it and `maxEntries` means no limit. With
    /// `acceptOperationsError` that error of the server counts as success.
    virtual int search(LdapClientHandle client, orv::string filter, orv::string base,
                       LdapSearchScope scope, int timeout, int maxEntries,
                       bool acceptOperationsError) = 0;
    /// The same page by page; of 500, when `pageSize` is 0.
    virtual int searchPaged(LdapClientHandle client, orv::string filter, orv::string base,
                            LdapSearchScope scope, int timeout, int pageSize, int maxEntries,
                            bool acceptOperationsError) = 0;

    /// Runs the handlers of this manager; Phone::process does not. Waits for an event at most
    /// `timeout` milliseconds, or as the constants above say. -1 once the phone ends, else 0.
    virtual int process(int timeout) = 0;

protected:
    virtual ~LdapManager() = default;
};

}  // namespace OpenLdap
}  // namespace Orvane
