/*
 * Carries one call, with each place that rings for it, from the INVITE to hanging up, and keeps
 * what its legs share: profile, SRTP keys, media and offer. An outgoing set starts as New, waits
 * as Gated for the media's addresses, sends as Calling, and becomes Answered with the first leg
 * that `choose` accepts. The first dialog takes over the first leg; a further one gets a fork with
 * the same offer and, where needed, a conversation of its own. Media events come in through the
 * listener methods and go on to the legs, while delayed work passes through `post`, which drops it
 * once the set has gone.
 */
#include "RemoteParticipantDialogSet.h"

#include <algorithm>
#include <sstream>
#include <tuple>

#include "CallMediaFactory.h"
#include "Conversation.h"
#include "ConversationManager.h"
#include "RemoteParticipant.h"
#include "UserAgent.h"
#include "UserAgentLog.h"
#include "base/Random.h"
#include "base/WinCompat.h"
#include "media/transport/MediaStream.h"
#include "media/transport/StunTuple.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/dialog/Subscription.h"
#include "sip/message/Responses.h"
#include "sip/message/SdpContents.h"
#include "sip/message/SipFragContents.h"

namespace recon {

namespace {

// Our choice of a path stands before the peer has checked it. Some phones never answer an offer
// that tells of it sooner, and from then on nobody can hold the call or change it.
constexpr std::uint32_t kPeersChecksMs = 500;

// The peer may have lost his relay, too, and notice it later: so long is twice waited.
constexpr std::uint32_t kListenMs = 5000;

// The connection address comes first, then one address for each candidate. They are plain text
// here: the callers parse them and skip what is no address.
std::vector<resip::Data> addressesOf(const resip::SdpMedium& line) {
    std::vector<resip::Data> addresses;
    if (!line.connections().empty()) addresses.push_back(line.connections()[0].address);
    for (const resip::Data& candidate : line.getValues("candidate")) {
        std::istringstream words(candidate.toString());
        std::string word;
        // The words are foundation, component, transport, priority and address, so the fifth read
        // leaves the address in `word`. A shorter line leaves its last word there.
        for (int i = 0; i < 5; ++i) words >> word;  // RFC 8839 5.1: the fifth
        addresses.emplace_back(word);
    }
    return addresses;
}

/// An address at which the peer waits for media, when none of them can be reached from ours.
std::optional<resip::GenericIPAddress> findUnreachable(const resip::SdpContents& offer,
                                                       const resip::Data& own) {
    using reTurn::StunTuple;
    // When our own address does not parse, each line is skipped below and the result is empty, as
    // if nothing were out of reach.
    const auto ours = resip::GenericIPAddress::parse(own);
    std::optional<resip::GenericIPAddress> found;
    for (const resip::SdpMedium& line : offer.session().media()) {
        if (line.port == 0 || !ours) continue;
        for (const resip::Data& text : addressesOf(line)) {
            const auto address = resip::GenericIPAddress::parse(text);
            if (!address || address->isAnyAddress()) continue;
            // The families are compared in the form that `reachableForm` gives for our address,
            // not as the offer has them.
            const auto peer = reTurn::reachableForm(StunTuple(StunTuple::UDP, *address),
                                                    StunTuple(StunTuple::UDP, *ours));
            // One address of our family is enough for the whole offer. With an IPv6 address first
            // and an IPv4 one second, and ours IPv4, the second ends the search with an empty
            // result, although the first is already in `found`.
            if (peer.getAddress().isV4() == ours->isV4()) return std::nullopt;
            if (!found) found = address;
        }
    }
    return found;
}

/// Where the peer waits for media; none if he does not.
std::optional<resip::GenericIPAddress> findPeer(const resip::SdpContents& offer) {
    // Only the first connection address of a line counts here, not its candidates. Port 0 marks a
    // line that is not in use, and the any address a peer that wants no media now, so the search
    // goes on to the next line.
    for (const resip::SdpMedium& line : offer.session().media()) {
        if (line.port == 0 || line.connections().empty()) continue;
        const auto address = resip::GenericIPAddress::parse(line.connections()[0].address);
        if (address && !address->isAnyAddress()) return address;
    }
    return std::nullopt;
}

}  // namespace

// The state stays Called, its default, by which `createAppDialog` knows an incoming call. There is
// no profile until `selectUASUserProfile` has chosen one.
RemoteParticipantDialogSet::RemoteParticipantDialogSet(ConversationManager& manager)
    : AppDialogSet(manager.dum()),
      mManager(&manager),
      mMedia(manager.media().createCallMedia(*this)) {
    mManager->addCall(*this);
    LOG_AT(Info, kUserAgentLog, "RemoteParticipantDialogSet created.");
}

RemoteParticipantDialogSet::RemoteParticipantDialogSet(ConversationManager& manager,
                                                       ParticipantHandle participant,
                                                       std::shared_ptr<ConversationProfile> profile,
                                                       Invitation invitation)
    : AppDialogSet(manager.dum()),
      mManager(&manager),
      mState(State::New),
      mInvitation(std::move(invitation)),
      mProfile(std::move(profile)),
      mMedia(manager.media().createCallMedia(*this)) {
    mManager->addCall(*this);
    LOG_AT(Info, kUserAgentLog, "RemoteParticipantDialogSet created.");
    // Made last, because the leg gets a reference to this set, which must have its state, profile
    // and media by then.
    mFirstLeg = std::make_unique<RemoteParticipant>(manager, *this, participant);
}

RemoteParticipantDialogSet::~RemoteParticipantDialogSet() {
    // The leg refers to this set. Left to the members' own destruction it would go after `mLegs`,
    // which is declared later, and `removeLeg` would then work on a dead vector.
    mFirstLeg.reset();
    if (mManager) mManager->removeCall(*this);
    LOG_AT(Info, kUserAgentLog, "RemoteParticipantDialogSet destroyed.");
}

// Once `mManager` is null, `post`, `onRelayLost` and `createAppDialog` no longer turn to it.
// `mMedia` is null as well, so `media()` must not be used after this.
void RemoteParticipantDialogSet::abandon() {
    for (RemoteParticipant* leg : mLegs) leg->abandon();
    mMedia.reset();
    mManager = nullptr;
}

// ---- Media

std::vector<flowmanager::SrtpKey> RemoteParticipantDialogSet::keys(
    MediaType type, const std::vector<flowmanager::SrtpCryptoSuite>& suites) {
    // A key is made once for each suite and medium and then given out again. After a request for
    // suites A and B, one for B and C returns the old key of B and a new one for C, in the order
    // asked for.
    auto& known = mKeys[static_cast<std::size_t>(type)];
    std::vector<flowmanager::SrtpKey> wanted;
    for (const auto suite : suites) {
        // Such values name no suite, so the result may be shorter than `suites`.
        if (suite >= flowmanager::InvalidCryptoSuite) continue;
        auto key = std::find_if(known.begin(), known.end(),
                                [&](const auto& entry) { return entry.suite == suite; });
        if (key == known.end()) {
            const auto length =
                flowmanager::MediaStream::getSrtpCryptoPolicy(suite).cipherKeyLength;
            known.push_back({suite, resip::Random::getCryptoRandom(length)});
            // `push_back` may have moved the entries, so the iterator is taken anew.
            key = known.end() - 1;
        }
        wanted.push_back(*key);
    }
    return wanted;
}

void RemoteParticipantDialogSet::renewMedia(const CallMediaSettings& settings) {
    mMedia->renew(settings, *mProfile);
}

bool RemoteParticipantDialogSet::takeBackMedia(const CallMediaSettings& settings) {
    return mMedia->goBack(settings, *mProfile);
}

void RemoteParticipantDialogSet::closeMedia() {
    // Places that only rang stay for half a minute. The microphone must not be heard so long.
    const bool isOver = std::all_of(mLegs.begin(), mLegs.end(), [this](const auto* leg) {
        return hasLost(*leg) || leg->life() == RemoteParticipant::Life::Ended;
    });
    // With no legs left `all_of` is true as well, and the media are closed.
    if (!isOver) return;
    for (const MediaType type : kMediaTypes) mMedia->close(type);
}

void RemoteParticipantDialogSet::overrideLocalInterface(const resip::Data& address,
                                                        const resip::Data& sessionAddress) {
    LOG_AT(Debug, kUserAgentLog,
           "RemoteParticipant::updateLocalInterfaceOverride(): updating localInterface: "
               << address << " in profile: " << mProfile.get());
    // Others may hold the same profile through their shared pointer. A copy is changed instead, so
    // that they keep the old values.
    mProfile = std::make_shared<ConversationProfile>(*mProfile);
    mProfile->localInterfaceOverride = address;
    mProfile->sessionAddress = sessionAddress;
    // The address found for the peer belongs to the former interface. It is looked up again only
    // for a known direct peer, and stays empty if that fails.
    mProfile->addressToPeer.clear();
    if (mDirectPeer) leadTo(*mDirectPeer);
}

bool RemoteParticipantDialogSet::reach(const resip::SdpContents& offer) {
    // Media that are open keep their address, so there is nothing left to choose.
    if (mMedia->isOpen(MediaType::Audio) || mMedia->isOpen(MediaType::Video)) return true;
    if (mProfile->peersAreDirect) mDirectPeer = findPeer(offer);
    // A direct peer is always given an address that leads to him. For any other, the present
    // address stays unless none of those offered can be reached from it.
    const auto peer = mDirectPeer ? mDirectPeer : findUnreachable(offer, mProfile->mediaAddress());
    return !peer || leadTo(*peer);
}

bool RemoteParticipantDialogSet::isElsewhere(const resip::SdpContents& answer) {
    // The peer is looked up once: if `invite` or an earlier offer or answer has already set
    // `mDirectPeer`, the media were opened with him in mind.
    if (!mProfile->peersAreDirect || mDirectPeer) return false;
    mDirectPeer = findPeer(answer);
    // A copy, because `leadTo` replaces the profile. If the media are open at A and the way to the
    // peer starts at B, the result is true; if it starts at A too, or there is no way, it is
    // false.
    const resip::Data open = mProfile->mediaAddress();
    return mDirectPeer && leadTo(*mDirectPeer) && mProfile->mediaAddress() != open;
}

bool RemoteParticipantDialogSet::leadTo(const resip::GenericIPAddress& peer) {
    try {
        // This may throw, and comes before the profile is replaced, so a failure leaves the old
        // one in force.
        const auto own = resip::WinCompat::determineSourceInterface(peer);
        mProfile = std::make_shared<ConversationProfile>(*mProfile);
        mProfile->addressToPeer = own.addressText();
        return true;
    } catch (const resip::WinCompat::Exception& e) {
        LOG_AT(Warning, kUserAgentLog, "the peer's media are out of reach: " << e);
        return false;
    }
}

void RemoteParticipantDialogSet::onReady() {
    if (mState == State::Gated) return sendInvite();
    // The loop runs over a copy, as do the others that call into legs: `addLeg` or `removeLeg` on
    // the way would invalidate the iterators of `mLegs`.
    for (RemoteParticipant* leg : std::vector(mLegs)) leg->media().onMediaReady();
}

void RemoteParticipantDialogSet::onFailed(unsigned code) {
    LOG_AT(Info, kUserAgentLog, "processMediaStreamErrorEvent, error=" << code);
    const resip::Data reason = "media stream error: " + std::to_string(code);
    for (RemoteParticipant* leg : std::vector(mLegs)) leg->destroy(reason);
}

void RemoteParticipantDialogSet::onRelayLost() {
    if (!mManager) return;
    for (RemoteParticipant* leg : std::vector(mLegs)) {
        if (hasLost(*leg)) continue;
        leg->media().doubtPeer();
        mManager->onParticipantRelayLost(leg->handle());
    }
}

void RemoteParticipantDialogSet::onPath(bool controlling) {
    // `mListens` is true as long as a round of listening is pending. Several paths found in a row
    // thus share one round instead of starting one each.
    if (!std::exchange(mListens, true)) listen(false);
    // The side that controls ICE has made the choice and tells of it after a pause. The other side
    // has nothing to wait for, and its legs go on at once.
    if (controlling) return post([this] { tellOfPath(); }, kPeersChecksMs);
    for (RemoteParticipant* leg : std::vector(mLegs)) {
        if (!hasLost(*leg)) leg->media().onMediaReady();
    }
}

void RemoteParticipantDialogSet::post(std::function<void()> work, std::uint32_t delayMs) {
    if (!mManager) return;
    mManager->post(
        [set = getHandle(), work = std::move(work)] {
            if (set.isValid()) work();
        },
        delayMs);
}

void RemoteParticipantDialogSet::listen(bool wasSilent) {
    const auto hear = [=, this] {
        if (!mManager) return;
        // This rests on the order of the Silence values: the medium with the greatest one is
        // taken, and the first in `kMediaTypes` when they are equal.
        const auto* const type = std::max_element(
            std::begin(kMediaTypes), std::end(kMediaTypes),
            [this](MediaType a, MediaType b) { return mMedia->silence(a) < mMedia->silence(b); });
        const auto silence = mMedia->silence(*type);
        const auto leg = std::find_if(mLegs.begin(), mLegs.end(), [this](const auto* one) {
            return one->life() == RemoteParticipant::Life::Connected && !hasLost(*one);
        });
        const bool isSilent = silence == CallMedia::Silence::Unwanted && leg != mLegs.end();
        // Listening goes on until something is heard or two rounds in a row were silent. Silence
        // after 5 s gives `listen(true)`; silence again after 10 s stops it and tells the
        // application. A round without unwanted silence, or without a connected leg, starts the
        // count again. Once `mListens` is false, the next path may start anew.
        mListens = silence != CallMedia::Silence::None && !(isSilent && wasSilent);
        if (mListens) return listen(isSilent);
        if (isSilent) mManager->onParticipantOutOfReach((*leg)->handle(), *type);
    };
    post(hear, kListenMs);
}

void RemoteParticipantDialogSet::tellOfPath() {
    for (RemoteParticipant* leg : std::vector(mLegs)) {
        if (!hasLost(*leg)) leg->media().renew();
    }
}

// ---- The INVITE

void RemoteParticipantDialogSet::invite() {
    if (mProfile->peersAreDirect) {
        // Only a target written as an address is known this early. With a name `mDirectPeer` stays
        // empty, and `isElsewhere` finds the peer from his answer. Without a way to him the call
        // goes on with the profile as it is.
        mDirectPeer = resip::GenericIPAddress::parse(mInvitation.target.uri().host());
        if (mDirectPeer) leadTo(*mDirectPeer);
    }
    if (const auto offer = mFirstLeg->media().makeInvitation()) invite(*offer);
}

void RemoteParticipantDialogSet::invite(const resip::SdpContents& offer) {
    // The manager gives the set up only once, so a second call ends here.
    auto owner = mManager->takeUnsent(*this);
    if (!owner) return;
    std::ignore = owner.release();  // the dialog layer has it, also when it throws
    // Kept in a local variable first: after a refusal this set is deleted, and not even `mInvite`
    // may be touched.
    auto invite = makeInvite(offer);
    if (!invite) return;  // and this set with it
    mInvite = std::move(invite);
    mState = State::Gated;
    try {
        mInvitation.addHeaders(*mInvite, *mProfile);
    } catch (const resip::BaseException& e) {
        LOG_AT(Warning, kUserAgentLog, "the call cannot be made like this: " << e);
        return mFirstLeg->destroy({});
    }
    // Otherwise the INVITE waits in `mInvite` until `onReady` finds the state Gated.
    if (mMedia->isReady()) sendInvite();
}

/// Null when the dialog layer has refused the call and deleted this set: its leg has told the
/// application.
std::shared_ptr<resip::SipMessage> RemoteParticipantDialogSet::makeInvite(
    const resip::SdpContents& offer) {
    // A copy, because a refusal deletes this set, and `mInvitation` with it, while the call below
    // still uses its arguments. For the same reason the handler touches no member.
    const Invitation invitation = mInvitation;
    std::shared_ptr<resip::UserProfile> identity = mProfile;
    if (invitation.options.anonymous) identity = mProfile->anonymousProfile();
    try {
        if (!invitation.refer) {
            return mDum.makeInviteSession(invitation.target, identity, &offer, this);
        }
        return mDum.makeInviteSessionFromRefer(*invitation.refer, identity, invitation.progress,
                                               &offer, this);
    } catch (const resip::BaseException& e) {
        LOG_AT(Warning, kUserAgentLog,
               "CreateRemoteParticipantCmd: error creating UACOriginalRemoteParticipant. " << e);
        return nullptr;
    }
}

void RemoteParticipantDialogSet::sendInvite() {
    // Only now are the addresses known that the offer must name. The proposal is kept, since
    // `createFork` and `onForkLost` share it with later legs.
    mProposal = mFirstLeg->media().completeInvitation();
    mInvite->setContents(mProposal.description.get());
    // The application sees the message before it leaves and may hang up in here. `hangUp` then
    // sets Over and drops `mInvite`, which is why the state is looked at again.
    mManager->onReadyToSendInvite(mFirstLeg->handle(), *mInvite);
    if (mState != State::Gated) return;  // the application has thought better of it
    mState = State::Calling;
    mDum.send(std::exchange(mInvite, nullptr));
}

void RemoteParticipantDialogSet::refuseReferral(unsigned code) {
    mState = State::Over;
    // Taken out of the invitation, so that a second refusal finds no subscription and sends
    // nothing. The last notice carries the outcome as a status line: code 486 yields 486 with its
    // usual phrase.
    const auto progress = std::exchange(mInvitation.progress, {});
    if (!progress.isValid()) return;
    resip::SipFragContents outcome;
    auto& line = outcome.message().header(resip::h_StatusLine);
    line.setStatusCode(static_cast<int>(code));
    line.setReason(resip::reasonPhrase(static_cast<int>(code)));
    progress->end(resip::SubscriptionEnd::NoResource, &outcome);
}

void RemoteParticipantDialogSet::onRedirectReceived(const resip::SipMessage& response) {
    // Redirected is allowed too, because the next target may answer with a 3xx of its own.
    if (mState != State::Calling && mState != State::Redirected) return;
    mState = State::Redirected;
    mRedirected = mLegs.empty() ? 0 : mLegs.front()->handle();
    LOG_AT(Info, kUserAgentLog, "onRedirectReceived: handle=" << mRedirected << ", " << response);
    if (mRedirected) mManager->onParticipantRedirected(mRedirected, response);
}

void RemoteParticipantDialogSet::onTryingNextTarget(const resip::NameAddr& target) {
    if (!mManager) return;
    // The condition covers both tests. If leg 7 was redirected, the result is 7; without a
    // redirect it is the first leg; without either it is 0, and nobody is told.
    const ParticipantHandle leg =
        mRedirected || mLegs.empty() ? mRedirected : mLegs.front()->handle();
    if (leg) mManager->onParticipantMovesOn(leg, target);
}

ParticipantHandle RemoteParticipantDialogSet::takeRedirected() {
    if (mState != State::Redirected) return 0;
    LOG_AT(Info, kUserAgentLog, "UAC was redirected");
    // The set goes back to Calling, so the handle is given out once and a second call returns 0.
    mState = State::Calling;
    return std::exchange(mRedirected, 0);
}

// ---- Places

std::unique_ptr<resip::AppDialog> RemoteParticipantDialogSet::createAppDialog(
    const resip::SipMessage& message) {
    if (!mManager) return AppDialogSet::createAppDialog(message);
    if (mState == State::Called) {
        return std::make_unique<RemoteParticipant>(*mManager, *this,
                                                   ConversationManager::getNewParticipantHandle());
    }
    // The first leg has been handed out already, so this is a further place.
    if (!mFirstLeg) return createFork();
    // Noted now, while the first leg is still in them: forks that come later are placed by this
    // list, even if that leg has left by then.
    mHomes.clear();
    for (const Conversation* home : mFirstLeg->conversations()) {
        mHomes.push_back(home->handle());
    }
    // This leaves `mFirstLeg` null, which sends the next dialog to `createFork`.
    return std::move(mFirstLeg);
}

std::unique_ptr<RemoteParticipant> RemoteParticipantDialogSet::createFork() {
    auto leg = std::make_unique<RemoteParticipant>(*mManager, *this,
                                                   ConversationManager::getNewParticipantHandle());
    leg->media().share(mProposal);
    LOG_AT(Info, kUserAgentLog,
           "Forking occurred for original UAC participant handle="
               << mLegs.front()->handle() << " this is leg number " << mLegs.size()
               << " new handle=" << leg->handle());
    // True for another leg of this same call, as opposed to the rest of the conversation.
    const auto isOther = [&](const Participant* member) {
        return member != leg.get() && std::find(mLegs.begin(), mLegs.end(), member) != mLegs.end();
    };
    for (const ConversationHandle home : mHomes) {
        Conversation* const conversation = mManager->getConversation(home);
        if (!conversation) continue;
        const auto& members = conversation->members();
        const auto original = std::find_if(members.begin(), members.end(), isOther);
        // None of this call's legs is here any more, so the new one can take the place itself.
        if (original == members.end()) {
            conversation->add(*leg);
            continue;
        }
        const ParticipantHandle known = (*original)->handle();
        // Two places of one call should not share a conversation. If leg 1 and a local participant
        // are at home, the filter turns down leg 1 for the conversation of leg 2 and lets the
        // local participant pass.
        const ConversationHandle related = mManager->relateConversation(
            *conversation, *leg, [&](const Participant& member) { return !isOther(&member); });
        mRelated.push_back(related);
        mManager->onRelatedConversation(related, leg->handle(), home, known);
    }
    return leg;
}

void RemoteParticipantDialogSet::onForkLost(RemoteParticipant& leg) {
    const bool othersRing = std::any_of(mLegs.begin(), mLegs.end(), [&](const auto* other) {
        return other != &leg && other->life() == RemoteParticipant::Life::Connecting;
    });
    // While another place rings, or one has answered, the application still has a leg for this
    // call, and this one can simply go.
    if (othersRing || mState == State::Answered) {
        leg.leave();
        return endEmptyConversations();
    }
    // Another place may still come, and takes over where this one was.
    mFirstLeg = std::make_unique<RemoteParticipant>(*mManager, *this, 0);
    mFirstLeg->media().share(mProposal);
    leg.moveTo(*mFirstLeg);
}

bool RemoteParticipantDialogSet::choose(RemoteParticipant& leg) {
    // The first to come wins, and from then on `hasLost` holds for all others. A second call for
    // the winner returns false as well.
    if (mState == State::Answered) return false;
    mState = State::Answered;
    mChosen = &leg;
    return true;
}

void RemoteParticipantDialogSet::dropOthers() {
    // Without this option the other legs stay as they are.
    if (mInvitation.options.selectForkAutomatically) {
        for (RemoteParticipant* leg : std::vector(mLegs)) {
            if (leg == mChosen) continue;
            LOG_AT(Info, kUserAgentLog,
                   "Connected to forked leg " << mChosen->dialogId() << " - stale dialog "
                                              << leg->dialogId());
            leg->markStale();
        }
    }
    // If homes are {1}, related ones {2}, and the leg in 2 has answered, 2 is struck off and lives
    // on. 1 stays listed, and ends below or later, when it has no calls left. `mChosen` must still
    // be alive here.
    for (auto* handles : {&mHomes, &mRelated}) {
        // Where the call goes on is not ours to end.
        std::erase_if(*handles, [&](ConversationHandle handle) {
            const auto& places = mChosen->conversations();
            return std::any_of(places.begin(), places.end(),
                               [&](const auto* place) { return place->handle() == handle; });
        });
    }
    endEmptyConversations();
}

void RemoteParticipantDialogSet::endEmptyConversations() {
    if (mState != State::Answered) return;  // the next place may need them
    for (auto* handles : {&mHomes, &mRelated}) {
        std::erase_if(*handles, [&](ConversationHandle handle) {
            Conversation* const conversation = mManager->getConversation(handle);
            // It stays on the list and is looked at again when the next leg goes.
            if (conversation && conversation->hasCalls()) return false;
            if (conversation) conversation->destroy({});
            return true;
        });
    }
}

void RemoteParticipantDialogSet::hangUp(RemoteParticipant& leg, const resip::Data& reason) {
    switch (mState) {
        case State::New:
            mState = State::Over;
            leg.terminate(0, TerminatedReason::LocalCancel, nullptr);
            // Comes last: in this state the manager owns the set, and no member may be used once
            // it is released.
            mManager->release(*this);
            break;
        case State::Gated:
            // Set before anything else, so that a `sendInvite` that is still running sees it and
            // sends nothing.
            mState = State::Over;
            mInvite.reset();
            leg.terminate(0, TerminatedReason::LocalCancel, nullptr);
            end();                  // nothing was sent, and nothing will be
            mManager->post([] {});  // the dialog layer clears up after its next message
            break;
        case State::Answered:
            // Only this leg's session ends, since the other places may have calls of their own by
            // now.
            if (const auto session = leg.inviteSession(); session.isValid()) session->end(reason);
            break;
        default:
            end(reason);
    }
}

void RemoteParticipantDialogSet::onCancelled(unsigned statusCode,
                                             const resip::SipMessage* message) {
    for (RemoteParticipant* leg : std::vector(mLegs)) {
        leg->terminate(statusCode, TerminatedReason::LocalCancel, message);
    }
}

// ---- Calls that come in

std::shared_ptr<resip::UserProfile> RemoteParticipantDialogSet::selectUASUserProfile(
    const resip::SipMessage& request) {
    if (mManager) {
        // Judged once, by the request that begins the call. `isServersOwn` then says no to every
        // later request in a stranger's call, whatever it looks like.
        mIsOfStranger = !mManager->userAgent().isServersOwn(request);
        mProfile = mManager->getIncomingConversationProfile(request);
        if (mProfile) mManager->updateConversationProfile(mProfile);
    }
    // Reached when the manager has gone or has no profile for this request. The other methods use
    // `mProfile` without a check, so it must not stay null.
    if (!mProfile) mProfile = std::make_shared<ConversationProfile>(mDum.getMasterProfile());
    return mProfile;
}

bool RemoteParticipantDialogSet::isServersOwn(const resip::SipMessage& request) const {
    return !mIsOfStranger && mManager && mManager->userAgent().isServersOwn(request);
}

}  // namespace recon
