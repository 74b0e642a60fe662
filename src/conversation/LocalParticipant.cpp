/*
 * Ties the local audio device to conversations: each join acquires it from the mixer and each
 * leave releases it, so the two calls have to stay balanced.
 */
#include "LocalParticipant.h"

#include "ConversationManager.h"
#include "UserAgent.h"
#include "UserAgentLog.h"
#include "media/stack/MediaStack.h"

namespace recon {

LocalParticipant::LocalParticipant(ConversationManager& manager, ParticipantHandle handle)
    : Participant(manager, handle) {
    if (const auto stack = manager.userAgent().getMediaStack()) mMixer = stack->getMixer();
}

LocalParticipant::~LocalParticipant() {
    // Has to happen while this class still exists: from the base destructor, a virtual call no
    // longer reaches onLeft() here.
    leaveConversations();
}

void LocalParticipant::destroy(const resip::Data&) {
    LOG_AT(Info, kUserAgentLog, "LocalParticipant destroyed, handle=" << handle());
    mManager.release(*this);
}

void LocalParticipant::onJoined(Conversation& conversation) {
    Participant::onJoined(conversation);
    if (mMixer) mMixer->acquireLocalDevice();
}

void LocalParticipant::onLeft(Conversation& conversation) {
    Participant::onLeft(conversation);
    if (mMixer) mMixer->releaseLocalDevice();
}

}  // namespace recon
