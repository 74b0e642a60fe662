#pragma once

#include <orvane/SipEventSubscriptionHandler.h>

namespace Orvane {

class Phone;

namespace SipEvent {

struct SipEventSubscriptionSettings {
    orv::string eventPackage;
    orv::vector<SipParameterType> eventParameters;  ///< of the Event header
    unsigned int expiresSeconds = 3600;
    orv::vector<MimeType> supportedMimeTypes;
};

/// Why we end a peer's subscription (RFC 6665 4.1.3).
enum SipSubscriptionTerminateReason : int {
    SipSubscriptionTerminateReason_NoResource,
    SipSubscriptionTerminateReason_Deactivated,  ///< it may subscribe again at once
    SipSubscriptionTerminateReason_Probation,    ///< later
    SipSubscriptionTerminateReason_Rejected,
    SipSubscriptionTerminateReason_Timeout,
    SipSubscriptionTerminateReason_Giveup,
    SipSubscriptionTerminateReason_NoReason,
};

/// Subscriptions to any event of SIP (RFC 6665), at peers, servers and lists, and those of peers.
///
///     events->setHandler(account, "dialog", &handler);  // before the account is enabled
///     accounts->enable(account);
///     const auto subscription = events->createSubscription(account);
///     events->applySubscriptionSettings(subscription, settings);
///     events->addParticipant(subscription, "sip:bob@example.org");
///     events->start(subscription);
///
/// Any thread. Calls return at once; what becomes of them, the handler hears, or the phone's error
/// handler when there is no such account or it is not enabled.
class ORVANE_API SipEventManager {
public:
    /// Null for a null phone and for one that ends.
    static SipEventManager* getInterface(Phone* phone);

    /// Serves an event package. Null removes the handler, which is out of use when this returns.
    virtual int setHandler(SipAccountHandle account, const orv::string& eventPackage,
                           SipEventSubscriptionHandler* handler) = 0;

    // ---- Ours

    virtual SipEventSubscriptionHandle createSubscription(SipAccountHandle account) = 0;
    /// Needed before `start`: they name the event.
    virtual int applySubscriptionSettings(SipEventSubscriptionHandle subscription,
                                          const SipEventSubscriptionSettings& settings) = 0;
    /// Whom to subscribe to: a SIP URI. Only the first one counts.
    virtual int addParticipant(SipEventSubscriptionHandle subscription,
                               const orv::string& targetAddress) = 0;
    /// The same for a list of resources at a server (RFC 4662).
    virtual int setEventServer(SipEventSubscriptionHandle subscription,
                               const orv::string& eventServerAddress) = 0;
    virtual int start(SipEventSubscriptionHandle subscription) = 0;
    /// Asks for the present state; one that waits to begin again does so now.
    virtual int refresh(SipEventSubscriptionHandle subscription) = 0;

    // ---- Those of peers

    /// With a SIP status from 300 on.
    virtual int reject(SipEventSubscriptionHandle subscription, unsigned int statusCode) = 0;
    /// Grants the seconds of `state.expires`, at most those asked for, or these when it is 0, and
    /// tells the state.
    virtual int accept(SipEventSubscriptionHandle subscription, const SipEventState& state) = 0;
    /// Lets a peer wait for our decision, and tells it nothing else.
    virtual int provisionalAccept(SipEventSubscriptionHandle subscription,
                                  const SipEventState& state) = 0;
    virtual int notify(SipEventSubscriptionHandle subscription, const SipEventState& state) = 0;

    /// Of either kind. Reason and `retryAfter`, in seconds, tell a peer when to subscribe again; a
    /// negative one says nothing.
    virtual int end(SipEventSubscriptionHandle subscription,
                    SipSubscriptionTerminateReason reason = SipSubscriptionTerminateReason_NoReason,
                    int retryAfter = -1) = 0;

protected:
    virtual ~SipEventManager() = default;
};

/// `dynamic_cast<SipEventManagerInternal*>(SipEventManager::getInterface(phone))`.
class ORVANE_API SipEventManagerInternal {
public:
    /// `suppressNotify`: the state follows with `notify`.
    virtual int accept(SipEventSubscriptionHandle subscription, const SipEventState& state,
                       bool suppressNotify) = 0;

protected:
    virtual ~SipEventManagerInternal() = default;
};

/// `dynamic_cast<GenbandWatcherinfoExt*>(SipEventManager::getInterface(phone))`.
class ORVANE_API GenbandWatcherinfoExt {
public:
    /// Before `start`: the subscription offers the extension "X-nt-eow".
    virtual int addSupportedEowHeader(SipEventSubscriptionHandle subscription) = 0;

protected:
    virtual ~GenbandWatcherinfoExt() = default;
};

}  // namespace SipEvent
}  // namespace Orvane
