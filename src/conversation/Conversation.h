#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "BridgeMixer.h"
#include "CallMediaSettings.h"

namespace recon {

class ConversationManager;
class ConversationProfile;
class Participant;

/// Participants who belong together. The manager owns it, and ends it once `destroy` was called and
/// the last member has left.
class Conversation {
public:
    Conversation(ConversationManager& manager, ConversationHandle handle,
                 std::shared_ptr<ConversationProfile> profile);

    ConversationHandle handle() const noexcept { return mHandle; }
    const std::shared_ptr<ConversationProfile>& profile() const noexcept { return mProfile; }
    const std::vector<Participant*>& members() const noexcept { return mMembers; }

    void add(Participant& participant, MixGains gains = {});
    void remove(Participant& participant);
    /// In one step, so that nobody notices.
    void replace(Participant& participant, Participant& successor);

    MixGains gainsOf(const Participant& participant) const;

    /// Nobody is there for the calls to talk with: there is no sound device, or no call.
    bool shouldHold() const;
    bool hasCalls() const;

    /// Ends the members that are in no other conversation.
    void destroy(const resip::Data& reason);

private:
    void changeMembers(const std::function<void()>& change);

    ConversationManager& mManager;
    const ConversationHandle mHandle;
    const std::shared_ptr<ConversationProfile> mProfile;
    std::vector<Participant*> mMembers;
    std::map<const Participant*, MixGains> mGains;  ///< of those who are not at full volume
    bool mIsEnding = false;
};

}  // namespace recon
