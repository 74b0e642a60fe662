#pragma once

#include <orvane/XmppRosterHandler.h>

namespace Orvane {

class Phone;

namespace XmppRoster {

/// The contacts of accounts, and who of them is online.
///
///     contacts->setHandler(account, &handler);
///     const auto roster = contacts->createRoster(account);
///
/// What has changed comes back as XmppRosterHandler::onRosterUpdate. Without a connection, or for
/// an address that is none, nothing happens, and nobody is told.
///
/// Any thread may call. Calls return at once and are carried out in their order on the phone's own
/// thread; one with a handle that does not exist is reported to the phone's error handler.
class ORVANE_API XmppRosterManager {
public:
    /// Null for a null phone and for one that ends.
    static XmppRosterManager* getInterface(Phone* phone);

    virtual int setHandler(XmppAccountHandle account, XmppRosterHandler* handler) = 0;
    /// Once for an account, after `setHandler`.
    virtual XmppRosterHandle createRoster(XmppAccountHandle account) = 0;

    // ---- Who may see us

    virtual int acceptSubscriptionRequest(XmppRosterHandle roster, const orv::string& address) = 0;
    virtual int rejectSubscriptionRequest(XmppRosterHandle roster, const orv::string& address) = 0;
    virtual int cancelAcceptedSubscription(XmppRosterHandle roster, const orv::string& address,
                                           const orv::string& message) = 0;

    // ---- The contacts

    virtual int addRosterItem(XmppRosterHandle roster, const orv::string& address,
                              const orv::string& displayName,
                              const orv::vector<orv::string>& groups) = 0;
    virtual int updateRosterItem(XmppRosterHandle roster, const orv::string& address,
                                 const orv::string& displayName,
                                 const orv::vector<orv::string>& groups) = 0;
    virtual int removeRosterItem(XmppRosterHandle roster, const orv::string& address) = 0;

    // ---- Whom we see

    virtual int subscribePresence(XmppRosterHandle roster, const orv::string& address,
                                  const orv::string& displayName,
                                  const orv::vector<orv::string>& groups,
                                  const orv::string& message) = 0;
    virtual int unsubscribePresence(XmppRosterHandle roster, const orv::string& address) = 0;

    /// At once, on the caller's thread; without a connection, as it was last. kFailed, and nothing
    /// in `items`, for an unknown roster.
    virtual int getRosterState(XmppRosterHandle roster, orv::vector<RosterItem>& items) = 0;

protected:
    virtual ~XmppRosterManager() = default;
};

/// What programs that know more of the library can do with rosters.
class ORVANE_API XmppRosterManagerInternal : public XmppRosterManager {
public:
    static XmppRosterManagerInternal* getInternalInterface(Phone* phone);

    virtual void setCallbackHook(void (*hook)(void*), void* context) = 0;
    /// Like `createRoster`; internal observers hear the handle.
    virtual void createRosterAsync(XmppAccountHandle account) = 0;
    /// Which clients say more of their users than others do: the `node` of their capabilities
    /// (XEP-0115). See ResourceItem::isCiscoRichPresence. None at first.
    virtual void setRichPresenceNode(const orv::string& node) = 0;
};

}  // namespace XmppRoster
}  // namespace Orvane
