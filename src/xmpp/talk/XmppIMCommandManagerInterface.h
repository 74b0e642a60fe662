/*
 * Ties the command interface to the two modules that carry commands: calls with a chat handle or
 * chat handler belong to `mChats`, those with a room handle or room handler to `mRooms`.
 */
#pragma once

#include <orvane/XmppIMCommandManager.h>

#include "phone/PhoneInterface.h"

namespace Orvane {
namespace XmppChat {
class XmppChatManagerInterface;
}
namespace XmppMultiUserChat {
class XmppMultiUserChatManagerInterface;
}

namespace XmppIMCommand {

/// The module behind XmppIMCommandManager. Commands travel inside chats and rooms, whose modules do
/// all the work.
class XmppIMCommandManagerInterface final : public XmppIMCommandManager, public PhoneModule {
public:
    // Both pointers are dereferenced at once, so neither may be null, and both managers must
    // outlive this object, which keeps references.
    XmppIMCommandManagerInterface(PhoneInterface*, XmppChat::XmppChatManagerInterface* chats,
                                  XmppMultiUserChat::XmppMultiUserChatManagerInterface* rooms)
        : mChats(*chats), mRooms(*rooms) {}

    int setHandler(XmppAccountHandle account, XmppMultiUserChatIMCommandHandler* handler) override;
    int setHandler(XmppAccountHandle account, XmppChatIMCommandHandler* handler) override;
    int sendIMCommand(XmppChatHandle chat, int type, const orv::string& payload,
                      const orv::string& htmlText) override;
    int sendIMCommand(XmppMultiUserChatHandle room, int type, const orv::string& payload) override;

    // Ends the object itself: it must come from `new`, and nobody may use it afterwards.
    void Release() override { delete this; }

private:
    XmppChat::XmppChatManagerInterface& mChats;
    XmppMultiUserChat::XmppMultiUserChatManagerInterface& mRooms;
};

}  // namespace XmppIMCommand
}  // namespace Orvane
