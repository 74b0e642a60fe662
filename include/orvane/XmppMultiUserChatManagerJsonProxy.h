#pragma once

#include <orvane/XmppMultiUserChatStateManager.h>

namespace Orvane::XmppMultiUserChat {

struct JsonProxyMultiUserChatStateEvent {
    orv::vector<XmppMultiUserChatStateInfo> states;
};

class ORVANE_API XmppMultiUserChatJsonProxyStateHandler {
public:
    /// The answer to one of the requests for states.
    virtual int onMultiUserChatState(const JsonProxyMultiUserChatStateEvent& event) = 0;
    virtual ~XmppMultiUserChatJsonProxyStateHandler() = default;
};

/// The rooms of a phone on a server: see JsonApi::JsonApiClient.
///
/// Calls return at once; without a connection new handles are 0, and all else is kFailed. The older
/// `create` and `notifyMessageRead` are not offered, and of retractions and of what others have got
/// and read nothing is heard. XmppAccountManagerJsonProxy::process runs the events.
///
/// An invitation arrives only if the server has said before whose the room is, with a message
/// "onCreateMultiUserChatResult": its "handle", and in "args" the "account".
class ORVANE_API XmppMultiUserChatManagerJsonProxy : public XmppMultiUserChatManager {
public:
    /// Null for a null phone and for one that ends.
    static XmppMultiUserChatManagerJsonProxy* getInterface(Phone* phone);

    /// Replaces the handler, which is out of use when this returns. Null removes it.
    virtual int setStateHandler(XmppMultiUserChatJsonProxyStateHandler* handler) = 0;
    /// Events of a room that this phone has not made reach its handler after the room's state.
    virtual int requestMultiUserChatState(XmppMultiUserChatHandle muc) = 0;
    virtual int requestMultiUserChatStateForAccount(XmppAccountHandle account) = 0;
    virtual int requestAllMultiUserChatState() = 0;

protected:
    ~XmppMultiUserChatManagerJsonProxy() override = default;
};

}  // namespace Orvane::XmppMultiUserChat
