#pragma once

#include <orvane/XmppChatManager.h>

namespace Orvane::XmppChat {

/// The chats of a phone on a server: see JsonApi::JsonApiClient.
///
/// Calls return at once; without a connection new handles are 0, and all else is kFailed.
/// `notifyMessageRead` is not offered, and of retractions, of what the peer has read, of what his
/// device can do and of errors nothing is heard. XmppAccountManagerJsonProxy::process runs the
/// events.
class ORVANE_API XmppChatManagerJsonProxy : public XmppChatManager {
public:
    /// Null for a null phone and for one that ends.
    static XmppChatManagerJsonProxy* getInterface(Phone* phone);

protected:
    ~XmppChatManagerJsonProxy() override = default;
};

}  // namespace Orvane::XmppChat
