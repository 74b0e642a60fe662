#pragma once

#include <memory>
#include <optional>

#include "CallMediaSettings.h"
#include "sip/dialog/InviteSession.h"

namespace recon {

class ConversationProfile;
class RtpStream;

/// What is said of an incoming call before anybody answers it.
struct IncomingCall {
    CallMediaSettings offered;  ///< without an offer: the defaults
    bool autoAnswer = false;    ///< the caller may ask the phone itself to answer, and does
    /// No offered line, or none of this kind, can be answered.
    bool codecMismatch = false, audioMismatch = false, videoMismatch = false;
};

/// What one medium of a call has come to.
struct NegotiatedMedium {
    MediaDirection local = MediaDirection::None;   ///< as it is now, seen from our side
    MediaDirection remote = MediaDirection::None;  ///< as the peer says it
    SecureMediaMode secureMode = SecureMediaMode::None;
    flowmanager::SrtpCryptoSuite cryptoSuite = flowmanager::InvalidCryptoSuite;  ///< SDES only
    std::vector<flowmanager::SrtpCryptoSuite> offeredSuites;
};

/// What happens to participants and conversations. Called on the worker, from the dialog layer's
/// callbacks and from posted commands; `createRemoteParticipant` and what ends a call may call it
/// before they return. Each of these may act on the call, and end it.
///
/// A message is good for the time of the call; null: there is none.
class ConversationEvents {
public:
    using SipMessage = resip::SipMessage;
    using TerminatedReason = resip::InviteSessionHandler::TerminatedReason;

    virtual ~ConversationEvents() = default;

    // ---- Incoming calls. One of these is the first word on each.

    virtual void onIncomingParticipant(ParticipantHandle participant, const SipMessage& invite,
                                       const IncomingCall& call) = 0;
    /// It wants to take the place of `replaced`, a call that is there.
    virtual void onIncomingTransferRequest(ParticipantHandle participant,
                                           ParticipantHandle replaced, const SipMessage& invite,
                                           const IncomingCall& call) = 0;
    /// It wants to join `joined`.
    virtual void onIncomingJoinRequest(ParticipantHandle participant, ParticipantHandle joined,
                                       const SipMessage& invite, const IncomingCall& call) = 0;

    // ---- Outgoing calls

    virtual void onNewOutgoingSession(ParticipantHandle, const SipMessage& /*response*/) {}
    /// Another place has answered an outgoing call. It is in a conversation of its own.
    virtual void onRelatedConversation(ConversationHandle conversation,
                                       ParticipantHandle participant,
                                       ConversationHandle originalConversation,
                                       ParticipantHandle originalParticipant) = 0;
    /// 3xx. The next target, if there is one, is called by itself.
    virtual void onParticipantRedirected(ParticipantHandle, const SipMessage& response) = 0;
    /// One of the targets that a 3xx has named is called.
    virtual void onParticipantMovesOn(ParticipantHandle, const resip::NameAddr& /*target*/) {}
    /// The next target has answered the call that was redirected. It may go on under the same
    /// handle.
    virtual void onNewRedirectedSession(ParticipantHandle participant, ParticipantHandle redirected,
                                        const SipMessage& response) = 0;
    virtual void onParticipantAlerting(ParticipantHandle, const SipMessage& response) = 0;
    virtual void onParticipantEarlyMedia(ParticipantHandle, const SipMessage& response) = 0;
    /// Another place than this one has taken the call.
    virtual void onParticipantUACConnected(ParticipantHandle) {}
    /// The INVITE is about to leave and may still be changed.
    virtual void onReadyToSendInvite(ParticipantHandle, SipMessage& /*invite*/) {}

    // ---- All calls

    virtual void onParticipantConnected(ParticipantHandle, const SipMessage& message) = 0;
    /// The call is over. Once, before `onParticipantDestroyed`. Not for a place that rang until
    /// another one took the call: that is only destroyed.
    virtual void onParticipantTerminated(ParticipantHandle, unsigned statusCode, TerminatedReason,
                                         const SipMessage* message) = 0;
    /// The last word, for every kind of participant.
    virtual void onParticipantDestroyed(ParticipantHandle) = 0;
    virtual void onConversationDestroyed(ConversationHandle) {}

    /// The peer goes on without offering other media: see InviteSessionHandler::onRefreshed.
    virtual void onParticipantRefreshed(ParticipantHandle, const SipMessage& /*request*/) {}
    virtual void onParticipantInfo(ParticipantHandle, const SipMessage& /*info*/) {}
    virtual void onParticipantInfoFailure(ParticipantHandle, const SipMessage& /*response*/) {}

    // ---- Transfers. The first three: of a call that we have asked to be moved.

    virtual void onParticipantRedirectProgress(ParticipantHandle, const SipMessage& /*notify*/) {}
    virtual void onParticipantRedirectSuccess(ParticipantHandle, const SipMessage* message) = 0;
    virtual void onParticipantRedirectFailure(ParticipantHandle, unsigned statusCode,
                                              const resip::Data& reason,
                                              const SipMessage* message) = 0;
    /// The peer of `asking` wants us to call somebody: `answerParticipant` does it,
    /// `rejectParticipant` refuses.
    virtual void onRequestOutgoingParticipant(ParticipantHandle participant,
                                              ParticipantHandle asking,
                                              const SipMessage& refer) = 0;
    /// The same from somebody outside of all calls.
    virtual void onOutOfDialogReferParticipant(ParticipantHandle, const SipMessage& /*refer*/) {}
    virtual bool isOutOfDialogReferAllowed() { return false; }

    // ---- Media

    virtual void onParticipantMediaStreamCreated(ParticipantHandle,
                                                 std::shared_ptr<RtpStream> stream) = 0;
    /// The peer offers other media: `answerParticipant` or `rejectParticipant` decides. `changed`:
    /// it is no repetition of its last description.
    virtual void onParticipantMediaChangeRequested(ParticipantHandle,
                                                   const CallMediaSettings& offered, bool changed,
                                                   const SipMessage& message) = 0;
    virtual void onParticipantMediaChanged(ParticipantHandle, const NegotiatedMedium& audio,
                                           const NegotiatedMedium& video,
                                           const SipMessage* message) = 0;

    /// The relay between both has forgotten them: `updateMediaConnection` finds another way.
    virtual void onParticipantRelayLost(ParticipantHandle) {}
    /// The phone's address is another one, and the peer refuses to send its media there: neither
    /// side hears the other.
    virtual void onParticipantMediaLost(ParticipantHandle) {}
    /// The peer is on hold and does not know it: he refuses, or nobody reaches him.
    virtual void onParticipantHeldUnawares(ParticipantHandle) {}
    /// This medium of the peer does not arrive: it has addresses of an IP version that this phone
    /// does not have, or there is no way between both.
    virtual void onParticipantOutOfReach(ParticipantHandle, MediaType) {}
    /// Nothing that the peer offers suits this side: we have refused it.
    virtual void onParticipantUnsuited(ParticipantHandle) {}

    /// True: the application writes the description itself, and hands it in later by
    /// `provideAppSpecifiedOffer` or `provideAppSpecifiedAnswer`.
    virtual bool onLocalSdpOffer(ParticipantHandle, const CallMediaSettings& /*local*/) {
        return false;
    }
    virtual bool onLocalSdpAnswer(ParticipantHandle, const resip::SdpContents& /*offer*/,
                                  const CallMediaSettings& /*local*/) {
        return false;
    }

    /// A call is about to come in on this profile. It is the account's own: for other settings of
    /// this call alone, put a changed copy in its place.
    virtual void updateConversationProfile(std::shared_ptr<ConversationProfile>&) {}
};

}  // namespace recon
