#pragma once

#include <orvane/XmppChatHandler.h>

namespace Orvane {

class Phone;

namespace RemoteSync {

using XmppAccount::XmppAccountHandle;
using XmppChat::XmppChatHandle;
using XmppChat::XmppChatMessageHandle;

/// How a sync server's items name the accounts, chats and messages of XMPP, and hold their texts.
/// Any thread. What is not known reads as "".
class ORVANE_API RemoteSyncXmppHelper {
public:
    /// Null for a null phone and for one that ends. It knows the chats that begin from then on.
    static RemoteSyncXmppHelper* getInterface(Phone* phone);

    virtual orv::string getRemoteSyncFromAddress(XmppChatHandle chat,
                                                 XmppChatMessageHandle message) = 0;
    virtual orv::string getRemoteSyncToAddress(XmppChatHandle chat,
                                               XmppChatMessageHandle message) = 0;
    virtual orv::string getRemoteSyncConversationID(XmppChatHandle chat) = 0;
    virtual orv::string getRemoteSyncUniqueID(XmppChatHandle chat,
                                              const orv::string& messageId) = 0;
    virtual orv::string getRemoteSyncUniqueID(const orv::string& messageId,
                                              const orv::string& threadId) = 0;
    virtual orv::string getRemoteSyncAccountID(XmppAccountHandle account) = 0;
    /// 0 when no account has that id.
    virtual XmppAccountHandle getAccountHandleFromRemoteSyncID(const orv::string& accountID) = 0;
    virtual orv::string getRemoteSyncEncodedContent(const orv::string& plainText,
                                                    const orv::string& htmlText) = 0;
    /// Returns 0. Both texts stay as they are when `content` does not hold both.
    virtual int getRemoteSyncDecodedContent(const orv::string& content, orv::string& plainText,
                                            orv::string& htmlText) = 0;

protected:
    virtual ~RemoteSyncXmppHelper() = default;
};

}  // namespace RemoteSync
}  // namespace Orvane
