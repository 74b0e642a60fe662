#pragma once

#include "LdapConnection.h"

namespace Orvane::OpenLdap {

class DirectoryCall;
class LdapManagerInterface;

/// One client of the application: its settings, its connection and the rules of a search. Lives on
/// a thread of its own and waits there for its server.
class LdapClientImpl {
public:
    LdapClientImpl(LdapClientHandle handle, LdapManagerInterface& module, DirectoryCall& call);
    ~LdapClientImpl();

    void applySettings(const LdapClientSettings& settings);
    void setDataMap(const LdapDataMap& attributes);
    void connect();
    void disconnect();
    void search(const LdapSearch& wish);
    void searchPaged(const LdapSearch& wish, int pageSize);

private:
    /// What becomes of each page. False: no more.
    using Page = std::function<bool(LdapDataPageEvent&& page)>;

    bool logIn();
    std::string reach(LdapConnection& connection, const LdapServer& server, int seconds,
                      const std::function<std::string()>& logIn);
    int connectionTimeout() const;
    bool mayBegin();
    LdapAnswer begin(const std::function<LdapAnswer()>& ask);
    LdapAnswer fetch(const LdapSearch& wish, int pageSize, const Page& take);
    LdapAnswer fetchAll(const LdapSearch& wish, const Page& take);
    LdapAnswer finish(LdapAnswer answer, std::vector<LdapReferral> others, int index, int most,
                      const Page& take);
    LdapAnswer ask(const LdapReferral& other);
    void report(const LdapAnswer& answer);
    void leaveIfClosed();
    void enter(LdapState state);
    void fail(LdapError type, const std::string& text);

    const LdapClientHandle mHandle;
    LdapManagerInterface& mModule;
    DirectoryCall& mCall;
    LdapClientSettings mSettings;
    LdapDataMap mDataMap;
    std::unique_ptr<LdapConnection> mConnection;
    LdapState mState = LdapState_Disconnected;
    /// From then on a search may log in. Never before `connect`, after `disconnect`, and once the
    /// server has refused the password: each attempt would bring the account closer to its lock.
    std::optional<std::uint64_t> mNextLoginMs;
    bool mHasPaging = false;
    bool mChasesReferrals = false;
};

}  // namespace Orvane::OpenLdap
