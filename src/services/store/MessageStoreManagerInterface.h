#pragma once

#include "MessageStoreManagerXmppMultiUserImpl.h"
#include "base/APILogger.h"
#include "base/TypeName.h"
#include "phone/PhoneInterface.h"
#include "phone/events/EventSource.h"

namespace Orvane {
namespace XmppMultiUserChat {
class XmppMultiUserChatManagerInterface;
}

namespace MessageStore {

using MessageStoreSyncHandler = EventSyncHandlerBase;

/// The module behind MessageStoreManager. It hands what rooms tell, and what it is asked, to a
/// thread of its own: a disk may take its time, and the worker carries calls.
class MessageStoreManagerInterface final
    : public EventSource<unsigned int, MessageStoreHandler, MessageStoreSyncHandler>,
      public MessageStoreManager,
      public PhoneModule,
      private XmppMultiUserChat::XmppMultiUserChatHandlerStub,
      private XmppMultiUserChat::XmppMultiUserChatSyncHandler {
public:
    MessageStoreManagerInterface(PhoneInterface* phone,
                                 XmppMultiUserChat::XmppMultiUserChatManagerInterface* rooms);
    ~MessageStoreManagerInterface() override;

    // ---- For the store. Worker only.

    template <typename Member, typename Event>
    void fire(const char* name, Member member, Event event) {
        LOG_API_EVENT(name, "eventName is %s", resip::readableTypeName(typeid(Event)).c_str());
        fireEvent(name, member, 0, 0u, std::move(event));
    }
    void fireError(const std::string& text) { mPhone->fireError("MessageStoreManager", text); }

    // ---- MessageStoreManager

    int setHandler(MessageStoreHandler* handler) override;
    int applySettings(const Settings& settings) override;
    int destroy(const unsigned int& hMessageStore) override;
    int queryCachedHistory(const unsigned int& hMessageStore, unsigned long long sinceMillis,
                           int limit) override;
    int queryCachedHistory(const unsigned int& hMessageStore,
                           unsigned long long sinceMillis) override;
    int queryCachedHistoryBackward(const unsigned int& hMessageStore,
                                   unsigned long long untilMillis, int limit) override;
    int queryMessageInfo(const unsigned int& hMessageStore, const orv::string& messageId) override;
    int queryLastMessageInfo(const unsigned int& hMessageStore) override;
    int flushHistory(const unsigned int& hMessageStore) override;
    int process(int timeout) override { return EventSource::process(timeout); }

    // ---- PhoneModule

    void Release() override;

private:
    using Rooms = MessageStoreManagerXmppMultiUserImpl;
    /// The thread, from the first settings on, and what lives there alone.
    struct Thread;

    // XmppMultiUserChatHandler
    void onNewRoomHandle(unsigned int, const XmppMultiUserChat::NewRoomEvent&) override;
    void onMultiUserChatRoomStateChanged(
        unsigned int, const XmppMultiUserChat::MultiUserChatRoomStateChangedEvent&) override;
    void onMultiUserChatReady(unsigned int,
                              const XmppMultiUserChat::MultiUserChatReadyEvent&) override;
    void onMultiUserChatNewMessage(unsigned int,
                                   const XmppMultiUserChat::MultiUserChatNewMessageEvent&) override;
    void onMultiUserChatNewReaction(
        unsigned int, const XmppMultiUserChat::MultiUserChatNewReactionEvent&) override;
    void onMultiUserChatNewMessageRetraction(
        unsigned int, const XmppMultiUserChat::MultiUserChatNewMessageRetractionEvent&) override;
    int onMessageDelivered(unsigned int, const XmppMultiUserChat::MessageDeliveredEvent&) override;
    int onMessageRead(unsigned int, const XmppMultiUserChat::MessageReadEvent&) override;
    void onMultiUserChatSubjectChanged(
        unsigned int, const XmppMultiUserChat::MultiUserChatSubjectChangedEvent&) override;
    void onLocalUserLeft(unsigned int, const XmppMultiUserChat::LocalUserLeftEvent&) override;

    template <typename Work>
    int post(Work work);
    template <typename Event>
    int hand(void (Rooms::*take)(unsigned int, const Event&), unsigned int muc, const Event& event);
    template <typename Event, typename Work>
    int answer(unsigned int hMessageStore, const char* name,
               int (MessageStoreHandler::*member)(unsigned int, const Event&), Work work);
    template <typename Event, typename Work>
    int answerFromStore(unsigned int hMessageStore, const char* name,
                        int (MessageStoreHandler::*member)(unsigned int, const Event&), Work work);
    Rooms::Tell teller();

    PhoneInterface* const mPhone;
    const std::shared_ptr<PhoneRef> mPhoneRef;
    XmppMultiUserChat::XmppMultiUserChatManagerInterface& mRooms;
    std::shared_ptr<Thread> mThread;
    /// For calls that come back from the thread: gone with this module.
    const std::shared_ptr<MessageStoreManagerInterface*> mSelf;
};

}  // namespace MessageStore
}  // namespace Orvane
