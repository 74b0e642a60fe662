#pragma once

#include <orvane/SipConversationHandler.h>

#include "phone/events/HandlerCall.h"

namespace Orvane {
namespace SipConversation {

/// A call is about to be made or taken.
struct ConversationInitiatedEvent {
    SipAccountHandle account = 0;
    ConversationType conversationType = ConversationType_Incoming;
    orv::string remoteAddress;
};

/// The peer has described its media.
struct SdpOfferAnswerEvent {
    SessionDescription sdp;
    AnswerModeSettings answerMode;
};

/// An offer is wanted: SipConversationManagerInternal::provideSdpOffer.
struct LocalSdpOfferEvent {
    orv::vector<MediaInfo> localMediaInfo;
};

/// An answer is wanted: SipConversationManagerInternal::provideSdpAnswer.
struct LocalSdpAnswerEvent {
    orv::vector<MediaInfo> localMediaInfo;
    SessionDescription sdpOffer;
};

/// What other modules hear of calls besides, as an EventSyncHandler of this.
class SipConversationHandlerInternal : public SipConversationHandlerAdaptor {
public:
    virtual int onConversationInitiated(SipConversationHandle, const ConversationInitiatedEvent&) {
        return -1;
    }
    virtual int onSdpOfferAnswer(SipConversationHandle, const SdpOfferAnswerEvent&) { return -1; }
    virtual int onLocalSdpOffer(SipConversationHandle, const LocalSdpOfferEvent&) { return -1; }
    virtual int onLocalSdpAnswer(SipConversationHandle, const LocalSdpAnswerEvent&) { return -1; }

    /// Again, so that it has an address of its own: the figures of a call's end are fired with
    /// that, and reach nobody else.
    int onConversationStatisticsUpdated(SipConversationHandle,
                                        const ConversationStatisticsUpdatedEvent&) override {
        return 0;
    }
};

}  // namespace SipConversation
}  // namespace Orvane
