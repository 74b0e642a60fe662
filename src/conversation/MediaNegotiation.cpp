/*
 * Carries one leg's exchange of offers and answers as a state machine. Our offer goes from
 * makeOffer() to sendOffer() and ends in onAnswer() or onRefused(); the peer's goes from onOffer()
 * through answer() and take() to sendAnswer(). Both senders may find the media not ready, and
 * onMediaReady() then calls them again. What the peer was told is kept in mProposed.told and
 * mTold, and settle() compares it with terms(), computed anew from settings and hold, to see
 * whether another offer is due. follow() hands mLocal and mRemote to the streams.
 */
#include "MediaNegotiation.h"

#include <algorithm>

#include "CallMediaFactory.h"
#include "ConversationManager.h"
#include "RemoteParticipant.h"
#include "RemoteParticipantDialogSet.h"
#include "SdpRules.h"
#include "UserAgent.h"
#include "UserAgentLog.h"
#include "media/session/MediaLine.h"
#include "media/session/MediumRules.h"
#include "sip/dialog/DialogUsage.h"
#include "sip/message/Redaction.h"

namespace recon {
namespace {

/// A relay takes no part in the handshake of DTLS.
bool goesByRelay(const ConversationProfile& profile) {
    return profile.natTraversalMode == ConversationProfile::NatTraversalTurnUdp ||
           profile.natTraversalMode == ConversationProfile::NatTraversalTurnTcp ||
           profile.natTraversalMode == ConversationProfile::NatTraversalTurnTls;
}

void logDescription(const char* name, const RemoteParticipant& leg, const char* what,
                    const resip::SdpContents& description) {
    // The body passes through redactedSdp() first, as a description may carry SRTP keys in its
    // crypto lines.
    LOG_AT(Info, kUserAgentLog,
           name << ": handle=" << leg.handle() << ", " << what << "="
                << resip::redactedSdp(description.bodyData()));
}

/// A server on the way says that it cannot reach the peer. Whoever is there refuses in other words.
bool isFromNobody(const resip::SipMessage& refusal) {
    constexpr int kCodes[] = {404, 410, 430, 477, 480, 502, 504};  // 477: kamailio's, for TCP
    const int code = refusal.header(resip::h_StatusLine).statusCode();
    return std::find(std::begin(kCodes), std::end(kCodes), code) != std::end(kCodes);
}

// True when at least one medium has a port and is neither recvonly nor inactive. An audio line
// with port 0 beside an inactive video line gives false, and so does a description without media.
bool sends(const resip::SdpContents& description) {
    const auto media = description.session().media();
    return std::any_of(media.begin(), media.end(), [](const auto& medium) {
        return medium.port != 0 && !medium.exists("recvonly") && !medium.exists("inactive");
    });
}

bool hasFingerprint(const resip::SdpContents& description) {
    const auto media = description.session().media();
    return std::any_of(media.begin(), media.end(),
                       [](const auto& medium) { return medium.exists("fingerprint"); });
}

}  // namespace

void MediaNegotiation::setSettings(const CallMediaSettings& settings) {
    // The old settings are still needed: a caller that names no crypto suites keeps those set
    // before, so an empty list does not clear them.
    const CallMediaSettings before = std::exchange(mSettings, settings);
    mIsWithoutPictures = false;
    if (mSettings.secureAudioDefaultCryptoSuites.empty()) {
        mSettings.secureAudioDefaultCryptoSuites = before.secureAudioDefaultCryptoSuites;
    }
    if (mSettings.secureVideoDefaultCryptoSuites.empty()) {
        mSettings.secureVideoDefaultCryptoSuites = before.secureVideoDefaultCryptoSuites;
    }
    logDoubts("audio", settings.secureAudioMode,
              settings.secureAudioRequired && settings.secureAudioDefaultCryptoSuites.empty());
    logDoubts("video", settings.secureVideoMode,
              settings.secureVideoRequired && settings.secureVideoDefaultCryptoSuites.empty());
}

void MediaNegotiation::logDoubts(const char* medium, SecureMediaMode mode, bool lacksSuites) const {
    const auto& profile = mLeg.set().profile();
    if (mode == SecureMediaMode::Dtls && profile && goesByRelay(*profile)) {
        LOG_AT(Warning, kUserAgentLog,
               "RemoteParticipant::setSecureMediaParameters(): "
                   << &mLeg << " You cannot use SrtpDtls and a Turn allocation for " << medium
                   << " at the same time - disabling SrtpDtls!");
    }
    if (mode == SecureMediaMode::Sdes && lacksSuites) {
        LOG_AT(Warning, kUserAgentLog,
               "RemoteParticipant::setSecureMediaParameters(): "
                   << &mLeg << " Secure " << medium
                   << " required but no default crypto suites configured");
    }
}

// Computed anew on each call, so that wantsOffer() can find a change by comparing. The profile
// must exist by then: unlike logDoubts(), this does not test it for null.
MediaTerms MediaNegotiation::terms() const {
    RemoteParticipantDialogSet& set = mLeg.set();
    MediaTerms terms;
    terms.audio = {mSettings.audioDirection, mLeg.isHeld(), mSettings.secureAudioMode,
                   mSettings.secureAudioRequired,
                   set.keys(MediaType::Audio, mSettings.secureAudioDefaultCryptoSuites)};
    terms.video = {mIsWithoutPictures ? MediaDirection::None : mSettings.videoDirection,
                   mLeg.isHeld(), mSettings.secureVideoMode, mSettings.secureVideoRequired,
                   set.keys(MediaType::Video, mSettings.secureVideoDefaultCryptoSuites)};
    const bool byRelay = goesByRelay(*set.profile());
    bool needsDtls = false;
    for (const MediaType type : kMediaTypes) {
        if (terms[type].secureMode != SecureMediaMode::Dtls) continue;
        if (byRelay) terms[type].secureMode = SecureMediaMode::None;
        needsDtls = true;
    }
    if (needsDtls && !byRelay) terms.fingerprint = mLeg.manager().media().getFingerprint();
    return terms;
}

CallMediaSettings MediaNegotiation::toldSettings() const {
    const MediaTerms wanted = terms();
    CallMediaSettings told = mSettings;
    told.audioDirection = toldDirection(wanted.audio);
    told.videoDirection = toldDirection(wanted.video);
    return told;
}

void MediaNegotiation::waitForApp(State state) {
    // What is wished meanwhile, its description does not say: a hold that ends, perhaps.
    propose(terms());
    mState = state;
}

// Records what the next description will tell the peer. mProposed.description is left alone,
// because makeOffer() and makeAnswer() still pass the previous one on after this call.
void MediaNegotiation::propose(const MediaTerms& terms) {
    mProposed.settings = mSettings;
    mProposed.told = {terms, true};
}

// Strikes a medium that does not open out of `terms` by setting its direction to None. One that is
// open already goes through open() again, but is not announced a second time.
void MediaNegotiation::openMedium(MediaType type, MediaTerms& terms) {
    if (terms[type].direction == MediaDirection::None) return;
    RemoteParticipantDialogSet& set = mLeg.set();
    const bool isNew = !set.media().isOpen(type);
    if (!set.media().open(type, mSettings, *set.profile())) {
        terms[type].direction = MediaDirection::None;
    } else if (isNew) {
        announceStream(type);
    }
}

bool MediaNegotiation::openMedia(const resip::SdpContents& answer, MediaTerms& terms) {
    bool isPossible = true;
    for (const auto& medium : answer.session().media()) {
        const auto type = typeOf(medium.name);
        if (!type || medium.port == 0) continue;
        openMedium(*type, terms);
        // No early exit after a failure: one pass tries all accepted media, so that the next
        // answer is written without any of those that failed.
        isPossible = isPossible && terms[*type].direction != MediaDirection::None;
    }
    return isPossible;
}

void MediaNegotiation::announceStreams() {
    for (const MediaType type : kMediaTypes) {
        if (mLeg.set().media().isOpen(type)) announceStream(type);
    }
}

void MediaNegotiation::announceStream(MediaType type) {
    // The application is told later, not from within the negotiation. By then the medium may be
    // closed or the handle 0, so both are looked at again.
    mLeg.post([this, type] {
        const auto stream = mLeg.set().media().stream(type);
        if (stream && mLeg.handle()) {
            mLeg.manager().onParticipantMediaStreamCreated(mLeg.handle(), stream);
        }
    });
}

// ---- Our offers

resip::SdpContents MediaNegotiation::makeOffer() {
    MediaTerms possible = terms();
    // Recorded before openMedium() can strike a medium out, so mProposed.told holds what was
    // wanted. With the reduced terms, wantsOffer() would find a difference to terms() after the
    // exchange and offer again.
    propose(possible);
    for (const MediaType type : kMediaTypes) openMedium(type, possible);
    mStreams.protection().putFirst(possible);
    mState = State::OfferWaits;
    const auto codecs = mLeg.manager().userAgent().getCodecFactory();
    auto offer =
        recon::makeOffer(possible, *mLeg.set().profile(), *codecs, mProposed.description.get());
    mCodecs.take(codecs, offer);
    return offer;
}

std::optional<resip::SdpContents> MediaNegotiation::makeInvitation() {
    if (mLeg.manager().onLocalSdpOffer(mLeg.handle(), toldSettings())) {
        LOG_AT(
            Info, kUserAgentLog,
            "RemoteParticipant::initiateRemoteCall(..) - waiting for application provided offer");
        waitForApp(State::AppOffers);
        return std::nullopt;
    }
    auto offer = makeOffer();
    mProposed.description = std::make_shared<resip::SdpContents>(offer);
    return offer;
}

const MediaProposal& MediaNegotiation::completeInvitation() {
    writeAddresses();
    mState = State::Offered;
    listen();
    return mProposed;
}

// The leg takes settings and proposal as if it had made the offer itself. onAnswer() then finds a
// description to put in force and terms to copy to mTold.
void MediaNegotiation::share(const MediaProposal& proposal) {
    mSettings = proposal.settings;
    mProposed = proposal;
    mState = State::Offered;
}

void MediaNegotiation::offer(With with) {
    LOG_AT(Info, kUserAgentLog, "RemoteParticipant::provideOffer");
    // Kept in a member because sendOffer() may run later, from onMediaReady(), and has to know
    // then whether to accept the call.
    mWith = with;
    if (mLeg.manager().onLocalSdpOffer(mLeg.handle(), toldSettings())) {
        LOG_AT(Info, kUserAgentLog,
               "RemoteParticipant::provideOffer(..) - waiting for application provided offer");
        waitForApp(State::AppOffers);
        return;
    }
    mProposed.description = std::make_shared<resip::SdpContents>(makeOffer());
    sendOffer();
}

void MediaNegotiation::onOfferRequired() {
    // He may have done without pictures for the time of a hold, and now it ends.
    mIsWithoutPictures = false;
    offer(With::Nothing);
}

void MediaNegotiation::useOffer(const resip::SdpContents& offer) {
    if (mState != State::AppOffers) throw resip::DialogUsage::Exception("no offer is wanted");
    LOG_AT(Info, kUserAgentLog, "RemoteParticipant::provideAppSpecifiedOffer");
    mProposed.description = std::make_shared<resip::SdpContents>(offer);
    mState = State::OfferWaits;
    // In state New the INVITE itself is still to come, so the offer goes along with it. In a call
    // it waits for the media like an offer of ours.
    if (mLeg.set().state() == RemoteParticipantDialogSet::State::New) {
        mLeg.set().invite(offer);
    } else {
        sendOffer();
    }
}

// Called once the offer is there and again from onMediaReady(). The state test lets the extra
// calls pass: from Offered on, nothing is sent twice.
void MediaNegotiation::sendOffer() {
    if (mState != State::OfferWaits || !mLeg.set().media().isReady()) return;
    writeAddresses();
    mState = State::Offered;
    listen();
    try {
        resip::ServerInviteSession* const call = mLeg.unanswered();
        mLeg.inviteSession()->forgetWaitingOffer();
        mLeg.inviteSession()->provideOffer(*mProposed.description);
        // For an INVITE that came without an offer, ours has to be in place before the 200, which
        // takes it along.
        if (call && mWith == With::Acceptance) call->accept(200);
    } catch (const resip::BaseException& e) {
        LOG_AT(Warning, kUserAgentLog,
               "Not in the correct state to send an offer; probably attempted to call "
               "updateMedia(..) before an answer was received: "
                   << e);
        // A failure to send counts as a refusal without a message. tryAgainLater() finds that
        // worth another try until the tries are used up.
        onRefused(nullptr);
    }
}

// False in two cases: the peer has already taken these very terms, or mKeptBack holds them. A
// refusal therefore stops counting as soon as the terms change.
bool MediaNegotiation::wantsOffer() const {
    const MediaTerms wanted = terms();
    return !mTold.areStill(wanted) && mKeptBack != wanted;
}

/// The peer need not hear of each hold, or of its end: he may have refused what came before.
bool MediaNegotiation::isBehind() const {
    // After silence() mKnownHold is empty, and an empty optional differs from both true and false.
    // The leg is then behind whatever isHeld() says.
    return mKnownHold != mLeg.isHeld();
}

bool MediaNegotiation::isSettled() const {
    return !isBehind() && !wantsOffer();
}

// An offer goes first, because its answer or refusal leads to follow() anyway. Only when none is
// due do the streams take up the hold at once.
void MediaNegotiation::settle() {
    if (wantsOffer()) return offer(With::Nothing);
    if (isBehind()) follow(nullptr);
}

void MediaNegotiation::renew() {
    mKeptBack.reset();
    // mProposed is marked as well: onAnswer() and sendAnswer() copy it to mTold, so an exchange
    // that is under way now still leads to a further offer.
    mTold.isCurrent = mProposed.told.isCurrent = false;
    mLeg.settleSoon();
}

void MediaNegotiation::request() {
    mIsRequested = true;
    // What a hold has silenced comes back with an answer alone.
    if (mLocal && mRemote && !isBehind()) mStreams.heedWishes(agreement());
    renew();
}

void MediaNegotiation::renewMedia() {
    mLeg.set().renewMedia(mSettings);
    // Lost stays Lost here; an answer to an outdated offer turns it into Moved, see onAnswer().
    if (mReach == Reach::Known) mReach = Reach::Moved;
    announceStreams();
    renew();
}

bool MediaNegotiation::takeBackMedia() {
    if (!mLeg.set().takeBackMedia(mSettings)) return false;
    announceStreams();
    return true;
}

void MediaNegotiation::keepBack() {
    mKeptBack = terms();
}

// ---- The peer's offers

bool MediaNegotiation::onOffer(const resip::SdpContents& offer) {
    // The same version in the o= line means that the peer repeats its last description. The result
    // only informs the caller: mPeerOffer and the state are set in both cases, since a repeated
    // offer needs an answer too.
    const bool isRepeated =
        mRemote && mRemote->session().origin.version == offer.session().origin.version;
    // Ours may have met it, and wait. The answer says what we want by then, which may be something
    // else; what has no place there is offered after it.
    mLeg.inviteSession()->forgetWaitingOffer();
    mPeerOffer = std::make_shared<resip::SdpContents>(offer);
    mState = State::Asked;  // an offer of ours that has not left yet is made again later
    return !isRepeated;
}

std::optional<resip::SdpContents> MediaNegotiation::makeAnswer() {
    RemoteParticipantDialogSet& set = mLeg.set();
    // A peer out of reach is reported, but the answer is made all the same.
    if (!set.reach(*mPeerOffer)) {
        mLeg.manager().onParticipantOutOfReach(mLeg.handle(), MediaType::Audio);
    }
    const auto codecs = mLeg.manager().userAgent().getCodecFactory();
    MediaTerms possible = terms();
    propose(possible);
    // Also where we would not have asked for DTLS.
    if (hasFingerprint(*mPeerOffer) && !goesByRelay(*set.profile())) {
        possible.fingerprint = mLeg.manager().media().getFingerprint();
    }
    std::optional<resip::SdpContents> answer;
    // A pass that fails has set at least one direction in `possible` to None. If video is accepted
    // but does not open, the second answer is made from terms with video None, while audio keeps
    // its direction.
    do {
        answer = recon::makeAnswer(*mPeerOffer, possible, *set.profile(), *codecs,
                                   mProposed.description.get());
    } while (answer && !openMedia(*answer, possible));
    if (!answer) {
        LOG_AT(Warning, kUserAgentLog, "buildSdpAnswer: returning not valid");
        return std::nullopt;
    }
    mStreams.protection().keepRoles(*mPeerOffer, *answer);
    mCodecs.take(codecs, *answer);
    return answer;
}

void MediaNegotiation::answer(With with) {
    LOG_AT(Info, kUserAgentLog, "RemoteParticipant::provideAnswer");
    mWith = with;
    if (mLeg.manager().onLocalSdpAnswer(mLeg.handle(), *mPeerOffer, toldSettings())) {
        LOG_AT(Info, kUserAgentLog,
               "RemoteParticipant::provideAnswer(..) - waiting for application provided answer");
        waitForApp(State::AppAnswers);
        return;
    }
    if (auto answer = makeAnswer()) return take(std::move(*answer));
    mLeg.manager().onParticipantUnsuited(mLeg.handle());
    const resip::Warning warning(305, "devnull", "SDP: Incompatible media format: no common codec");
    // Inside a call this refuses the new offer alone: mLocal and mRemote have not been touched
    // yet, so what was agreed before stays in force.
    mLeg.inviteSession()->reject(488, &warning);
    drop();
}

void MediaNegotiation::answerAgain(const resip::SdpContents& offer) {
    onOffer(offer);
    answer(With::Nothing);
}

void MediaNegotiation::useAnswer(const resip::SdpContents& answer) {
    if (mState != State::AppAnswers) throw resip::DialogUsage::Exception("no answer is wanted");
    take(answer);
}

void MediaNegotiation::take(resip::SdpContents answer) {
    // Collected while mPeerOffer is still there; the exchange below empties it, after which
    // wasOffered() is false. An audio medium with a port and remote-candidates puts Audio on the
    // list, and sendAnswer() waits for its path.
    mNeedPath.clear();
    for (const auto& medium : std::as_const(*mPeerOffer).session().media()) {
        const auto type = typeOf(medium.name);
        const bool hasPath = medium.port != 0 && medium.existsOwn("remote-candidates");
        if (type && hasPath) mNeedPath.push_back(*type);
    }
    mProposed.description = std::make_shared<resip::SdpContents>(std::move(answer));
    putInForce(std::exchange(mPeerOffer, nullptr), false);
    mState = State::AnswerWaits;
    // False means that the call has ended, so no answer may follow.
    if (!follow(nullptr)) return;
    // Once all wanted media are open by this answer, the application's request is fulfilled and
    // needs no offer of its own.
    mIsRequested = mIsRequested && lacksMedia();
    // Who says again what he had agreed to while we held him does not know that it is over.
    const bool isBack = isHeldForNothing() && !sends(*mRemote);
    if (mIsRequested || isBack) mProposed.told.isCurrent = false;  // it is worth an offer of ours
    doWithoutRefusedPictures();
    sendAnswer();
}

// Needs two things, ready media and a path for each medium in mNeedPath, and onMediaReady() calls
// it again until both are there. With an empty mNeedPath, all_of gives true and there is no wait
// for ICE.
void MediaNegotiation::sendAnswer() {
    const CallMedia& media = mLeg.set().media();
    if (mState != State::AnswerWaits) return;
    if (!media.isReady()) {
        LOG_AT(Warning, kUserAgentLog, "Can't provide answer -- all streams are NOT ready");
        return;
    }
    const bool arePathsKnown = std::all_of(mNeedPath.begin(), mNeedPath.end(),
                                           [&](MediaType type) { return media.isPathKnown(type); });
    if (!arePathsKnown) return;
    writeAddresses();
    // take() has put the description in force before its addresses were written; this replaces it
    // by the one that goes out.
    mLocal = mProposed.description;
    logDescription("setLocalSdp", mLeg, "localSdp", *mLocal);
    mState = State::Idle;
    mTold = mProposed.told;
    mReach = Reach::Known;
    resip::ServerInviteSession* const call = mLeg.unanswered();
    try {
        mLeg.inviteSession()->provideAnswer(*mLocal);
        if (call && mWith == With::Ringing) call->provisional(180, true);
        if (call && mWith == With::Acceptance) call->accept(200);
    } catch (const resip::BaseException& e) {
        LOG_AT(Warning, kUserAgentLog, "Can't provide offer/answer: " << e);
        if (mLeg.unanswered()) call->reject(500);  // nobody waits in vain
    }
    mLeg.settleSoon();
}

// In both states the answer has yet to leave, and sendAnswer() reads mWith only then. In Asked
// nobody has begun an answer, so there is nothing to take the acceptance along.
bool MediaNegotiation::acceptLater() {
    if (mState != State::AnswerWaits && mState != State::AppAnswers) return false;
    mWith = With::Acceptance;
    return true;
}

void MediaNegotiation::drop() {
    mPeerOffer.reset();
    mState = State::Idle;
    // The leg is free again, so an offer of ours that onOffer() has pushed aside can be made now.
    mLeg.settleSoon();
}

// ---- The peer's answers

void MediaNegotiation::onAnswer(const resip::SdpContents& answer,
                                const resip::SipMessage& message) {
    putInForce(std::make_shared<resip::SdpContents>(answer), true);
    mState = State::Idle;
    mTold = mProposed.told;
    mTries = 0;
    // If renew() ran while the offer was out, isCurrent is false: the peer has agreed to older
    // terms, and the application's request stays open. A peer counted as Lost has at least
    // answered, and becomes Moved.
    if (mTold.isCurrent) {
        mReach = Reach::Known;
        mIsRequested = false;
    } else if (mReach == Reach::Lost) {
        mReach = Reach::Moved;
    }
    if (!follow(&message)) return;
    mCodecs.keepAnswered(answer);
    doWithoutRefusedPictures();
    mLeg.settleAfterAck();
}

void MediaNegotiation::onEarlyAnswer(const resip::SdpContents& answer,
                                     const resip::SipMessage& message) {
    // State, mTold and mTries stay as they are, because the final answer is still missing;
    // onAnswer() sets them.
    putInForce(std::make_shared<resip::SdpContents>(answer), true);
    follow(&message);
}

void MediaNegotiation::onChosen() {
    // A place that has sent no answer yet has nothing agreed on that the streams could take over.
    if (!mLocal || !mRemote) return;
    mStreams.takeOver(agreement());
    doWithoutRefusedPictures();
}

void MediaNegotiation::onRefused(const resip::SipMessage* message) {
    mState = State::Idle;
    mKeptBack.reset();
    const bool isOutdated = !mProposed.told.isCurrent;  // another offer comes next anyway
    // An offer overtaken by renew() is not judged: mKeptBack stays empty, and the current terms go
    // out next. When heedRefusal() returns false the leg is being destroyed, so neither follow()
    // nor settleSoon() may come after it.
    if (!isOutdated && !heedRefusal(message)) return;
    if (follow(message)) mLeg.settleSoon();
}

bool MediaNegotiation::heedRefusal(const resip::SipMessage* message) {
    mKeptBack = mProposed.told.terms;
    const bool isFinal = !tryAgainLater(message);
    const bool isUnheard = mReach == Reach::Lost || isHeldForNothing();
    // Suppose the peer is Lost and no hold is involved. A 480 is no 5xx, so there is no further
    // try and the call ends here. A 503 is tried again first, and ends the call only when the
    // tries are used up.
    if (isFinal && isUnheard && message && isFromNobody(*message)) {
        mLeg.destroy("the peer has gone");
        return false;
    }
    // The peer may be out of reach for our words alone, as when a proxy has been started anew.
    const bool isHeard = mReach == Reach::Known || takeBackMedia();
    // While another try is planned, the application hears nothing and mReach keeps its value,
    // since the peer may still agree.
    if (!isFinal) return true;
    mIsRequested = false;
    if (mReach == Reach::Moved) mReach = Reach::Known;
    if (!isHeard) mLeg.manager().onParticipantMediaLost(mLeg.handle());
    if (isHeldUnawares()) mLeg.manager().onParticipantHeldUnawares(mLeg.handle());
    return true;
}

// mTold is what the peer took last, isHeld() what we want now. This and isHeldUnawares() are the
// two ways in which they can differ.
bool MediaNegotiation::isHeldForNothing() const {
    return mTold.isHold() && !mLeg.isHeld();
}

bool MediaNegotiation::isHeldUnawares() const {
    return mLeg.isHeld() && !mTold.isHold();
}

bool MediaNegotiation::isSilentUntilAgreed(const resip::SipMessage& refusal) const {
    // Integer division, so 500 to 599 count as failures that may pass. A 488 is not among them,
    // and leads to another try only while the peer still believes in a hold that has ended.
    const bool mayPass = refusal.header(resip::h_StatusLine).statusCode() / 100 == 5;
    // Once his server has begun anew, a peer needs some seconds to come back to it.
    if (isHeldUnawares()) return mayPass || isFromNobody(refusal);
    return isHeldForNothing() || (mayPass && mReach != Reach::Known);
}

bool MediaNegotiation::tryAgainLater(const resip::SipMessage* refusal) {
    constexpr unsigned kTries = 5;  // a minute: the peer's user may think for half of it
    constexpr unsigned kLongest = 60;
    if (mTries == kTries || (refusal && !isSilentUntilAgreed(*refusal))) return false;
    // The wait doubles: 2, 4, 8, 16 and 32 seconds, 62 in all. Then mTries is 5 and each refusal
    // is final until onAnswer() sets it back to 0.
    unsigned seconds = 2u << mTries++;
    if (refusal && refusal->isWellFormed(resip::h_RetryAfter)) {
        const unsigned wanted = refusal->header(resip::h_RetryAfter).number();
        // Retry-After can lengthen the wait up to 60 seconds, but not shorten it. On the first
        // try, 20 gives 20, 300 gives 60, and 1 leaves it at 2.
        seconds = std::max(seconds, std::min(wanted, kLongest));
    }
    mLeg.post(
        [this, refused = mKeptBack] {
            // If mKeptBack has changed meanwhile, as by renew() or by a refusal of other terms,
            // this try is void.
            if (mKeptBack == refused) mLeg.askAgain();
        },
        seconds * 1000);
    return true;
}

void MediaNegotiation::onWithdrawn() {
    switch (mState) {
        case State::AnswerWaits:  // and the streams do it already
            drop();
            // The streams already follow an answer that never reached the peer, so an offer of
            // ours has to tell him what we do.
            return renew();
        case State::Asked:
        case State::AppAnswers:
        case State::AppOffers:
            return drop();
        default:
            return;  // an offer of ours goes out by itself
    }
}

void MediaNegotiation::onMoved(const resip::SdpContents& description,
                               const resip::SipMessage& message) {
    // Only the peer's side is replaced. mLocal, mTold and the state stay, so this alone makes no
    // new offer due.
    setRemote(std::make_shared<resip::SdpContents>(description));
    follow(&message);
}

void MediaNegotiation::putInForce(Sdp remote, bool weOffered) {
    mLocal = mProposed.description;
    setRemote(std::move(remote));
    mWeOffered = weOffered;
}

void MediaNegotiation::setRemote(Sdp description) {
    mRemote = std::move(description);
    logDescription("setRemoteSdp", mLeg, "remoteSdp", *mRemote);
}

bool MediaNegotiation::lacksMedia() const {
    const CallMedia& media = mLeg.set().media();
    const MediaTerms wanted = terms();
    return std::any_of(std::begin(kMediaTypes), std::end(kMediaTypes), [&](MediaType type) {
        return wanted[type].direction != MediaDirection::None && !media.isOpen(type);
    });
}

void MediaNegotiation::doWithoutRefusedPictures() {
    // Many refuse them only for the time of a hold.
    if (mIsRequested || mLeg.isHeld() || mLeg.set().media().isOpen(MediaType::Video)) return;
    mIsWithoutPictures = true;
    // terms() gives None for video from now on. The told terms are set to the same, or
    // wantsOffer() would find a difference and make another offer.
    mProposed.told.terms.video.direction = mTold.terms.video.direction = MediaDirection::None;
}

// ---- Streams

void MediaNegotiation::onMediaReady() {
    // Neither call needs to know which one is waited for: each returns unless the state is its
    // own.
    sendOffer();
    sendAnswer();
}

void MediaNegotiation::writeAddresses() {
    // Written into a copy, because mLocal or the proposal of another leg may point to the same
    // object, and a description in force must not change.
    auto written = std::make_shared<resip::SdpContents>(*mProposed.description);
    mLeg.set().media().writeAddresses(*written, *mLeg.set().profile());
    if (mLocal) keepVersion(*written, *mLocal);
    mProposed.description = std::move(written);
}

void MediaNegotiation::silence() {
    mKnownHold.reset();
    mStreams.pause();
}

void MediaNegotiation::listen() {
    logDescription("setProposedSdp", mLeg, "proposedSdp", *mProposed.description);
    mStreams.listen({*mProposed.description, nullptr, terms(), mSettings, true}, !mRemote);
}

// The result refers to *mLocal and mSettings instead of copying them, so it is for immediate use.
// Both descriptions have to exist, which the callers test first.
LegStreams::Agreement MediaNegotiation::agreement() const {
    return {*mLocal, mRemote.get(), terms(), mSettings, mWeOffered};
}

bool MediaNegotiation::follow(const resip::SipMessage* message) {
    // Noted even before anything is agreed, so that isBehind() does not ask for this again.
    // Without both descriptions the streams are left alone, and true lets the call go on.
    mKnownHold = mLeg.isHeld();
    return !mLocal || !mRemote || mStreams.follow(agreement(), message);
}

}  // namespace recon
