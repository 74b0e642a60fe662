#pragma once

#include <orvane/SipEventManager.h>
#include <orvane/SipPresenceHandler.h>

namespace Orvane {
namespace SipPresence {

/// When and how a subscription to a contact begins again by itself.
struct SipPresenceSubscriptionSettings {
    std::uint32_t expiresSeconds = 3600;
    /// Any other response ends it for good.
    orv::vector<int> retryWithTheseResponseCodesOnly{404, 408, 477, 480, 481, 500, 503};
    unsigned int minTimeBeforeResubscribeInSeconds = 3;
    unsigned int maxTimeBeforeResubscribeInSeconds = 3600;
};

struct SipPresencePublicationSettings {
    std::uint32_t expiresSeconds = 3600;
};

struct StatusUpdateParameters {
    orv::string note;  ///< in the user's own words: "in a meeting"
};

/// Who is available, busy or gone: watches contacts, and shows them the user's own state, through
/// a presence server or directly.
///
///     presence->setHandler(account, &handler);  // before the account is enabled
///     accounts->enable(account);
///     const auto contact = presence->createSubscription(account);
///     presence->applySubscriptionSettings(contact, {});
///     presence->addParticipant(contact, "sip:bob@example.org");
///     presence->start(contact);
///     const auto mine = presence->createPublication(account, {});
///     presence->publish(mine, CannedStatus_Busy, {"in a meeting"});
///
/// Any thread. Calls return at once; what becomes of them, the handlers hear.
class ORVANE_API SipPresenceManager {
public:
    /// Null for a null phone and for one that ends.
    static SipPresenceManager* getInterface(Phone* phone);

    /// Null removes the handler, which is out of use when this returns.
    virtual int setHandler(SipAccountHandle account, SipPresenceSubscriptionHandler* handler) = 0;
    virtual int setPublicationHandler(SipAccountHandle account,
                                      SipPresencePublicationHandler* handler) = 0;

    // ---- The user's own state, at a server

    virtual SipEventPublicationHandle createPublication(
        SipAccountHandle account, const SipPresencePublicationSettings& settings) = 0;
    virtual int publish(SipEventPublicationHandle publication, CannedStatus status,
                        const StatusUpdateParameters& parameters) = 0;
    virtual int publish(SipEventPublicationHandle publication, CannedStatus status) = 0;
    virtual int publish(SipEventPublicationHandle publication, const Presence& presence) = 0;
    /// Before the account is disabled: otherwise the state stays at the server until it runs out.
    virtual int endPublish(SipEventPublicationHandle publication) = 0;
    virtual int refreshPublish(SipEventPublicationHandle publication) = 0;

    // ---- Contacts

    virtual SipEventSubscriptionHandle createSubscription(SipAccountHandle account) = 0;
    /// Needed before `start`.
    virtual int applySubscriptionSettings(SipEventSubscriptionHandle subscription,
                                          const SipPresenceSubscriptionSettings& settings) = 0;
    /// A SIP URI, or what the phone's AddressTransformer makes one of: "bob".
    virtual int addParticipant(SipEventSubscriptionHandle subscription,
                               const orv::string& targetAddress) = 0;
    /// A list of contacts at a server. Its news comes as `onIncomingResourceList`, to a handler
    /// that SipEventManager::setHandler has set for "presence".
    virtual int setEventServer(SipEventSubscriptionHandle subscription,
                               const orv::string& server) = 0;
    virtual int start(SipEventSubscriptionHandle subscription) = 0;
    virtual int end(SipEventSubscriptionHandle subscription) = 0;
    /// Asks for the present state; one that waits to begin again does so now.
    virtual int refresh(SipEventSubscriptionHandle subscription) = 0;

    // ---- Those who watch the user without a server

    /// With a SIP status from 300 on.
    virtual int reject(SipEventSubscriptionHandle subscription, unsigned int responseCode) = 0;
    virtual int accept(SipEventSubscriptionHandle subscription, CannedStatus status,
                       const StatusUpdateParameters& parameters) = 0;
    virtual int accept(SipEventSubscriptionHandle subscription, CannedStatus status) = 0;
    virtual int accept(SipEventSubscriptionHandle subscription, const Presence& presence) = 0;
    /// Lets them wait for the user's decision.
    virtual int provisionalAccept(SipEventSubscriptionHandle subscription) = 0;
    virtual int notify(SipEventSubscriptionHandle subscription, CannedStatus status,
                       const StatusUpdateParameters& parameters) = 0;
    virtual int notify(SipEventSubscriptionHandle subscription, CannedStatus status) = 0;
    virtual int notify(SipEventSubscriptionHandle subscription, const Presence& presence) = 0;
    /// Gives the handler the document for a state, to change it before it is sent.
    virtual int preparePresence(SipEventSubscriptionHandle subscription, CannedStatus status) = 0;

protected:
    virtual ~SipPresenceManager() = default;
};

/// For those who number their subscriptions themselves:
/// `dynamic_cast<SipPresenceManagerInternal*>(SipPresenceManager::getInterface(phone))`.
class ORVANE_API SipPresenceManagerInternal {
public:
    virtual SipEventSubscriptionHandle createSubscription(
        SipAccountHandle account, SipEventSubscriptionHandle subscription) = 0;

protected:
    virtual ~SipPresenceManagerInternal() = default;
};

}  // namespace SipPresence
}  // namespace Orvane
