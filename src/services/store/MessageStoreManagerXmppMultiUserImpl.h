#pragma once

#include <deque>
#include <functional>
#include <map>

#include "MessageStoreImpl.h"
#include "xmpp/talk/XmppMultiUserChatHandlerInternal.h"

namespace Orvane::MessageStore {

class MessageStoreManagerInterface;

/// The histories of all rooms, fed by what rooms tell of their past. On the store's own thread.
class MessageStoreManagerXmppMultiUserImpl final {
public:
    /// Has something done to the module, on the phone's worker.
    using Tell = std::function<void(std::function<void(MessageStoreManagerInterface&)>)>;

    /// See MessageStoreImpl for `isEnding`.
    MessageStoreManagerXmppMultiUserImpl(resip::Reactor* reactor, const Settings& settings,
                                         Tell tell, const std::atomic<bool>& isEnding);

    /// Finds the histories in the folder.
    void start();
    /// Null when there is none, or nothing in it yet.
    MessageStoreImpl* find(unsigned int hMessageStore);
    /// With its file.
    bool destroy(unsigned int hMessageStore);

    // ---- What happens in a room. `muc` is the handle of the user's visit.

    /// Passes an event on to `take`. A room tells its past before it says whether it keeps that
    /// itself: where this matters, the past waits until then.
    template <typename Event>
    void hear(void (MessageStoreManagerXmppMultiUserImpl::*take)(unsigned int, const Event&),
              unsigned int muc, const Event& event) {
        constexpr bool isSubject =
            std::is_same_v<Event, XmppMultiUserChat::MultiUserChatSubjectChangedEvent>;
        constexpr bool isDated = requires {
            event.isDelayedDelivery;
        };
        const auto visit = mVisits.find(muc);
        if ((isSubject || isDated) && visit != mVisits.end() && !visit->second.isKnown) {
            visit->second.past.push_back([=, this] { (this->*take)(muc, event); });
        } else {
            (this->*take)(muc, event);
        }
    }
    void onNewRoomHandle(unsigned int muc, const XmppMultiUserChat::NewRoomEvent& event);
    void onMultiUserChatRoomStateChanged(
        unsigned int muc, const XmppMultiUserChat::MultiUserChatRoomStateChangedEvent& event);
    void onMultiUserChatReady(unsigned int muc,
                              const XmppMultiUserChat::MultiUserChatReadyEvent& event);
    void onMultiUserChatNewMessage(unsigned int muc,
                                   const XmppMultiUserChat::MultiUserChatNewMessageEvent& event);
    void onMultiUserChatNewReaction(unsigned int muc,
                                    const XmppMultiUserChat::MultiUserChatNewReactionEvent& event);
    void onMultiUserChatNewMessageRetraction(
        unsigned int muc, const XmppMultiUserChat::MultiUserChatNewMessageRetractionEvent& event);
    void onMessageDelivered(unsigned int muc,
                            const XmppMultiUserChat::MessageDeliveredEvent& event);
    void onMessageRead(unsigned int muc, const XmppMultiUserChat::MessageReadEvent& event);
    void onMultiUserChatSubjectChanged(
        unsigned int muc, const XmppMultiUserChat::MultiUserChatSubjectChangedEvent& event);
    void onLocalUserLeft(unsigned int muc, const XmppMultiUserChat::LocalUserLeftEvent& event);

private:
    struct Room {
        explicit Room(std::string id) : id(std::move(id)) {}

        const std::string id;  ///< its address
        const unsigned int handle = newHandle();
        std::unique_ptr<MessageStoreImpl> store;

        // The replay that is under way
        int expected = 0;  ///< messages, as far as the room tells
        int stored = 0;
        std::uint64_t beginMillis = 0;
        bool isLoaded = false;
    };
    struct Visit {
        unsigned int account;
        std::string room;
        bool isKnown;  ///< whether the room is kept
        std::vector<std::function<void()>> past{};
    };

    static unsigned int newHandle();
    std::shared_ptr<Room> add(const std::string& id);
    /// Null for a room that is not kept.
    std::shared_ptr<Room> roomOf(unsigned int muc) const;
    MessageStoreImpl* storeOf(unsigned int muc);
    /// The room's store, which may have its file open until many others have been in use.
    MessageStoreImpl* use(const std::shared_ptr<Room>& room);
    bool makeStore(const std::shared_ptr<Room>& room);
    void tellCreated(const Room& room);
    void tellError(const std::string& text);

    resip::Reactor* const mReactor;
    const Settings mSettings;
    const Tell mTell;
    const std::atomic<bool>& mIsEnding;
    std::map<unsigned int, std::shared_ptr<Room>> mRooms;          ///< by hMessageStore
    std::map<std::string, std::shared_ptr<Room>> mRoomsByAddress;  ///< those that are kept up
    std::map<unsigned int, Visit> mVisits;
    std::deque<std::shared_ptr<Room>> mInUse;  ///< the latest first
};

}  // namespace Orvane::MessageStore
