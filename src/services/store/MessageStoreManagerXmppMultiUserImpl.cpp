#include "MessageStoreManagerXmppMultiUserImpl.h"

#include <unistd.h>

#include <atomic>

#include "MessageStoreManagerInterface.h"

namespace Orvane::MessageStore {

using namespace XmppMultiUserChat;

MessageStoreManagerXmppMultiUserImpl::MessageStoreManagerXmppMultiUserImpl(resip::Reactor* reactor,
                                                                           const Settings& settings,
                                                                           Tell tell)
    : mReactor(reactor), mSettings(settings), mTell(std::move(tell)) {}

// ---- Rooms

unsigned int MessageStoreManagerXmppMultiUserImpl::newHandle() {
    static std::atomic<unsigned int> next{1};
    return next++;
}

std::shared_ptr<MessageStoreManagerXmppMultiUserImpl::Room>
MessageStoreManagerXmppMultiUserImpl::add(const std::string& id) {
    const auto room = std::make_shared<Room>(id);
    mRooms[room->handle] = mRoomsByAddress[id] = room;
    return room;
}

std::shared_ptr<MessageStoreManagerXmppMultiUserImpl::Room>
MessageStoreManagerXmppMultiUserImpl::roomOf(unsigned int muc) const {
    const auto visit = mVisits.find(muc);
    if (visit == mVisits.end()) return nullptr;
    const auto room = mRoomsByAddress.find(visit->second.room);
    return room == mRoomsByAddress.end() ? nullptr : room->second;
}

MessageStoreImpl* MessageStoreManagerXmppMultiUserImpl::storeOf(unsigned int muc) const {
    const auto room = roomOf(muc);
    return room ? room->store.get() : nullptr;
}

MessageStoreImpl* MessageStoreManagerXmppMultiUserImpl::find(unsigned int hMessageStore) const {
    const auto room = mRooms.find(hMessageStore);
    return room == mRooms.end() ? nullptr : room->second->store.get();
}

void MessageStoreManagerXmppMultiUserImpl::tellCreated(const Room& room) {
    mTell([event = KreateEvent{room.handle, room.id}](MessageStoreManagerInterface& module) {
        module.fire("MessageStoreHandler::onCreate", &MessageStoreHandler::onCreate, event);
    });
}

void MessageStoreManagerXmppMultiUserImpl::start() {
    const std::string folder(mSettings.cacheDir);
    std::error_code error;
    std::filesystem::directory_iterator files(folder, error);
    if (!error && ::access(folder.c_str(), W_OK) != 0) {
        error = std::error_code(errno, std::generic_category());
    }
    if (error) {
        return mTell([text = "The folder for histories of rooms cannot be used: " + folder + ": " +
                             error.message()](MessageStoreManagerInterface& module) {
            module.fireError(text);
        });
    }
    for (const auto end = std::filesystem::directory_iterator(); files != end && !error;
         files.increment(error)) {
        const std::string name = files->path().filename().string();
        if (!name.ends_with("CAC")) continue;
        auto store = std::make_unique<MessageStoreImpl>(mReactor, folder);
        if (!store->open(name) || mRoomsByAddress.contains(store->getRoomID())) continue;
        const auto room = add(store->getRoomID());
        room->store = std::move(store);
        tellCreated(*room);
    }
}

bool MessageStoreManagerXmppMultiUserImpl::destroy(unsigned int hMessageStore) {
    const auto entry = mRooms.find(hMessageStore);
    if (entry == mRooms.end() || !entry->second->store) return false;
    const auto room = entry->second;
    if (!room->store->flushAndDelete()) return false;
    mRooms.erase(entry);
    const auto known = mRoomsByAddress.find(room->id);
    if (known != mRoomsByAddress.end() && known->second == room) mRoomsByAddress.erase(known);
    return true;
}

// ---- Visits

void MessageStoreManagerXmppMultiUserImpl::onNewRoomHandle(unsigned int muc,
                                                           const NewRoomEvent& event) {
    const std::string id(event.roomjid);
    mVisits[muc] = {event.hAccount, id};
    const auto known = mRoomsByAddress.find(id);
    const auto room = known == mRoomsByAddress.end() ? add(id) : known->second;
    room->stored = 0;
    room->isLoaded = false;
}

void MessageStoreManagerXmppMultiUserImpl::onLocalUserLeft(unsigned int muc,
                                                           const LocalUserLeftEvent&) {
    if (const auto room = roomOf(muc)) {
        room->stored = 0;
        room->isLoaded = false;
    }
    mVisits.erase(muc);
}

void MessageStoreManagerXmppMultiUserImpl::onMultiUserChatRoomStateChanged(
    unsigned int muc, const MultiUserChatRoomStateChangedEvent& event) {
    const auto room = roomOf(muc);
    if (!room) return;
    room->expected = event.state.maxHistoryFetch;
    if (event.state.isPersistent && mSettings.skipPersistentRooms) mRoomsByAddress.erase(room->id);
}

void MessageStoreManagerXmppMultiUserImpl::onMultiUserChatSubjectChanged(
    unsigned int muc, const MultiUserChatSubjectChangedEvent&) {
    const auto room = roomOf(muc);
    if (!room || !room->store || std::exchange(room->isLoaded, true)) return;
    HistoryLoadedEvent event;
    event.hMessageStore = room->handle;
    event.hAccount = mVisits.at(muc).account;
    mTell([event](MessageStoreManagerInterface& module) {
        module.fire("MessageStoreHandler::onHistoryLoaded", &MessageStoreHandler::onHistoryLoaded,
                    event);
    });
}

// ---- What is told

void MessageStoreManagerXmppMultiUserImpl::onMultiUserChatNewMessage(
    unsigned int muc, const MultiUserChatNewMessageEvent& event) {
    const auto room = roomOf(muc);
    if (!room) return;
    if (!room->store) {
        auto store = std::make_unique<MessageStoreImpl>(mReactor, std::string(mSettings.cacheDir));
        if (!store->create(room->id)) {
            mRoomsByAddress.erase(room->id);
            return;
        }
        room->store = std::move(store);
        tellCreated(*room);
    }
    MessageInfo message;
    message.ID = event.messageId;
    message.senderID = event.jid;
    message.senderAlias = event.nickname;
    message.recipientID = room->id;
    message.plainText = event.plain;
    message.HTMLText = event.html;
    message.timestampMillis = event.timestamp * 1000 + event.millisecond;
    message.stanzaID = event.stanzaId;
    if (room->store->storeMessage(message, std::string(event.replaces))) ++room->stored;

    // When a room has told all that it can, what is older here is gone there, too.
    if (room->expected <= 0) return;
    if (room->stored == 1) {
        room->beginMillis = message.timestampMillis;
    } else if (room->stored == room->expected) {
        room->store->deleteMessagesBefore(room->beginMillis);
        room->beginMillis = message.timestampMillis;
    }
}

void MessageStoreManagerXmppMultiUserImpl::onMultiUserChatNewReaction(
    unsigned int muc, const MultiUserChatNewReactionEvent& event) {
    MessageStoreImpl* const store = storeOf(muc);
    if (!store) return;
    const std::string who(event.jid.empty() ? event.nickname : event.jid);
    store->updateReactions(who.substr(0, who.find('@')), std::string(event.target),
                           event.reactions);
}

void MessageStoreManagerXmppMultiUserImpl::onMultiUserChatNewMessageRetraction(
    unsigned int muc, const MultiUserChatNewMessageRetractionEvent& event) {
    if (MessageStoreImpl* const store = storeOf(muc)) {
        store->markDeleted(std::string(event.target), {event.jid, event.nickname});
    }
}

void MessageStoreManagerXmppMultiUserImpl::onMessageDelivered(unsigned int muc,
                                                              const MessageDeliveredEvent& event) {
    if (MessageStoreImpl* const store = storeOf(muc)) {
        store->markDelivered(std::string(event.messageId));
    }
}

void MessageStoreManagerXmppMultiUserImpl::onMessageRead(unsigned int muc,
                                                         const MessageReadEvent& event) {
    if (MessageStoreImpl* const store = storeOf(muc)) {
        store->markRead(std::string(event.messageId));
    }
}

}  // namespace Orvane::MessageStore
