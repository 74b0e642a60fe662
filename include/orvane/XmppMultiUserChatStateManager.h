#pragma once

#include <orvane/XmppMultiUserChatManager.h>

namespace Orvane {
namespace XmppMultiUserChat {

/// What is known of one room.
struct XmppMultiUserChatState {
    XmppAccountHandle account = 0;
    orv::vector<ServiceAvailabilityEvent> services;  ///< of the account
    XmppMultiUserChatRoomState room;
    orv::vector<XmppMultiUserChatParticipant> participants;
    XmppMultiUserChatParticipant self;
    XmppAccount::XmppDataForm dataform{-1, {}, {}, {}};
    XmppMultiUserChatConfigurations configurations;
};

struct XmppMultiUserChatStateInfo {
    XmppMultiUserChatHandle muc = 0;
    XmppMultiUserChatState state;
};

/// Remembers what was told of rooms since it was first asked for. Any thread.
class ORVANE_API XmppMultiUserChatStateManager {
public:
    static XmppMultiUserChatStateManager* getInterface(XmppMultiUserChatManager* manager);

    /// kFailed, and `state` unchanged, for a room that is not known.
    virtual int getState(XmppMultiUserChatHandle muc, XmppMultiUserChatState& state) = 0;
    // These add to what is in `states`.
    virtual int getStateForAccount(XmppAccountHandle account,
                                   orv::vector<XmppMultiUserChatStateInfo>& states) = 0;
    virtual int getAllStates(orv::vector<XmppMultiUserChatStateInfo>& states) = 0;

protected:
    virtual ~XmppMultiUserChatStateManager() = default;
};

}  // namespace XmppMultiUserChat
}  // namespace Orvane
