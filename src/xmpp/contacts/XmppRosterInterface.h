#pragma once

#include <orvane/XmppRosterManager.h>

#include <mutex>

#include "XmppRosterHandlerInternal.h"
#include "XmppRosterImpl.h"

namespace Orvane::XmppRoster {

/// The module behind XmppRosterManager.
class XmppRosterInterface final
    : public XmppAccount::XmppFeatureModule<XmppRosterInterface, XmppRosterImpl, XmppRosterHandler,
                                            XmppRosterManagerInternal> {
public:
    XmppRosterInterface(PhoneInterface* phone, XmppAccount::XmppAccountInterface* accounts);

    // ---- For the engines: what `getRosterState` tells. Nothing is kept for handle 0.

    void remember(XmppRosterHandle roster, const orv::vector<RosterItem>& all);
    void remember(XmppRosterHandle roster, const RosterItem& item);
    void forget(XmppRosterHandle roster, const orv::string& address);
    void forget(XmppRosterHandle roster);
    const std::string& richPresenceNode() const { return mRichPresenceNode; }

    // ---- XmppRosterManager

    XmppRosterHandle createRoster(XmppAccountHandle account) override;
    int acceptSubscriptionRequest(XmppRosterHandle roster, const orv::string& address) override;
    int rejectSubscriptionRequest(XmppRosterHandle roster, const orv::string& address) override;
    int cancelAcceptedSubscription(XmppRosterHandle roster, const orv::string& address,
                                   const orv::string& message) override;
    int addRosterItem(XmppRosterHandle roster, const orv::string& address,
                      const orv::string& displayName,
                      const orv::vector<orv::string>& groups) override;
    int updateRosterItem(XmppRosterHandle roster, const orv::string& address,
                         const orv::string& displayName,
                         const orv::vector<orv::string>& groups) override;
    int removeRosterItem(XmppRosterHandle roster, const orv::string& address) override;
    int subscribePresence(XmppRosterHandle roster, const orv::string& address,
                          const orv::string& displayName, const orv::vector<orv::string>& groups,
                          const orv::string& message) override;
    int unsubscribePresence(XmppRosterHandle roster, const orv::string& address) override;
    int getRosterState(XmppRosterHandle roster, orv::vector<RosterItem>& items) override;

    // ---- XmppRosterManagerInternal

    void createRosterAsync(XmppAccountHandle account) override { createRoster(account); }
    void setRichPresenceNode(const orv::string& node) override;

private:
    std::string mRichPresenceNode;  ///< of the worker
    std::mutex mMutex;
    std::map<XmppRosterHandle, std::map<std::string, RosterItem>> mStates;  ///< by address
};

}  // namespace Orvane::XmppRoster
