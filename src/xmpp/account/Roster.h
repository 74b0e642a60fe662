#pragma once

#include <orvane/XmppPresence.h>

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "reactor/DeadlineTimer.h"
#include "xmpp/stream/Stream.h"

namespace Orvane::XmppAccount {

/// Follows an account's contacts, on the phone's worker.
class RosterObserver {
public:
    /// The whole roster is new.
    virtual void onRoster() {}
    virtual void onItemAdded(const Xmpp::Jid& /*contact*/) {}
    virtual void onItemUpdated(const Xmpp::Jid& /*contact*/) {}
    virtual void onItemRemoved(const Xmpp::Jid& /*contact*/) {}
    /// Of a contact, or of the account's own resources.
    virtual void onPresence(const Xmpp::Jid& /*from*/) {}
    virtual void onSelfPresence(const Xmpp::Jid& /*from*/) {}
    virtual void onSubscriptionRequest(const Xmpp::Jid& /*from*/, const std::string& /*text*/) {}
    virtual void onUnsubscriptionRequest(const Xmpp::Jid& /*from*/, const std::string& /*text*/) {}

protected:
    ~RosterObserver() = default;
};

/// The contacts as the server keeps them, and who of them is online. Of the account's worker.
///
/// Outlives the streams: what was known stays until the next log-in brings the roster anew.
class Roster final : private resip::DeadlineTimerHandler {
public:
    struct Item {
        std::string name;
        std::vector<std::string> groups;
        std::string subscription;                     ///< "none", "to", "from" or "both"
        bool isAsked = false;                         ///< we wait for the contact to allow it
        std::map<std::string, Xmpp::Element> online;  ///< the last presence, by resource
    };
    using Items = std::map<Xmpp::Jid, Item>;

    explicit Roster(resip::Reactor* worker) : mAskTimer(worker) {}

    const Items& items() const { return mItems; }
    /// Null when it is no contact.
    const Item* find(const Xmpp::Jid& contact) const;
    /// The account's own resources, this one included.
    const Item& self() const { return mSelf; }
    bool isFetched() const { return mIsFetched; }

    void addObserver(RosterObserver* observer);
    void removeObserver(RosterObserver* observer);

    // ---- For the account

    /// Follows the stream's changes from now on.
    void attach(Xmpp::Stream& stream);
    /// `onFetched` hears in any case, unless the stream is gone.
    void fetch(std::function<void()> onFetched);
    /// Nobody is online any more.
    void detach();
    /// There are no contacts until the next log-in: the account is somebody else's.
    void forget();
    /// Nobody is known to be online until he says so again.
    void forgetPresence();

private:
    void readAll(const Xmpp::Element& query);
    bool takePush(const Xmpp::Element& iq);
    bool takePresence(const Xmpp::Element& presence);
    void forgetPresence(const Xmpp::Jid& contact, Item& item);
    void takeUnreachable(const Xmpp::Jid& contact, Item& item);
    void askLater();
    // resip::DeadlineTimerHandler
    void onTimer(unsigned short, void*) override;
    template <typename Method, typename... Args>
    void tell(Method method, const Args&... args);

    Items mItems;
    Item mSelf;
    bool mIsFetched = false;
    Xmpp::Stream* mStream = nullptr;
    std::vector<Xmpp::Subscription> mSubscriptions;
    std::vector<RosterObserver*> mObservers;

    /// Contacts whose server ours did not get through to. True: nor when they were last asked.
    std::map<Xmpp::Jid, bool> mUnreachable;
    std::uint32_t mAskDelayMs = 0;
    resip::DeadlineTimer mAskTimer;
};

/// What a presence says of somebody's availability.
XmppRoster::PresenceType presenceTypeOf(const Xmpp::Element& presence);
/// The presence that says it.
Xmpp::Element presenceOf(XmppRoster::PresenceType type, const std::string& text);

}  // namespace Orvane::XmppAccount
