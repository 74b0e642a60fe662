#pragma once

#include <orvane/SipEventPublicationHandler.h>
#include <orvane/SipPresenceConfigurationManager.h>
#include <orvane/SipPresenceDocument.h>

namespace Orvane {
namespace SipPresence {

using SipAccount::SipAccountHandle;
using SipEvent::SipEventPublicationHandle;
using SipEvent::SipEventSubscriptionHandle;

/// A contact has answered our subscription, or somebody subscribes to us: then answer it.
struct NewPresenceSubscriptionEvent {
    SipEvent::SubscriptionType subscriptionType = SipEvent::SipSubscriptionType_Outgoing;
    orv::string remoteAddress;
    orv::string remoteDisplayName;
    SipAccountHandle account = 0;
};

struct PresenceSubscriptionEndedEvent {
    unsigned int retryTime = 0;
    SipEvent::SipSubscriptionEndReason endReason = SipEvent::SipSubscriptionEndReason_Unknown;
    unsigned int statusCode = 0;  ///< of the response that ended it; 0 when none did
};

/// What the contact says in words of its own is in the notes of `presence.persons`.
struct IncomingPresenceStatusEvent {
    Presence presence;  ///< without the notes that only repeat `cannedStatus`
    CannedStatus cannedStatus = CannedStatus_Other;  ///< also when his devices disagree
    bool hasXml = false;  ///< false: he is gone, and there is no document any more
    orv::string xml;      ///< the document as it was received
};

struct PresenceSubscriptionStateChangedEvent {
    SipEvent::SipSubscriptionState subscriptionState = SipEvent::SipSubscriptionState_NotStarted;
};

struct PresenceReadyToSendEvent {
    Presence presence;
};

struct ErrorEvent {
    orv::string errorText;
};

/// Hears of the contacts of one account, and of those who watch it. What its operations return is
/// ignored.
class ORVANE_API SipPresenceSubscriptionHandler {
public:
    virtual int onNewSubscription(SipEventSubscriptionHandle, const NewPresenceSubscriptionEvent&) {
        return 0;
    }
    /// Subscriptions with settings begin again by themselves when the network ended them. Those of
    /// an account that you have disabled do not: begin them again once it is registered.
    virtual int onSubscriptionEnded(SipEventSubscriptionHandle,
                                    const PresenceSubscriptionEndedEvent&) {
        return 0;
    }
    virtual int onIncomingPresenceStatus(SipEventSubscriptionHandle,
                                         const IncomingPresenceStatusEvent&) {
        return 0;
    }
    virtual int onSubscriptionStateChanged(SipEventSubscriptionHandle,
                                           const PresenceSubscriptionStateChangedEvent&) {
        return 0;
    }
    /// The answer to SipPresenceManager::preparePresence.
    virtual int onPresenceReadyToSend(SipEventSubscriptionHandle, const PresenceReadyToSendEvent&) {
        return 0;
    }
    virtual int onError(SipEventSubscriptionHandle, const ErrorEvent&) { return 0; }
    virtual ~SipPresenceSubscriptionHandler() = default;
};

struct PresencePublicationSuccessEvent {};
struct PresencePublicationFailureEvent {
    SipEvent::PublicationFailureReason reason = SipEvent::PublicationFailureReason_Unknown;
};
struct PresencePublicationRemoveEvent {};
struct PresencePublicationErrorEvent {
    orv::string errorText;
};

/// Hears what becomes of the states that one account publishes: see SipEventPublicationHandler.
class ORVANE_API SipPresencePublicationHandler {
public:
    virtual int onPublicationSuccess(SipEventPublicationHandle,
                                     const PresencePublicationSuccessEvent&) {
        return 0;
    }
    virtual int onPublicationFailure(SipEventPublicationHandle,
                                     const PresencePublicationFailureEvent&) {
        return 0;
    }
    virtual int onPublicationRemove(SipEventPublicationHandle,
                                    const PresencePublicationRemoveEvent&) {
        return 0;
    }
    virtual int onError(SipEventPublicationHandle, const PresencePublicationErrorEvent&) {
        return 0;
    }
    virtual ~SipPresencePublicationHandler() = default;
};

}  // namespace SipPresence
}  // namespace Orvane
