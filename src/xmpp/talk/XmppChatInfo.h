#pragma once

#include <orvane/XmppChatHandler.h>

#include <deque>
#include <vector>

#include "chat/IsComposingManager.h"
#include "xmpp/stream/Jid.h"
#include "xmpp/stream/Stream.h"

namespace Orvane::XmppChat {

/// The last messages of one direction, by handle and id.
class RecentMessages {
public:
    bool isEmpty() const { return mMessages.empty(); }
    void add(XmppChatMessageHandle message, std::string id) {
        if (mMessages.size() == 100) mMessages.pop_front();
        mMessages.emplace_back(message, std::move(id));
    }
    /// "" and 0 for what is not known (any more).
    std::string idOf(XmppChatMessageHandle message) const {
        for (const auto& [handle, id] : mMessages) {
            if (handle == message) return id;
        }
        return {};
    }
    XmppChatMessageHandle handleOf(const std::string& id) const {
        for (const auto& [handle, known] : mMessages) {
            if (known == id) return handle;
        }
        return 0;
    }

private:
    std::deque<std::pair<XmppChatMessageHandle, std::string>> mMessages;
};

/// One chat with one person.
struct XmppChatInfo final : IsComposing::IsComposingInfo {
    XmppChatInfo(XmppChatHandle handle, resip::Reactor* reactor)
        : handle(handle), inactivityTimer(reactor), discoveryTimer(reactor) {}

    const XmppChatHandle handle;
    std::vector<Xmpp::Jid> participants;
    bool isStarted = false;
    Xmpp::Jid peer;  ///< with the device that he wrote on, while he seems to be there
    std::string thread;
    RecentMessages incoming;
    RecentMessages outgoing;
    Xmpp::Element lastReceived{""};  ///< with content

    // Chat states (XEP-0085)
    bool isActive = false;
    bool peerKnowsStates = true;
    std::string lastState;
    resip::DeadlineTimer inactivityTimer;

    // Message events (XEP-0022): what the peer wants to hear of his last message
    std::vector<std::string> wantedEvents;
    std::string eventId;
    std::string lastEvent;
    bool peerRefusesEvents = false;

    resip::DeadlineTimer discoveryTimer;
};

}  // namespace Orvane::XmppChat
