/*
 * Keeps a participant's handle and its places in conversations in step with the manager's table
 * and the conversations' own lists. Ending leaves the conversations first, then drops the handle,
 * then tells the application; succession hands both over without anyone hearing of an end.
 */
#include "Participant.h"

#include <algorithm>

#include "Conversation.h"
#include "ConversationManager.h"
#include "UserAgentLog.h"

namespace recon {

Participant::Participant(ConversationManager& manager, ParticipantHandle handle)
    : mManager(manager), mHandle(handle) {
    if (mHandle) mManager.mParticipants[mHandle] = this;
}

Participant::~Participant() {
    end();
}

void Participant::end() {
    leaveConversations();
    const ParticipantHandle handle = mHandle;
    forgetHandle();
    if (handle) mManager.onParticipantDestroyed(handle);
}

void Participant::abandon() {
    leaveConversations();
    forgetHandle();
}

void Participant::onJoined(Conversation& conversation) {
    mConversations.push_back(&conversation);
}

void Participant::onLeft(Conversation& conversation) {
    std::erase(mConversations, &conversation);
}

// Ends only because remove() leads back to onLeft, which takes the entry out of mConversations.
void Participant::leaveConversations() {
    while (!mConversations.empty()) mConversations.back()->remove(*this);
}

void Participant::replaceWith(Participant& successor) {
    // The successor owns handle and places before any conversation swaps its member, and this one,
    // now with handle 0, can end unheard.
    successor.mHandle = mHandle;
    if (mHandle) mManager.mParticipants[mHandle] = &successor;
    mHandle = 0;
    successor.mConversations = std::exchange(mConversations, {});
    for (Conversation* conversation : successor.mConversations) {
        conversation->replace(*this, successor);
    }
}

void Participant::forgetHandle() {
    if (!mHandle) return;
    const auto entry = mManager.mParticipants.find(mHandle);
    if (entry != mManager.mParticipants.end() && entry->second == this) {
        LOG_AT(Info, kUserAgentLog, "participant unregistered, handle=" << mHandle);
        mManager.mParticipants.erase(entry);
    }
    mHandle = 0;
}

}  // namespace recon
