#pragma once

#include <orvane/XmppVCardHandler.h>

#include "xmpp/account/XmppFeatureModule.h"

namespace Orvane::XmppVCard {

class XmppVCardManagerInterface;

/// Fetches and stores the cards of one account: its own whenever it connects, and that of a contact
/// whenever he tells of a new photo (XEP-0153).
class XmppVCardManagerImpl final
    : public XmppAccount::XmppFeatureEngine<XmppVCardManagerInterface> {
public:
    XmppVCardManagerImpl(XmppAccount::XmppAccountImpl& account, XmppVCardManagerInterface& module)
        : XmppFeatureEngine(account, module) {}
    ~XmppVCardManagerImpl();

    /// Only once.
    void setHandle(XmppVCardHandle handle);
    void fetchVCard(const Xmpp::Jid& jid);
    void storeVCard(const XmppVCardDetail& detail);
    /// Nobody hears of what is under way.
    void cancelVCardOperations();
    void fireError(const std::string& text);
    void onSecondHandler(const std::string& text) { fireError(text); }

private:
    enum Operation : int { Fetch = 0, Store = 1 };

    void onWillConnect(XmppAccount::XmppAccountImpl& account) override;
    void onDidConnect(XmppAccount::XmppAccountImpl& account) override;
    void onWillDisconnect(XmppAccount::XmppAccountImpl& account) override;
    void onDidDisconnect(XmppAccount::XmppAccountImpl& account) override;
    void onUserChanged(XmppAccount::XmppAccountImpl& account) override;

    bool takePresence(const Xmpp::Element& presence);
    void takeCard(const Xmpp::Jid& jid, const Xmpp::Element& card);
    void announcePhoto(const std::string& hash);
    void ask(Operation operation, Xmpp::Element iq, const Xmpp::Jid& jid,
             std::function<void(const Xmpp::Element& answer)> onSuccess);
    void report(Operation operation, const Xmpp::Jid& jid, const std::string& condition,
                const std::string& text, int code = 0);

    std::vector<Xmpp::Subscription> mSubscriptions;  ///< while there is a stream
    std::shared_ptr<void> mPending;                  ///< what is under way counts while it lives
    std::map<Xmpp::Jid, std::string> mPhotoHashes;   ///< the last of each contact
};

}  // namespace Orvane::XmppVCard
