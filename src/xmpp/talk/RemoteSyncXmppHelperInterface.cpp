/*
 * Answers who wrote a chat message and to whom, and builds the names under which remote sync knows
 * conversations and messages. Chat events feed the table mChats: onNewChat() makes an entry, and
 * the message events go through note(), which adds direction and thread. Questions about a chat
 * are answered from that table, with our own address taken from mAccounts. Both sides hold mMutex
 * while they touch it. Encoding and decoding of texts stand apart and use no state.
 */
#include "RemoteSyncXmppHelperInterface.h"

#include "XmppChatManagerInterface.h"
#include "base/Xml.h"
#include "xmpp/stream/XmlReader.h"

namespace Orvane::RemoteSync {

// The constructor reaches for the chat module without a check, so nothing is made unless that
// module exists. The caller gets null then.
RemoteSyncXmppHelper* RemoteSyncXmppHelper::getInterface(Phone* phone) {
    if (!XmppChat::XmppChatManager::getInterface(phone)) return nullptr;
    return PhoneInterface::getOrCreateModule<RemoteSyncXmppHelperInterface>(phone,
                                                                            "RemoteSyncXmppHelper");
}

RemoteSyncXmppHelperInterface::RemoteSyncXmppHelperInterface(PhoneInterface* phone)
    : mAccounts(*XmppAccount::XmppAccountInterface::of(phone)) {
    XmppChat::XmppChatManagerInterface::from(phone)->events().addSdkObserver(this);
}

void RemoteSyncXmppHelperInterface::Release() {
    // The chats end before any module does: nobody calls this one any more.
    delete this;
}

// ---- What happens in chats

int RemoteSyncXmppHelperInterface::onNewChat(XmppChatHandle chat,
                                             const XmppChat::NewChatEvent& event) {
    std::lock_guard lock(mMutex);
    mChats[chat].account = event.account;
    mChats[chat].remote = event.remote;
    return 0;
}

// A chat without an entry is passed over and not added here, since its account and remote address
// would be missing. The thread is that of the latest message, while the direction is kept for each
// message.
int RemoteSyncXmppHelperInterface::note(XmppChatHandle chat, XmppChatMessageHandle message,
                                        const orv::string& thread, bool isOutbound) {
    std::lock_guard lock(mMutex);
    const auto known = mChats.find(chat);
    if (known == mChats.end()) return 0;
    known->second.thread = thread;
    known->second.isOutbound[message] = isOutbound;
    return 0;
}

int RemoteSyncXmppHelperInterface::onNewMessage(XmppChatHandle chat,
                                                const XmppChat::NewMessageEvent& event) {
    return note(chat, event.message, event.threadId, false);
}

// Reactions and retractions have message handles of their own, so their writer can be asked for
// just as with a text.
int RemoteSyncXmppHelperInterface::onNewReaction(XmppChatHandle chat,
                                                 const XmppChat::NewReactionEvent& event) {
    return note(chat, event.message, event.threadId, false);
}

int RemoteSyncXmppHelperInterface::onNewMessageRetraction(
    XmppChatHandle chat, const XmppChat::NewMessageRetractionEvent& event) {
    return note(chat, event.message, event.threadId, false);
}

int RemoteSyncXmppHelperInterface::onNewOutboundMessage(XmppChatHandle chat,
                                                        const XmppChat::NewMessageEvent& event) {
    return note(chat, event.message, event.threadId, true);
}

int RemoteSyncXmppHelperInterface::onSendMessageSuccess(
    XmppChatHandle chat, const XmppChat::SendMessageSuccessEvent& event) {
    return note(chat, event.message, event.threadId, true);
}

// An ended chat stays in mChats until 1000 others have ended after it: the 1001st entry in mEnded
// pushes out the oldest. Chats that are still open do not count.
int RemoteSyncXmppHelperInterface::onChatEnded(XmppChatHandle chat,
                                               const XmppChat::ChatEndedEvent&) {
    constexpr std::size_t kMostEnded = 1000;
    std::lock_guard lock(mMutex);
    mEnded.push_back(chat);
    if (mEnded.size() > kMostEnded) {
        mChats.erase(mEnded.front());
        mEnded.pop_front();
    }
    return 0;
}

// ---- Names

orv::string RemoteSyncXmppHelperInterface::addressOf(XmppChatHandle chat,
                                                     XmppChatMessageHandle message, bool isWriter) {
    std::lock_guard lock(mMutex);
    const auto known = mChats.find(chat);
    if (known == mChats.end()) return {};
    const auto direction = known->second.isOutbound.find(message);
    if (direction == known->second.isOutbound.end()) return {};
    // mAccounts is asked with mMutex held, so it must not call back into this class on the same
    // thread: a std::mutex cannot be taken twice.
    const std::string own(mAccounts.getRemoteSyncAccountAddress(known->second.account).view());
    // Our own address is the answer when direction and question agree: an outbound message asked
    // for its writer, or an inbound one asked for its receiver. The other two pairs give the
    // remote side.
    if (direction->second != isWriter || own.empty()) return known->second.remote;
    // Cuts off the scheme that the account address is expected to begin with, five characters.
    return own.substr(std::string_view("xmpp:").size());
}

orv::string RemoteSyncXmppHelperInterface::getRemoteSyncFromAddress(XmppChatHandle chat,
                                                                    XmppChatMessageHandle message) {
    return addressOf(chat, message, true);
}

orv::string RemoteSyncXmppHelperInterface::getRemoteSyncToAddress(XmppChatHandle chat,
                                                                  XmppChatMessageHandle message) {
    return addressOf(chat, message, false);
}

// Our address comes first and the other's second, whoever wrote, so both directions fall into one
// conversation. The scheme stays on here. An unknown chat, or an account without an address, gives
// "".
orv::string RemoteSyncXmppHelperInterface::getRemoteSyncConversationID(XmppChatHandle chat) {
    std::lock_guard lock(mMutex);
    const auto known = mChats.find(chat);
    if (known == mChats.end()) return {};
    const std::string own(mAccounts.getRemoteSyncAccountAddress(known->second.account).view());
    return own.empty() ? own : own + ":" + std::string(known->second.remote.view());
}

// Uses the thread that note() saw last in this chat, or none for an unknown chat. The inner block
// gives the lock back before the other overload runs, which does not need the table.
orv::string RemoteSyncXmppHelperInterface::getRemoteSyncUniqueID(XmppChatHandle chat,
                                                                 const orv::string& messageId) {
    orv::string thread;
    {
        std::lock_guard lock(mMutex);
        const auto known = mChats.find(chat);
        if (known != mChats.end()) thread = known->second.thread;
    }
    return getRemoteSyncUniqueID(messageId, thread);
}

// Joins message and thread with a colon, and drops what comes out shorter than 8 characters: abc
// and xyz give 7 and thus "", while abcd and xyz give abcd:xyz.
orv::string RemoteSyncXmppHelperInterface::getRemoteSyncUniqueID(const orv::string& messageId,
                                                                 const orv::string& threadId) {
    const std::string id = std::string(messageId.view()) + ":" + std::string(threadId.view());
    return messageId.empty() || id.size() < 8 ? std::string() : id;
}

orv::string RemoteSyncXmppHelperInterface::getRemoteSyncAccountID(XmppAccountHandle account) {
    return mAccounts.getRemoteSyncAccountAddress(account);
}

XmppAccountHandle RemoteSyncXmppHelperInterface::getAccountHandleFromRemoteSyncID(
    const orv::string& accountID) {
    return mAccounts.getAccountHandleFromRemoteSyncAddress(accountID);
}

// ---- Texts

orv::string RemoteSyncXmppHelperInterface::getRemoteSyncEncodedContent(
    const orv::string& plainText, const orv::string& htmlText) {
    const std::string plain = escapeXml(plainText.view());
    // The HTML is escaped like the plain text, so it travels as text in the inner body and not as
    // elements; getRemoteSyncDecodedContent() gets it back with text(). Without HTML the plain
    // text stands in both places.
    const std::string html = htmlText.empty() ? plain : escapeXml(htmlText.view());
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?><message><body>" + plain +
           "</body><html><body>" + html + "</body></html></message>";
}

int RemoteSyncXmppHelperInterface::getRemoteSyncDecodedContent(const orv::string& content,
                                                               orv::string& plainText,
                                                               orv::string& htmlText) {
    std::string_view xml = content.view();
    if (xml.starts_with("<?xml")) xml.remove_prefix(std::min(xml.size(), xml.find("?>") + 2));
    const auto parsed = Xmpp::XmlReader::parse(xml);
    if (!parsed || parsed->size() != 1 || !parsed->front().is("message")) return 0;
    const Xmpp::Element& plain = parsed->front().child("body");
    const Xmpp::Element& html = parsed->front().child("html").child("body");
    // Both bodies must be there before either output is written, so the caller's strings stay as
    // they were when the content cannot be used. The return value is 0 either way and does not
    // tell the cases apart.
    if (!plain || !html) return 0;
    plainText = plain.text();
    htmlText = html.text();
    return 0;
}

}  // namespace Orvane::RemoteSync
