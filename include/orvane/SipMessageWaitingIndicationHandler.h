#pragma once

#include <orvane/SipEventSubscriptionHandler.h>

#include <cstdint>

namespace Orvane {
namespace SipMessageWaitingIndication {

using SipAccount::SipAccountHandle;
using SipEvent::SipEventSubscriptionHandle;

enum MessageWaitingItemType : int {
    MessageWaitingItemType_Voice,
    MessageWaitingItemType_Fax,
    MessageWaitingItemType_Pager,
    MessageWaitingItemType_Multimedia,
    MessageWaitingItemType_Text,
    MessageWaitingItemType_None,  ///< another one
};

/// How many messages of one kind wait. The urgent ones are among the others.
struct MessageWaitingItem {
    MessageWaitingItemType type = MessageWaitingItemType_None;
    std::uint64_t newMessageCount = 0;
    std::uint64_t oldMessageCount = 0;
    std::uint64_t newUrgentMessageCount = 0;
    std::uint64_t oldUrgentMessageCount = 0;
};

struct IncomingMWIStatusEvent {
    bool hasMessages = false;
    orv::vector<MessageWaitingItem> messages;  ///< empty when the server does not count
    SipAccountHandle account = 0;
};

struct NewMWISubscriptionEvent {
    SipAccountHandle account = 0;
};

struct MWISubscriptionEndedEvent {
    SipEvent::SipSubscriptionEndReason endReason = SipEvent::SipSubscriptionEndReason_Unknown;
};

struct MWISubscriptionStateChangedEvent {
    SipEvent::SipSubscriptionState subscriptionState = SipEvent::SipSubscriptionState_NotStarted;
};

struct ErrorEvent {
    orv::string errorText;
};

/// Hears of the messages that wait for one account. What its operations return is ignored.
class ORVANE_API SipMessageWaitingIndicationHandler {
public:
    virtual int onNewSubscription(SipEventSubscriptionHandle, const NewMWISubscriptionEvent&) {
        return 0;
    }
    /// Also when the account is disabled or has lost its network: begin again once it is
    /// registered. When the server only wants to be asked anew, that happens by itself, and
    /// `onNewSubscription` follows with the same number.
    virtual int onSubscriptionEnded(SipEventSubscriptionHandle, const MWISubscriptionEndedEvent&) {
        return 0;
    }
    /// Of subscription 0: the account's server told it unasked.
    virtual int onIncomingMWIStatus(SipEventSubscriptionHandle, const IncomingMWIStatusEvent&) {
        return 0;
    }
    virtual int onSubscriptionStateChanged(SipEventSubscriptionHandle,
                                           const MWISubscriptionStateChangedEvent&) {
        return 0;
    }
    virtual int onError(SipEventSubscriptionHandle, const ErrorEvent&) { return 0; }
    virtual ~SipMessageWaitingIndicationHandler() = default;
};

}  // namespace SipMessageWaitingIndication
}  // namespace Orvane
