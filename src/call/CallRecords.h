/*
 * Describes call settings, events and states field by field for the record machinery, prints
 * events for the log, and binds event types to handler operations at compile time. Three
 * independent tables do this: the RECORD blocks name fields, the stream operators choose what a
 * log line shows, and the Hearing specialisations give a dispatcher the member to call and its
 * name. They meet only in the event type, so a new event needs its own entry in the tables it is
 * used with. The event types that have a Hearing here can all be streamed as well.
 */
#pragma once

#include <orvane/SipConversationEventManager.h>
#include <orvane/SipConversationStateManager.h>

#include "SipConversationHandlerInternal.h"
#include "base/RecordLog.h"

// What the records of calls consist of, and how the log shows events.
namespace Orvane {
namespace SipConversation {

// Only members named in a RECORD block are part of the record, so a member added to the struct has
// to be added to its block by hand.
RECORD(AnswerModeSettings) {
    FIELDS(mode, privileged, required, challenge, allowManual, allowAuto, allowPrivileged);
}

RECORD(SipConversationSettings) {
    FIELDS(sessionName, natTraversalMode, natTraversalServerSource, natTraversalServer,
           natTraversalServerType, holdMode, prackMode, answerMode, networkChangeHandoverMode,
           networkChangeHandoverStarcode, minRtpPort, maxRtpPort, minRtpPortAudio, maxRtpPortAudio,
           minRtpPortVideo, maxRtpPortVideo, turnUsername);
    // The password stands apart from the FIELDS lists because it carries the kSecret mark, which
    // none of the other settings here has. Keep the mark if the line moves: merged into FIELDS,
    // the password would be one more plain field like turnUsername.
    FIELD(turnPassword, kSecret);
    FIELDS(includePPreferredIdentity, includePAssertedIdentity, includeAttribsForStaticPLs,
           adornTransferMessages);
}

// The record is much wider than the log line: the stream operator for this event further down
// shows six of these fields, and leaves out the SIP message and the session description among
// others.
RECORD(NewConversationEvent) {
    FIELDS(conversationState, conversationType, localAddress, localDisplayName, remoteAddress,
           remoteDisplayName, localMediaInfo, remoteMediaInfo, relatedConversation,
           conversationToReplace, conversationToJoin, account, autoAnswer, isCodecsMismatched,
           isAudioCodecsMismatched, isVideoCodecsMismatched, alertInfoHeader, answerMode,
           sipMessage, sessionDescription, resourcePriority, historyInfo, pCalledPartyIdAddress,
           pCalledPartyIdDisplayname, sessionId, referredByAddress, referredByDisplayname,
           diversionAddress, diversionDisplayname, diversionReason);
}

RECORD(ConversationEndedEvent) {
    FIELDS(conversationState, endReason, sipResponseCode, responseTimeMs, signallingEndEvent,
           signallingEndReason, signallingEndWarningCode, signallingEndWarning, callQualityReport,
           sessionId);
}

// The transfer target is found in the record only. In the log this event is just its type name, by
// way of CALL_EVENT_NAME.
RECORD(TransferRequestEvent) {
    FIELDS(transferTargetAddress, transferTargetDisplayName, transferTargetConversation);
}

RECORD(ConversationMediaChangedEvent) {
    FIELDS(localMediaInfo, remoteMediaInfo, localHold, remoteHold, assertedIdentity);
}

RECORD(ConversationSnapshot) {
    FIELDS(eventId, triggerEvent, snapshotTimestamp, handle, state, type, localAddress,
           localDisplayName, remoteAddress, remoteDisplayName, localMediaInfo, remoteMediaInfo,
           localHold, remoteHold, relatedConversation, replacedConversation, joinedConversation,
           account, sessionId, dialogId, isAutoAnswer, isCodecsMismatched, isAudioCodecsMismatched,
           isVideoCodecsMismatched, answerMode, alertInfoHeader);
    // Continues the same record: a block may hold several FIELDS lists, and a name belongs in just
    // one of them.
    FIELDS(isTransferInProgress, transferTargetAddress, transferTargetDisplayName,
           transferTargetConversation, endReason, sipResponseCode, responseTimeMs,
           terminationTimestamp, signallingEndEvent, signallingEndReason, signallingEndWarningCode,
           signallingEndWarning, callQualityReport, hasError, errorText, contactHeaderField,
           historyInfo, pCalledPartyIdAddress, pCalledPartyIdDisplayname, referredByAddress,
           referredByDisplayname, diversionAddress, diversionDisplayname, diversionReason,
           resourcePriority);
}

RECORD(SipConversationState) {
    FIELDS(account, conversation, conversationState, conversationType, localAddress,
           localDisplayName, remoteAddress, remoteDisplayName, remoteMediaInfo, localMediaInfo,
           localHold, remoteHold, endReason, statistics, jitterBufferStatistics, answerMode);
}

// ---- Events in the log: who, and what has become of it.

inline std::ostream& operator<<(std::ostream& out, const NewConversationEvent& event) {
    // conversationToReplace appears under the shorter label convToReplace, so a search of the log
    // for the member's name finds nothing.
    return out << "localAddress: " << event.localAddress
               << ", localDisplayName: " << event.localDisplayName
               << ", remoteAddress: " << event.remoteAddress
               << ", remoteDisplayName: " << event.remoteDisplayName
               << ", type: " << event.conversationType
               << ", convToReplace: " << event.conversationToReplace;
}
// This event has a log form but no RECORD block in this header, as is also the case for the
// transfer progress, transfer response and error events.
inline std::ostream& operator<<(std::ostream& out, const ConversationStateChangedEvent& event) {
    return out << "conversationState: " << event.conversationState
               << ", contactHeaderField: " << event.contactHeaderField
               << ", remoteAddress: " << event.remoteAddress
               << ", remoteDisplayName: " << event.remoteDisplayName
               << ", alertInfoHeader: " << event.alertInfoHeader;
}
// Three of the ten recorded fields are shown: our end reason, the SIP response code and the
// signalled reason, which together tell how the call ended.
inline std::ostream& operator<<(std::ostream& out, const ConversationEndedEvent& event) {
    return out << "endReason: " << event.endReason << ", sipResponseCode: " << event.sipResponseCode
               << ", signallingEndReason: " << event.signallingEndReason;
}
// Shows the hold state of both sides and nothing else; changed media or a new asserted identity
// leave no trace in this line.
inline std::ostream& operator<<(std::ostream& out, const ConversationMediaChangedEvent& event) {
    return out << "localHold: " << event.localHold << ", remoteHold: " << event.remoteHold;
}
inline std::ostream& operator<<(std::ostream& out, const TransferProgressEvent& event) {
    return out << "progressEventType: " << event.progressEventType
               << ", sipResponseCode: " << event.sipResponseCode;
}
inline std::ostream& operator<<(std::ostream& out, const TransferResponseEvent& event) {
    return out << "sipResponseCode: " << event.sipResponseCode
               << ", warningHeader: " << event.warningHeader;
}
// The text stands alone, without a label, unlike the other events printed by value.
inline std::ostream& operator<<(std::ostream& out, const ErrorEvent& event) {
    return out << event.errorText;
}

// For events whose content stays out of the log. The parameter has no name because nothing is read
// from it, and #Event turns the type into its text, so a RedirectRequestEvent prints as
// "RedirectRequestEvent". To show fields of such an event, take it off the list first: a second
// operator for the same type would be a redefinition.
#define CALL_EVENT_NAME(Event)                                         \
    inline std::ostream& operator<<(std::ostream& out, const Event&) { \
        return out << #Event;                                          \
    }
CALL_EVENT_NAME(TransferRequestEvent)
CALL_EVENT_NAME(RedirectRequestEvent)
CALL_EVENT_NAME(BroadsoftTalkEvent)
CALL_EVENT_NAME(BroadsoftHoldEvent)
CALL_EVENT_NAME(ConversationMediaChangeRequestEvent)
CALL_EVENT_NAME(ConversationStatisticsUpdatedEvent)
CALL_EVENT_NAME(ConversationAudioDeviceLevelChangeEvent)
CALL_EVENT_NAME(ConversationInitiatedEvent)
CALL_EVENT_NAME(SdpOfferAnswerEvent)
CALL_EVENT_NAME(LocalSdpOfferEvent)
CALL_EVENT_NAME(LocalSdpAnswerEvent)
#undef CALL_EVENT_NAME

// ---- Which operation of a handler hears which event.

template <typename Event>
struct Hearing;
// The primary template is declared but never defined, so using Hearing with an unlisted event
// fails to compile instead of losing the event at run time. The two strings join into one literal:
// for ErrorEvent, kName is "SipConversationHandler::onError". kMember is deduced with auto, so the
// operation must not be overloaded, or its address would be ambiguous.
#define HEARD_BY(Event, Handler, operation)                            \
    template <>                                                        \
    struct Hearing<Event> {                                            \
        static constexpr const char* kName = #Handler "::" #operation; \
        static constexpr auto kMember = &Handler::operation;           \
    };
// One line for each event type, since a second one would specialise the same template twice. The
// last four name SipConversationHandlerInternal, so kMember is looked up in that class and kName
// tells the two interfaces apart.
HEARD_BY(NewConversationEvent, SipConversationHandler, onNewConversation)
HEARD_BY(ConversationEndedEvent, SipConversationHandler, onConversationEnded)
HEARD_BY(TransferRequestEvent, SipConversationHandler, onIncomingTransferRequest)
HEARD_BY(RedirectRequestEvent, SipConversationHandler, onIncomingRedirectRequest)
HEARD_BY(BroadsoftTalkEvent, SipConversationHandler, onIncomingBroadsoftTalkRequest)
HEARD_BY(BroadsoftHoldEvent, SipConversationHandler, onIncomingBroadsoftHoldRequest)
HEARD_BY(TransferProgressEvent, SipConversationHandler, onTransferProgress)
HEARD_BY(TransferResponseEvent, SipConversationHandler, onTransferResponse)
HEARD_BY(ConversationStateChangedEvent, SipConversationHandler, onConversationStateChanged)
HEARD_BY(ConversationMediaChangeRequestEvent, SipConversationHandler,
         onConversationMediaChangeRequest)
HEARD_BY(ConversationMediaChangedEvent, SipConversationHandler, onConversationMediaChanged)
HEARD_BY(ConversationStatisticsUpdatedEvent, SipConversationHandler,
         onConversationStatisticsUpdated)
HEARD_BY(ConversationAudioDeviceLevelChangeEvent, SipConversationHandler, onAudioDeviceLevelChange)
HEARD_BY(ErrorEvent, SipConversationHandler, onError)
HEARD_BY(ConversationInitiatedEvent, SipConversationHandlerInternal, onConversationInitiated)
HEARD_BY(SdpOfferAnswerEvent, SipConversationHandlerInternal, onSdpOfferAnswer)
HEARD_BY(LocalSdpOfferEvent, SipConversationHandlerInternal, onLocalSdpOffer)
HEARD_BY(LocalSdpAnswerEvent, SipConversationHandlerInternal, onLocalSdpAnswer)
#undef HEARD_BY

}  // namespace SipConversation
}  // namespace Orvane
