#pragma once

#include <memory>

#include "Participant.h"

namespace recon {

class Mixer;

/// The microphone and the loudspeaker of this phone. They are open while it is in a conversation.
class LocalParticipant final : public Participant {
public:
    LocalParticipant(ConversationManager& manager, ParticipantHandle handle);
    ~LocalParticipant() override;

    void destroy(const resip::Data& reason) override;
    void onJoined(Conversation& conversation) override;
    void onLeft(Conversation& conversation) override;

private:
    std::shared_ptr<Mixer> mMixer;  ///< null: the media stack has gone
};

}  // namespace recon
