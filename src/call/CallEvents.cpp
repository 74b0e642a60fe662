#include "CallEvents.h"

#include <limits>

#include "MediaConversion.h"
#include "sip/message/SdpContents.h"
#include "sip/message/SipFragContents.h"
#include "sip/message/SipHelpers.h"

namespace Orvane {
namespace SipConversation {
namespace {

using Handler = resip::InviteSessionHandler;
using resip::SipMessage;

constexpr resip::ExtensionHeader kResourcePriority{"Resource-Priority"};
constexpr int kAnsweredElsewhere = 200;  // RFC 3326: the cause of a CANCEL

ConversationEndReason endReasonFor(Handler::TerminatedReason reason, const SipMessage* message) {
    switch (reason) {
        case Handler::LocalBye:
        case Handler::LocalCancel:
            return ConversationEndReason_UserTerminatedLocally;
        case Handler::RemoteBye:
        case Handler::RemoteCancel:
            return ConversationEndReason_UserTerminatedRemotely;
        case Handler::Rejected:
            if (!message) return ConversationEndReason_UserTerminatedLocally;
            break;
        case Handler::Error:
            break;
        default:
            return ConversationEndReason_Unknown;
    }
    const int code =
        message && message->isResponse() ? message->header(resip::h_StatusLine).statusCode() : 0;
    return code >= 400 && code < 500 ? ConversationEndReason_ServerRejected
                                     : ConversationEndReason_ServerError;
}

bool wasAnsweredElsewhere(const SipMessage& message) {
    if (!message.isRequest() || message.method() != resip::CANCEL) return false;
    if (!message.isWellFormed(resip::h_Reasons)) return false;
    for (const auto& reason : message.header(resip::h_Reasons)) {
        if (reason == "SIP" && reason.param("cause").toInt() == kAnsweredElsewhere) return true;
    }
    return false;
}

}  // namespace

orv::string readableAddress(const resip::NameAddr& address) {
    return resip::Data(address.uri().text()).percentDecoded();
}

AnswerModeSettings answerModeOf(const SipMessage& invite) {
    AnswerModeSettings settings;
    const auto wanted = SipHelpers::getAnswerMode(invite);
    if (wanted.value.empty()) return settings;
    settings.mode = wanted.isAuto ? AnswerMode_Auto : AnswerMode_Manual;
    settings.privileged = wanted.isPrivileged;
    settings.required = wanted.isRequired;
    return settings;
}

SessionDescription describeSdp(const resip::SdpContents& sdp, SessionDescriptionType type) {
    SessionDescription description;
    description.sdpString = sdp.bodyData();
    constexpr std::size_t kLongest = std::numeric_limits<unsigned short>::max();
    description.sdpLen =
        static_cast<unsigned short>(std::min<std::size_t>(description.sdpString.size(), kLongest));
    description.sdpType = type;
    return description;
}

NewConversationEvent describeIncomingCall(const SipMessage& invite, const recon::IncomingCall& call,
                                          const resip::NameAddr& remote) {
    NewConversationEvent event;
    event.conversationState = ConversationState_RemoteOriginated;
    const resip::NameAddr& local = invite.header(resip::h_To);
    event.localAddress = local.uri().text();
    event.localDisplayName = local.displayName();
    event.remoteAddress = readableAddress(remote);
    event.remoteDisplayName = remote.displayName();
    event.autoAnswer = call.autoAnswer;
    event.isCodecsMismatched = call.codecMismatch;
    event.isAudioCodecsMismatched = call.audioMismatch;
    event.isVideoCodecsMismatched = call.videoMismatch;
    event.answerMode = answerModeOf(invite);
    event.alertInfoHeader = SipHelpers::getFirstAlertInfoOrCallInfo(invite);
    event.sipMessage = invite.toWire();
    for (const resip::Data& priority : invite.header(kResourcePriority)) {
        event.resourcePriority.push_back(priority);
    }
    SipHelpers::populateHistoryInfos(invite, event.historyInfo);
    SipHelpers::populatePCalledPartyId(invite, event.pCalledPartyIdAddress,
                                       event.pCalledPartyIdDisplayname);
    SipHelpers::populateSessionId(invite, event.sessionId);
    SipHelpers::populateReferredBy(invite, event.referredByAddress, event.referredByDisplayname);
    SipHelpers::populateDiversion(invite, event.diversionAddress, event.diversionDisplayname,
                                  event.diversionReason);
    if (const auto* const offer = resip::SdpContents::find(invite.getContents())) {
        event.remoteMediaInfo = toMediaInfos(call.offered);
        event.sessionDescription = describeSdp(*offer, SessionDescriptionType_Offer);
    }
    return event;
}

ConversationStateChangedEvent describeState(ConversationState state, const SipMessage& message) {
    ConversationStateChangedEvent event;
    event.conversationState = state;
    event.dialogId = SipHelpers::getDialogId(message);
    event.alertInfoHeader = SipHelpers::getFirstAlertInfoOrCallInfo(message);
    SipHelpers::populateSessionId(message, event.sessionId);
    if (!message.isResponse()) return event;
    event.contactHeaderField = message.getRawHeader(resip::HeaderType::Contacts);
    event.responseCode = message.header(resip::h_StatusLine).statusCode();
    event.statusText = message.header(resip::h_StatusLine).reason();
    return event;
}

ConversationEndedEvent describeEnd(Handler::TerminatedReason reason, const SipMessage* message) {
    ConversationEndedEvent event;
    event.endReason = endReasonFor(reason, message);
    if (!message) return event;
    if (message->isResponse()) {
        const resip::StatusLine& line = message->header(resip::h_StatusLine);
        event.sipResponseCode = static_cast<unsigned>(line.statusCode());
        event.signallingEndEvent = line.reason();
        if (message->isWellFormed(resip::h_Warnings) &&
            !message->header(resip::h_Warnings).empty()) {
            const resip::Warning& warning = message->header(resip::h_Warnings).front();
            event.signallingEndWarningCode = static_cast<unsigned>(warning.code());
            event.signallingEndWarning = warning.phrase();
        }
    } else {
        event.signallingEndEvent = message->header(resip::h_RequestLine).methodText();
    }
    event.signallingEndReason = SipHelpers::getReason(*message);
    if (event.signallingEndReason.empty()) event.signallingEndReason = event.signallingEndEvent;
    if (wasAnsweredElsewhere(*message)) {
        event.endReason = ConversationEndReason_CallAnsweredElsewhere;
    }
    SipHelpers::populateSessionId(*message, event.sessionId);
    return event;
}

TransferProgressEvent describeProgress(unsigned statusCode) {
    TransferProgressEvent event;
    event.sipResponseCode = statusCode;
    if (statusCode == 0 || statusCode == 100) {
        event.progressEventType = TransferProgressEventType_Trying;
    } else if (statusCode < 200) {
        event.progressEventType = TransferProgressEventType_Ringing;
    } else if (statusCode < 300) {
        event.progressEventType = TransferProgressEventType_Connected;
    } else if (statusCode <= 302) {
        event.progressEventType = TransferProgressEventType_Redirected;
    } else {
        event.progressEventType = TransferProgressEventType_Failed;
    }
    return event;
}

TransferProgressEvent describeProgress(const SipMessage& message) {
    const SipMessage* told = &message;
    try {
        const auto* const fragment =
            dynamic_cast<const resip::SipFragContents*>(message.getContents());
        if (fragment) told = &fragment->message();
    } catch (const resip::ParseException&) {
    }
    const int code = told->isResponse() ? told->header(resip::h_StatusLine).statusCode() : 0;
    return describeProgress(static_cast<unsigned>(std::max(code, 0)));
}

}  // namespace SipConversation
}  // namespace Orvane
