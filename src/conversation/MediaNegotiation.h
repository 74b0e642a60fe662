#pragma once

#include <optional>

#include "CodecReservation.h"
#include "ConversationEvents.h"
#include "LegStreams.h"
#include "MediaProposal.h"
#include "sip/message/SdpContents.h"

namespace recon {

class RemoteParticipant;

/// What one leg and its peer agree on about media. One offer is on its way at a time, from either
/// side, and the streams follow.
///
/// Hold, other directions, encryption and addresses are all the same here: terms that we want. When
/// the peer was told others last, an offer goes out as soon as the leg is free.
class MediaNegotiation {
public:
    enum class State {
        Idle,
        AppOffers,    ///< the application writes our offer
        OfferWaits,   ///< for the addresses of our media
        Offered,      ///< the peer's answer is missing
        Asked,        ///< nobody has decided about the peer's offer
        AppAnswers,   ///< the application writes our answer
        AnswerWaits,  ///< for the addresses, or for a path by ICE
    };
    /// What leaves together with our description.
    enum class With { Nothing, Ringing, Acceptance };

    explicit MediaNegotiation(RemoteParticipant& leg) : mLeg(leg), mStreams(leg) {}

    State state() const noexcept { return mState; }
    const CallMediaSettings& settings() const noexcept { return mSettings; }
    /// For what we offer and answer from now on.
    void setSettings(const CallMediaSettings& settings);

    // ---- The INVITE of an outgoing call

    /// The offer; nothing when the application writes it, which is `useOffer`.
    std::optional<resip::SdpContents> makeInvitation();
    /// The same with the addresses, which are there now. It goes out.
    const MediaProposal& completeInvitation();
    /// The INVITE went to another place as well.
    void share(const MediaProposal& proposal);

    // ---- In a call

    /// The peer has been told what we want, and the streams do it.
    bool isSettled() const;
    /// Sees to that. For a leg that is free.
    void settle();
    /// The peer has to hear of us anew.
    void renew();
    /// The application wants an offer of its settings.
    void request();
    /// The network has changed: our addresses are others, and so are the streams.
    void renewMedia();
    /// Nobody listens any more where the peer was heard: if he cannot be told either, he has gone.
    void doubtPeer() { mReach = Reach::Lost; }
    /// What the peer has refused is worth another offer.
    void forgetRefusal() { mKeptBack.reset(); }
    /// The terms of this moment are not worth an offer of their own.
    void keepBack();
    void offer(With with);
    bool wasOffered() const noexcept { return mPeerOffer != nullptr; }
    /// Answers what the peer has offered, or refuses it with 488.
    void answer(With with);
    /// The peer offers what was agreed on: there is nothing that the application has to decide.
    void answerAgain(const resip::SdpContents& offer);
    /// The answer that waits takes the acceptance along. False when there is none.
    bool acceptLater();
    /// The peer's offer has been refused.
    void drop();
    bool isAgreed() const noexcept { return mState == State::Idle && mRemote; }
    /// The peer's description in force; null before the first.
    const resip::SdpContents* remote() const noexcept { return mRemote.get(); }

    // These throw when the application was not asked for one.
    void useOffer(const resip::SdpContents& offer);
    void useAnswer(const resip::SdpContents& answer);

    /// The peer hears nothing any more, whatever was agreed.
    void silence();
    /// Nor do we hear it.
    void stop() { mStreams.stop(); }
    /// The addresses are there, or a path.
    void onMediaReady();
    /// The streams do what this leg has agreed on, after another leg had them.
    void takeStreams(const resip::SipMessage* message) { follow(message); }

    // ---- What the peer says

    /// False for a repetition of what it said last.
    bool onOffer(const resip::SdpContents& offer);
    void onAnswer(const resip::SdpContents& answer, const resip::SipMessage& message);
    /// What it will probably answer.
    void onEarlyAnswer(const resip::SdpContents& answer, const resip::SipMessage& message);
    /// Of all places that rang, this one has the call, and the streams.
    void onChosen();
    void onRefused(const resip::SipMessage* message);
    /// It wants an offer inside the call: of all that we want, also of what it did without.
    void onOfferRequired();
    /// It no longer waits for what we would offer or answer.
    void onWithdrawn();
    /// Its media have moved, though nobody has offered anything.
    void onMoved(const resip::SdpContents& description, const resip::SipMessage& message);

private:
    using Sdp = std::shared_ptr<const resip::SdpContents>;
    /// Whether the peer knows where our media are.
    enum class Reach {
        Known,
        Moved,  ///< he has not agreed to it yet
        Lost,   ///< nor does anybody listen where he knows us
    };

    /// Writes down what cannot be done as the application wants it.
    void logDoubts(const char* medium, SecureMediaMode mode, bool lacksSuites) const;
    MediaTerms terms() const;
    /// For an application that writes the descriptions: with what a hold makes of the directions.
    CallMediaSettings toldSettings() const;
    void waitForApp(State state);
    void propose(const MediaTerms& terms);
    bool wantsOffer() const;
    bool isBehind() const;
    /// The peer has not agreed yet that we take the call back.
    bool isHeldForNothing() const;
    /// He has not agreed to the hold, or was never told.
    bool isHeldUnawares() const;
    /// The peer has refused a hold, its end, or our new address, which may be a matter of the
    /// moment: nobody hears the other until it agrees.
    bool isSilentUntilAgreed(const resip::SipMessage& refusal) const;
    /// The peer does not take what we still want. `refusal` null: our offer has met another one, or
    /// a refresh of the session, and nobody has decided. False when the call ends.
    bool heedRefusal(const resip::SipMessage* refusal);
    /// Offers it once more after a while. False when there is no sense in it, or no longer.
    bool tryAgainLater(const resip::SipMessage* refusal);
    /// A medium that cannot be opened is left out of the terms.
    void openMedium(MediaType type, MediaTerms& terms);
    /// The same for those that an answer accepts. False when it has to be written anew.
    bool openMedia(const resip::SdpContents& answer, MediaTerms& terms);
    void announceStream(MediaType type);
    void announceStreams();
    /// To where the peer still knows us, who refuses our new addresses.
    bool takeBackMedia();
    resip::SdpContents makeOffer();
    std::optional<resip::SdpContents> makeAnswer();
    void take(resip::SdpContents answer);
    void sendOffer();
    void sendAnswer();
    void writeAddresses();
    /// Our offer is out: what the peer sends may come before its answer.
    void listen();
    /// Our latest description, and the peer's that belongs to it.
    void putInForce(Sdp remote, bool weOffered);
    void setRemote(Sdp description);
    /// We want a medium that is not in use.
    bool lacksMedia() const;
    /// A peer that does without pictures is not offered them again by each hold. The application
    /// may, and he may ask.
    void doWithoutRefusedPictures();
    /// What is in force.
    LegStreams::Agreement agreement() const;
    /// Brings the streams in line with the two descriptions. False when that ends the call.
    bool follow(const resip::SipMessage* message);

    RemoteParticipant& mLeg;
    State mState = State::Idle;
    With mWith = With::Nothing;
    CallMediaSettings mSettings;
    CodecReservation mCodecs;

    MediaProposal mProposed;           ///< our latest description; in force once it is agreed
    Sdp mPeerOffer;                    ///< until it is answered or refused
    std::vector<MediaType> mNeedPath;  ///< for these it names a path: its answer waits for ICE

    Sdp mLocal, mRemote;      ///< in force
    bool mWeOffered = false;  ///< they came from an offer of ours
    Reach mReach = Reach::Known;
    bool mIsRequested = false;        ///< by the application, and the peer has not decided yet
    bool mIsWithoutPictures = false;  ///< the peer, until somebody wants them anew
    /// What streams and application know. None: the streams are paused, whatever was agreed.
    std::optional<bool> mKnownHold;
    ToldTerms mTold;                      ///< by the latest description that the peer has taken
    std::optional<MediaTerms> mKeptBack;  ///< refused, or not worth an offer
    unsigned mTries = 0;                  ///< since the peer's last answer
    LegStreams mStreams;
};

}  // namespace recon
