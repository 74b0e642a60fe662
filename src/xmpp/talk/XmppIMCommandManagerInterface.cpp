/*
 * Gives the application one place for commands in chats and in rooms, and passes each call to the
 * module that owns the chat or room. The overloads are told apart by the type of handler or
 * handle, and the answers are those of the module called.
 */
#include "XmppIMCommandManagerInterface.h"

#include "XmppChatManagerInterface.h"
#include "XmppMultiUserChatManagerInterface.h"

namespace Orvane::XmppIMCommand {

XmppIMCommandManager* XmppIMCommandManager::getInterface(Phone* phone) {
    // These come first, and so end last.
    auto* const chats = XmppChat::XmppChatManagerInterface::from(phone);
    auto* const rooms = XmppMultiUserChat::XmppMultiUserChatManagerInterface::from(phone);
    // Without both modules there is nothing to pass calls to, so none is created and the caller
    // gets null.
    if (!chats || !rooms) return nullptr;
    return PhoneInterface::getOrCreateModule<XmppIMCommandManagerInterface>(
        phone, "XmppIMCommandManagerInterface", chats, rooms);
}

int XmppIMCommandManagerInterface::setHandler(XmppAccountHandle account,
                                              XmppMultiUserChatIMCommandHandler* handler) {
    return mRooms.setHandler(account, handler);
}

int XmppIMCommandManagerInterface::setHandler(XmppAccountHandle account,
                                              XmppChatIMCommandHandler* handler) {
    return mChats.setHandler(account, handler);
}

int XmppIMCommandManagerInterface::sendIMCommand(XmppChatHandle chat, int type,
                                                 const orv::string& payload,
                                                 const orv::string& htmlText) {
    // The public call returns an int, so the command's handle is cast; it is still the handle that
    // names the command.
    return static_cast<int>(mChats.sendIMCommand(chat, type, payload, htmlText));
}

int XmppIMCommandManagerInterface::sendIMCommand(XmppMultiUserChatHandle room, int type,
                                                 const orv::string& payload) {
    return static_cast<int>(mRooms.sendIMCommand(room, type, payload));
}

}  // namespace Orvane::XmppIMCommand
