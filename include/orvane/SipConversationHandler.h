#pragma once

#include <orvane/DialogId.h>
#include <orvane/HistoryInfo.h>
#include <orvane/SipAccountHandler.h>
#include <orvane/SipConversationStatistics.h>

namespace Orvane {
namespace SipConversation {

using SipAccount::SipAccountHandle;

enum ConversationState : int {
    ConversationState_None = 0,
    ConversationState_LocalOriginated = 1000,
    ConversationState_RemoteOriginated = 1010,
    /// The caller's program may play a tone. After Early it should not while the network's sound
    /// goes on. Mobile networks often send none: `packetsReceived` of the call's statistics is 0
    /// then, and without a tone the caller hears nothing.
    ConversationState_RemoteRinging = 1020,
    ConversationState_LocalRinging = 1030,
    ConversationState_Connected = 1040,
    ConversationState_Early = 1050,  ///< not answered, but the network may be heard already
    ConversationState_Ended = 1060,
};

enum ConversationEndReason : int {
    ConversationEndReason_Unknown = 1100,
    ConversationEndReason_UserTerminatedLocally = 1110,
    ConversationEndReason_UserTerminatedRemotely = 1120,
    ConversationEndReason_ServerError = 1130,
    ConversationEndReason_ServerRejected = 1140,  ///< the status tells why: 486 busy, 404 unknown
    ConversationEndReason_Redirected = 1150,
    ConversationEndReason_CallAnsweredElsewhere = 1160,
};

enum ConversationType : int {
    ConversationType_Incoming = 1200,
    ConversationType_Outgoing = 1210,
    ConversationType_IncomingJoinRequest = 1220,
    /// A call that takes the place of another one, once you accept it.
    ConversationType_IncomingTransferRequest = 1230,
    ConversationType_OutgoingNetworkChangeHandover = 1240,
};

enum TransferProgressEventType : int {
    TransferProgressEventType_Trying = 1300,
    TransferProgressEventType_Ringing = 1310,
    TransferProgressEventType_Connected = 1320,
    TransferProgressEventType_Redirected = 1330,
    TransferProgressEventType_Failed = 1340,
};

enum ExtendedStateInfo : int {
    ExtendedStateInfo_None = 0,
    ExtendedStateInfo_Ringing = 1,
    ExtendedStateInfo_Forwarded = 2,
    ExtendedStateInfo_Queued = 3,
};

/// A call begins. An incoming one waits for `accept`, `reject` or `redirect`. A second one for the
/// same call: it goes on with somebody else.
struct NewConversationEvent {
    ConversationState conversationState = ConversationState_None;
    ConversationType conversationType = ConversationType_Incoming;
    orv::string localAddress;  ///< a SIP URI; "" for outgoing calls
    orv::string localDisplayName;
    orv::string remoteAddress;
    orv::string remoteDisplayName;
    orv::vector<MediaInfo> localMediaInfo;
    orv::vector<MediaInfo> remoteMediaInfo;  ///< what the caller offers, if he does
    SipConversationHandle relatedConversation = 0;
    SipConversationHandle conversationToReplace = 0;
    SipConversationHandle conversationToJoin = 0;
    SipAccountHandle account = 0;
    bool autoAnswer = false;          ///< the caller wants the phone itself to answer, and may
    bool isCodecsMismatched = false;  ///< nothing that he offers can be taken
    bool isAudioCodecsMismatched = false;
    bool isVideoCodecsMismatched = false;  ///< also when he offers no video
    orv::string alertInfoHeader;
    AnswerModeSettings answerMode;
    orv::string sipMessage;  ///< the whole INVITE
    SessionDescription sessionDescription;
    orv::vector<orv::string> resourcePriority;
    orv::vector<HistoryInfo> historyInfo;
    orv::string pCalledPartyIdAddress;
    orv::string pCalledPartyIdDisplayname;
    orv::string sessionId;
    orv::string referredByAddress;
    orv::string referredByDisplayname;
    orv::string diversionAddress;
    orv::string diversionDisplayname;
    orv::string diversionReason;
};

struct ConversationEndedEvent {
    ConversationState conversationState = ConversationState_Ended;
    ConversationEndReason endReason = ConversationEndReason_Unknown;
    unsigned int sipResponseCode = 0;  ///< 0: no response ended it
    unsigned int responseTimeMs = 0;   ///< until the peer said anything
    orv::string signallingEndEvent;    ///< "BYE", "CANCEL" or the phrase of the response
    orv::string signallingEndReason;   ///< the Reason header, if there is one: `Q.850;cause=16`
    unsigned int signallingEndWarningCode = 0;
    orv::string signallingEndWarning;
    orv::string callQualityReport;
    orv::string sessionId;

    virtual ~ConversationEndedEvent() = default;
};

/// The peer wants you to call somebody else: `acceptIncomingTransferRequest` or
/// `rejectIncomingTransferRequest`.
struct TransferRequestEvent {
    orv::string transferTargetAddress;
    orv::string transferTargetDisplayName;
    SipConversationHandle transferTargetConversation = 0;  ///< the call to come
};

/// The outgoing call goes on to somebody else.
struct RedirectRequestEvent {
    orv::string targetAddress;
    orv::string reason;
};

struct TargetChangeRequestEvent {
    orv::string targetAddress;
};
struct HangupRequestEvent {};
struct BroadsoftTalkEvent {};
struct BroadsoftHoldEvent {};

struct TransferProgressEvent {
    TransferProgressEventType progressEventType = TransferProgressEventType_Trying;
    unsigned int sipResponseCode = 0;  ///< what the target has answered the transferred one
};

struct TransferResponseEvent {
    unsigned int sipResponseCode = 0;  ///< from 300 on: the peer refuses to be transferred
    orv::string warningHeader;
};

struct ConversationStateChangeRequestEvent {};

/// Also when the state stays and somebody else is there, as after a transfer by the server.
struct ConversationStateChangedEvent {
    ConversationState conversationState = ConversationState_None;
    DialogId dialogId;
    orv::string contactHeaderField;
    orv::string remoteAddress;
    orv::string remoteDisplayName;
    orv::string alertInfoHeader;
    AnswerModeSettings answerMode;
    int responseCode = 0;
    orv::string statusText;
    ExtendedStateInfo extendedStateInfo = ExtendedStateInfo_None;
    orv::vector<HistoryInfo> historyInfo;
    orv::string sessionId;
    unsigned int responseTimeMs = 0;
};

/// The peer offers other media, also when it holds the call or takes it back: `accept` or `reject`,
/// within half a minute.
struct ConversationMediaChangeRequestEvent {
    orv::vector<MediaInfo> remoteMediaInfo;
};

/// What the call's media have come to. Empty lists: the peer takes none of the media that were
/// offered. He may want encryption: call again with `setBestEffortMediaEncryption`.
struct ConversationMediaChangedEvent {
    orv::vector<MediaInfo> localMediaInfo;
    orv::vector<MediaInfo> remoteMediaInfo;
    /// Our wish. What the peer has agreed to so far, the directions in `localMediaInfo` say; until
    /// he takes a call back he is not heard. If a server is in trouble he is asked again for a
    /// minute. `onError` tells when he has not heard of a hold by then, or refuses it.
    bool localHold = false;
    bool remoteHold = false;
    orv::string assertedIdentity;
};

struct ConversationStatisticsUpdatedEvent {
    ConversationStatistics conversationStatistics;
    JitterBufferStatistics jitterBufferStatistics;
};

/// 0 to 99 each, when they change.
struct ConversationAudioDeviceLevelChangeEvent {
    unsigned int inputDeviceLevel = 0;
    unsigned int outputDeviceLevel = 0;
};

struct ErrorEvent {
    orv::string errorText;
};

/// Hears of the calls of one account. What its operations return is ignored. Most applications
/// derive from SipConversationHandlerAdaptor.
///
/// Three events want an answer, and the other side waits for it: `onNewConversation` of an incoming
/// call, `onConversationMediaChangeRequest` and `onIncomingTransferRequest`.
class ORVANE_API SipConversationHandler {
public:
    virtual int onNewConversation(SipConversationHandle call, const NewConversationEvent&) = 0;
    /// Once for every call, and the last of its events.
    virtual int onConversationEnded(SipConversationHandle call, const ConversationEndedEvent&) = 0;
    virtual int onIncomingTransferRequest(SipConversationHandle call,
                                          const TransferRequestEvent&) = 0;
    virtual int onIncomingRedirectRequest(SipConversationHandle call,
                                          const RedirectRequestEvent&) = 0;
    virtual int onIncomingTargetChangeRequest(SipConversationHandle call,
                                              const TargetChangeRequestEvent&) = 0;
    virtual int onIncomingHangupRequest(SipConversationHandle call, const HangupRequestEvent&) = 0;
    // A button of the user's other device, by way of the account's server: take the call, hold it.
    virtual int onIncomingBroadsoftTalkRequest(SipConversationHandle call,
                                               const BroadsoftTalkEvent&) = 0;
    virtual int onIncomingBroadsoftHoldRequest(SipConversationHandle call,
                                               const BroadsoftHoldEvent&) = 0;
    virtual int onTransferProgress(SipConversationHandle call, const TransferProgressEvent&) = 0;
    virtual int onTransferResponse(SipConversationHandle call, const TransferResponseEvent&) = 0;
    virtual int onConversationStateChangeRequest(SipConversationHandle call,
                                                 const ConversationStateChangeRequestEvent&) = 0;
    virtual int onConversationStateChanged(SipConversationHandle call,
                                           const ConversationStateChangedEvent&) = 0;
    virtual int onConversationMediaChangeRequest(SipConversationHandle call,
                                                 const ConversationMediaChangeRequestEvent&) = 0;
    virtual int onConversationMediaChanged(SipConversationHandle call,
                                           const ConversationMediaChangedEvent&) = 0;
    virtual int onConversationStatisticsUpdated(SipConversationHandle call,
                                                const ConversationStatisticsUpdatedEvent&) = 0;
    virtual int onAudioDeviceLevelChange(SipConversationHandle call,
                                         const ConversationAudioDeviceLevelChangeEvent&) = 0;
    virtual int onError(SipConversationHandle call, const ErrorEvent&) = 0;
    virtual ~SipConversationHandler() = default;
};

/// Ignores everything, also what wants an answer: see SipConversationHandler. An application that
/// takes calls has at least
///
///     int onConversationMediaChangeRequest(SipConversationHandle call,
///                                          const ConversationMediaChangeRequestEvent&) override {
///         return calls->accept(call);  // the peer holds the call, or takes it back
///     }
class ORVANE_API SipConversationHandlerAdaptor : public SipConversationHandler {
public:
    int onNewConversation(SipConversationHandle, const NewConversationEvent&) override { return 0; }
    int onConversationEnded(SipConversationHandle, const ConversationEndedEvent&) override {
        return 0;
    }
    int onIncomingTransferRequest(SipConversationHandle, const TransferRequestEvent&) override {
        return 0;
    }
    int onIncomingRedirectRequest(SipConversationHandle, const RedirectRequestEvent&) override {
        return 0;
    }
    int onIncomingTargetChangeRequest(SipConversationHandle,
                                      const TargetChangeRequestEvent&) override {
        return 0;
    }
    int onIncomingHangupRequest(SipConversationHandle, const HangupRequestEvent&) override {
        return 0;
    }
    int onIncomingBroadsoftTalkRequest(SipConversationHandle, const BroadsoftTalkEvent&) override {
        return 0;
    }
    int onIncomingBroadsoftHoldRequest(SipConversationHandle, const BroadsoftHoldEvent&) override {
        return 0;
    }
    int onTransferProgress(SipConversationHandle, const TransferProgressEvent&) override {
        return 0;
    }
    int onTransferResponse(SipConversationHandle, const TransferResponseEvent&) override {
        return 0;
    }
    int onConversationStateChangeRequest(SipConversationHandle,
                                         const ConversationStateChangeRequestEvent&) override {
        return 0;
    }
    int onConversationStateChanged(SipConversationHandle,
                                   const ConversationStateChangedEvent&) override {
        return 0;
    }
    int onConversationMediaChangeRequest(SipConversationHandle,
                                         const ConversationMediaChangeRequestEvent&) override {
        return 0;
    }
    int onConversationMediaChanged(SipConversationHandle,
                                   const ConversationMediaChangedEvent&) override {
        return 0;
    }
    int onConversationStatisticsUpdated(SipConversationHandle,
                                        const ConversationStatisticsUpdatedEvent&) override {
        return 0;
    }
    int onAudioDeviceLevelChange(SipConversationHandle,
                                 const ConversationAudioDeviceLevelChangeEvent&) override {
        return 0;
    }
    int onError(SipConversationHandle, const ErrorEvent&) override { return 0; }
};

/// A SIP message of a call that is about to be sent.
struct ConversationAdornmentEvent {
    SipAccountHandle account = 0;
    unsigned int messageId = 0;  ///< for SipConversationManager::adornMessage
    orv::string target;          ///< of a request
    orv::string method;
    unsigned int responseCode = 0;  ///< of a response
    orv::string message;
    orv::vector<SipHeader> headers;
};

/// Adds headers to the messages of calls, with SipConversationManager::adornMessage. Called on the
/// phone's own thread, which waits: return soon.
class ORVANE_API SipConversationAdornmentHandler {
public:
    virtual int onAdornMessage(SipConversationHandle call, const ConversationAdornmentEvent&) = 0;
    virtual ~SipConversationAdornmentHandler() = default;
};

/// Sound that the application makes: 16-bit samples, 16000 a second, one channel. Called on a
/// thread of its own. It may wait for its next sound; the peer hears silence meanwhile.
class ORVANE_API PlaySoundStream {
public:
    virtual ~PlaySoundStream() = default;
    /// Fills in up to `size` bytes and returns how many; 0 or less: that was all.
    virtual int read(void* buffer, int size) = 0;
    /// Begins again. -1: it cannot.
    virtual int rewind() = 0;
};

}  // namespace SipConversation
}  // namespace Orvane
