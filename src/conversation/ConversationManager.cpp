/*
 * Runs conversations, players and calls by handle and connects them to the dialog layer. A command
 * looks its handle up and passes the wish on to the object found; an unknown handle ends in
 * silence, a log line or a closing event, not in an exception. Conversations and players are owned
 * by maps, an outgoing call by mUnsent until it is taken from there. What ends goes through
 * release into mEnded and is deleted by a posted buryAll, so that methods still on the stack can
 * return first.
 */
#include "ConversationManager.h"

#include <algorithm>
#include <atomic>

#include "CallMediaFactory.h"
#include "Conversation.h"
#include "LocalParticipant.h"
#include "MediaResourceParticipant.h"
#include "NetworkMediaFactory.h"
#include "PostedWork.h"
#include "RemoteParticipant.h"
#include "RemoteParticipantDialogSet.h"
#include "UserAgent.h"
#include "UserAgentLog.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/message/SdpContents.h"
#include "sip/transaction/SipStack.h"

namespace recon {
namespace {

// Relaxed order is enough, as only the number itself has to be unique and no other data is
// published with it. The old value is returned, so a counter that starts at 1 gives 1 first and
// leaves 0 free for "none".
std::uint32_t next(std::atomic<std::uint32_t>& counter) {
    return counter.fetch_add(1, std::memory_order_relaxed);
}

void logCodecs(CodecFactory& factory) {
    SdpCodecs codecs;
    factory.getSdpCodecs(true, true, false, codecs);
    if (codecs.empty()) LOG_AT(Err, kUserAgentLog, "No codec plugins found. Cannot start.");
    LOG_AT(Info, kUserAgentLog, "Loaded codecs are:");
    for (const auto& codec : codecs) {
        LOG_AT(Info, kUserAgentLog,
               "  " << codec.mimeSubtype << " MediaType: " << codec.mimeType
                    << " SampleRate: " << codec.rate << " PayloadType: " << codec.payloadType
                    << " PacketLength: " << codec.packetTime / 1000);
    }
}

}  // namespace

// Each kind of handle has its own counter, so a conversation and a participant may both be number
// 1. The atomic counter allows a handle to be drawn on any thread, before the command that uses it
// is posted.
ConversationHandle ConversationManager::getNewConversationHandle() {
    static std::atomic<std::uint32_t> counter{1};
    return next(counter);
}

ParticipantHandle ConversationManager::getNewParticipantHandle() {
    static std::atomic<std::uint32_t> counter{1};
    return next(counter);
}

ConversationProfileHandle ConversationManager::getNewConversationProfileHandle() {
    static std::atomic<std::uint32_t> counter{1};
    return next(counter);
}

ConversationManager::ConversationManager(UserAgent& userAgent,
                                         std::unique_ptr<CallMediaFactory> media)
    : mUserAgent(userAgent),
      mDum(*userAgent.getDialogUsageManager()),
      mMedia(media ? std::move(media) : std::make_unique<NetworkMediaFactory>(userAgent)) {
    // The dialog layer gets the bare address of this object for each role, so it has to outlive
    // the manager, whose destructor takes every one of these entries back.
    mDum.setInviteSessionHandler(this);
    mDum.setDialogSetHandler(this);
    mDum.addOutOfDialogHandler(resip::OPTIONS, this);
    mDum.addOutOfDialogHandler(resip::REFER, this);
    mDum.addClientSubscriptionHandler("refer", this);
    mDum.addServerSubscriptionHandler("refer", this);
    logCodecs(*userAgent.getCodecFactory());
}

ConversationManager::~ConversationManager() {
    // The handlers go first, so that no callback of the dialog layer reaches a manager that is
    // half taken down. The loop further down repeats because deleting one batch can put new
    // objects into mEnded, for which no posted command would come any more.
    mDum.setInviteSessionHandler(nullptr);
    mDum.setDialogSetHandler(nullptr);
    mDum.removeOutOfDialogHandler(resip::OPTIONS, this);
    mDum.removeOutOfDialogHandler(resip::REFER, this);
    mDum.addClientSubscriptionHandler("refer", nullptr);
    mDum.addServerSubscriptionHandler("refer", nullptr);
    for (RemoteParticipantDialogSet* call : mCalls) call->abandon();
    while (!mEnded.empty()) buryAll();
    for (const auto& [handle, player] : mPlayers) player->abandon();
}

// The command holds only a weak reference to mIsAlive, so work that is still queued when the
// manager goes is dropped and may capture `this`. The test does not keep the manager alive while
// the work runs: it has to be destroyed on the thread that runs the commands.
void ConversationManager::post(std::function<void()> work, std::uint32_t delayMs) {
    auto command =
        std::make_unique<PostedWork>([manager = std::weak_ptr(mIsAlive), work = std::move(work)] {
            if (!manager.expired()) work();
        });
    if (delayMs == 0) return mDum.post(std::move(command));
    // The stack only keeps the time; mDum is named as the receiver, so delayed work runs in the
    // same place as work posted at once.
    mDum.stack().postMS(std::move(command), delayMs, &mDum);
}

// ---- Profiles

ConversationProfileHandle ConversationManager::addConversationProfile(
    std::shared_ptr<ConversationProfile> profile, bool defaultOutgoing) {
    const auto handle = getNewConversationProfileHandle();
    // Written into the caller's own object, which is stored without a copy. Whoever keeps the
    // pointer goes on changing the registered profile.
    profile->handle = handle;
    // The test is for a missing default, not for a first call of this method: after the last
    // profile was removed, the next one prepares the keys again. It has to stand before the next
    // line, which sets the default.
    if (!mDefaultOutgoingProfile) mMedia->prepareKeys(*profile);
    if (defaultOutgoing || !mDefaultOutgoingProfile) mDefaultOutgoingProfile = handle;
    mProfiles[handle] = std::move(profile);
    return handle;
}

ConversationProfileHandle ConversationManager::cloneConversationProfile(
    ConversationProfileHandle base) {
    const auto original = getConversationProfile(base);
    // The copy carries the handle of its original until addConversationProfile overwrites it. An
    // unknown base gives 0.
    return original ? addConversationProfile(std::make_shared<ConversationProfile>(*original)) : 0;
}

void ConversationManager::removeConversationProfile(ConversationProfileHandle profile) {
    mProfiles.erase(profile);
    if (profile != mDefaultOutgoingProfile) return;
    // The first profile left takes over as default, and 0 means that there is none. Conversations
    // created earlier are not touched, since they hold a profile of their own.
    mDefaultOutgoingProfile = mProfiles.empty() ? 0 : mProfiles.begin()->first;
}

std::shared_ptr<ConversationProfile> ConversationManager::getConversationProfile(
    ConversationProfileHandle profile) const {
    const auto entry = mProfiles.find(profile);
    return entry == mProfiles.end() ? nullptr : entry->second;
}

std::shared_ptr<ConversationProfile> ConversationManager::getDefaultOutgoingConversationProfile()
    const {
    return getConversationProfile(mDefaultOutgoingProfile);
}

// Tries three ways in order: the exact request URI, then the To address against the From address
// of each profile, then the default. The result is null only when there is no default profile
// either.
std::shared_ptr<ConversationProfile> ConversationManager::getIncomingConversationProfile(
    const resip::SipMessage& request) const {
    const auto known = mIncomingProfileByUri.find(request.header(resip::h_RequestLine).uri());
    if (known != mIncomingProfileByUri.end()) {
        // The table may still name a profile that has been removed; the search then goes on by
        // address instead of giving up.
        if (const auto profile = getConversationProfile(known->second)) return profile;
    }
    const resip::Data called = request.header(resip::h_To).uri().getAorLower();
    for (const auto& [handle, profile] : mProfiles) {
        const resip::Data own = profile->getDefaultFrom().uri().getAorLower();
        LOG_AT(Info, kUserAgentLog,
               "getIncomingConversationProfile: comparing toAor=" << called
                                                                  << " to defaultFromAor=" << own);
        if (own.equalsNoCase(called)) return profile;
    }
    LOG_AT(Info, kUserAgentLog,
           "getIncomingConversationProfile: no matching profile found, falling back to default "
           "outgoing profile");
    return getDefaultOutgoingConversationProfile();
}

// ---- Conversations

Conversation* ConversationManager::getConversation(ConversationHandle conversation) const {
    const auto entry = mConversations.find(conversation);
    return entry == mConversations.end() ? nullptr : entry->second.get();
}

// The handle is drawn first and returned in any case. Without any profile nothing is stored under
// it, and later commands find no conversation there.
ConversationHandle ConversationManager::createConversation(ConversationProfileHandle profile) {
    const auto handle = getNewConversationHandle();
    auto base = getConversationProfile(profile);
    if (!base) base = getDefaultOutgoingConversationProfile();
    if (!base) {
        LOG_AT(Warning, kUserAgentLog,
               "CreateConversationCmd: unable to retrieve a conversation profile.");
        return handle;
    }
    // The conversation gets a copy of the profile, so later changes to the registered one do not
    // reach it, nor do changes made here reach other conversations.
    mConversations[handle] =
        std::make_unique<Conversation>(*this, handle, std::make_shared<ConversationProfile>(*base));
    return handle;
}

void ConversationManager::destroyConversation(ConversationHandle conversation) {
    if (Conversation* const found = getConversation(conversation)) found->destroy({});
}

void ConversationManager::joinConversation(ConversationHandle source,
                                           ConversationHandle destination) {
    Conversation* const from = getConversation(source);
    Conversation* const to = getConversation(destination);
    if (!from || !to || from == to) return;
    const std::vector<Participant*> members = from->members();
    // Adding comes before destroy on purpose. Each member is then in two conversations, so destroy
    // only takes it out of the old one; in the other order the calls would be ended. A member that
    // was already in the destination keeps its gains there.
    for (Participant* member : members) to->add(*member, from->gainsOf(*member));
    from->destroy({});
}

void ConversationManager::addParticipant(ConversationHandle conversation,
                                         ParticipantHandle participant) {
    Conversation* const to = getConversation(conversation);
    Participant* const found = getParticipant(participant);
    if (to && found) to->add(*found);
}

void ConversationManager::removeParticipant(ConversationHandle conversation,
                                            ParticipantHandle participant) {
    Conversation* const from = getConversation(conversation);
    Participant* const found = getParticipant(participant);
    if (from && found) from->remove(*found);
}

void ConversationManager::moveParticipant(ParticipantHandle participant, ConversationHandle source,
                                          ConversationHandle destination) {
    Conversation* const from = getConversation(source);
    Conversation* const to = getConversation(destination);
    Participant* const found = getParticipant(participant);
    // The same conversation twice has to be refused: add would do nothing for a member, and remove
    // would then take it out.
    if (!from || !to || !found || from == to) return;
    // Added first, so that the participant is at no moment without a conversation. Unlike in
    // joinConversation its gains stay behind, and it arrives at full volume.
    to->add(*found);
    from->remove(*found);
}

ConversationHandle ConversationManager::relateConversation(
    const Conversation& original, Participant& participant,
    const std::function<bool(const Participant&)>& comes) {
    const auto handle = getNewConversationHandle();
    // Shares the profile object of the original, where createConversation makes a copy.
    auto related = std::make_unique<Conversation>(*this, handle, original.profile());
    Conversation& conversation = *related;
    // Stored before anyone joins, so that what onJoined sets off can already find the conversation
    // by its handle.
    mConversations[handle] = std::move(related);
    for (Participant* member : original.members()) {
        // The chosen members stay in the original too and are in both from now on, each with the
        // same gains in both.
        if (comes(*member)) conversation.add(*member, original.gainsOf(*member));
    }
    conversation.add(participant);
    return handle;
}

// ---- Participants

Participant* ConversationManager::getParticipant(ParticipantHandle participant) const {
    const auto entry = mParticipants.find(participant);
    return entry == mParticipants.end() ? nullptr : entry->second;
}

RemoteParticipant* ConversationManager::getRemoteParticipant(ParticipantHandle participant) const {
    // The cast of a null pointer gives null again, so an unknown handle and a participant of
    // another kind look the same to the caller.
    return dynamic_cast<RemoteParticipant*>(getParticipant(participant));
}

ParticipantHandle ConversationManager::createLocalParticipant() {
    const auto handle = getNewParticipantHandle();
    // The new participant is in no conversation yet; addParticipant has to bring it into one.
    mPlayers[handle] = std::make_unique<LocalParticipant>(*this, handle);
    return handle;
}

ParticipantHandle ConversationManager::createMediaResourceParticipant(
    ConversationHandle conversation, const resip::Uri& media) {
    const auto handle = getNewParticipantHandle();
    Conversation* const where = getConversation(conversation);
    if (!where) {
        LOG_AT(Warning, kUserAgentLog,
               "CreateMediaResourceParticipantCmd: invalid conversation handle.");
        // The handle has already been drawn, so its end is reported as for any other. The event
        // arrives before this method returns, when the caller does not know the number yet.
        onParticipantDestroyed(handle);
        return handle;
    }
    auto player = std::make_unique<MediaResourceParticipant>(*this, handle, media);
    MediaResourceParticipant& added = *player;
    mPlayers[handle] = std::move(player);
    where->add(added);
    // Only after the join, so that the player is already in its conversation when it starts.
    added.startPlay();
    return handle;
}

void ConversationManager::destroyParticipant(ParticipantHandle participant,
                                             const resip::Data& reason) {
    if (Participant* const found = getParticipant(participant)) found->destroy(reason);
}

void ConversationManager::shutdown() {
    // Handles are collected first because destroying changes the maps, and each is looked up
    // again, so one that has ended meanwhile is passed over. Participants are collected after the
    // conversations are done: those left over are, for example, in no conversation at all.
    std::vector<ConversationHandle> conversations;
    for (const auto& [handle, conversation] : mConversations) conversations.push_back(handle);
    for (const auto handle : conversations) {
        LOG_AT(Info, kUserAgentLog, "Destroying conversation: " << handle);
        destroyConversation(handle);
    }
    std::vector<ParticipantHandle> participants;
    for (const auto& [handle, participant] : mParticipants) participants.push_back(handle);
    for (const auto handle : participants) {
        LOG_AT(Info, kUserAgentLog, "Destroying participant: " << handle);
        destroyParticipant(handle);
    }
}

// Keeps the object alive until the posted command runs. Only the first of a batch posts: if a call
// and then its conversation end in one turn, there is one command for two entries. The void
// pointer still deletes each object as its real type, since it was made from a typed one.
void ConversationManager::bury(std::shared_ptr<void> ended) {
    if (mEnded.empty()) post([this] { buryAll(); });
    mEnded.push_back(std::move(ended));
}

// Deletion happens when the local list goes out of scope. By then mEnded is empty, so a bury
// called from a destructor posts a new command and does not touch the list being deleted.
void ConversationManager::buryAll() {
    // With a call its conversation may end, and joins the next ones.
    const auto ended = std::exchange(mEnded, {});
}

// Safe to repeat, as a second call finds no entry. The reference stays valid after the erase
// because bury has taken the object over, and the application hears of the end when the handle can
// no longer be found.
void ConversationManager::release(Conversation& conversation) {
    const auto entry = mConversations.find(conversation.handle());
    if (entry == mConversations.end()) return;
    bury(std::shared_ptr<Conversation>(std::move(entry->second)));
    mConversations.erase(entry);
    onConversationDestroyed(conversation.handle());
    LOG_AT(Info, kUserAgentLog, "Conversation destroyed, handle=" << conversation.handle());
}

void ConversationManager::release(Participant& player) {
    const auto entry = mPlayers.find(player.handle());
    if (entry == mPlayers.end()) return;
    bury(std::shared_ptr<Participant>(std::move(entry->second)));
    mPlayers.erase(entry);
    // Called last, when the handle is gone from mPlayers. A participant that is not owned there
    // returns above and is not ended here.
    player.end();
}

// Hands the ownership to the caller, who has to keep the result or the call is deleted at once.
// Null means that the call is no longer in mUnsent.
std::unique_ptr<RemoteParticipantDialogSet> ConversationManager::takeUnsent(
    const RemoteParticipantDialogSet& call) {
    const auto entry = std::find_if(mUnsent.begin(), mUnsent.end(),
                                    [&](const auto& unsent) { return unsent.get() == &call; });
    if (entry == mUnsent.end()) return nullptr;
    auto taken = std::move(*entry);
    mUnsent.erase(entry);
    return taken;
}

void ConversationManager::release(RemoteParticipantDialogSet& call) {
    // Does nothing for a call that has already been taken out of mUnsent, since its ownership lies
    // elsewhere then.
    if (auto unsent = takeUnsent(call)) {
        bury(std::shared_ptr<RemoteParticipantDialogSet>(std::move(unsent)));
    }
}

// ---- Calls that go out

void ConversationManager::createRemoteParticipant(ParticipantHandle participant,
                                                  ConversationHandle conversation,
                                                  const resip::NameAddr& target,
                                                  const CallMediaSettings& settings,
                                                  const OutgoingCallOptions& options) {
    Conversation* const where = getConversation(conversation);
    if (!where) {
        LOG_AT(Warning, kUserAgentLog,
               "CreateRemoteParticipantCmd: invalid conversation handle: "
                   << conversation << " new participant-handle: " << participant);
        // The caller already knows this handle, so it gets the same two last events as a call that
        // fails later, in the same order and before this method returns.
        onParticipantTerminated(participant, 0, TerminatedReason::Error, nullptr);
        return onParticipantDestroyed(participant);
    }
    auto call = std::make_unique<RemoteParticipantDialogSet>(*this, participant, where->profile(),
                                                             Invitation{target, options});
    where->add(*call->firstLeg());
    // Set before invite, so that the wishes are there when the call goes out.
    call->firstLeg()->media().setSettings(settings);
    // The call has to be in mUnsent before invite, which may end it at once: release then finds it
    // there and buries it, and it lives until invite has returned.
    mUnsent.push_back(std::move(call));
    mUnsent.back()->invite();
}

// ---- What the application wants of a call

namespace {

/// `name`: of what the leg is to do. False when it cannot.
template <typename Wish>
bool forLeg(RemoteParticipant* leg, const char* name, Wish wish) {
    if (!leg) {
        LOG_AT(Debug, kUserAgentLog, "RemoteParticipant::" << name << ": there is no such call");
        return false;
    }
    // Exceptions of the SIP layer stop here and become a log line and false, so a command that
    // comes too late for its call does not break the worker. Exceptions of other types pass
    // through.
    try {
        wish(*leg);
        return true;
    } catch (const resip::BaseException& e) {
        LOG_AT(Warning, kUserAgentLog, "RemoteParticipant::" << name << " exception: " << e);
        return false;
    }
}

}  // namespace

void ConversationManager::alertParticipant(ParticipantHandle participant, bool earlyMedia) {
    forLeg(getRemoteParticipant(participant), "alert", [&](auto& leg) { leg.alert(earlyMedia); });
}

void ConversationManager::answerParticipant(ParticipantHandle participant,
                                            const CallMediaSettings& settings) {
    RemoteParticipant* const found = getRemoteParticipant(participant);
    if (forLeg(found, "accept", [&](auto& leg) { leg.accept(settings); })) return;
    // Reached when accept has thrown, but also when there is no such call; then this only logs a
    // second time.
    forLeg(found, "reject", [](auto& leg) { leg.reject(500); });  // nobody waits in vain
}

void ConversationManager::setAnonymous(ParticipantHandle participant, bool isAnonymous) {
    // Applies to the whole dialog set and not only to the leg with this handle.
    forLeg(getRemoteParticipant(participant), "setAnonymous",
           [&](auto& leg) { leg.set().setAnonymous(isAnonymous); });
}

void ConversationManager::rejectParticipant(ParticipantHandle participant, unsigned statusCode) {
    forLeg(getRemoteParticipant(participant), "reject", [&](auto& leg) { leg.reject(statusCode); });
}

bool ConversationManager::isMediaChangeRequested(ParticipantHandle participant) const {
    RemoteParticipant* const leg = getRemoteParticipant(participant);
    // A call that has not been answered yet gives false even if its first offer is waiting, so
    // true means a change within a running call.
    return leg && !leg->unanswered() && leg->media().state() == MediaNegotiation::State::Asked;
}

void ConversationManager::redirectParticipant(ParticipantHandle participant,
                                              const resip::NameAddr& destination,
                                              const resip::Data& reason) {
    RemoteParticipant* const found = getRemoteParticipant(participant);
    if (!found) {
        LOG_AT(Warning, kUserAgentLog, "Didn't find remoteParticipant for transfer");
        return;
    }
    // Names a destination address and leaves the session empty; redirectToParticipant does the
    // reverse and names the session of another call.
    forLeg(found, "redirect", [&](auto& leg) { leg.transfer().begin({destination, {}, reason}); });
}

void ConversationManager::redirectToParticipant(ParticipantHandle participant,
                                                ParticipantHandle destination,
                                                ConversationManager* destinationManager) {
    // The destination may belong to another account. Handles are unique within the process, but
    // each manager finds only its own participants, so the right one has to be asked.
    const ConversationManager& other = destinationManager ? *destinationManager : *this;
    RemoteParticipant* const target = other.getRemoteParticipant(destination);
    RemoteParticipant* const found = getRemoteParticipant(participant);
    if (!found || !target) {
        LOG_AT(
            Info, kUserAgentLog,
            "ConversationManager::redirectToParticipant(): failed to retrieve both participants, "
            "participant handle: "
                << participant << " participant: " << found << " destination participant handle: "
                << destination << " participant: " << target);
    }
    forLeg(found, "redirectToParticipant", [&](auto& leg) {
        // If only the target is missing, begin is still called and gets an empty session handle.
        leg.transfer().begin(
            {{}, target ? target->inviteSession() : resip::InviteSessionHandle(), {}});
    });
}

void ConversationManager::updateMedia(ParticipantHandle participant,
                                      const CallMediaSettings& settings, bool sendOffer) {
    forLeg(getRemoteParticipant(participant), "updateMedia",
           [&](auto& leg) { leg.updateMedia(settings, sendOffer); });
}

void ConversationManager::askAgain(ParticipantHandle participant) {
    forLeg(getRemoteParticipant(participant), "askAgain", [](auto& leg) { leg.askAgain(); });
}

void ConversationManager::updateMediaConnection(ParticipantHandle participant) {
    forLeg(getRemoteParticipant(participant), "updateMediaConnection",
           [&](auto& leg) { leg.updateMediaConnection(); });
}

void ConversationManager::updateLocalInterfaceOverride(ParticipantHandle participant,
                                                       const resip::Data& address,
                                                       const resip::Data& sessionAddress) {
    // Set on the dialog set, so it holds for all legs of the call.
    forLeg(getRemoteParticipant(participant), "updateLocalInterfaceOverride",
           [&](auto& leg) { leg.set().overrideLocalInterface(address, sessionAddress); });
}

void ConversationManager::provideAppSpecifiedOffer(ParticipantHandle participant,
                                                   const resip::SdpContents& offer) {
    // The application gets no result back: if the description cannot be used and the SIP layer
    // throws, that shows only in the log. The same goes for the answer below.
    forLeg(getRemoteParticipant(participant), "provideAppSpecifiedOffer",
           [&](auto& leg) { leg.media().useOffer(offer); });
}

void ConversationManager::provideAppSpecifiedAnswer(ParticipantHandle participant,
                                                    const resip::SdpContents& answer) {
    forLeg(getRemoteParticipant(participant), "provideAppSpecifiedAnswer",
           [&](auto& leg) { leg.media().useAnswer(answer); });
}

std::shared_ptr<RtpStream> ConversationManager::getRtpStream(ParticipantHandle participant,
                                                             MediaType type) const {
    const RemoteParticipant* const leg = getRemoteParticipant(participant);
    // Streams belong to the dialog set, so two legs of one set give the same stream. Null for an
    // unknown handle.
    return leg ? leg->set().media().stream(type) : nullptr;
}

resip::InviteSessionHandle ConversationManager::getInviteSession(
    ParticipantHandle participant) const {
    const RemoteParticipant* const leg = getRemoteParticipant(participant);
    // An unknown handle gives an empty session handle, which the caller has to test before using
    // it.
    return leg ? leg->inviteSession() : resip::InviteSessionHandle();
}

}  // namespace recon
