/*
 * Keeps the list of who belongs together and tells the members when the need for hold changes.
 * Joining and leaving both run through changeMembers, which compares shouldHold before and after;
 * the mixer is asked for new weights afterwards. Once destroy has been called, the departure of
 * the last member hands the conversation to the manager for release.
 */
#include "Conversation.h"

#include <algorithm>

#include "ConversationManager.h"
#include "LocalParticipant.h"
#include "RemoteParticipant.h"
#include "UserAgentLog.h"

namespace recon {
namespace {

template <typename Kind>
bool has(const std::vector<Participant*>& members) {
    return std::any_of(members.begin(), members.end(), [](const Participant* member) {
        return dynamic_cast<const Kind*>(member) != nullptr;
    });
}

}  // namespace

Conversation::Conversation(ConversationManager& manager, ConversationHandle handle,
                           std::shared_ptr<ConversationProfile> profile)
    : mManager(manager), mHandle(handle), mProfile(std::move(profile)) {
    LOG_AT(Info, kUserAgentLog, "Conversation created, handle=" << handle);
}

bool Conversation::hasCalls() const {
    return has<RemoteParticipant>(mMembers);
}

bool Conversation::shouldHold() const {
    return !has<LocalParticipant>(mMembers) || !hasCalls();
}

// With a sound device inside, the first call turns shouldHold from true to false and everyone
// hears of it, the newcomer included; a second call changes nothing and nobody is told. One who
// has just left is no longer in the list and is not told either.
void Conversation::changeMembers(const std::function<void()>& change) {
    const bool held = shouldHold();
    change();
    if (mIsEnding || shouldHold() == held) return;
    for (Participant* member : mMembers) member->onHoldChanged();
}

MixGains Conversation::gainsOf(const Participant& participant) const {
    const auto entry = mGains.find(&participant);
    return entry == mGains.end() ? MixGains() : entry->second;
}

void Conversation::add(Participant& participant, MixGains gains) {
    if (std::find(mMembers.begin(), mMembers.end(), &participant) != mMembers.end()) {
        LOG_AT(Debug, kUserAgentLog,
               "Conversation::addParticipant: participant "
                   << participant.handle() << " already in conversation " << mHandle);
        return;
    }
    // Stored before the join, so that gainsOf already gives the right value inside onJoined.
    // Adding a member again returns above and leaves its gains as they were.
    if (gains != MixGains()) mGains[&participant] = gains;
    changeMembers([&] {
        mMembers.push_back(&participant);
        participant.onJoined(*this);
    });
    LOG_AT(
        Info, kUserAgentLog,
        "Participant handle=" << participant.handle() << " added to conversation handle=" << mHandle
                              << " (BridgePort=" << participant.getConnectionPortOnBridge() << ")");
    mManager.bridgeMixer().calculateMixWeightsForParticipant(participant);
}

void Conversation::remove(Participant& participant) {
    if (std::find(mMembers.begin(), mMembers.end(), &participant) == mMembers.end()) return;
    changeMembers([&] {
        std::erase(mMembers, &participant);
        participant.onLeft(*this);
    });
    mGains.erase(&participant);
    mManager.bridgeMixer().calculateMixWeightsForParticipant(participant);
    LOG_AT(Info, kUserAgentLog,
           "Participant handle=" << participant.handle()
                                 << " removed from conversation handle=" << mHandle);
    if (mIsEnding && mMembers.empty()) mManager.release(*this);
}

void Conversation::replace(Participant& participant, Participant& successor) {
    // Calls neither onJoined, onLeft nor onHoldChanged, so the caller has to bring the two
    // participants' own state in line.
    std::replace(mMembers.begin(), mMembers.end(), &participant, &successor);
    mGains.erase(&participant);  // the successor is at full volume
    mManager.bridgeMixer().calculateMixWeightsForParticipant(successor);
}

void Conversation::destroy(const resip::Data& reason) {
    if (std::exchange(mIsEnding, true)) return;
    if (mMembers.empty()) return mManager.release(*this);
    // The last to leave releases the conversation, which lives until this turn is over.
    const std::vector<Participant*> members = mMembers;
    // Runs over a copy because remove and destroy change mMembers; ending one member may also take
    // others out, hence the new search each time.
    for (Participant* member : members) {
        const bool isStillHere =
            std::find(mMembers.begin(), mMembers.end(), member) != mMembers.end();
        if (!isStillHere) continue;
        // The count includes this conversation, so 2 means that the member is still needed in
        // another one and only leaves here.
        const bool isElsewhere = member->conversations().size() > 1;
        if (isElsewhere || dynamic_cast<LocalParticipant*>(member)) {
            remove(*member);
        } else {
            member->destroy(reason);
        }
    }
}

}  // namespace recon
