/*
 * Connects the calls of one account with the recon conversation layer. Events arrive with a
 * participant or session handle, are traced to a SipCall through mLegs, and are then handed to
 * that call or fired through the owner as application events. A call hears only of participants
 * entered with file(), so that has to happen before their events can reach it. mCalls and mRetired
 * own the calls, mLegs merely points at them, and mNames keeps a participant's handle longer than
 * mLegs does, for its late messages. mProfile holds the present settings and addresses; after a
 * registration the legs are compared with it and brought up to date.
 */
#include "ReconConversationManagerImpl.h"

#include <orvane/IpHelpers.h>

#include "CallEvents.h"
#include "CallRecords.h"
#include "MediaConversion.h"
#include "SipAVConversationManagerImpl.h"
#include "base/DnsUtil.h"
#include "conversation/RemoteParticipant.h"
#include "conversation/RemoteParticipantDialogSet.h"
#include "media/stack/MediaStackImpl.h"
#include "sip/dialog/Subscription.h"
#include "sip/message/SdpContents.h"
#include "sip/message/SipHelpers.h"

namespace Orvane {
namespace SipConversation {

using recon::ParticipantHandle;

ReconConversationManagerImpl::ReconConversationManagerImpl(
    SipAVConversationManagerImpl& owner, ReconUserAgent& userAgent,
    std::shared_ptr<webrtc_recon::MediaStackImpl> media)
    : ConversationManager(userAgent),
      mOwner(owner),
      mMediaStack(std::move(media)),
      mProfile(std::make_shared<recon::ConversationProfile>(dum().getMasterProfile())),
      mDevice(createLocalParticipant()) {
    // Fills the profile before it is added, so that the base class does not get one with nothing
    // but the master profile's values.
    updateProfile();
    addConversationProfile(mProfile, true);
}

// Calls are created with a reference to this object, so they are ended here, while the maps and
// the base class still exist.
ReconConversationManagerImpl::~ReconConversationManagerImpl() {
    endCalls();
}

// ---- Calls

std::shared_ptr<SipCall> ReconConversationManagerImpl::addCall(SipConversationHandle handle,
                                                               SipCall::State state) {
    // The handle must be a new one: if it were in use, its entry would be overwritten and mCalls
    // would let go of the former call.
    return mCalls[handle] = std::make_shared<SipCall>(*this, handle, state);
}

// Looks at mCalls only. A call that went through retire() is no longer found here, but by
// findRetired().
std::shared_ptr<SipCall> ReconConversationManagerImpl::find(SipConversationHandle call) const {
    const auto entry = mCalls.find(call);
    return entry == mCalls.end() ? nullptr : entry->second;
}

std::shared_ptr<SipCall> ReconConversationManagerImpl::findRetired(
    SipConversationHandle call) const {
    const auto entry = mRetired.find(call);
    return entry == mRetired.end() ? nullptr : entry->second;
}

// Returns a copy that shares ownership, so callers can loop over it while calls retire or are
// removed and thereby change mCalls.
std::vector<std::shared_ptr<SipCall>> ReconConversationManagerImpl::calls() const {
    std::vector<CallPtr> all;
    for (const auto& [handle, call] : mCalls) all.push_back(call);
    return all;
}

// Works in two stages. First the running calls end, which may move them to mRetired by way of
// retire(); then the retired ones report their end at once. The second loop starts again from
// begin() each time, since an entry may vanish during the call, and it finishes only because
// tellEndNow() leads to the call's removal from mRetired.
void ReconConversationManagerImpl::endCalls() {
    for (const CallPtr& call : calls()) call->end();
    while (!mRetired.empty()) mRetired.begin()->second->tellEndNow();
}

// Passing null takes the participant out of mLegs but leaves mNames alone, so adorn() still knows
// whose messages the leg sends. onParticipantDestroyed() clears that entry later. As mLegs holds
// plain pointers, a call must be filed out with null before it is destroyed.
void ReconConversationManagerImpl::file(ParticipantHandle participant, SipCall* call) {
    if (call) {
        mLegs[participant] = call;
        mNames[participant] = call->handle();
    } else {
        mLegs.erase(participant);
    }
}

ReconConversationManagerImpl::CallPtr ReconConversationManagerImpl::callOf(
    ParticipantHandle participant) const {
    const auto entry = mLegs.find(participant);
    // Turns the plain pointer into shared ownership, so that the call outlives the handler even if
    // it is removed from the maps while it deals with the event.
    return entry == mLegs.end() ? nullptr : entry->second->shared_from_this();
}

ReconConversationManagerImpl::CallPtr ReconConversationManagerImpl::knownCallOf(
    ParticipantHandle participant) const {
    auto call = callOf(participant);
    if (!call) {
        LOG_AT(Warning, LogSubsystem::SIP_CALL,
               "Could not find SipConversationHandle for recon ParticipantHandle " << participant);
    }
    return call;
}

// Goes from a dialog usage to its app dialog and from there to the remote participant. The cast is
// a dynamic one because an app dialog need not be a RemoteParticipant; in that case, and for
// handles that are no longer valid, the result is 0.
template <typename Usage>
ParticipantHandle ReconConversationManagerImpl::participantOf(const resip::Handle<Usage>& usage) {
    if (!usage.isValid() || !usage->getAppDialog().isValid()) return 0;
    const auto* const leg = dynamic_cast<recon::RemoteParticipant*>(usage->getAppDialog().get());
    return leg ? leg->handle() : 0;
}

template <typename Usage>
ReconConversationManagerImpl::CallPtr ReconConversationManagerImpl::callOf(
    const resip::Handle<Usage>& usage) const {
    return callOf(participantOf(usage));
}

// Gives 0 when the participant has no call, for instance because the call to be replaced has ended
// in the meantime. offer() passes that 0 on in its event.
SipConversationHandle ReconConversationManagerImpl::handleOf(ParticipantHandle participant) const {
    const auto call = callOf(participant);
    return call ? call->handle() : 0;
}

recon::ConversationHandle ReconConversationManagerImpl::openConversation(bool withDevice) {
    // Comes before createConversation(), so that the new conversation starts with the present
    // settings and addresses, not with those of the last update.
    updateProfile();
    const auto conversation = createConversation();
    if (withDevice) addParticipant(conversation, mDevice);
    return conversation;
}

// Holding takes only the user's device out of the conversation; the peer's participant stays in
// it. Resuming adds the same device again.
void ReconConversationManagerImpl::setOnHold(recon::ConversationHandle conversation, bool on) {
    on ? removeParticipant(conversation, mDevice) : addParticipant(conversation, mDevice);
}

// Also 0 when the participant is gone, so 0 does not prove a quick answer.
unsigned ReconConversationManagerImpl::responseTimeMs(ParticipantHandle participant) const {
    const recon::RemoteParticipant* const leg = getRemoteParticipant(participant);
    return leg ? leg->set().getResponseTime() : 0;
}

// ---- The way to the peers

void ReconConversationManagerImpl::updateProfile() {
    mOwner.fillProfile(*mProfile);
}

// Fills the profile that is handed in, which need not be mProfile. Both get their values from the
// owner's fillProfile().
void ReconConversationManagerImpl::updateConversationProfile(
    std::shared_ptr<recon::ConversationProfile>& profile) {
    mOwner.fillProfile(*profile);
}

// Chooses between three reactions. If the binding has not moved and the owner does not ignore
// that, calls stay where they are and merely look for their media again. Otherwise either one call
// is handed over by starcode, or each call moves by itself. For example, WasAway with
// ignoresBinding() false leads to findMedia() and ringOnBriefly() for each call and then returns;
// with ignoresBinding() true the same event goes on to the handover or to move().
void ReconConversationManagerImpl::onRegistered(
    const SipAccount::SipRegistrationSuccessEvent& event) {
    // Has to come first: what follows compares legs with mProfile and copies its addresses into
    // them.
    updateProfile();
    const bool hasMoved = event.continuity == SipAccount::Continuity::HasMoved;
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "ReconConversationManagerImpl::hasLocalBindingUpdated(): new-binding: "
               << event.localContact.uri().getAOR(true) << " has-updated: " << hasMoved);
    LOG_AT(Info, LogSubsystem::SIP_CALL, "updateLocalContact: " << event.localContact);
    if (!hasMoved && !mOwner.ignoresBinding()) {
        const bool wasAway = event.continuity == SipAccount::Continuity::WasAway;
        for (const CallPtr& call : calls()) {
            call->findMedia();
            if (wasAway) call->ringOnBriefly();
        }
        return;
    }
    if (mOwner.handsOverByCode()) {
        const CallPtr kept = mOwner.keepOneCall();
        // The owner picks one call, which may belong to another manager. Only the manager that
        // carries it sends the starcode, so it is not sent twice.
        if (kept && &kept->bridge() == this) {
            LOG_AT(Info, LogSubsystem::SIP_CALL,
                   "ReconConversationManagerImpl::startStarcodeHandovers(): send starcode for "
                   "active call: "
                       << kept->handle());
            handOver(*kept, SipAVConversationManagerImpl::nextHandle());
        }
        return;
    }
    for (const CallPtr& call : calls()) call->move();
}

// Creates a second call under the handle `successor`, which dials the starcode to take over from
// `call`. If the account is not enabled, nothing is created, and `successor` remains a handle
// without a call.
void ReconConversationManagerImpl::handOver(SipCall& call, SipConversationHandle successor) {
    constexpr const char* kOperation =
        "SipConversationManager::networkChangeStarcodeHandoverImpl(): ";
    const SipAccount::Account& account = mOwner.account();
    if (!account.isEnabled()) {
        LOG_AT(Info, LogSubsystem::SIP_CALL,
               kOperation << "network change handover attempted while account " << account.handle()
                          << " was disabling for conversation handle: " << call.handle());
        return;
    }
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           kOperation << "original conversation handle: " << call.handle());
    addCall(successor)->startHandover(call, mOwner.settings().networkChangeHandoverStarcode);
}

// Builds the contact from the account's registered one and sets it on the leg, without sending
// anything itself. If the registered contact has no host, the leg's former contact is kept with
// host and port cleared. If it has one, the peer's host may have to change as well, see
// hasMovedAlong().
void ReconConversationManagerImpl::renewContact(ParticipantHandle participant) {
    recon::RemoteParticipant* const leg = getRemoteParticipant(participant);
    if (!leg) return;
    // A copy, because the leg's contact is replaced below while the former one is still needed for
    // comparison and for the log.
    const resip::NameAddr former = leg->getLocalContact();
    const SipAccount::SipAccountHandle account = mOwner.account().handle();
    resip::Uri registered = mOwner.account().contact().uri();
    registered.removeParam("rinstance");  // by which the server proves itself: no peer may know it
    resip::NameAddr contact(registered);
    if (contact.uri().host().empty()) {  // the transport knows its address
        LOG_AT(Debug, LogSubsystem::SIP_CALL,
               "updateLocalContact: resetting host and port in local contact "
                   << former << " for account-handle " << account);
        contact = former;
        resip::Uri uri = contact.uri();
        uri.setHost("");
        uri.setPort(0);
        contact.setUri(uri);
    } else {
        LOG_AT(Debug, LogSubsystem::SIP_CALL,
               "updateLocalContact: updating local contact from "
                   << former << " to " << contact << " for account-handle " << account);
        // A peer that shared our old host is no longer found there, so the leg's remote host
        // becomes our new one; otherwise the next request would go to the abandoned address.
        if (hasMovedAlong(*leg, former)) leg->setRemoteHost(contact.uri().host());
    }
    leg->setLocalContact(contact);
}

// A shared host is not enough, as the peer might be behind the router that we have just left. So
// the leg's own address must either still be the present one, which means that only the router's
// address changed, or equal the shared host, which means that the peer is on this machine.
// Example: contact and peer both show router R, and the leg uses local address L. If the profile
// still says L, the result is true; if it says M now, it is false.
bool ReconConversationManagerImpl::hasMovedAlong(const recon::RemoteParticipant& peer,
                                                 const resip::NameAddr& former) const {
    const auto session = peer.inviteSession();
    const resip::Data& host = former.uri().host();
    if (!session.isValid() || session->remoteTarget().host() != host) return false;
    // Whoever leaves the house leaves the others behind.
    const resip::Data& address = peer.set().profile()->localInterfaceOverride;
    return address == mProfile->localInterfaceOverride || address == host;
}

// The order matters. renewContact() asks hasMovedAlong(), which needs the address the leg has used
// so far; keepAddress() replaces that with the present one, and if it ran first, the comparison
// would always succeed. The re-INVITE goes last, so that it carries both the new contact and the
// new address.
void ReconConversationManagerImpl::moveLeg(ParticipantHandle participant) {
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           "updateMediaConnection (send re-INVITE) for recon remote participant " << participant);
    renewContact(participant);
    keepAddress(participant);
    updateMediaConnection(participant);
}

// Copies the addresses from mProfile as they are and does not refresh them. Whoever needs the
// latest ones calls updateProfile() first, as correctAddress() does.
void ReconConversationManagerImpl::keepAddress(ParticipantHandle participant) {
    updateLocalInterfaceOverride(participant, mProfile->localInterfaceOverride,
                                 mProfile->sessionAddress);
}

bool ReconConversationManagerImpl::correctAddress(ParticipantHandle participant) {
    const recon::RemoteParticipant* const leg = getRemoteParticipant(participant);
    if (!leg) return false;
    // Copied before the update, since the leg's profile changes below and there would be nothing
    // left to compare with.
    const resip::Data told = leg->set().profile()->mediaAddress();
    updateProfile();
    keepAddress(participant);
    return leg->set().profile()->mediaAddress() != told;
}

// Decides in two cases. If the leg still uses the phone's present address, only the contact's host
// can have changed, and the call is out of reach when both hosts are known and differ. If the
// phone has another address now, a connection to the server went with the old one, so anything but
// UDP counts as lost; with UDP the peer can still answer as long as the old address is available
// on this phone. Example: on a change from Wi-Fi to mobile with UDP, the call remains reachable
// while the Wi-Fi address exists.
bool ReconConversationManagerImpl::isOutOfReach(ParticipantHandle participant) const {
    const recon::RemoteParticipant* const leg = getRemoteParticipant(participant);
    if (!leg) return false;
    const resip::Data& address = leg->set().profile()->localInterfaceOverride;
    const SipAccount::Account& account = mOwner.account();
    if (address == mProfile->localInterfaceOverride) {
        // The router's address may be another one, or the router itself.
        const resip::Data former = leg->getLocalContact().uri().host();
        const resip::Data& present = account.contact().uri().host();
        return !former.empty() && !present.empty() && former != present;
    }
    // Servers cannot open connections to us.
    const bool usesConnection =
        !account.server().isAnyAddress() && account.server().getType() != resip::TransportType::UDP;
    return usesConnection || !IpHelpers::isAvailableIpAddress(address);
}

// Compares the leg's profile with mProfile by IP version. A NAT64 prefix means that the network
// translates, so a difference would not matter and the result is false.
bool ReconConversationManagerImpl::hasOtherIpVersion(ParticipantHandle participant) const {
    const recon::RemoteParticipant* const leg = getRemoteParticipant(participant);
    if (!leg || mOwner.account().nat64Prefix()) return false;
    // Behind a gateway our address has another version than the peer's.
    const auto isIpv4 = [](const recon::ConversationProfile& profile) {
        const resip::Data& shown = profile.sessionAddress;
        // The address shown in the session goes before the local one; the latter counts only when
        // no session address is set.
        return resip::DnsUtil::isIpv4Text(shown.empty() ? profile.localInterfaceOverride : shown);
    };
    return isIpv4(*leg->set().profile()) != isIpv4(*mProfile);
}

// ---- Incoming calls

void ReconConversationManagerImpl::offer(ParticipantHandle participant, const SipMessage& invite,
                                         const recon::IncomingCall& call,
                                         const NewConversationEvent& kind) {
    // Without this check, a renewed offer for the same participant would create a second call and
    // a second event for the application.
    if (callOf(participant)) return;  // the caller offers other media before anybody has answered
    // 480 is "Temporarily Unavailable": with nobody to hear of the call, the caller is turned away
    // before a call is created.
    if (!mOwner.isHeard()) return rejectParticipant(participant, 480);
    // The description comes from the INVITE, and the three fields that only the calling handler
    // knows are put on top. For an ordinary call `kind` is empty, so they keep their default
    // values.
    NewConversationEvent event =
        describeIncomingCall(invite, call, mOwner.account().senderOf(invite));
    event.conversationType = kind.conversationType;
    event.conversationToReplace = kind.conversationToReplace;
    event.conversationToJoin = kind.conversationToJoin;
    // An INVITE without SDP is valid, as the offer may then come from our side. It is noted in the
    // log and the call goes on as usual.
    if (!resip::SdpContents::find(invite.getContents())) {
        LOG_AT(Debug, LogSubsystem::SIP_CALL, "onIncomingParticipant: Empty INVITE - no SDP Offer");
    }
    const auto offered = addCall(SipAVConversationManagerImpl::nextHandle());
    LOG_AT(Stack, LogSubsystem::SIP_CALL,
           "ReconConversationManagerImpl::onNewSession(): added new conversation: "
               << offered->handle());
    offered->onOffered(participant, invite, std::move(event));
}

void ReconConversationManagerImpl::onIncomingParticipant(ParticipantHandle participant,
                                                         const SipMessage& invite,
                                                         const recon::IncomingCall& call) {
    offer(participant, invite, call, {});
}

void ReconConversationManagerImpl::onIncomingTransferRequest(ParticipantHandle participant,
                                                             ParticipantHandle replaced,
                                                             const SipMessage& invite,
                                                             const recon::IncomingCall& call) {
    NewConversationEvent kind;
    kind.conversationType = ConversationType_IncomingTransferRequest;
    kind.conversationToReplace = handleOf(replaced);
    offer(participant, invite, call, kind);
}

void ReconConversationManagerImpl::onIncomingJoinRequest(ParticipantHandle participant,
                                                         ParticipantHandle joined,
                                                         const SipMessage& invite,
                                                         const recon::IncomingCall& call) {
    NewConversationEvent kind;
    kind.conversationType = ConversationType_IncomingJoinRequest;
    kind.conversationToJoin = handleOf(joined);
    offer(participant, invite, call, kind);
}

// A peer asks us by REFER to call somebody. The request becomes a call of its own in state
// Requested, and the call it came from is told about it. Without such a call there is nobody to
// ask, and the request is declined with 603.
void ReconConversationManagerImpl::onRequestOutgoingParticipant(ParticipantHandle participant,
                                                                ParticipantHandle asking,
                                                                const SipMessage& refer) {
    const auto asked = callOf(asking);
    if (!asked) return rejectParticipant(participant, 603);
    const auto request =
        addCall(SipAVConversationManagerImpl::nextHandle(), SipCall::State::Requested);
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "ReconConversationManagerImpl::onRequestOutgoingParticipant(): added new conversation: "
               << request->handle());
    // The new call learns its participant and the REFER first, so that it is set up by the time
    // the asking call gets to see it.
    request->onRequested(participant, refer, *asked);
    asked->onTransferRequested(request);
}

// ---- News for the calls

void ReconConversationManagerImpl::onRelatedConversation(recon::ConversationHandle conversation,
                                                         ParticipantHandle participant,
                                                         recon::ConversationHandle,
                                                         ParticipantHandle originalParticipant) {
    // Looked up by the original participant, because the new one from the fork is not filed yet.
    // The call receives the new participant and its conversation.
    if (const auto call = callOf(originalParticipant)) call->onForked(participant, conversation);
}

void ReconConversationManagerImpl::onParticipantRedirected(ParticipantHandle participant,
                                                           const SipMessage& response) {
    if (const auto call = callOf(participant)) call->onRedirected(response);
}

void ReconConversationManagerImpl::onParticipantMovesOn(ParticipantHandle participant,
                                                        const resip::NameAddr& target) {
    if (const auto call = callOf(participant)) call->onMovedOn(target);
}

void ReconConversationManagerImpl::onNewRedirectedSession(ParticipantHandle participant,
                                                          ParticipantHandle redirected,
                                                          const SipMessage&) {
    // The call is still filed under the redirected participant; `participant` is the new session
    // that takes its place.
    const auto call = callOf(redirected);
    if (call) call->onRedirectAnswered(participant);
}

void ReconConversationManagerImpl::onParticipantAlerting(ParticipantHandle participant,
                                                         const SipMessage& response) {
    if (const auto call = callOf(participant)) call->onAlerting(participant, response);
}

void ReconConversationManagerImpl::onParticipantEarlyMedia(ParticipantHandle participant,
                                                           const SipMessage& response) {
    if (const auto call = callOf(participant)) call->onEarlyMedia(participant, response);
}

void ReconConversationManagerImpl::onReadyToSendInvite(ParticipantHandle participant,
                                                       SipMessage& invite) {
    if (const auto call = callOf(participant)) call->completeInvite(invite);
}

void ReconConversationManagerImpl::onParticipantConnected(ParticipantHandle participant,
                                                          const SipMessage& message) {
    if (const auto call = callOf(participant)) call->onConnected(participant, message);
}

void ReconConversationManagerImpl::onParticipantTerminated(ParticipantHandle participant, unsigned,
                                                           TerminatedReason reason,
                                                           const SipMessage* message) {
    if (const auto call = callOf(participant)) call->onLegEnded(participant, reason, message);
}

// The last event for a participant. If a call is still filed under it, that call has not let go of
// the leg, so it is told of the end as an error without a message. Only then does the mNames entry
// go, as no more messages will need it.
void ReconConversationManagerImpl::onParticipantDestroyed(ParticipantHandle participant) {
    const auto call = callOf(participant);
    if (call) call->onLegEnded(participant, TerminatedReason::Error, nullptr);
    mNames.erase(participant);
}

void ReconConversationManagerImpl::onParticipantInfo(ParticipantHandle participant,
                                                     const SipMessage& info) {
    if (const auto call = knownCallOf(participant)) return call->onInfo(participant, info);
    // An INFO wants an answer even when there is no call to deal with it, so it is accepted here
    // with 200. When there is a call, answering is left to onInfo().
    const auto session = getInviteSession(participant);
    if (session.isValid()) session->acceptNIT(200);
}

void ReconConversationManagerImpl::onParticipantInfoFailure(ParticipantHandle participant,
                                                            const SipMessage&) {
    // The argument tells whether the INFO failed: true here, false in onInfoSuccess().
    if (const auto call = knownCallOf(participant)) call->onInfoAnswered(true);
}

void ReconConversationManagerImpl::onInfoSuccess(resip::InviteSessionHandle session,
                                                 const SipMessage&) {
    if (const auto call = callOf(session)) call->onInfoAnswered(false);
}

// ---- Transfers that we have asked for

void ReconConversationManagerImpl::onParticipantRedirectProgress(ParticipantHandle participant,
                                                                 const SipMessage& notify) {
    if (const auto call = callOf(participant)) call->onTransferProgress(describeProgress(notify));
}

void ReconConversationManagerImpl::onParticipantRedirectSuccess(ParticipantHandle participant,
                                                                const SipMessage* message) {
    const auto call = callOf(participant);
    if (!call) return;
    // Without a message there is no progress to describe, so the call gets an empty event, and the
    // second argument tells it so.
    call->onTransferred(message ? describeProgress(*message) : TransferProgressEvent(), !message);
}

void ReconConversationManagerImpl::onParticipantRedirectFailure(ParticipantHandle participant,
                                                                unsigned statusCode,
                                                                const resip::Data&,
                                                                const SipMessage* message) {
    const auto call = callOf(participant);
    if (!call) return;
    // A failure may come without a message, for instance when no response arrived; the event is
    // then built from the status code alone. It takes the same way as progress, and the code in
    // the event makes the difference.
    call->onTransferProgress(message ? describeProgress(*message) : describeProgress(statusCode));
}

void ReconConversationManagerImpl::onReferResponse(resip::InviteSessionHandle session,
                                                   const SipMessage& response) {
    // The base class handles the response first, and the call is looked up afterwards, so a call
    // that ends during this step gets no event.
    ConversationManager::onReferResponse(session, response);
    const int code = response.header(resip::h_StatusLine).statusCode();
    const auto call = callOf(session);
    // Provisional responses are not reported: a 100 ends here, while a 202 or a 603 reaches the
    // application.
    if (!call || code < 200) return;
    mOwner.fire(call->handle(), TransferResponseEvent{static_cast<unsigned>(code),
                                                      SipHelpers::getFirstWarning(response)});
}

// ---- Media

void ReconConversationManagerImpl::onParticipantMediaStreamCreated(
    ParticipantHandle participant, std::shared_ptr<recon::RtpStream> stream) {
    if (const auto call = knownCallOf(participant)) call->onStreamCreated(stream);
}

void ReconConversationManagerImpl::onParticipantRefreshed(recon::ParticipantHandle participant,
                                                          const SipMessage& request) {
    if (const auto call = callOf(participant)) call->onRefreshed(request);
}

void ReconConversationManagerImpl::onParticipantMediaChangeRequested(
    ParticipantHandle participant, const recon::CallMediaSettings& offered, bool,
    const SipMessage& message) {
    if (const auto call = callOf(participant)) call->onMediaOffered(offered, message);
}

void ReconConversationManagerImpl::onParticipantMediaChanged(ParticipantHandle participant,
                                                             const recon::NegotiatedMedium& audio,
                                                             const recon::NegotiatedMedium& video,
                                                             const SipMessage* message) {
    if (const auto call = callOf(participant)) call->onMediaChanged(audio, video, message);
}

void ReconConversationManagerImpl::onParticipantRelayLost(ParticipantHandle participant) {
    if (const auto call = callOf(participant)) call->onRelayLost();
}

void ReconConversationManagerImpl::onParticipantMediaLost(ParticipantHandle participant) {
    if (const auto call = callOf(participant)) call->onMediaLost();
}

void ReconConversationManagerImpl::onParticipantHeldUnawares(ParticipantHandle participant) {
    if (const auto call = callOf(participant)) call->onHeldUnawares();
}

void ReconConversationManagerImpl::onParticipantOutOfReach(ParticipantHandle participant,
                                                           recon::MediaType type) {
    if (const auto call = callOf(participant)) call->onOutOfReach(type);
}

void ReconConversationManagerImpl::onParticipantUnsuited(ParticipantHandle participant) {
    if (const auto call = callOf(participant)) call->onUnsuited();
}

// True only when the call's application writes the SDP itself, and it then gets our proposed media
// as an event. Otherwise nothing is fired and the result is false. onLocalSdpAnswer() follows the
// same rule and adds the peer's offer.
bool ReconConversationManagerImpl::onLocalSdpOffer(ParticipantHandle participant,
                                                   const recon::CallMediaSettings& local) {
    const auto call = callOf(participant);
    if (!call || !call->wishes.writesSdp) return false;
    mOwner.fire(call->handle(), LocalSdpOfferEvent{toMediaInfos(local)});
    return true;
}

bool ReconConversationManagerImpl::onLocalSdpAnswer(ParticipantHandle participant,
                                                    const resip::SdpContents& offer,
                                                    const recon::CallMediaSettings& local) {
    const auto call = callOf(participant);
    if (!call || !call->wishes.writesSdp) return false;
    mOwner.fire(
        call->handle(),
        LocalSdpAnswerEvent{toMediaInfos(local), describeSdp(offer, SessionDescriptionType_Offer)});
    return true;
}

void ReconConversationManagerImpl::onAnswer(resip::InviteSessionHandle session,
                                            const SipMessage& message,
                                            const resip::SdpContents& answer) {
    // The conversation manager processes the answer before the application hears of it. The call
    // is looked up only after that, since processing may have ended it. onOffer() keeps the same
    // order.
    ConversationManager::onAnswer(session, message, answer);
    const auto call = callOf(session);
    if (!call) return;
    mOwner.fire(call->handle(),
                SdpOfferAnswerEvent{describeSdp(answer, SessionDescriptionType_Answer),
                                    answerModeOf(message)});
}

void ReconConversationManagerImpl::onOffer(resip::InviteSessionHandle session,
                                           const SipMessage& message,
                                           const resip::SdpContents& offer) {
    ConversationManager::onOffer(session, message, offer);
    const auto call = callOf(session);
    if (!call) return;
    mOwner.fire(call->handle(),
                SdpOfferAnswerEvent{describeSdp(offer, SessionDescriptionType_Offer),
                                    answerModeOf(message)});
}

// ---- Messages

void ReconConversationManagerImpl::onTerminated(resip::InviteSessionHandle session,
                                                TerminatedReason reason,
                                                const SipMessage* message) {
    // The account is told even when no call is filed for the session. `message` can be null, and a
    // request such as BYE says nothing about the server, so only responses are passed on.
    ConversationManager::onTerminated(session, reason, message);
    // A server in trouble is one for the whole account.
    if (message && message->isResponse()) mOwner.account().handle5xx(*message);
}

// Adorns each outgoing message of the session, then adds our identity to certain responses to an
// INVITE: the display name to a 180, and P-Asserted-Identity to a 200 if the profile wants it. A
// 183 gets neither.
void ReconConversationManagerImpl::onReadyToSend(resip::InviteSessionHandle session,
                                                 SipMessage& message) {
    adorn(participantOf(session), message);
    // Must stay ahead of the status line's use below, which requests do not have.
    if (!message.isResponse() || message.method() != resip::INVITE) return;
    const int code = message.header(resip::h_StatusLine).statusCode();
    const orv::string& name = mOwner.account().getSettings().displayName;
    if (code == 180 && !name.empty()) message.header(resip::h_To).setDisplayName(name.view());
    if (code == 200 && mProfile->includePAssertedIdentity) {
        resip::ParserContainer<resip::NameAddr> identities;
        identities.push_back(mProfile->getDefaultFrom());
        message.header(resip::h_PAssertedIdentities) = identities;
    }
}

// Uses mNames instead of mLegs, so that messages sent after the call was filed out, such as a
// final BYE, are still adorned with its handle. Participants that were never filed are skipped.
void ReconConversationManagerImpl::adorn(ParticipantHandle participant, SipMessage& message) {
    const auto name = mNames.find(participant);
    if (name != mNames.end()) mOwner.adorn(name->second, message);
}

void ReconConversationManagerImpl::onReadyToSend(resip::ClientSubscriptionHandle subscription,
                                                 SipMessage& message) {
    // Subscriptions carry the messages about a transfer, and these are adorned only if the
    // settings ask for it, unlike those of the call itself.
    if (mOwner.settings().adornTransferMessages) adorn(participantOf(subscription), message);
}

void ReconConversationManagerImpl::onReadyToSend(resip::ServerSubscriptionHandle subscription,
                                                 SipMessage& message) {
    if (mOwner.settings().adornTransferMessages) adorn(participantOf(subscription), message);
}

}  // namespace SipConversation
}  // namespace Orvane
