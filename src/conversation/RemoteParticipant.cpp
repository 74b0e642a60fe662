/*
 * Runs one leg of a call between the dialog layer, the application and the conversations it is in.
 * Events of the dialog layer move its life from waiting or connecting to connected, ending and
 * ended, while media negotiation and transfer are left to two helpers. The dialog set decides
 * which of several forks has the call. Offers and REFERs that cannot go out at once are taken up
 * again by settle, posted to the manager's queue. Without a handle, a leg still runs through its
 * states, but its end goes unreported.
 */
#include "RemoteParticipant.h"

#include <algorithm>

#include "Conversation.h"
#include "ConversationManager.h"
#include "RemoteParticipantDialogSet.h"
#include "SdpRules.h"
#include "UserAgent.h"
#include "UserAgentLog.h"
#include "base/DnsUtil.h"
#include "media/stack/RtpStream.h"
#include "sip/dialog/DialogUsageManager.h"

namespace recon {
namespace {

/// By TerminatedReason.
constexpr const char* kEndings[] = {
    "ended due to an error",       "ended due to a timeout",         "ended due to being replaced",
    "ended locally via BYE",       "received a BYE from peer",       "ended locally via CANCEL",
    "received a CANCEL from peer", "received a rejection from peer", "ended due to being reffered",
    "ended due to a stale call",
};

/// The leg of ours that this header names; null: none.
RemoteParticipant* findNamed(resip::DialogUsageManager& dum, const resip::SipMessage& invite,
                             const char* name, resip::HeaderTag<resip::CallIdValue> header) {
    // Without a usable header the invite is an ordinary one, and no session is looked up.
    if (!invite.isWellFormed(header)) return nullptr;
    const auto& named = invite.header(header);
    LOG_AT(Debug, kUserAgentLog,
           "onInviteReplacesOrJoin: invite has a "
               << name << " header with call-id: " << named.value()
               << " toTag: " << named.param("to-tag") << " fromTag: " << named.param("from-tag"));
    const auto [session, code] = dum.findSession(named);
    if (!session.isValid()) {
        LOG_AT(Info, kUserAgentLog,
               "onInviteReplacesOrJoin: invalid handle for the session in the "
                   << name << " header due to error code: " << code);
        return nullptr;
    }
    // Null too if the session belongs to a dialog that is not one of our legs.
    return dynamic_cast<RemoteParticipant*>(session->getAppDialog().get());
}

bool isReadable(const resip::SdpContents& description) {
    try {
        // The body is parsed on access, so a broken one shows itself only here, as an exception.
        description.session();
        return true;
    } catch (const resip::ParseException&) {
        return false;
    }
}

}  // namespace

RemoteParticipant::RemoteParticipant(ConversationManager& manager, RemoteParticipantDialogSet& set,
                                     ParticipantHandle handle)
    : Participant(manager, handle),
      AppDialog(manager.dum()),
      mSet(set),
      mMedia(*this),
      mTransfer(*this) {
    // The set's state tells the direction: still New means that we are calling, anything later
    // means an incoming call or a further fork.
    mSet.addLeg(*this);
    const bool isFirst = mSet.state() == RemoteParticipantDialogSet::State::New;
    LOG_AT(Info, kUserAgentLog,
           "RemoteParticipant created (" << (isFirst ? "UAC" : "UAS or forked leg")
                                         << "), handle=" << handle);
}

RemoteParticipant::~RemoteParticipant() {
    // Comes first, so that the life is Ended while the conversations let go. onLeft still leads to
    // onHoldChanged then, but nothing is silenced and no work is posted for a leg that is going.
    terminate(0, TerminatedReason::Error, nullptr);
    leaveConversations();
    mSet.removeLeg(*this);
    LOG_AT(Info, kUserAgentLog, "RemoteParticipant destroyed, handle=" << handle());
}

// ---- States

void RemoteParticipant::enter(Life next) {
    // Going from Ending to Ended is logged as one step, since both have the same name in the log.
    const bool isOver = mLife >= Life::Ending && next >= Life::Ending;
    mLife = next;
    if (!isOver) logState();
}

const char* RemoteParticipant::stateName() const {
    switch (mLife) {
        case Life::Waiting:
            return "PendingOODRefer";
        case Life::Connecting:
            return "Connecting";
        case Life::Connected:
            return mTransfer.isOpen() ? "Redirecting" : "Connected";
        default:
            return "Terminating";
    }
}

void RemoteParticipant::logState() const {
    LOG_AT(
        Info, kUserAgentLog,
        "RemoteParticipant::stateTransition of handle=" << handle() << " to state=" << stateName());
}

void RemoteParticipant::logInvalidState(const char* wish) const {
    LOG_AT(Warning, kUserAgentLog,
           "RemoteParticipant::" << wish << " called in invalid state: " << stateName());
}

resip::ServerInviteSession* RemoteParticipant::unanswered() const {
    const auto session = inviteSession();
    // Null as well for a call that we make: its session is no ServerInviteSession, and the cast
    // fails.
    if (!session.isValid() || session->isAccepted()) return nullptr;
    return dynamic_cast<resip::ServerInviteSession*>(session.get());
}

// ---- What the application wants

void RemoteParticipant::alert(bool earlyMedia) {
    resip::ServerInviteSession* const call = unanswered();
    if (!call) return logInvalidState("alert");
    // With early media the answer to the offer travels with the ringing. Otherwise a plain 180
    // goes out and the offer stays open for accept.
    if (earlyMedia && mMedia.wasOffered()) {
        mMedia.answer(MediaNegotiation::With::Ringing);
    } else {
        call->provisional(180, earlyMedia);
    }
}

void RemoteParticipant::accept(const CallMediaSettings& settings) {
    // Waiting means that somebody has asked us to make this call, so accepting it sends an INVITE.
    // The profile has to be chosen before that; it is taken from the conversation joined last.
    if (mLife == Life::Waiting) {
        enter(Life::Connecting);
        mMedia.setSettings(settings);
        if (!conversations().empty()) mSet.useProfile(conversations().back()->profile());
        return mSet.invite();
    }
    resip::ServerInviteSession* const call = unanswered();
    // Without an unanswered call this may still be the answer to an offer in a running call, which
    // has no INVITE to accept along with it.
    const auto with = call ? MediaNegotiation::With::Acceptance : MediaNegotiation::With::Nothing;
    if (mMedia.wasOffered()) {
        mMedia.setSettings(settings);
        mMedia.answer(with);
    } else if (call && mMedia.acceptLater()) {
        // The answer that goes out with the ringing has not left yet.
    } else if (call && mMedia.isAgreed()) {
        // The media was agreed during the ringing, so the 200 has nothing left to negotiate.
        call->accept(200);
    } else if (call) {
        mMedia.setSettings(settings);
        // The invite came without an offer: ours goes out with the acceptance, and the peer
        // answers it.
        mMedia.offer(with);
    } else {
        logInvalidState("accept");
    }
}

void RemoteParticipant::reject(unsigned code) {
    // No call exists yet, so it is the referral that gets the code. The set has nothing more to do
    // after that and is released.
    if (mLife == Life::Waiting) {
        mSet.refuseReferral(code);
        terminate(code, TerminatedReason::Rejected, nullptr);
        return mManager.release(mSet);
    }
    const auto session = inviteSession();
    // Only a peer who waits for an answer can be refused: to his invite, or to an offer in a
    // running call.
    const bool isAsking = session.isValid() && (unanswered() || mMedia.wasOffered());
    if (!isAsking) return logInvalidState("reject");
    LOG_AT(Info, kUserAgentLog, "Reject with code: " << code);
    if (code == 415) {
        session->reject415({resip::Mime("application", "sdp")});
    } else {
        session->reject(static_cast<int>(code));
    }
    mMedia.drop();
}

void RemoteParticipant::updateMedia(const CallMediaSettings& settings, bool sendOffer) {
    LOG_AT(Info, kUserAgentLog, "RemoteParticipant::updateMedia");
    mMedia.setSettings(settings);
    sendOffer ? mMedia.request() : mMedia.keepBack();
}

void RemoteParticipant::updateMediaConnection() {
    mMedia.renewMedia();
}

void RemoteParticipant::destroy(const resip::Data& reason) {
    if (mLife == Life::Waiting) return reject(603);
    if (mLife >= Life::Ending) return;
    // Whoever has sent the peer to somebody else may hang up at once.
    if (mLife == Life::Connected) mTransfer.proceed();
    // Set before hangUp, so that a second destroy returns at once and a settle already posted
    // finds the leg no longer connected.
    enter(Life::Ending);
    if (!mSet.hasLost(*this)) mMedia.stop();
    mSet.hangUp(*this, reason);
}

// ---- What becomes of it

void RemoteParticipant::post(std::function<void()> work, std::uint32_t delayMs) {
    mManager.post(
        [leg = AppDialog::getHandle(), work = std::move(work)] {
            // The leg may be deleted before the work runs, and the work may hold a bare pointer to
            // it, as settleSoon's does. The handle is therefore checked when the work runs, not
            // when it is posted.
            if (leg.isValid()) work();
        },
        delayMs);
}

void RemoteParticipant::settleSoon(std::uint32_t pauseMs) {
    // At most one settle is under way. A second call changes nothing, not even the pause: after
    // 2000 ms, a wish for 0 ms still waits for the first.
    if (mLife != Life::Connected || mWillSettle) return;
    if (mMedia.isSettled() && !mTransfer.isWaiting()) return;
    mWillSettle = true;
    post([this] { settle(); }, pauseMs);
}

void RemoteParticipant::settle() {
    // Cleared first, so that whatever happens below can ask for another round.
    mWillSettle = false;
    // Once the peer tries to reach somebody else, that may take minutes: he can be taken off hold.
    const bool isFree = mLife == Life::Connected && handle() != 0 &&
                        mMedia.state() == MediaNegotiation::State::Idle &&
                        !mTransfer.isUnanswered();
    // A waiting REFER goes before the media. If one goes out, the media has to wait for a later
    // settle.
    if (isFree && !mTransfer.proceed()) mMedia.settle();
}

void RemoteParticipant::terminate(unsigned code, TerminatedReason reason,
                                  const SipMessage* message) {
    const Life former = mLife;
    // Set before anything else is told, so that a call coming back from below finds the leg ended.
    // The former life decides what follows: Connecting means the call was never taken.
    enter(Life::Ended);
    if (former == Life::Ended) return;
    const bool isRefused = former == Life::Connecting;
    auto* const predecessor =
        mPredecessor.isValid() ? static_cast<RemoteParticipant*>(mPredecessor.get()) : nullptr;
    if (predecessor && !isRefused) predecessor->destroy({});  // its server may leave that to us
    // Nobody knows this leg, such as one that has handed its name to a successor, so there is no
    // end to report.
    if (handle() == 0) return;
    // The name and places go back to the predecessor, whose call goes on. Returning here keeps the
    // application from hearing of an end.
    if (predecessor && isRefused) {
        // The peer's server has sent the call to somebody who does not take it.
        moveTo(*predecessor);
        predecessor->media().takeStreams(message);
        return;
    }
    LOG_AT(Info, kUserAgentLog, "Cleaning up call");
    mManager.onParticipantTerminated(handle(), code, reason, message);
    mSet.closeMedia();
}

void RemoteParticipant::markStale() {
    if (mLife == Life::Connecting && handle()) mManager.onParticipantUACConnected(handle());
}

void RemoteParticipant::addReferral(const RemoteParticipant& call) {
    // Calls that are gone are dropped on each addition, so the list does not grow with every
    // referral of a long call.
    std::erase_if(mReferrals, [](const auto& referral) { return !referral.isValid(); });
    mReferrals.push_back(call.AppDialog::getHandle());
}

bool RemoteParticipant::hasManyReferrals() const {
    constexpr int kMany = 50;
    // Only calls that still exist count: 49 are not many, 50 are.
    return std::count_if(mReferrals.begin(), mReferrals.end(),
                         [](const auto& referral) { return referral.isValid(); }) >= kMany;
}

// ---- The dialog layer's events

void RemoteParticipant::locate(const SipMessage& message) {
    if (message.isRequest()) {
        // The first proxy writes down where a request has come to it from.
        const auto& vias = message.header(resip::h_Vias);
        // Each proxy puts its Via on top, so the last one is the sender's own. With a single Via
        // no proxy lies between, and the packet's source is the peer. With two or more, the source
        // is a proxy, so the "received" of the last Via counts, or its sent-by host if that is
        // empty.
        const resip::Via& first = vias.back();
        mHost = vias.size() == 1
                    ? message.getSource()
                    : resip::GenericIPAddress::parse(first.received().empty() ? first.sentByHost()
                                                                              : first.received());
    } else if (!message.exists(resip::h_RecordRoutes)) {
        // With a Record-Route the source would be a proxy, so the Contact is read instead. If
        // there is none either, mHost keeps its value.
        mHost = message.getSource();
    } else if (message.exists(resip::h_Contacts)) {
        // Many learn from their server how others see them.
        mHost =
            resip::GenericIPAddress::parse(message.header(resip::h_Contacts).front().uri().host());
    }
}

void RemoteParticipant::onNewSession(const SipMessage& response) {
    locate(response);
    if (!handle()) return;
    // A call that comes from a redirection is reported with both handles, so that the application
    // can connect it to the one before.
    if (const ParticipantHandle redirected = mSet.takeRedirected()) {
        mManager.onNewRedirectedSession(handle(), redirected, response);
    } else {
        mManager.onNewOutgoingSession(handle(), response);
    }
}

void RemoteParticipant::onProvisional(const SipMessage& response) {
    if (!mSet.hasLost(*this) && handle()) {
        mManager.onParticipantAlerting(handle(), response);
    }
}

void RemoteParticipant::onEarlyMedia(const SipMessage& response, const resip::SdpContents& sdp) {
    if (mSet.hasLost(*this)) {
        LOG_AT(Warning, kUserAgentLog, "Stale fork");
        return;
    }
    mMedia.onEarlyAnswer(sdp, response);
    if (handle()) mManager.onParticipantEarlyMedia(handle(), response);
}

void RemoteParticipant::onAnswer(const SipMessage& message, const resip::SdpContents& answer) {
    if (mSet.hasLost(*this)) return;
    if (message.isRequest()) locate(message);
    mMedia.onAnswer(answer, message);
    const auto session = inviteSession();
    // An answer before the call is accepted means early media; later on it only settles the media.
    if (session.isValid() && session->isEarly() && handle()) {
        mManager.onParticipantEarlyMedia(handle(), message);
    }
}

void RemoteParticipant::onAccepted(const SipMessage& response) {
    if (!mSet.choose(*this)) {
        // Two places have taken the call; the first one has it.
        enter(Life::Ended);
        mSet.onForkLost(*this);
        // The peer at this fork believes he has the call, so he needs a proper end, not just
        // silence.
        inviteSession()->end();
        return;
    }
    // Has to come before connect, which may already renew the media. The other forks are dropped
    // last, once this leg is connected.
    mMedia.onChosen();
    connect(response);
    mSet.dropOthers();
}

void RemoteParticipant::onAcknowledged(const SipMessage& ack) {
    connect(ack);
}

void RemoteParticipant::connect(const SipMessage& message) {
    // Reached from both the 2xx and the ACK, but only the first time counts. An ACK that arrives
    // after destroy does not bring the leg back to life.
    if (mLife != Life::Connecting) return;
    enter(Life::Connected);
    if (mMedia.remote() && mSet.isElsewhere(*mMedia.remote())) mMedia.renewMedia();
    if (handle()) mManager.onParticipantConnected(handle(), message);
    settleAfterAck();
}

void RemoteParticipant::onTerminated(TerminatedReason reason, const SipMessage* message) {
    const bool isResponse = message && message->isResponse();
    // A BYE, a CANCEL or no message at all gives 0; a 486 from the peer gives 486.
    const auto code =
        isResponse ? static_cast<unsigned>(message->header(resip::h_StatusLine).statusCode()) : 0u;
    // The texts are picked by the reason's number, so a new reason needs its text at the same
    // position.
    LOG_AT(Info, kUserAgentLog, "onTerminated: handle=" << handle() << ", " << kEndings[reason]);
    mTransfer.abandon();
    if (reason == TerminatedReason::LocalCancel) {
        // The set decides what our CANCEL means for this leg, so no end is reported from here.
        mSet.onCancelled(code, message);
    } else {
        terminate(code, reason, message);
    }
}

void RemoteParticipant::onForkDestroyed() {
    // A fork that lost in onAccepted is already Ended and known to the set; it must not be counted
    // as lost twice.
    if (mLife == Life::Ended) return;
    enter(Life::Ended);
    mSet.onForkLost(*this);
}

void RemoteParticipant::onOffer(const SipMessage& message, const resip::SdpContents& offer) {
    const auto session = inviteSession();
    if (!session.isValid()) return;
    const auto offered = readOffer(offer, *mSet.profile(), *mManager.userAgent().getCodecFactory());
    // Refused before mMedia has seen the offer, so in a running call the media already agreed
    // stays as it was.
    if (offered.isUnknown || !isReadable(offer)) return session->reject(488);
    locate(message);
    const bool changed = mMedia.onOffer(offer);
    // An offer in an unanswered invite announces a new call; any other one is a change the
    // application has to decide on.
    if (unanswered()) return announce(message, &offered);
    mManager.onParticipantMediaChangeRequested(handle(), offered.settings, changed, message);
}

void RemoteParticipant::onOfferRequired(const SipMessage& message) {
    // A new call without an offer is announced without media details. In a running call mMedia
    // deals with it, and the application is not asked.
    if (unanswered()) return announce(message, nullptr);
    mMedia.onOfferRequired();
}

bool RemoteParticipant::refuseAnswerMode(const SipMessage& invite, bool& autoAnswer) {
    const ConversationProfile& profile = *mSet.profile();
    const auto automatic = profile.allowsAutomaticAnswer(invite);
    // With answerModeChallenge set, the profile's leave is not enough: the invite must also be the
    // server's own. A refusal follows only if the invite requires a mode it cannot have; a mere
    // wish for automatic answer lets the phone ring.
    const bool isTrusted = !profile.answerModeChallenge || mSet.isServersOwn(invite);
    autoAnswer = automatic.allowed && isTrusted;
    const char* forbidden = nullptr;
    if (!autoAnswer) {
        const auto manual = profile.allowsManualAnswer(invite);
        if (automatic.required) {
            forbidden = "automatic answer forbidden";
        } else if (!manual.allowed && manual.required) {
            forbidden = "manual answer forbidden";
        }
    }
    if (!forbidden) return false;
    // The application has not heard of this call, so without a handle it will not hear of its end
    // either.
    forgetHandle();
    const resip::Warning warning(399, resip::DnsUtil::getHostName(), forbidden);
    inviteSession()->reject(403, &warning);
    return true;
}

void RemoteParticipant::announce(const SipMessage& invite, const OfferedMedia* offered) {
    IncomingCall call;
    // Must come before any report, since a refused invite is already rejected when this returns.
    if (refuseAnswerMode(invite, call.autoAnswer)) return;
    if (offered) {
        call.offered = offered->settings;
        call.codecMismatch = offered->codecMismatch;
        call.audioMismatch = offered->audioMismatch;
        call.videoMismatch = offered->videoMismatch;
    }
    auto& dum = mManager.dum();
    // Replaces is looked at before Join. If the call named is not one of ours, the invite is
    // announced like any other.
    if (const auto* replaced = findNamed(dum, invite, "replaces", resip::h_Replaces)) {
        mManager.onIncomingTransferRequest(handle(), replaced->handle(), invite, call);
    } else if (const auto* joined = findNamed(dum, invite, "join", resip::h_Join)) {
        mManager.onIncomingJoinRequest(handle(), joined->handle(), invite, call);
    } else {
        mManager.onIncomingParticipant(handle(), invite, call);
    }
}

// ---- Hold

void RemoteParticipant::onJoined(Conversation& conversation) {
    // The list has to be up to date first, because onHoldChanged reads it.
    Participant::onJoined(conversation);
    onHoldChanged();
}

void RemoteParticipant::onLeft(Conversation& conversation) {
    Participant::onLeft(conversation);
    onHoldChanged();
}

void RemoteParticipant::onHoldChanged() {
    const auto& places = conversations();
    // One place that does not hold is enough to take the call off hold. In no conversation at all
    // this is true, so a call that has left its last one is held.
    const bool held = std::all_of(places.begin(), places.end(),
                                  [](const Conversation* place) { return place->shouldHold(); });
    // Stores the new state and compares it with the old one in one step, so only a real change
    // reaches the peer.
    if (std::exchange(mIsHeld, held) == held) return;
    LOG_AT(Info, kUserAgentLog,
           "RemoteParticipant::" << (held ? "hold" : "unhold") << " request: handle=" << handle());
    // Takes effect here at once, while the peer learns of the hold only when settle gets to it.
    if (held && mLife == Life::Connected) mMedia.silence();
    askAgain();
}

void RemoteParticipant::askAgain() {
    // The wish has changed, so a refusal of the former one no longer counts.
    mMedia.forgetRefusal();
    settleSoon();
}

}  // namespace recon
