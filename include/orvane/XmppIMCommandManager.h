#pragma once

#include <orvane/XmppChatHandler.h>
#include <orvane/XmppMultiUserChatHandler.h>

namespace Orvane {

class Phone;

namespace XmppIMCommand {

using XmppAccount::XmppAccountHandle;
using XmppChat::XmppChatHandle;
using XmppMultiUserChat::XmppMultiUserChatHandle;

struct ChatIMCommandReceivedEvent {
    orv::string from;
    int type = 0;
    orv::string payload;  ///< any bytes
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    bool isDelayedDelivery = false;
};

struct ChatIMCommandSentEvent {
    unsigned int command = 0;  ///< as `sendIMCommand` returned it
};

struct MultiUserChatIMCommandReceivedEvent {
    orv::string room;
    orv::string nickname;
    int type = 0;
    orv::string payload;
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    bool isDelayedDelivery = false;
};

struct MultiUserChatIMCommandSentEvent {
    unsigned int command = 0;
};

class ORVANE_API XmppChatIMCommandHandler {
public:
    virtual int onChatIMCommandReceived(XmppChatHandle, const ChatIMCommandReceivedEvent&) {
        return 0;
    }
    virtual int onChatIMCommandSent(XmppChatHandle, const ChatIMCommandSentEvent&) { return 0; }
    virtual ~XmppChatIMCommandHandler() = default;
};

class ORVANE_API XmppMultiUserChatIMCommandHandler {
public:
    virtual int onMultiUserChatIMCommandReceived(XmppMultiUserChatHandle,
                                                 const MultiUserChatIMCommandReceivedEvent&) {
        return 0;
    }
    virtual int onMultiUserChatIMCommandSent(XmppMultiUserChatHandle,
                                             const MultiUserChatIMCommandSentEvent&) {
        return 0;
    }
    virtual ~XmppMultiUserChatIMCommandHandler() = default;
};

/// Small instructions from one application to another, beside the messages of a chat.
class ORVANE_API XmppIMCommandManager {
public:
    /// Null for a null phone and for one that ends.
    static XmppIMCommandManager* getInterface(Phone* phone);

    virtual int setHandler(XmppAccountHandle account,
                           XmppMultiUserChatIMCommandHandler* handler) = 0;
    virtual int setHandler(XmppAccountHandle account, XmppChatIMCommandHandler* handler) = 0;
    /// Returns the command's handle. `onChatIMCommandSent` says that it is with the server; else
    /// the chat, or the room, tells of an error.
    virtual int sendIMCommand(XmppChatHandle chat, int type, const orv::string& payload,
                              const orv::string& htmlText) = 0;
    virtual int sendIMCommand(XmppMultiUserChatHandle room, int type,
                              const orv::string& payload) = 0;

protected:
    virtual ~XmppIMCommandManager() = default;
};

}  // namespace XmppIMCommand
}  // namespace Orvane
