#pragma once

#include <vector>

#include "CallMediaSettings.h"

namespace recon {

class Conversation;
class ConversationManager;

/// Whoever can be in a conversation: a call, the sound device, a tone. Its handle is filed with the
/// manager from its beginning to its end. Without a handle (0) nobody hears of it.
class Participant {
public:
    virtual ~Participant();
    Participant(const Participant&) = delete;
    Participant& operator=(const Participant&) = delete;

    ParticipantHandle handle() const noexcept { return mHandle; }
    const std::vector<Conversation*>& conversations() const noexcept { return mConversations; }

    /// -1: none. Only a bridge outside of this phone would give it one.
    virtual int getConnectionPortOnBridge() const { return -1; }

    /// Ends it, now or soon. `reason` is for the peer.
    virtual void destroy(const resip::Data& reason) = 0;

    /// It is over: leaves its conversations, tells the application, and waits to be deleted.
    void end();
    /// The same without a word: the manager goes.
    void abandon();

    // ---- What a conversation tells its members

    virtual void onJoined(Conversation& conversation);
    virtual void onLeft(Conversation& conversation);
    /// Another member has come or gone.
    virtual void onHoldChanged() {}

protected:
    Participant(ConversationManager& manager, ParticipantHandle handle);

    void leaveConversations();
    /// Hands name and places to another one, which had neither.
    void replaceWith(Participant& successor);
    /// From now on nobody hears of it.
    void forgetHandle();

    ConversationManager& mManager;

private:
    ParticipantHandle mHandle;
    std::vector<Conversation*> mConversations;
};

}  // namespace recon
