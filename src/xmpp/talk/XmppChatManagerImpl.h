/*
 * Runs the chats of an account, between the stanzas on its stream and the events that the
 * application hears. Calls come from XmppChatManagerInterface, which finds a chat by its handle
 * and passes it in by reference. By their signatures, the take methods read an arriving stanza,
 * the send methods write one, and the fire and tell methods report to the application. The chats
 * live in mChats, with mStarted as a second index by peer, so both must change together when a
 * chat starts or ends. A disconnect ends them all.
 */
#pragma once

#include <string>
#include <variant>

#include "SentMessages.h"
#include "XmppChatInfo.h"
#include "XmppChatRecords.h"
#include "base/RecentMap.h"
#include "xmpp/account/XmppFeatureModule.h"

namespace Orvane::XmppChat {

// Only declared here, because XmppChatManagerInterface.h includes this header and including it
// back would be circular.
class XmppChatManagerInterface;

/// The chats of one account.
class XmppChatManagerImpl final : public std::enable_shared_from_this<XmppChatManagerImpl>,
                                  public XmppAccount::XmppFeatureEngine<XmppChatManagerInterface>,
                                  private XmppAccount::RosterObserver,
                                  private IsComposing::IsComposingManager {
public:
    XmppChatManagerImpl(XmppAccount::XmppAccountImpl& account, XmppChatManagerInterface& module);
    ~XmppChatManagerImpl();

    // Read from the account at each call, so there is no second flag that could disagree with the
    // stream.
    bool isConnected() const { return mAccount.stream() != nullptr; }
    // The module draws the handle before it posts this call, so that it can hand it to the
    // application without waiting for the chat.
    void createChat(XmppChatHandle chat);
    /// Null when there is none.
    XmppChatInfo* find(XmppChatHandle chat) const;

    // The reference points into mChats and holds only while the chat has its entry there. The
    // module looks the chat up again for each call.
    void addParticipant(XmppChatInfo& chat, const std::string& address);
    void start(XmppChatInfo& chat);
    void end(XmppChatHandle chat, ChatEndReason reason);
    void accept(XmppChatInfo& chat);
    void reject(XmppChatInfo& chat);
    // Takes the bare handle, since whether the chat exists is the question; the module calls this
    // without a find() first.
    void validate(XmppChatHandle chat);

    // The module fills this by position: body, html, subject, replaces. All four are strings, so a
    // changed order would still compile but put texts in the wrong fields.
    struct Text {
        std::string body;
        std::string html;
        std::string subject;
        std::string replaces;  ///< the id of the message that this one corrects
    };
    // The message handle is drawn by the caller, so the application can match later events with
    // the message it sent.
    void sendMessage(XmppChatInfo& chat, XmppChatMessageHandle message, const Text& text);
    void sendReaction(XmppChatInfo& chat, XmppChatMessageHandle message, const std::string& target,
                      const std::vector<std::string>& reactions);
    void sendRetraction(XmppChatInfo& chat, XmppChatMessageHandle message,
                        const std::string& target);
    void sendIMCommand(XmppChatInfo& chat, XmppChatMessageHandle command, int type,
                       const std::string& payload, const std::string& html);

    void notifyDelivered(XmppChatInfo& chat, XmppChatMessageHandle message);
    void notifyDisplayed(XmppChatInfo& chat, XmppChatMessageHandle message);
    void notifyRead(XmppChatInfo& chat, XmppChatMessageHandle message);
    void notifyRead(XmppChatInfo& chat, const std::string& thread, const std::string& id);
    // Needs no chat: the peer's address, the thread and the id together name the message.
    void notifyRead(const std::string& peer, const std::string& thread, const std::string& id);
    void setComposing(XmppChatInfo& chat, int refreshInterval, int idleInterval);

private:
    // These come back as the id in onTimer, which has the same type and gets the chat as an
    // untyped pointer.
    enum Timer : unsigned short { Inactivity = 10, Discovery = 11 };

    // XmppAccountObserver
    void onWillConnect(XmppAccount::XmppAccountImpl& account) override;
    // Changed settings go through the same step as a connect, so onWillConnect must bear being run
    // again while chats are open.
    void onSettingsChanged(XmppAccount::XmppAccountImpl& account) override {
        onWillConnect(account);
    }
    // Both disconnect hooks end the chats, so endAll can run twice for one disconnect and must
    // cope with having no chats left.
    void onWillDisconnect(XmppAccount::XmppAccountImpl&) override { endAll(); }
    void onDidDisconnect(XmppAccount::XmppAccountImpl&) override { endAll(); }
    void onStreamManagementAck(XmppAccount::XmppAccountImpl& account) override;
    // RosterObserver
    void onPresence(const Xmpp::Jid& from) override;
    // IsComposingManager
    void sendIsComposingMessage(IsComposing::IsComposingInfo* info, int state, const resip::Mime&,
                                int, const std::tm&) override;
    void onIsComposingStateChanged(IsComposing::IsComposingInfo* info, int state,
                                   const resip::Mime&, const std::tm&) override;
    void onTimer(unsigned short id, void* chat) override;

    void endAll();
    bool isValid(const XmppChatInfo& chat);
    void fireError(XmppChatHandle chat, const std::string& text);
    void fail(XmppChatHandle chat, XmppChatMessageHandle message);
    void discover(XmppChatInfo& chat);
    void warnOfMissing(const Xmpp::DiscoInfo& info, const orv::string& peer);

    bool takeMessage(Xmpp::Element& message);
    XmppChatInfo* chatFor(const Xmpp::Element& message, const Xmpp::Jid& from);
    /// All that are under way with this person.
    std::vector<XmppChatInfo*> chatsWith(const Xmpp::Jid& peer) const;
    void begin(XmppChatInfo& chat, ChatType type, const Xmpp::Jid& peer);
    void takeError(XmppChatInfo& chat, const Xmpp::Element& message);
    /// True when it was about a message of a chat that has ended.
    bool takeLateError(const Xmpp::Element& message);
    void tellError(XmppChatHandle chat, XmppChatMessageHandle refused,
                   const Xmpp::Element& message);
    bool tellsOfItself() const;
    void takeReceipts(XmppChatInfo& chat, const Xmpp::Element& message);
    void takeDelivery(const XmppChatInfo& chat, const Xmpp::Element& message,
                      const std::string& id);
    void takeEvents(XmppChatInfo& chat, const Xmpp::Element& message);
    void takeState(XmppChatInfo& chat, const Xmpp::Element& message);
    /// False when there is nothing to read in it.
    bool takeContent(XmppChatInfo& chat, const Xmpp::Element& message);
    struct Content;
    bool isRepeated(const Xmpp::Element& message, const Content& content);
    void tellContent(const XmppChatInfo& chat, XmppChatMessageHandle handle,
                     const Xmpp::Element& message, const Content& content);
    void takeCommand(const XmppChatInfo& chat, const Xmpp::Element& message, int type,
                     std::string payload);

    Xmpp::Element messageTo(const XmppChatInfo& chat) const;
    void sendContent(XmppChatInfo& chat, const char* operation, Xmpp::Element message,
                     NewMessageEvent event);
    void sendState(XmppChatInfo& chat, const std::string& state);
    void sendEvent(XmppChatInfo& chat, const std::string& name, std::string id);
    bool isLegacyFor(const char* operation) const;
    void sendMarker(Xmpp::Element message, const std::string& thread, const std::string& id);
    void setActive(XmppChatInfo& chat);
    void awaitInactivity(XmppChatInfo& chat);

    // The event is forwarded as it was given, so a temporary can be moved on rather than copied.
    template <typename Member, typename Event>
    void fire(XmppChatHandle chat, const char* name, Member member, Event&& event) {
        fireAbout(chat, name, member, std::forward<Event>(event));
    }

    void tellOutcome(SentMessages::Message message, SentMessages::Outcome outcome, const char* why);

    // Owns the chats. The pointers and references that the methods pass around die with the entry
    // here.
    std::map<XmppChatHandle, std::unique_ptr<XmppChatInfo>> mChats;
    // Pairs sort by address first, so the chats with one peer lie side by side: chats 3 and 7 with
    // the same peer are two neighbouring entries.
    std::set<std::pair<Xmpp::Jid, XmppChatHandle>> mStarted;       ///< by the peer's bare address
    std::deque<std::pair<XmppChatHandle, RecentMessages>> mEnded;  ///< what we wrote in them
    SentMessages mSent;
    // The monostate value carries nothing, so this serves as a set of keys. As the text is part of
    // the key, a message that reuses an id with other words counts as a new one.
    RecentMap<std::string, std::monostate> mTaken{1000};      ///< messages, by sender, id and text
    RecentMap<std::string, std::monostate> mDelivered{1000};  ///< ids of what readers have
    std::vector<Xmpp::Subscription> mSubscriptions;

    // As the settings were when the account connected.
    bool mIsLegacy = true;  ///< message events instead of receipts
    // Until settings are read, the defaults stand: message events, with neither receipts nor
    // markers.
    bool mUsesReceipts = false;
    bool mUsesMarkers = false;
};

}  // namespace Orvane::XmppChat
