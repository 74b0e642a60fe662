/*
 * Carries requests and room events between two threads. A query from the application goes first to
 * the SDK's reactor, called the worker here, then to a reactor of the module's own, where the
 * histories are read and written; its outcome returns to the worker, which fires it at the
 * handler. What rooms report goes straight to the store's reactor, with no answer. Until
 * applySettings has run with store type 0 there is no mThread: queries then end in kFailed and
 * room events are dropped. Release closes the rooms on their own reactor before the thread goes.
 */
#include "MessageStoreManagerInterface.h"

#include <orvane/Result.h>

#include "xmpp/talk/XmppMultiUserChatManagerInterface.h"

namespace Orvane::MessageStore {

using namespace XmppMultiUserChat;

// The store's reactor with what lives on it. Rooms must be reset on that reactor before this is
// destroyed: the destructor's body releases the reactor before the members go, so rooms left here
// would outlive the reactor they use.
struct MessageStoreManagerInterface::Thread {
    Thread() {
        // This object's own count, given back by release() in the destructor. The member
        // initialiser has already made the reactor when this body runs.
        reactor->addRef();
        reactor->start();
    }
    ~Thread() { reactor->release(); }

    resip::Reactor* const reactor = new resip::Reactor("Orvane_Store");
    // Atomic because the store's thread reads it in the midst of a query while another thread sets
    // it. Rooms gets a reference to it, so it has to live longer than they do.
    std::atomic<bool> isEnding{false};
    std::unique_ptr<Rooms> rooms;  ///< of the reactor
};

MessageStoreManager* MessageStoreManager::getInterface(Phone* phone) {
    LOG_API_CALL("phone instance is: %p", static_cast<void*>(phone));
    // It comes first, and so ends last.
    auto* const rooms = XmppMultiUserChatManagerInterface::from(phone);
    // Without the rooms there is nothing to observe, so no module is made.
    if (!rooms) return nullptr;
    return PhoneInterface::getOrCreateModule<MessageStoreManagerInterface>(
        phone, "MessageStoreManager", rooms);
}

MessageStoreManagerInterface::MessageStoreManagerInterface(PhoneInterface* phone,
                                                           XmppMultiUserChatManagerInterface* rooms)
    : EventSource(phone->getSdkReactor()),
      mPhone(phone),
      mPhoneRef(std::make_shared<PhoneRef>(phone)),
      mRooms(*rooms),
      mSelf(std::make_shared<MessageStoreManagerInterface*>(this)) {
    phone->addUnpumpedQueue(callbackFifo());
    // Room events can arrive from here on. Release takes this back before the object is deleted.
    mRooms.addSdkObserver(this);
}

// The last lasting count of mSelf goes here, so what a teller has posted finds nothing to lock.
// Both this and the locking happen on the worker, so neither can interrupt the other.
MessageStoreManagerInterface::~MessageStoreManagerInterface() = default;

void MessageStoreManagerInterface::Release() {
    // First of all, so that no room event starts new work during the rest.
    mRooms.removeSdkObserver(this);
    if (mThread) {
        // The last commit may take long, and the worker has other phones. It comes back here to end
        // the thread, which has nothing to do any more.
        mThread->isEnding = true;
        // Fetched beforehand, because the capture below moves mThread away and leaves it null.
        // Requests still queued on the worker then see no thread and answer kFailed.
        resip::Reactor* const store = mThread->reactor;
        store->post(resip::makeStaticReadCallback(
            [thread = std::move(mThread), phone = mPhoneRef, worker = sdkReactor()]() mutable {
                // On the store's reactor, behind whatever was posted to it earlier. That order is
                // why the other callbacks can do with a raw pointer to the thread.
                thread->rooms.reset();
                worker->post(resip::makeStaticReadCallback(
                    [thread = std::move(thread), phone = std::move(phone)] {}));
            }));
    }
    // Calls that are on their way to the worker must still find this module.
    post([this] { delete this; });
}

// ---- Between the threads

template <typename Work>
int MessageStoreManagerInterface::post(Work work) {
    // The 0 says only that the work is queued. Whether it succeeds is told later, by an event.
    sdkReactor()->post(resip::makeStaticReadCallback(std::move(work)));
    return 0;
}

MessageStoreManagerInterface::Rooms::Tell MessageStoreManagerInterface::teller() {
    // Holds a weak pointer and the worker, never the module itself, so the store's thread can keep
    // and call this after the module is gone.
    return [self = std::weak_ptr(mSelf),
            worker = sdkReactor()](std::function<void(MessageStoreManagerInterface&)> work) {
        worker->post(resip::makeStaticReadCallback([=] {
            // Null once the module is deleted; the news is then dropped.
            if (const auto module = self.lock()) work(**module);
        }));
    };
}

template <typename Event>
int MessageStoreManagerInterface::hand(void (Rooms::*take)(unsigned int, const Event&),
                                       unsigned int muc, const Event& event) {
    // No settings yet, or already released: the event is lost, and the caller still gets 0.
    if (!mThread) return 0;
    // Captures a copy of the event, since the caller's reference need not last until the store's
    // thread gets to it.
    mThread->reactor->post(resip::makeStaticReadCallback([=, thread = mThread.get()] {
        if (thread->rooms) thread->rooms->hear(take, muc, event);
    }));
    return 0;
}

/// Has `work(rooms, event)` done, which says whether it was, and tells the application.
template <typename Event, typename Work>
int MessageStoreManagerInterface::answer(unsigned int hMessageStore, const char* name,
                                         int (MessageStoreHandler::*member)(unsigned int,
                                                                            const Event&),
                                         Work work) {
    // mThread is looked at on the worker, where applySettings sets it. A query made right after
    // applySettings therefore finds the thread, though neither has run when the calls return.
    return post([=, this] {
        const auto event = std::make_shared<Event>();  // it may hold a million messages
        event->hMessageStore = hMessageStore;
        // Failure is assumed, and only work that returns true changes it. The application thus
        // gets its event whether the rooms, the store or the query failed.
        event->result = kFailed;
        if (!mThread) return fire(name, member, *event);
        mThread->reactor->post(
            resip::makeStaticReadCallback([=, thread = mThread.get(), tell = teller()] {
                if (thread->rooms && work(*thread->rooms, *event)) event->result = 0;
                tell([=](MessageStoreManagerInterface& module) {
                    // The event's last use, so its messages can be moved out instead of copied.
                    module.fire(name, member, std::move(*event));
                });
            }));
    });
}

/// The same with the history itself.
template <typename Event, typename Work>
int MessageStoreManagerInterface::answerFromStore(unsigned int hMessageStore, const char* name,
                                                  int (MessageStoreHandler::*member)(unsigned int,
                                                                                     const Event&),
                                                  Work work) {
    return answer(hMessageStore, name, member, [=](Rooms& rooms, Event& event) {
        // An unknown handle gives null. With no store for handle 7, say, work is skipped and the
        // handler gets an event for 7 with kFailed.
        MessageStoreImpl* const store = rooms.find(hMessageStore);
        return store && work(*store, event);
    });
}

// ---- What the application asks

int MessageStoreManagerInterface::setHandler(MessageStoreHandler* handler) {
    LOG_API_CALL("handler value is: %p", static_cast<void*>(handler));
    // Takes effect at once on the caller's thread, whereas onHandler comes through the worker,
    // after what was queued there before.
    EventSource::setHandler(0, handler);
    return post([this] {
        fire("MessageStoreHandler::onHandler", &MessageStoreHandler::onHandler, HandlerEvent());
    });
}

int MessageStoreManagerInterface::applySettings(const Settings& settings) {
    LOG_API_CALL("cache dir set to: %s", settings.cacheDir.c_str());
    // A copy that may be changed, as an empty cacheDir is filled in below.
    return post([this, settings = settings]() mutable {
        // Any other type leaves things as they were, with no event to say so.
        if (settings.storeType != 0) return;
        // Selects the overload that does not throw. If the current directory cannot be found,
        // cacheDir stays empty.
        std::error_code none;
        if (settings.cacheDir.empty()) {
            settings.cacheDir = std::filesystem::current_path(none).string();
        }
        // Made once; later settings use the same thread and replace only the rooms.
        if (!mThread) mThread = std::make_shared<Thread>();
        mThread->reactor->post(
            resip::makeStaticReadCallback([=, thread = mThread.get(), tell = teller()] {
                // Assignment alone would build the new rooms while the old ones still had their
                // files open.
                thread->rooms.reset();  // closes its files first
                thread->rooms =
                    std::make_unique<Rooms>(thread->reactor, settings, tell, thread->isEnding);
                thread->rooms->start();
            }));
    });
}

int MessageStoreManagerInterface::destroy(const unsigned int& hMessageStore) {
    LOG_API_CALL("hMessageStore is %u", hMessageStore);
    // Goes through answer and not answerFromStore, because it is Rooms that gives up the handle,
    // not a single history.
    return answer<DestroyEvent>(
        hMessageStore, "MessageStoreHandler::onDestroy", &MessageStoreHandler::onDestroy,
        [=](Rooms& rooms, DestroyEvent& event) { return rooms.destroy(event.hMessageStore); });
}

int MessageStoreManagerInterface::queryCachedHistory(const unsigned int& hMessageStore,
                                                     unsigned long long sinceMillis, int limit) {
    LOG_API_CALL("hMessageStore is %u, sinceMillis is %llu, limit is %d", hMessageStore,
                 sinceMillis, limit);
    return answerFromStore<HistoryEvent>(
        hMessageStore, "MessageStoreHandler::onQueryHistory", &MessageStoreHandler::onQueryHistory,
        [=](MessageStoreImpl& store, HistoryEvent& event) {
            return store.queryForward(sinceMillis, event.messages, limit);
        });
}

int MessageStoreManagerInterface::queryCachedHistory(const unsigned int& hMessageStore,
                                                     unsigned long long sinceMillis) {
    // A limit of 0 or below means none, so this asks for everything since then.
    return queryCachedHistory(hMessageStore, sinceMillis, -1);
}

int MessageStoreManagerInterface::queryCachedHistoryBackward(const unsigned int& hMessageStore,
                                                             unsigned long long untilMillis,
                                                             int limit) {
    LOG_API_CALL("hMessageStore is %u, untilMillis is %llu, limit is %d", hMessageStore,
                 untilMillis, limit);
    // Reports through the same event as the forward query, and the messages are again oldest
    // first.
    return answerFromStore<HistoryEvent>(
        hMessageStore, "MessageStoreHandler::onQueryHistory", &MessageStoreHandler::onQueryHistory,
        [=](MessageStoreImpl& store, HistoryEvent& event) {
            return store.queryBackward(untilMillis, event.messages, limit);
        });
}

int MessageStoreManagerInterface::queryMessageInfo(const unsigned int& hMessageStore,
                                                   const orv::string& messageId) {
    LOG_API_CALL("hMessageStore is %u", hMessageStore);
    // The id is captured as a copy, because the query runs after the caller has returned.
    return answerFromStore<MessageInfoEvent>(
        hMessageStore, "MessageStoreHandler::onQueryMessageInfo",
        &MessageStoreHandler::onQueryMessageInfo,
        [=](MessageStoreImpl& store, MessageInfoEvent& event) {
            return store.queryMessageInfo(std::string(messageId), event.message);
        });
}

int MessageStoreManagerInterface::queryLastMessageInfo(const unsigned int& hMessageStore) {
    LOG_API_CALL("hMessageStore is %u", hMessageStore);
    return answerFromStore<LastMessageInfoEvent>(
        hMessageStore, "MessageStoreHandler::onQueryLastMessageInfo",
        &MessageStoreHandler::onQueryLastMessageInfo,
        [](MessageStoreImpl& store, LastMessageInfoEvent& event) {
            return store.queryLastMessageInfo(event.message);
        });
}

int MessageStoreManagerInterface::flushHistory(const unsigned int& hMessageStore) {
    LOG_API_CALL("hMessageStore is %u", hMessageStore);
    // Empties the history but keeps its file, unlike flushAndDelete.
    return answerFromStore<FlushEvent>(
        hMessageStore, "MessageStoreHandler::onHistoryFlush", &MessageStoreHandler::onHistoryFlush,
        [](MessageStoreImpl& store, FlushEvent&) { return store.deleteAllMessages(); });
}

// ---- What rooms tell. Only their past is stored.

void MessageStoreManagerInterface::onNewRoomHandle(unsigned int muc, const NewRoomEvent& event) {
    // Passed on whether delayed or not, like the other events about the room itself: its state,
    // readiness, subject and the user's leaving.
    hand(&Rooms::onNewRoomHandle, muc, event);
}

void MessageStoreManagerInterface::onMultiUserChatRoomStateChanged(
    unsigned int muc, const MultiUserChatRoomStateChangedEvent& event) {
    hand(&Rooms::onMultiUserChatRoomStateChanged, muc, event);
}

void MessageStoreManagerInterface::onMultiUserChatReady(unsigned int muc,
                                                        const MultiUserChatReadyEvent& event) {
    hand(&Rooms::onMultiUserChatReady, muc, event);
}

void MessageStoreManagerInterface::onMultiUserChatNewMessage(
    unsigned int muc, const MultiUserChatNewMessageEvent& event) {
    // A message delivered live has isDelayedDelivery false and ends here.
    if (event.isDelayedDelivery) hand(&Rooms::onMultiUserChatNewMessage, muc, event);
}

void MessageStoreManagerInterface::onMultiUserChatNewReaction(
    unsigned int muc, const MultiUserChatNewReactionEvent& event) {
    if (event.isDelayedDelivery) hand(&Rooms::onMultiUserChatNewReaction, muc, event);
}

void MessageStoreManagerInterface::onMultiUserChatNewMessageRetraction(
    unsigned int muc, const MultiUserChatNewMessageRetractionEvent& event) {
    if (event.isDelayedDelivery) hand(&Rooms::onMultiUserChatNewMessageRetraction, muc, event);
}

int MessageStoreManagerInterface::onMessageDelivered(unsigned int muc,
                                                     const MessageDeliveredEvent& event) {
    // Unlike the handlers that return nothing, this one tells its caller with kFailed that a live
    // receipt was not taken.
    return event.isDelayedDelivery ? hand(&Rooms::onMessageDelivered, muc, event) : kFailed;
}

int MessageStoreManagerInterface::onMessageRead(unsigned int muc, const MessageReadEvent& event) {
    return event.isDelayedDelivery ? hand(&Rooms::onMessageRead, muc, event) : kFailed;
}

void MessageStoreManagerInterface::onMultiUserChatSubjectChanged(
    unsigned int muc, const MultiUserChatSubjectChangedEvent& event) {
    hand(&Rooms::onMultiUserChatSubjectChanged, muc, event);
}

void MessageStoreManagerInterface::onLocalUserLeft(unsigned int muc,
                                                   const LocalUserLeftEvent& event) {
    hand(&Rooms::onLocalUserLeft, muc, event);
}

}  // namespace Orvane::MessageStore
