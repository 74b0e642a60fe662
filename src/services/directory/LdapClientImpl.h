#pragma once

#include "LdapConnection.h"

namespace Orvane::OpenLdap {

class LdapManagerInterface;

/// One client of the application: its settings, its connection and the rules of a search. Lives on
/// the directory thread and waits there for its server.
class LdapClientImpl {
public:
    LdapClientImpl(LdapClientHandle handle, LdapManagerInterface& module);
    ~LdapClientImpl();

    void applySettings(const LdapClientSettings& settings);
    void setDataMap(const LdapDataMap& attributes);
    void connect();
    void disconnect();
    void search(const LdapSearch& wish);
    void searchPaged(const LdapSearch& wish, int pageSize);

private:
    /// What becomes of each page.
    using Page = std::function<void(LdapDataPageEvent&& page)>;

    std::string tryToConnect();
    int connectionTimeout() const;
    bool mayBegin();
    LdapAnswer fetch(const LdapSearch& wish, int pageSize, const Page& take);
    LdapAnswer fetchAll(const LdapSearch& wish, const Page& take);
    void report(const LdapAnswer& answer);
    void leaveIfClosed();
    void enter(LdapState state);
    void fail(LdapError type, const std::string& text);

    const LdapClientHandle mHandle;
    LdapManagerInterface& mModule;
    LdapClientSettings mSettings;
    LdapDataMap mDataMap;
    std::unique_ptr<LdapConnection> mConnection;
    LdapState mState = LdapState_Disconnected;
    bool mHasPaging = false;
};

}  // namespace Orvane::OpenLdap
