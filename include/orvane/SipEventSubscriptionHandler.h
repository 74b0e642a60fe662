#pragma once

#include <orvane/Export.h>
#include <orvane/SipAccountHandler.h>
#include <orvane/SipAccountSettings.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane {
namespace SipEvent {

using SipAccount::SipAccountHandle;

using SipEventSubscriptionHandle = unsigned int;

enum SubscriptionType : int {
    SipSubscriptionType_Incoming = 1300,  ///< a peer watches us
    SipSubscriptionType_Outgoing = 1310,  ///< we watch a peer
};

enum SipSubscriptionState : int {
    SipSubscriptionState_NotStarted = 1400,
    SipSubscriptionState_Pending = 1410,  ///< the peer has not decided yet
    SipSubscriptionState_Active = 1420,
    SipSubscriptionState_Terminated = 1430,
    SipSubscriptionState_WaitingToSubscribe = 1440,
};

enum SipSubscriptionEndReason : int {
    SipSubscriptionEndReason_Unknown = 1200,  ///< the account was disabled
    SipSubscriptionEndReason_ServerError = 1210,
    SipSubscriptionEndReason_ServerEnded = 1220,  ///< by the peer, or after our own `end`
};

/// The state of somebody or something, in the body of a message.
struct SipEventState {
    orv::string mimeType;      ///< "application"
    orv::string mimeSubType;   ///< "pidf+xml"
    orv::string eventPackage;  ///< "presence"
    orv::string content;       ///< any bytes
    int contentLength = 0;     ///< how many bytes of `content` are sent; 0 sends none
    int expires = 0;           ///< seconds
};

/// The type of a body: "application" and "pidf+xml".
struct MimeType {
    orv::string mimeType;
    orv::string mimeSubType;
};

struct NewSubscriptionEvent {
    SubscriptionType subscriptionType{};
    orv::string remoteAddress;  ///< a SIP URI
    orv::string remoteDisplayName;

    // Of an incoming subscription only.
    orv::string eventPackage;
    orv::vector<SipParameterType> eventParameters;       ///< those that no SIP standard knows
    orv::vector<SipParameterType> acceptedContentTypes;  ///< type and subtype

    SipAccountHandle account = 0;
};

struct SubscriptionEndedEvent {
    SipSubscriptionEndReason endReason{};
    SubscriptionType subscriptionType{};
    unsigned int statusCode = 0;  ///< of the response that ended it; 0 when none did
    unsigned int retryTime = 0;   ///< seconds, as the peer wishes
    bool endedBeforeActive = false;
    bool endedByNotify = false;
    orv::string remoteAddress;
    orv::string reason;  ///< of the peer, when it was active: "rejected"
};

struct IncomingEventStateEvent {
    SipEventState eventState;
    orv::vector<SipParameterType> parameters;
};

/// What is known of one resource of a list, by one of its subscriptions.
struct ResourceListInstance {
    orv::string id;
    SipSubscriptionState subscriptionState{};
    orv::string mimeType;
    orv::string mimeSubType;
    orv::string content;  ///< its state; empty when there is no news of it
};

struct ResourceListItem {
    orv::string uri;
    orv::vector<orv::string> names;
    orv::vector<ResourceListInstance> instances;
};

/// News of a list of resources to which one subscription leads.
struct IncomingResourceListEvent {
    orv::string uri;
    int version = 0;
    bool fullState = false;  ///< false: resources that are not named are as they were
    orv::vector<ResourceListItem> resources;
};

struct SubscriptionStateChangedEvent {
    SipSubscriptionState subscriptionState{};
};

struct NotifyFailureEvent {
    int statusCode = 0;
};

struct ErrorEvent {
    orv::string errorText;
};

/// Hears of the subscriptions to one event package on one account, incoming and outgoing. What its
/// operations return is ignored.
class ORVANE_API SipEventSubscriptionHandler {
public:
    /// A peer has answered our subscription, or subscribes to us: SipEventManager::accept and its
    /// neighbours.
    virtual int onNewSubscription(SipEventSubscriptionHandle, const NewSubscriptionEvent&) {
        return 0;
    }
    /// Also for each subscription of an account that is disabled, which happens by itself when the
    /// network is lost. Begin them again once the account is registered. Those that the peer ends
    /// with the reason "deactivated" or "timeout" begin again by themselves, under the same number.
    virtual int onSubscriptionEnded(SipEventSubscriptionHandle, const SubscriptionEndedEvent&) {
        return 0;
    }
    virtual int onIncomingEventState(SipEventSubscriptionHandle, const IncomingEventStateEvent&) {
        return 0;
    }
    virtual int onIncomingResourceList(SipEventSubscriptionHandle,
                                       const IncomingResourceListEvent&) {
        return 0;
    }
    virtual int onSubscriptionStateChanged(SipEventSubscriptionHandle,
                                           const SubscriptionStateChangedEvent&) {
        return 0;
    }
    /// A peer refused what we told it. The subscription goes on.
    virtual int onNotifyFailure(SipEventSubscriptionHandle, const NotifyFailureEvent&) { return 0; }
    virtual int onError(SipEventSubscriptionHandle, const ErrorEvent&) { return 0; }
    virtual ~SipEventSubscriptionHandler() = default;
};

}  // namespace SipEvent
}  // namespace Orvane
