#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "CallMedia.h"
#include "ConversationProfile.h"
#include "Invitation.h"
#include "MediaProposal.h"
#include "sip/dialog/AppDialogSet.h"
#include "sip/dialog/InviteSession.h"

namespace recon {

class ConversationManager;
class RemoteParticipant;

/// One attempt to call, with every place that rings for it; or one call that came in.
///
/// The places are its legs. They share the media, of which the set is the owner. The manager owns
/// the set until there is an INVITE, then the dialog layer does.
class RemoteParticipantDialogSet final : public resip::AppDialogSet, private CallMedia::Listener {
public:
    using TerminatedReason = resip::InviteSessionHandler::TerminatedReason;

    enum class State {
        Called,  ///< by somebody else
        New,
        Gated,  ///< the INVITE waits for the addresses of our media
        Calling,
        Redirected,  ///< until the next target answers
        Answered,
        Over,
    };

    /// For a call that comes in.
    explicit RemoteParticipantDialogSet(ConversationManager& manager);
    /// For one that goes out: its first leg has this handle.
    RemoteParticipantDialogSet(ConversationManager& manager, ParticipantHandle participant,
                               std::shared_ptr<ConversationProfile> profile, Invitation invitation);
    /// The manager has gone, and the dialog layer goes on alone.
    void abandon();
    ~RemoteParticipantDialogSet() override;

    State state() const noexcept { return mState; }
    const std::shared_ptr<ConversationProfile>& profile() const noexcept { return mProfile; }
    CallMedia& media() const noexcept { return *mMedia; }
    /// The leg that was there before any place has answered; null once there are others.
    RemoteParticipant* firstLeg() const noexcept { return mFirstLeg.get(); }
    /// Whether the account's own server asks for this itself. Nothing is its own in a call that
    /// somebody else has begun: he knows all that it takes to write in the server's name.
    bool isServersOwn(const resip::SipMessage& request) const;

    /// Our keys for these suites, made when they are first wanted.
    std::vector<flowmanager::SrtpKey> keys(MediaType type,
                                           const std::vector<flowmanager::SrtpCryptoSuite>& suites);
    void renewMedia(const CallMediaSettings& settings);
    bool takeBackMedia(const CallMediaSettings& settings);
    /// Gives everything back once no leg has the call any more. A peer that has gone may keep the
    /// rest.
    void closeMedia();
    void overrideLocalInterface(const resip::Data& address, const resip::Data& sessionAddress);
    /// Before the media are opened: chooses an own address that leads to those in the offer. False
    /// when there is none.
    bool reach(const resip::SdpContents& offer);
    /// Whoever was called by name is found when he answers. True when the media are open at an
    /// address that does not lead to him.
    bool isElsewhere(const resip::SdpContents& answer);
    void useProfile(std::shared_ptr<ConversationProfile> profile) { mProfile = std::move(profile); }

    /// Makes the offer and the INVITE, which goes out when the media know their addresses. When the
    /// application writes the offer, the next one does the rest.
    void invite();
    /// The dialog layer owns the set from now on; when it refuses the call, the set is gone.
    void invite(const resip::SdpContents& offer);
    /// Whether the peer does not hear who calls.
    bool isAnonymous() const noexcept { return mInvitation.options.anonymous; }
    /// Before `invite`.
    void setAnonymous(bool isAnonymous) { mInvitation.options.anonymous = isAnonymous; }
    /// Tells the one who asked for this call that it is not made.
    void refuseReferral(unsigned code);
    void onRedirectReceived(const resip::SipMessage& response);
    void onTryingNextTarget(const resip::NameAddr& target);
    /// The leg that a 3xx has ended, for the first news from the next target; else 0.
    ParticipantHandle takeRedirected();

    // ---- For its legs

    void addLeg(RemoteParticipant& leg) { mLegs.push_back(&leg); }
    void removeLeg(RemoteParticipant& leg) { std::erase(mLegs, &leg); }
    /// Another place has answered before this one.
    bool hasLost(const RemoteParticipant& leg) const {
        return mState == State::Answered && mChosen != &leg;
    }
    /// This place is out of the race, but the call goes on.
    void onForkLost(RemoteParticipant& leg);
    /// This place has answered. False when another one was faster.
    bool choose(RemoteParticipant& leg);
    /// The application knows which place has answered, and hears of the others.
    void dropOthers();
    /// Ends the call of this leg: for everybody, unless another place has answered.
    void hangUp(RemoteParticipant& leg, const resip::Data& reason);
    /// The call was given up before anybody answered: the news are for all legs.
    void onCancelled(unsigned statusCode, const resip::SipMessage* message);

    // ---- AppDialogSet
    std::unique_ptr<resip::AppDialog> createAppDialog(const resip::SipMessage& message) override;
    std::shared_ptr<resip::UserProfile> selectUASUserProfile(
        const resip::SipMessage& request) override;

private:
    void onReady() override;
    void onFailed(unsigned code) override;
    void onRelayLost() override;
    void onPath(bool controlling) override;
    /// Does `work` later, unless this set has gone by then.
    void post(std::function<void()> work, std::uint32_t delayMs);
    void tellOfPath();
    /// Tells when a medium stays silent for which ICE has found no way. Some peers answer no
    /// checks, and are heard. `wasSilent`: a moment ago.
    void listen(bool wasSilent);

    std::shared_ptr<resip::SipMessage> makeInvite(const resip::SdpContents& offer);
    void sendInvite();
    bool leadTo(const resip::GenericIPAddress& peer);
    std::unique_ptr<RemoteParticipant> createFork();
    void endEmptyConversations();

    ConversationManager* mManager;  ///< null once it has gone
    State mState = State::Called;
    bool mIsOfStranger = false;  ///< neither we nor the account's server began it
    Invitation mInvitation;
    std::shared_ptr<ConversationProfile> mProfile;
    std::optional<resip::GenericIPAddress> mDirectPeer;  ///< whom no server hides
    std::unique_ptr<CallMedia> mMedia;
    bool mListens = false;  ///< see `listen`
    /// Ours, for the whole call: many peers go on with the first, whatever a later offer names.
    std::vector<flowmanager::SrtpKey> mKeys[std::size(kMediaTypes)];

    std::shared_ptr<resip::SipMessage> mInvite;    ///< until it is sent
    std::unique_ptr<RemoteParticipant> mFirstLeg;  ///< until its place has answered
    std::vector<RemoteParticipant*> mLegs;         ///< all that live
    const RemoteParticipant* mChosen = nullptr;    ///< the one that has answered; it may have gone
    ParticipantHandle mRedirected = 0;             ///< the leg that a 3xx has ended
    MediaProposal mProposal;                       ///< what all places were offered
    /// Where the first leg was when the first place answered, and what was made for others. They
    /// end with the last place that lost.
    std::vector<ConversationHandle> mHomes, mRelated;
};

}  // namespace recon
