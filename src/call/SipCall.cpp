/*
 * Takes one call from its creation or its offer to its end. It is driven from two sides: by what
 * the application asks, such as start(), accept() and end(), and by what happens at its legs, such
 * as onAlerting(), onConnected() and onLegEnded(). enter() sets the state, keeps the owner's count
 * and fires the event; a listener may act on the call from inside it, so the state is looked at
 * again before a call goes out. finish() clears up, and tellEnd() reports the end once no sound of
 * the application is in use.
 */
#include "SipCall.h"

#include <algorithm>

#include "CallEvents.h"
#include "CallRecords.h"
#include "ForcedCodecs.h"
#include "MediaConversion.h"
#include "ReconConversationManagerImpl.h"
#include "SipAVConversationManagerImpl.h"
#include "media/stack/MediaStackImpl.h"
#include "sip/message/GenericContents.h"
#include "sip/message/SdpContents.h"
#include "sip/message/SipHelpers.h"

// The life of a call. What the application does with one that stands is in SipCallControl.cpp.

namespace Orvane {
namespace SipConversation {

namespace {

// Serves both ways: from the peer it lets shouldRetryInClear() try once more, and reject() sends
// it by default when a media change is refused.
constexpr int kNotAcceptable = 488;

/// RFC 5168, for peers that RTCP does not reach.
resip::GenericContents keyFrameRequest() {
    // picture_fast_update asks the peer's encoder for a whole picture, from which a decoder can
    // start afresh. The receiver knows by the MIME type how to read the body.
    return resip::GenericContents(
        "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\r\n<media_control>\r\n"
        "  <vc_primitive>\r\n    <to_encoder>\r\n      <picture_fast_update />\r\n"
        "    </to_encoder>\r\n  </vc_primitive>\r\n</media_control>\r\n",
        resip::Mime("application", "media_control+xml"));
}

// The order of the tests matters: a call can end without any message, and a request such as a BYE
// has no status line to read.
bool hasStatus(const resip::SipMessage* message, int code) {
    return message && message->isResponse() &&
           message->header(resip::h_StatusLine).statusCode() == code;
}

}  // namespace

// The callback holds a plain this, so it must not run once the call is gone; mVideo is a member
// and is ended in finish(). The bridge is kept by reference and has to outlive the call.
SipCall::SipCall(ReconConversationManagerImpl& bridge, SipConversationHandle handle, State state)
    : mBridge(bridge),
      mHandle(handle),
      mState(state),
      mStreams(bridge.mediaStack()),
      mVideo(bridge.mediaStack(), [this] { sendInfo(keyFrameRequest()); }) {}

// State and count are brought up to date before the event is fired, so a listener that asks for
// them sees the new values. The listener may call back into this call, and on return mState need
// not be next any more.
template <typename Event>
void SipCall::enter(State next, const Event& event) {
    // Read before mState changes, as the two values together show whether this step crosses the
    // border. A step from one live state to another counts nothing.
    const bool wasLive = isLive();
    mState = next;
    SipAVConversationManagerImpl& owner = mBridge.owner();
    const bool hasEnded = wasLive && !isLive();
    if (!wasLive && isLive()) owner.countStartCall();
    if (hasEnded) owner.countEndCall();
    owner.fire(mHandle, event);
    // Last, so that the application has heard of the end before the owner acts on it. Only locals
    // are used after the event.
    if (hasEnded) owner.onCallEnded();
}

// Changes no state: a step that is refused leaves the call as it was.
void SipCall::fireError(const std::string& text) {
    mBridge.owner().fire(mHandle, ErrorEvent{text});
}

void SipCall::fireInitiated(ConversationType type) {
    mBridge.owner().fire(mHandle, ConversationInitiatedEvent{mBridge.owner().account().handle(),
                                                             type, mRemote.address().uri().text()});
}

// ---- Legs

SipCall::Leg* SipCall::findLeg(recon::ParticipantHandle participant) {
    const auto leg = std::find_if(mLegs.begin(), mLegs.end(), [&](const Leg& entry) {
        return entry.participant == participant;
    });
    // Null also means that the participant is no longer ours, and the event handlers below then
    // drop the event. Do not keep the pointer across addLeg() or an erasure.
    return leg == mLegs.end() ? nullptr : &*leg;
}

// Finds the leg whose peer waits for an answer to a change of media. 0 stands for none, and
// accept() and reject() test for it.
recon::ParticipantHandle SipCall::findAsking() const {
    const auto leg = std::find_if(mLegs.begin(), mLegs.end(), [&](const Leg& entry) {
        return mBridge.isMediaChangeRequested(entry.participant);
    });
    return leg == mLegs.end() ? 0 : leg->participant;
}

// The leg and the bridge's entry belong together: by the entry the bridge gets from a participant
// to its call. Filing nullptr takes it out again.
void SipCall::addLeg(const Leg& leg) {
    mLegs.push_back(leg);
    mBridge.file(leg.participant, this);
}

// One INVITE can ring at several places, each with a leg of its own. mCurrent stays as it is until
// onConnected() picks the place that answered.
void SipCall::onForked(recon::ParticipantHandle participant,
                       recon::ConversationHandle conversation) {
    addLeg({participant, conversation, LegPurpose::Fork});
}

// Decides whether the end of one leg is the end of the call. If three places ring and two refuse,
// both refusals stop at the test for other legs, and the third ends the call or starts a retry. If
// the leg that had answered goes, the call ends whatever else is left.
void SipCall::onLegEnded(recon::ParticipantHandle participant, TerminatedReason reason,
                         const SipMessage* message) {
    // finish() empties mLegs before it destroys the participants, so the events which that causes
    // stop here.
    if (!findLeg(participant)) return;
    std::erase_if(mLegs, [&](const Leg& leg) { return leg.participant == participant; });
    mBridge.file(participant, nullptr);
    const bool hadAnswered = mState == State::Connected && participant == mCurrent.participant;
    if (!mLegs.empty() && !hadAnswered) return;  // another place still rings, or has answered
    // The retry keeps the handle and the state, so the application is told of no end. This has to
    // come before an event is made.
    if (shouldRetryInClear(message)) return call(LegPurpose::Retry);
    const bool endedHere =
        reason == TerminatedReason::LocalBye || reason == TerminatedReason::LocalCancel;
    // A call that another has replaced is also ended from this side, and that is no error.
    if (endedHere && !isReplaced()) {
        // Who ends a call does not come by here.
        fireError("the call could not go on: its media failed, or were not as secure as required");
    }
    ConversationEndedEvent event = describeEnd(reason, message);
    // Asked for the leg that has ended, which need not be mCurrent.
    event.responseTimeMs = mBridge.responseTimeMs(participant);
    finish(event);
}

// Gives calls with the same address that are being set up at the same time a common number. Say
// call 7 comes from Anna and call 9 is started to her: 7 has no number yet and gets 9, and 9 takes
// the same. A later call 12 to her finds the 9 and takes it too.
void SipCall::findTwins() {
    const auto addressOf = [](const SipCall& call) {
        return call.mRemote.address().uri().getAOR(false).toLower();
    };
    for (const auto& other : mBridge.calls()) {
        // Relies on the order of State: what comes before Connected is still being set up.
        const bool isUnderWay = other->isLive() && other->mState < State::Connected;
        // Callers with one number may be two: an office, or whoever hides his.
        const bool areBothCallers = mIsIncoming && other->mIsIncoming;
        if (other.get() == this || !isUnderWay || areBothCallers) continue;
        if (addressOf(*other) != addressOf(*this)) continue;
        if (other->mTwins == 0) other->mTwins = static_cast<int>(mHandle);
        mTwins = other->mTwins;
    }
}

bool SipCall::isReplaced() const {
    const auto calls = mBridge.calls();
    return std::any_of(calls.begin(), calls.end(), [&](const auto& call) {
        // An offer that only rings replaces nothing yet; isUnanswered() turns false once accept()
        // has opened a conversation.
        return call->mReplaces == mHandle && !call->isUnanswered();
    });
}

// The order counts: statistics and quality report are taken while there are streams, the legs are
// let go before their participants are destroyed, and the application is told last.
void SipCall::finish(ConversationEndedEvent event) {
    // Makes a second end harmless. Over and what follows it have to stay the last values of State.
    if (mState >= State::Over) return;
    // The bridge lets go of the call on the way, in tellEndNow(); this keeps the members alive
    // until the return.
    const auto self = shared_from_this();
    LOG_AT(Stack, LogSubsystem::SIP_CALL,
           "ReconConversationManagerImpl::finalizeConversation(): retrieved conversation: "
               << mHandle << " from participant: " << mCurrent.participant);
    reportFinalStatistics();
    mBridge.levels().remove(*this);
    event.callQualityReport = mStreams.end();
    mVideo.end();
    // Emptied first, so that an event caused by the destruction below finds no leg. The loops run
    // over a copy that nobody else changes.
    const auto legs = std::exchange(mLegs, {});
    // A loop of its own: all legs are out of the bridge's file before the first participant is
    // destroyed.
    for (const Leg& leg : legs) mBridge.file(leg.participant, nullptr);
    for (const Leg& leg : legs) {
        mBridge.destroyParticipant(leg.participant);
        mBridge.destroyConversation(leg.conversation);
    }
    // onLegEnded() has already erased the leg that ended, so its conversation is not among those
    // of the loop and would stay open without this.
    mBridge.destroyConversation(mCurrent.conversation);
    mBridge.retire(*this);
    // A call that was never live keeps its state, so that enter() later counts no end for it.
    if (isLive()) mState = State::Over;
    // Kept in a member, as tellEnd() may need it only after this method has returned.
    mEnd = event;
    tellEnd();
}

// Looks every 10 ms whether a sound of the application is still in use, instead of blocking the
// worker. If the last one goes after 25 ms, the looks at 10 and 20 ms still find it and the one at
// 30 ms tells the end.
void SipCall::tellEnd() {
    constexpr int kPeriodMs = 10;
    if (mStreams.applicationSounds().empty()) return tellEndNow();
    // Weak, so that waiting does not keep the call alive. The test for Ended prevents a second
    // report if tellEndNow() has been called in between.
    const auto again = [weak = weak_from_this()] {
        if (const auto call = weak.lock(); call && call->mState != State::Ended) call->tellEnd();
    };
    mBridge.mediaStack()->worker().postMS(resip::makeStaticReadCallback(again), kPeriodMs);
}

void SipCall::tellEndNow() {
    const auto self = shared_from_this();
    // Coming from tellEnd() the list is empty and nothing waits. A direct call blocks here
    // instead.
    for (const auto& sound : mStreams.applicationSounds()) sound->waitUntilUnused();
    // Before the event, so that a listener no longer finds the call in the bridge. From here on
    // self may be what keeps it alive.
    mBridge.remove(*this);
    enter(State::Ended, mEnd);
}

void SipCall::end() {
    LOG_AT(Info, LogSubsystem::SIP_CALL, "SipConversationManager::end(" << mHandle << ")");
    ConversationEndedEvent event = describeEnd(resip::InviteSessionHandler::LocalBye, nullptr);
    // Has to be read before finish() destroys the participant.
    event.responseTimeMs = mBridge.responseTimeMs(mCurrent.participant);
    finish(event);
}

// ---- Outgoing calls

std::optional<resip::NameAddr> SipCall::readTarget(const orv::string& typed) const {
    constexpr int kUsage = 1;  // see AddressTransformContext
    resip::NameAddr target;
    if (!mBridge.owner().account().readTarget(typed, kUsage, target)) return std::nullopt;
    return target;
}

void SipCall::addTarget(const orv::string& typed) {
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "SipAVConversationManagerInterface::addParticipantImpl("
               << mHandle << ", target: " << typed << ")");
    const auto target = readTarget(typed);
    if (!target) return fireError("Failed to parse participant URI '" + std::string(typed) + "'");
    // A call has one target: the first that can be read stays.
    if (!mTarget) mTarget = target;
}

void SipCall::start() {
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           "SipAVConversationManagerInterface::startImpl(" << mHandle << ")");
    if (mState != State::Created) return fireError("start() was called for a call that has begun");
    if (!mBridge.owner().account().isEnabled()) {
        constexpr const char* kText = "Call creation attempted while account was disabling.";
        LOG_AT(Err, LogSubsystem::SIP_CALL,
               "SipAVConversationManagerInterface::startImpl: " << kText);
        return fireError(kText);
    }
    if (!mTarget) return fireError("Cannot start conversation. No participants have been added");
    // Has to be set before findTwins() compares addresses and fireInitiated() reports one.
    mRemote.setAddress(*mTarget);
    findTwins();
    // Copied now, so a later change of the settings does not touch this call.
    mAnswerMode = mBridge.owner().settings().answerMode;
    mBridge.owner().dtmfPreference().log("startImpl");
    logCryptoSuites("startImpl");
    fireInitiated(ConversationType_Outgoing);
    if (mState != State::Created) return;  // a listener has ended it
    enter(State::Calling, describeOutgoing());
    // The event just fired may have ended the call as well, and call() would open a new leg for
    // it.
    if (mState == State::Calling) call(LegPurpose::First);
}

// Makes this call the successor of another by dialling a code. The peer stays the same for the
// application, so address, wishes and protection are copied, and the original goes on until
// onConnected() ends it.
void SipCall::startHandover(SipCall& original, const orv::string& code) {
    const SipAccount::Account& account = mBridge.owner().account();
    try {
        mTarget = resip::NameAddr("sip:" + std::string(code) + "@" +
                                  std::string(account.getSettings().domain));
    } catch (const resip::ParseException& error) {
        // Told at the original, which goes on. This call has not entered a state yet, so removing
        // it is enough.
        original.fireError("the call cannot be handed over: " + error.message().toString());
        return mBridge.remove(*this);
    }
    wishes = original.wishes;
    // Otherwise call() would send the INVITE to the forced target of the original and not to the
    // code.
    wishes.forceTarget.clear();
    mProtection = original.mProtection;
    mRemote = original.mRemote;
    mAnswerMode = original.mAnswerMode;
    // Held weakly: the original may end by itself in the meantime. While it lives, nameRemote()
    // keeps the address copied above.
    mHandedOver = original.shared_from_this();
    NewConversationEvent event = describeOutgoing();
    event.conversationType = ConversationType_OutgoingNetworkChangeHandover;
    event.conversationToReplace = original.handle();
    mBridge.levels().handOver(original, *this);
    logCryptoSuites("networkChangeStarcodeHandoverImpl");
    enter(State::Calling, event);
    if (mState == State::Calling) call(LegPurpose::First);
}

NewConversationEvent SipCall::describeOutgoing() const {
    NewConversationEvent event;
    event.conversationState = ConversationState_LocalOriginated;
    event.conversationType = ConversationType_Outgoing;
    event.account = mBridge.owner().account().handle();
    // What wanted() makes of the wishes at this moment, so the encryption reported is the one that
    // would be offered now.
    event.localMediaInfo = wanted().media;
    mRemote.describe(event);
    event.answerMode = mAnswerMode;
    return event;
}

// Makes an attempt, the first or the one in clear. Each has a participant and a conversation of
// its own; handle and target stay.
void SipCall::call(LegPurpose purpose) {
    // At a retry the conversation of the refused attempt is still open, though its leg is gone. 0
    // means that there was none.
    if (mCurrent.conversation) mBridge.destroyConversation(mCurrent.conversation);
    mCurrent = {recon::ConversationManager::getNewParticipantHandle(),
                mBridge.openConversation(!mIsOnHold), purpose};
    addLeg(mCurrent);  // before anything is sent: its first events are near
    mRemote.setClaimedName(*mTarget);

    recon::OutgoingCallOptions options;
    options.anonymous = wishes.isAnonymous;
    // Both enumerations have the same order.
    options.answerMode = static_cast<recon::AnswerMode>(mAnswerMode.mode);
    options.privilegedAnswerMode = mAnswerMode.privileged;
    options.answerModeRequired = mAnswerMode.required;
    // finish() in the handler below can drop the last other reference to the call.
    const auto self = shared_from_this();
    try {
        if (!wishes.forceTarget.empty()) {
            // Reading it as a Uri makes a malformed address throw here, before anything is sent,
            // and the call then ends with an error.
            options.forceTarget = resip::Uri(wishes.forceTarget).text();
        }
        // Nobody reads this object; what matters is its lifetime. It needs a name, or it would be
        // gone before the participant is created.
        const ForcedCodecs forced(mBridge.mediaStack()->codecs(), wishes.media);
        mBridge.createRemoteParticipant(mCurrent.participant, mCurrent.conversation, *mTarget,
                                        mediaSettings(), options);
    } catch (const std::exception& error) {
        fireError(std::string("the call cannot be made: ") + error.what());
        finish(describeEnd(resip::InviteSessionHandler::Error, nullptr));
    }
}

void SipCall::logCryptoSuites(const char* operation) const {
    if (!wishes.bestEffortMediaEncryption) return;
    for (const MediaInfo& medium : wishes.media) {
        LOG_AT(Debug, LogSubsystem::SIP_CALL,
               "SipAVConversationManagerInterface::"
                   << operation << ": CRYPTO Suites size: "
                   << medium.mediaEncryptionOptions.mediaCryptoSuites.size()
                   << " for media-type: " << medium.mediaType);
    }
}

// Works out the encryption to offer and leaves the wishes untouched. With best effort and nothing
// known of the peer, the first attempt requires SRTP; after a 488 the purpose is Retry and the
// same medium becomes unencrypted and not required. Without best effort, a medium that was
// configured keeps its own options.
SipCallCreationInfo SipCall::wanted() const {
    SipCallCreationInfo wanted = wishes;
    for (MediaInfo& medium : wanted.media) {
        MediaEncryptionOptions& options = medium.mediaEncryptionOptions;
        // Open means that the application has not insisted on a mode for this medium.
        const bool isOpen =
            wishes.bestEffortMediaEncryption || !wishes.configured.contains(medium.mediaType);
        // What the peer uses goes before our own attempt, so an offer in clear is answered in
        // clear if the medium is open.
        if (isOpen && mProtection) {
            options.mediaEncryptionMode = mProtection->mediaEncryptionMode;
            options.secureMediaRequired = mProtection->secureMediaRequired;
        } else if (wishes.bestEffortMediaEncryption) {
            const bool isSecure = mCurrent.purpose != LegPurpose::Retry;
            options.mediaEncryptionMode = isSecure ? MediaEncryptionMode_SRTP_SDES_Encrypted
                                                   : MediaEncryptionMode_Unencrypted;
            options.secureMediaRequired = isSecure;
        }
    }
    return wanted;
}

recon::CallMediaSettings SipCall::mediaSettings() const {
    return toCallMediaSettings(wanted().media, wishes.nack);
}

void SipCall::takeProtection() {
    // The first medium speaks for all. If the peer has described none, what was known before
    // stays.
    if (!mRemoteMedia.empty()) mProtection = mRemoteMedia.front().mediaEncryptionOptions;
}

// Allows one more attempt without encryption, and only one: the purpose is Retry from then on, so
// a second 488 ends the call.
bool SipCall::shouldRetryInClear(const SipMessage* message) const {
    // Incoming calls use Ringing as well, so the direction has to be tested with it.
    const bool isBeingCalled = mState == State::Calling ||
                               (!mIsIncoming && mState == State::Ringing) || mState == State::Early;
    return isBeingCalled && wishes.bestEffortMediaEncryption &&
           mCurrent.purpose != LegPurpose::Retry && mTarget && hasStatus(message, kNotAcceptable) &&
           mBridge.owner().account().isEnabled();
}

// For a peer that takes the call but none of its encrypted media, where no 488 comes. The media
// are then offered again within the standing call.
void SipCall::offerInClearIfRefused() {
    const bool isFirst = !mIsIncoming && mCurrent.purpose != LegPurpose::Retry;
    if (!mHasNoMedia || !isFirst || !wishes.bestEffortMediaEncryption) return;
    // Has to come before the request: it makes wanted() choose clear media, and it keeps this from
    // being done twice.
    mCurrent.purpose = LegPurpose::Retry;
    sendMediaChangeRequest();
}

void SipCall::nameRemote(ConversationStateChangedEvent& event, const SipMessage& message) {
    const resip::NameAddr* const asserted = mBridge.owner().account().assertedIdentity(message);
    // During a handover the answer comes from whoever serves the code, so the copied address of
    // the peer stays.
    if (asserted && mHandedOver.expired()) mRemote.setAddress(*asserted);
    mRemote.describe(event);
    event.answerMode = mAnswerMode;
    event.responseTimeMs = mBridge.responseTimeMs(mCurrent.participant);
}

void SipCall::onAlerting(recon::ParticipantHandle participant, const SipMessage& response) {
    // With a description it has sound already: see onEarlyMedia.
    if (!findLeg(participant) || resip::SdpContents::find(response.getContents())) return;
    auto event = describeState(ConversationState_RemoteRinging, response);
    nameRemote(event, response);
    if (event.remoteDisplayName.empty()) {
        event.remoteDisplayName = response.header(resip::h_To).displayName();
    }
    SipHelpers::populateHistoryInfos(response, event.historyInfo);
    // Being forwarded is remembered: after a 181, a following 180 is still reported as Forwarded
    // and not as Ringing.
    const bool wasForwarded =
        mLastRinging && mLastRinging->extendedStateInfo == ExtendedStateInfo_Forwarded;
    event.extendedStateInfo = event.responseCode == 181 || wasForwarded
                                  ? ExtendedStateInfo_Forwarded
                              : event.responseCode == 182 ? ExtendedStateInfo_Queued
                                                          : ExtendedStateInfo_Ringing;
    // Servers repeat such responses, and forks send their own. Only a change against the last one
    // reported is worth an event.
    const bool isKnown = mLastRinging &&
                         mLastRinging->extendedStateInfo == event.extendedStateInfo &&
                         mLastRinging->contactHeaderField == event.contactHeaderField &&
                         mLastRinging->remoteAddress == event.remoteAddress &&
                         mLastRinging->remoteDisplayName == event.remoteDisplayName;
    if (isKnown) return;
    mLastRinging = event;
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "Firing onConversationStateChanged remote ringing for " << event.remoteAddress);
    // A call that its server moves to somebody else stays connected.
    enter(mState == State::Connected ? State::Connected : State::Ringing, event);
}

void SipCall::onEarlyMedia(recon::ParticipantHandle participant, const SipMessage& response) {
    if (!findLeg(participant)) return;
    auto event = describeState(ConversationState_Early, response);
    nameRemote(event, response);
    enter(mState == State::Connected ? State::Connected : State::Early, event);
}

void SipCall::onConnected(recon::ParticipantHandle participant, const SipMessage& message) {
    const Leg* const leg = findLeg(participant);
    if (!leg) return;
    mCurrent.participant = participant;  // the place that has answered first
    // A leg without a conversation leaves the one already in use.
    if (leg->conversation) mCurrent.conversation = leg->conversation;
    // The place that answered may have another conversation than the one call() opened, so the
    // hold has to be applied to it.
    mBridge.setOnHold(mCurrent.conversation, mIsOnHold);
    followStreams();
    auto event = describeState(ConversationState_Connected, message);
    nameRemote(event, message);
    // A ringing that comes later in the call is news again, even if it looks like the last.
    mLastRinging.reset();
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "ReconConversationManagerImpl::onParticipantConnected(): "
               << &mBridge << " account: " << mBridge.owner().account().handle()
               << " conversation: " << mHandle);
    enter(State::Connected, event);
    // Only now, so that the peer is never without a call, and after nameRemote(), which needs
    // mHandedOver. The exchange keeps a second connect from repeating it.
    if (const auto former = std::exchange(mHandedOver, {}).lock()) former->end();
    // The flag is cleared in any case. If it was set, the address need not be checked, as the call
    // moves anyway.
    if (std::exchange(mMovesWhenConnected, false) || correctAddress()) move();
    offerInClearIfRefused();
}

void SipCall::onRedirected(const SipMessage& response) {
    // Tested first because reading a malformed header would throw.
    if (!response.isWellFormed(resip::h_Contacts) || response.header(resip::h_Contacts).empty()) {
        return;
    }
    const resip::NameAddr& target = response.header(resip::h_Contacts).front();
    if (target.uri().empty()) return;
    mRemote.setAddress(target);
    // Whatever rings at the new place has to be reported, even if it looks like the old one.
    mLastRinging.reset();
    enter(State::Calling, RedirectRequestEvent{readableAddress(mRemote.address()),
                                               response.getRawHeader(resip::HeaderType::Reasons)});
}

void SipCall::onRedirectAnswered(recon::ParticipantHandle participant) {
    if (!findLeg(participant)) {
        addLeg({participant, mCurrent.conversation, LegPurpose::Redirect});
    }
    mCurrent.participant = participant;
    // The state stays; enter() serves here only to report the new address.
    enter(mState, describeOutgoing());
}

void SipCall::completeInvite(SipMessage& invite) {
    // Known only now that the INVITE exists; a retry replaces the value of the first attempt.
    mCallId = invite.header(resip::h_CallID).value();
    if (const auto audio = mStreams.audio()) audio->setCallId(mCallId);
    mBridge.owner().adorn(mHandle, invite);
    if (wishes.location) mBridge.owner().addLocation(invite, *wishes.location, wishes.isAnonymous);
}

// ---- Incoming calls

bool SipCall::isUnanswered() const {
    // The conversation tells more than the state: accept() opens it at once, while the state
    // changes only in onConnected(). So a second accept() or a reject() in between is refused.
    return mIsIncoming && (mState == State::Offered || mState == State::Ringing) &&
           !mCurrent.conversation;
}

void SipCall::onOffered(recon::ParticipantHandle participant, const SipMessage& invite,
                        NewConversationEvent event) {
    // Has to be set before findTwins(), which treats two callers differently.
    mIsIncoming = true;
    mCurrent = {participant, 0, LegPurpose::First};
    addLeg(mCurrent);
    mRemote.setAddress(mBridge.owner().account().senderOf(invite));
    mRemote.setClaimedName(invite.header(resip::h_From));
    findTwins();
    mCallId = invite.header(resip::h_CallID).value();
    mAnswerMode = event.answerMode;
    mRemoteMedia = event.remoteMediaInfo;
    mReplaces = event.conversationToReplace;
    event.account = mBridge.owner().account().handle();
    enter(State::Offered, event);
}

void SipCall::ring() {
    if (!isUnanswered()) return;
    mBridge.alertParticipant(mCurrent.participant, false);
    // Ringing again alerts the caller again, but the application hears of it only once.
    if (mState != State::Offered) return;
    ConversationStateChangedEvent event;
    event.conversationState = ConversationState_LocalRinging;
    event.answerMode = mAnswerMode;
    enter(State::Ringing, event);
}

// Answers either a change of media that the peer has asked for in a standing call or, if there is
// none, the offer of a new one. A failure in either ends the call.
void SipCall::accept() try {
    const auto self = shared_from_this();
    if (const auto asking = findAsking()) {
        mRemote.onOfferAccepted();
        // Before mediaSettings(), which reads the protection taken here.
        takeProtection();
        return mBridge.answerParticipant(asking, mediaSettings());
    }
    if (!isUnanswered()) {
        return fireError("Accept() called without a pending invite or re-invite");
    }
    mCurrent.conversation = mBridge.openConversation(!mIsOnHold);
    // An offered call has the one leg that onOffered() added. It has to know the conversation, as
    // onConnected() and finish() take it from there.
    mLegs.front().conversation = mCurrent.conversation;
    mBridge.addParticipant(mCurrent.conversation, mCurrent.participant);
    mBridge.keepAddress(mCurrent.participant);
    // The network changed while it rang. Clearing the flag keeps onConnected() from moving the
    // call once more.
    if (std::exchange(mMovesWhenConnected, false)) mBridge.renewContact(mCurrent.participant);
    fireInitiated(ConversationType_Incoming);
    takeProtection();
    mBridge.answerParticipant(mCurrent.participant, mediaSettings());
} catch (const std::exception& error) {
    // The user may have no more threads. Nobody rings on in vain.
    fireError(std::string("the call cannot be answered: ") + error.what());
    finish(describeEnd(resip::InviteSessionHandler::Error, nullptr));
}

void SipCall::reject(unsigned statusCode) {
    LOG_AT(Info, LogSubsystem::SIP_CALL, "SipConversationManager::reject(" << mHandle << ")");
    constexpr unsigned kBusy = 486;
    const auto asking = findAsking();
    // 0 leaves the choice to us: 488 for a change of media, 486 for a new call.
    if (statusCode == 0) statusCode = asking ? kNotAcceptable : kBusy;
    // Only these are final answers that refuse: 180 would let it ring on, and 200 would accept.
    if (statusCode < 300 || statusCode > 699) {
        return fireError("reject() takes a status from 300 to 699, and not " +
                         std::to_string(statusCode));
    }
    if (!asking && !isUnanswered()) {
        return fireError(
            "Tried to reject conversation, but no remote participant is available to reject " +
            std::to_string(mHandle));
    }
    const auto self = shared_from_this();
    mBridge.rejectParticipant(asking ? asking : mCurrent.participant, statusCode);
}

void SipCall::redirect(const orv::string& target, const orv::string& reason) {
    const auto address = readTarget(target);
    if (!address) {
        LOG_AT(Warning, LogSubsystem::SIP_CALL, "redirect: nobody is at " << target);
        return;
    }
    const auto self = shared_from_this();
    mBridge.redirectParticipant(mCurrent.participant, *address, reason.view());
}

// ---- Calls that a peer wants us to make

void SipCall::onRequested(recon::ParticipantHandle participant, const SipMessage& refer,
                          const SipCall& asking) {
    // Keeps the embedded headers for the INVITE, while mRemote below gets the address without
    // them.
    mTarget = refer.header(resip::h_ReferTo);
    resip::Uri address = mTarget->uri();
    address.clearEmbeddedHeaders();  // which call to replace is for the INVITE alone
    resip::NameAddr remote = *mTarget;
    remote.setUri(address);
    mRemote.setAddress(remote);
    mRemote.setClaimedName(remote);
    wishes.media = asking.wishes.media;
    wishes.configured = asking.wishes.configured;
    wishes.bestEffortMediaEncryption = asking.wishes.bestEffortMediaEncryption;
    // Whoever is called could otherwise learn who calls, by sending him on.
    wishes.isAnonymous = asking.wishes.isAnonymous;
    // With best effort the new call tries encryption for itself; a mode taken over here would go
    // before that in wanted().
    if (!wishes.bestEffortMediaEncryption) mProtection = asking.mProtection;
    // There is no conversation until acceptTransferRequest() opens one.
    mCurrent = {participant, 0, LegPurpose::First};
    addLeg(mCurrent);
}

void SipCall::onTransferRequested(const std::shared_ptr<SipCall>& request) {
    // A peer can have one wish at a time, or it could fill the memory with them. Whoever does not
    // answer need not ring on when somebody else is called.
    const auto former = std::exchange(mTransferRequest, request).lock();
    if (former && former->state() != State::Connected) former->end();
    const resip::NameAddr& target = request->mRemote.address();
    // Fired at the call whose peer asks, but with the handle of the new one, which is the one to
    // accept or reject.
    mBridge.owner().fire(mHandle, TransferRequestEvent{target.uri().getAOR(false).percentDecoded(),
                                                       target.displayName(), request->handle()});
}

// To be called on the requested call and not on the one whose peer asked. Only Requested allows
// it, so a second acceptance is refused.
void SipCall::acceptTransferRequest() {
    if (mState != State::Requested) return fireError("no transfer asks for this call");
    const auto self = shared_from_this();
    mAnswerMode = mBridge.owner().settings().answerMode;
    logCryptoSuites("acceptIncomingTransferRequestImpl");
    mCurrent.conversation = mBridge.openConversation(true);
    mLegs.front().conversation = mCurrent.conversation;
    mBridge.addParticipant(mCurrent.conversation, mCurrent.participant);
    enter(State::Calling, describeOutgoing());
    // A listener may have ended the call during the event; nobody must be called then.
    if (mState != State::Calling) return;
    const ForcedCodecs forced(mBridge.mediaStack()->codecs(), wishes.media);
    // Before the answer, which sets the new call going: later it could not hide the caller any
    // more.
    mBridge.setAnonymous(mCurrent.participant, wishes.isAnonymous);
    mBridge.answerParticipant(mCurrent.participant, mediaSettings());
}

void SipCall::rejectTransferRequest() {
    if (mState != State::Requested) return fireError("no transfer asks for this call");
    end();  // refuses with 603
}

}  // namespace SipConversation
}  // namespace Orvane
