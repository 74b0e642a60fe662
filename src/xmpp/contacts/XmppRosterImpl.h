#pragma once

#include <orvane/XmppRosterHandler.h>

#include <memory>

#include "xmpp/account/XmppFeatureModule.h"

namespace Orvane::XmppRoster {

class XmppRosterInterface;

/// Changes the contacts of one account, and tells the application of them.
class XmppRosterImpl final : public std::enable_shared_from_this<XmppRosterImpl>,
                             public XmppAccount::XmppFeatureEngine<XmppRosterInterface>,
                             private XmppAccount::RosterObserver {
public:
    XmppRosterImpl(XmppAccount::XmppAccountImpl& account, XmppRosterInterface& module);
    ~XmppRosterImpl();

    /// Only once.
    void setHandle(XmppRosterHandle handle);

    /// Without a connection all of these do nothing. `type` is that of the presence (RFC 6121, 3).
    void sendSubscription(const char* type, const orv::string& address, const orv::string& message);
    void addRosterItem(const orv::string& address, const orv::string& displayName,
                       const orv::vector<orv::string>& groups);
    /// Only what is in the roster.
    void updateRosterItem(const orv::string& address, const orv::string& displayName,
                          const orv::vector<orv::string>& groups);
    void removeRosterItem(const orv::string& address);
    /// A name and groups that are given are stored first.
    void subscribePresence(const orv::string& address, const orv::string& displayName,
                           const orv::vector<orv::string>& groups, const orv::string& message);

private:
    // RosterObserver
    void onRoster() override;
    void onItemAdded(const Xmpp::Jid& contact) override;
    void onItemUpdated(const Xmpp::Jid& contact) override;
    void onItemRemoved(const Xmpp::Jid& contact) override;
    void onPresence(const Xmpp::Jid& from) override;
    void onSelfPresence(const Xmpp::Jid& from) override;
    void onSubscriptionRequest(const Xmpp::Jid& from, const std::string& text) override;
    void onUnsubscriptionRequest(const Xmpp::Jid& from, const std::string& text) override;

    orv::vector<RosterItem> allItems() const;
    RosterItem itemOf(const Xmpp::Jid& contact) const;
    void store(Xmpp::Element item);
    void reportError(const std::string& text);
};

}  // namespace Orvane::XmppRoster
