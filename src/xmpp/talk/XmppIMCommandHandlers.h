#pragma once

#include <orvane/XmppIMCommandManager.h>

#include <ostream>

#include "XmppChatRecords.h"
#include "phone/events/AppHandlers.h"
#include "xmpp/account/XmppAccountInterface.h"

namespace Orvane::XmppIMCommand {

/// Whom the application wants to hear of the commands in chats, or in rooms: one for each account.
template <typename Handler>
class XmppIMCommandHandlers {
public:
    XmppIMCommandHandlers(XmppAccount::XmppAccountInterface& accounts, const LogSubsystem& log)
        : mEvents(accounts.sdkReactor(), accounts.callbackFifo(), true, log),
          mHandlers(accounts, mEvents) {}

    /// See AppHandlers.
    template <typename Admit>
    int set(XmppAccountHandle account, Handler* handler, Admit admit) {
        return mHandlers.set(account, handler, admit);
    }
    /// Worker only. `where` is the chat or the room.
    template <typename Member, typename Event>
    void fire(XmppAccountHandle account, const char* name, Member member, unsigned int where,
              const Event& event) {
        mEvents.fireEvent({}, name, member, account, where, event);
    }

private:
    EventHandler<Handler, XmppAccountHandle> mEvents;
    AppHandlers<Handler, XmppAccountHandle> mHandlers;
};

/// What a command says is the applications' own affair.
template <XmppChat::OneOf<ChatIMCommandReceivedEvent, ChatIMCommandSentEvent,
                          MultiUserChatIMCommandReceivedEvent, MultiUserChatIMCommandSentEvent>
              Event>
std::ostream& operator<<(std::ostream& out, const Event& event) {
    if constexpr (requires { event.command; }) return out << "command: " << event.command;
    if constexpr (requires { event.type; }) return out << "type: " << event.type;
}

}  // namespace Orvane::XmppIMCommand
