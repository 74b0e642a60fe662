#pragma once

#include <functional>

#include "Participant.h"
#include "sip/message/Uri.h"

namespace recon {

class RtpStream;

/// Plays a tone or a file to the calls of its conversations: "tone:5;duration=300",
/// "file:ring.wav;repeat".
class MediaResourceParticipant final : public Participant {
public:
    enum class ResourceType { Invalid, Tone, File };

    MediaResourceParticipant(ConversationManager& manager, ParticipantHandle handle,
                             const resip::Uri& media);
    ~MediaResourceParticipant() override;

    /// What cannot be played ends the participant.
    void startPlay();
    void destroy(const resip::Data& reason) override;

    void onJoined(Conversation& conversation) override;
    void onLeft(Conversation& conversation) override;

private:
    void play(RtpStream& stream) const;
    void stop(RtpStream& stream) const;
    static void forCalls(const Conversation& conversation,
                         const std::function<void(RtpStream&)>& action);

    const resip::Uri mMedia;
    ResourceType mType = ResourceType::Invalid;
    int mTone = 0;
    resip::Data mPath;
    bool mIsPlaying = false;
};

}  // namespace recon
