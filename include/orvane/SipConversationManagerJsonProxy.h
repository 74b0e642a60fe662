#pragma once

#include <orvane/SipConversationManager.h>
#include <orvane/SipConversationStateManager.h>

namespace Orvane::SipConversation {

/// All calls of the server's phone.
struct JsonProxyConversationStateEvent {
    orv::vector<SipConversationState> conversationStateArray;
};

class ORVANE_API SipConversationJsonProxyStateHandler {
public:
    /// The answer to `requestStateAllConversations`. The first argument is 0.
    virtual int onConversationState(int handle, const JsonProxyConversationStateEvent& event) = 0;
    virtual ~SipConversationJsonProxyStateHandler() = default;
};

/// Where the sound of a joined call is: a number that the server knows.
enum RemoteMediaMode : int { RemoteMediaMode_Default = 0 };

/// The calls of a phone on a server: see JsonApiClient.
///
/// A handler hears the calls of one account, inside SipAccountManagerJsonProxy::process. Set it
/// while there is a connection: the server has to know of it.
///
/// `createConversation` waits for the server's answer, 30 seconds at most, and returns 0xFFFFFFFF
/// without one; never call it on the phone's own thread. `reject` sends no code,
/// `onTransferResponse` never comes, and a render target crosses as a number. The server does not
/// offer `playSoundStream`, `setAdornmentHandler` and `getActiveCallCount`: they return 0 and do
/// nothing, with a warning in the log.
class ORVANE_API SipConversationManagerJsonProxy : public SipConversationManager {
public:
    /// Null for a null phone and for one that ends.
    static SipConversationManagerJsonProxy* getInterface(Phone* phone);

    /// Replaces the handler, which is out of use when this returns. Null removes it.
    virtual int setStateHandler(SipConversationJsonProxyStateHandler* handler) = 0;
    /// Brings the sound and pictures of a call to this phone, which then exchanges them with the
    /// peer itself, until the call ends or `end` is called, also without a connection. Calls that
    /// have ended while there was none are over with the answer to `requestStateAllConversations`.
    /// After a change of network they come back with the next description that the server asks for.
    virtual int joinRemoteConversation(SipConversationHandle conversation,
                                       RemoteMediaMode remoteMediaMode) = 0;
    /// Not offered: -1.
    virtual int createMediaBridge() = 0;
    /// Events of a call that began before this phone has set its handlers reach them after the
    /// answer.
    virtual int requestStateAllConversations() = 0;
    virtual int setVideoNackSettings(SipConversationHandle conversation,
                                     const NackSettings& nackSettings) = 0;

protected:
    ~SipConversationManagerJsonProxy() override = default;
};

}  // namespace Orvane::SipConversation
