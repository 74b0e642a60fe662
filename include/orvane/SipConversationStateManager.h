#pragma once

#include <orvane/Result.h>
#include <orvane/SipConversationManager.h>

namespace Orvane {
namespace SipConversation {

/// All that is known of a call.
struct SipConversationState {
    SipAccountHandle account = 0;
    SipConversationHandle conversation = 0;
    ConversationState conversationState = ConversationState_None;
    ConversationType conversationType = ConversationType_Incoming;
    orv::string localAddress;
    orv::string localDisplayName;
    orv::string remoteAddress;
    orv::string remoteDisplayName;
    orv::vector<MediaInfo> remoteMediaInfo;
    orv::vector<MediaInfo> localMediaInfo;
    bool localHold = false;
    bool remoteHold = false;
    ConversationEndReason endReason = ConversationEndReason_Unknown;
    ConversationStatistics statistics;  ///< the latest that were taken, at the latest at the end
    JitterBufferStatistics jitterBufferStatistics;
    AnswerModeSettings answerMode;
};

/// Answers on any thread what the phone's calls are like right now. It knows those that have begun
/// since the first `getInterface`, and the latest that have ended, a thousand at most.
class ORVANE_API SipConversationStateManager {
public:
    /// Null for a null manager.
    static SipConversationStateManager* getInterface(SipConversationManager* manager);

    /// kFailed: no such call.
    virtual int getState(SipConversationHandle call, SipConversationState& state) = 0;
    /// These add to `states`, the oldest call first.
    virtual int getStateAllConversations(orv::vector<SipConversationState>& states) = 0;
    virtual int getStateAllActiveConversations(orv::vector<SipConversationState>& states) = 0;

protected:
    virtual ~SipConversationStateManager() = default;
};

}  // namespace SipConversation
}  // namespace Orvane
