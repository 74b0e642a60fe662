#pragma once

#include <memory>
#include <optional>

#include "CallStatistics.h"
#include "CallStreams.h"
#include "CallVideo.h"
#include "RemoteParty.h"
#include "SipCallCreationInfo.h"
#include "SipConversationHandlerInternal.h"
#include "conversation/ConversationEvents.h"

namespace Orvane {
namespace SipConversation {

class ReconConversationManagerImpl;

/// One SipConversationHandle, from its first wish to its end.
///
/// A call has legs: participants of the conversation manager that stand for it, or may come to. It
/// goes on while there is one. Forks, redirected calls and second attempts are further legs, never
/// further calls, and what the application has attached follows the current one.
///
/// On the phone's worker. The bridge holds it until it has ended; a running callback keeps its own
/// pointer, since whoever hears of a call may end it.
class SipCall final : public std::enable_shared_from_this<SipCall> {
public:
    using SipMessage = resip::SipMessage;
    using TerminatedReason = recon::ConversationEvents::TerminatedReason;

    enum class State {
        Created,
        Requested,  ///< a peer wants us to make this call
        Calling,
        Offered,  ///< somebody calls
        Ringing,
        Early,
        Connected,
        Over,  ///< for all but the application, whose sound is still in use
        Ended,
    };
    enum class LegPurpose { First, Fork, Redirect, Retry };
    struct Leg {
        recon::ParticipantHandle participant = 0;
        recon::ConversationHandle conversation = 0;
        LegPurpose purpose = LegPurpose::First;
    };

    /// Created or Requested.
    SipCall(ReconConversationManagerImpl& bridge, SipConversationHandle handle, State state);

    SipConversationHandle handle() const noexcept { return mHandle; }
    State state() const noexcept { return mState; }
    /// It counts as one of the account's.
    bool isLive() const noexcept { return mState >= State::Calling && mState < State::Ended; }
    ConversationState reportedState() const;
    bool isOnHold() const noexcept { return mIsOnHold; }
    ReconConversationManagerImpl& bridge() const noexcept { return mBridge; }
    CallStreams& streams() noexcept { return mStreams; }
    CallVideo& video() noexcept { return mVideo; }

    SipCallCreationInfo wishes;

    // ---- What the application wants. What cannot be done is an error event.

    void addTarget(const orv::string& typed);
    void start();
    /// Calls `code`, whose service joins this call with the peer of `original`, which then ends.
    void startHandover(SipCall& original, const orv::string& code);
    void ring();
    void accept();
    /// 0: busy, or not acceptable.
    void reject(unsigned statusCode);
    void redirect(const orv::string& target, const orv::string& reason);
    void hold(bool on);
    void sendMediaChangeRequest();
    void end();

    void transfer(const orv::string& target);
    void transfer(SipCall& target, bool endOnSuccess);
    void acceptTransferRequest();
    void rejectTransferRequest();

    void sendDigit(unsigned tone, bool playLocally);
    void playSound(const orv::string& resource, bool repeat);
    void sendInfo(const resip::Contents& body);
    void provideOffer(const SessionDescription& offer);
    void provideAnswer(const SessionDescription& answer);
    /// Without `force` once in three seconds.
    void refreshStatistics(const CallStatistics::Choice& choice, bool force);

    // ---- What becomes of it. Each may end the call.

    void onOffered(recon::ParticipantHandle participant, const SipMessage& invite,
                   NewConversationEvent event);
    /// The peer of `asking` has sent this REFER.
    void onRequested(recon::ParticipantHandle participant, const SipMessage& refer,
                     const SipCall& asking);
    void onTransferRequested(const std::shared_ptr<SipCall>& request);
    void onForked(recon::ParticipantHandle participant, recon::ConversationHandle conversation);
    void onRedirected(const SipMessage& response);
    void onMovedOn(const resip::NameAddr& target) { mRemote.setAddress(target); }
    void onRedirectAnswered(recon::ParticipantHandle participant);
    void onAlerting(recon::ParticipantHandle participant, const SipMessage& response);
    void onEarlyMedia(recon::ParticipantHandle participant, const SipMessage& response);
    void onConnected(recon::ParticipantHandle participant, const SipMessage& message);
    /// `message` null: none ended the leg.
    void onLegEnded(recon::ParticipantHandle participant, TerminatedReason reason,
                    const SipMessage* message);

    void onRefreshed(const SipMessage& request);
    void onMediaOffered(const recon::CallMediaSettings& offered, const SipMessage& message);
    void onMediaChanged(const recon::NegotiatedMedium& audio, const recon::NegotiatedMedium& video,
                        const SipMessage* message);
    void onRelayLost();
    void onMediaLost();
    void onHeldUnawares();
    void onOutOfReach(recon::MediaType type);
    void onUnsuited();
    void onStreamCreated(const std::shared_ptr<recon::RtpStream>& stream);
    /// The phone is in another network now, or its server knows it under another address.
    void move();
    /// The network has changed, but not the phone's address: the peer may be in reach again.
    void findMedia();
    /// The phone was out of reach: that the caller has given up, or was answered elsewhere, may
    /// have been said in vain.
    void ringOnBriefly();

    void onTransferProgress(const TransferProgressEvent& progress);
    /// `answeredInvite`: the caller was sent to somebody else before anybody answered.
    void onTransferred(const TransferProgressEvent& progress, bool answeredInvite);
    void onInfo(recon::ParticipantHandle participant, const SipMessage& info);
    void onInfoAnswered(bool isRefused);

    /// The application hears now of a call that is over, and may delete its sound.
    void tellEndNow();

    /// The first message of the call is about to leave.
    void completeInvite(SipMessage& invite);

private:
    /// The only writer of the state, apart from Over. Counts, and tells the application.
    template <typename Event>
    void enter(State next, const Event& event);
    void fireError(const std::string& text);
    void fireInitiated(ConversationType type);

    std::optional<resip::NameAddr> readTarget(const orv::string& typed) const;
    /// Nothing, and an error event, when it is malformed.
    std::optional<resip::SdpContents> readSdp(const SessionDescription& description);
    void addLeg(const Leg& leg);
    Leg* findLeg(recon::ParticipantHandle participant);
    /// Who waits for an answer to the media that he offers; 0: nobody. Of several places that ring
    /// it can be any.
    recon::ParticipantHandle findAsking() const;
    /// Somebody calls, and nobody has answered.
    bool isUnanswered() const;
    /// Two people may call each other at the same moment, or one twice, and answer all of it.
    void findTwins();
    void followStreams();
    /// Another call has been taken in place of this one.
    bool isReplaced() const;
    /// Who is called before the account has registered, or a VPN is back, may have been told an
    /// address out of his reach. True if so: `move` tells him the right one.
    bool correctAddress();
    void call(LegPurpose purpose);
    /// The wishes. Where they leave the protection of the media open, it is that of the call.
    SipCallCreationInfo wanted() const;
    recon::CallMediaSettings mediaSettings() const;
    /// From now on the media are protected as the peer wants it.
    void takeProtection();
    bool shouldRetryInClear(const SipMessage* message) const;
    /// Some peers answer, and take none of the encrypted media.
    void offerInClearIfRefused();
    NewConversationEvent describeOutgoing() const;
    /// Fills in whom the call reaches, as far as this message can be believed.
    void nameRemote(ConversationStateChangedEvent& event, const SipMessage& message);
    void finish(ConversationEndedEvent event);
    /// As soon as the application may delete its sound.
    void tellEnd();
    /// Tells that somebody else is at the other end.
    void fireRemoteChanged();
    /// An INFO that stands for a button of the user's other device.
    void onButton(recon::ParticipantHandle participant, const SipMessage& info);
    /// An INFO that tells who is on the line now.
    void onRemoteNamed(const SipMessage& info);
    /// For the library's own modules.
    void reportFinalStatistics();
    void logCryptoSuites(const char* operation) const;

    ReconConversationManagerImpl& mBridge;
    const SipConversationHandle mHandle;
    State mState;
    bool mIsIncoming = false;
    std::vector<Leg> mLegs;
    /// The one that the application deals with. Without a conversation the call is neither made nor
    /// taken.
    Leg mCurrent;
    std::optional<resip::NameAddr> mTarget;  ///< whom an outgoing call goes to
    RemoteParty mRemote;                     ///< with whom it has ended up
    AnswerModeSettings mAnswerMode;
    orv::vector<MediaInfo> mRemoteMedia;
    std::optional<MediaEncryptionOptions> mProtection;  ///< once a peer has been answered
    resip::Data mCallId;
    SipConversationHandle mReplaces = 0;  ///< the call whose place this one takes
    int mTwins = 0;  ///< shared with other calls to the same phone: see RtpStreamImpl
    bool mIsOnHold = false;
    bool mMovesWhenConnected = false;
    bool mHasLostMedia = false;
    bool mHasNoMedia = false;  ///< the peer takes none of them
    bool mEndsOnTransferSuccess = true;

    ConversationEndedEvent mEnd;  ///< of a call that is over
    std::optional<ConversationStateChangedEvent> mLastRinging;
    std::weak_ptr<SipCall> mTransferRequest;
    std::weak_ptr<SipCall> mHandedOver;  ///< the call that ends when this one is there
    std::vector<bool> mOpenInfos;  ///< not answered yet, the oldest first: whether it is a digit
    bool mRefusesDigitsByInfo = false;

    CallStreams mStreams;
    CallVideo mVideo;
    CallStatistics mStatistics;
};

}  // namespace SipConversation
}  // namespace Orvane
