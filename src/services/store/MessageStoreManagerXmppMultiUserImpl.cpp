#include "MessageStoreManagerXmppMultiUserImpl.h"

#include <orvane/Result.h>
#include <unistd.h>

#include "MessageStoreManagerInterface.h"

namespace Orvane::MessageStore {

using namespace XmppMultiUserChat;

namespace {

constexpr std::size_t kOpenFiles = 16;  // each takes three descriptors

}  // namespace

MessageStoreManagerXmppMultiUserImpl::MessageStoreManagerXmppMultiUserImpl(
    resip::Reactor* reactor, const Settings& settings, Tell tell, const std::atomic<bool>& isEnding)
    : mReactor(reactor), mSettings(settings), mTell(std::move(tell)), mIsEnding(isEnding) {}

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

MessageStoreImpl* MessageStoreManagerXmppMultiUserImpl::storeOf(unsigned int muc) {
    const auto room = roomOf(muc);
    return room ? use(room) : nullptr;
}

MessageStoreImpl* MessageStoreManagerXmppMultiUserImpl::find(unsigned int hMessageStore) {
    const auto room = mRooms.find(hMessageStore);
    return room == mRooms.end() ? nullptr : use(room->second);
}

MessageStoreImpl* MessageStoreManagerXmppMultiUserImpl::use(const std::shared_ptr<Room>& room) {
    if (!room->store) return nullptr;
    std::erase(mInUse, room);
    mInUse.push_front(room);
    if (mInUse.size() > kOpenFiles) {
        mInUse.back()->store->close();
        mInUse.pop_back();
    }
    return room->store.get();
}

void MessageStoreManagerXmppMultiUserImpl::tellCreated(const Room& room) {
    mTell([event = KreateEvent{room.handle, room.id}](MessageStoreManagerInterface& module) {
        module.fire("MessageStoreHandler::onCreate", &MessageStoreHandler::onCreate, event);
    });
}

void MessageStoreManagerXmppMultiUserImpl::tellError(const std::string& text) {
    mTell([text](MessageStoreManagerInterface& module) { module.fireError(text); });
}

void MessageStoreManagerXmppMultiUserImpl::start() {
    const std::string folder(mSettings.cacheDir);
    std::error_code error;
    std::filesystem::directory_iterator files(folder, error);
    if (!error && ::access(folder.c_str(), W_OK) != 0) {
        error = std::error_code(errno, std::generic_category());
    }
    if (error) {
        return tellError("The folder for histories of rooms cannot be used: " + folder + ": " +
                         error.message());
    }
    for (const auto end = std::filesystem::directory_iterator(); files != end && !error;
         files.increment(error)) {
        const std::string name = files->path().filename().string();
        if (!name.ends_with("CAC")) continue;
        auto store = std::make_unique<MessageStoreImpl>(mReactor, folder, mIsEnding);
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
    std::erase(mInUse, room);
    const auto known = mRoomsByAddress.find(room->id);
    if (known != mRoomsByAddress.end() && known->second == room) mRoomsByAddress.erase(known);
    return true;
}

// ---- Visits

void MessageStoreManagerXmppMultiUserImpl::onNewRoomHandle(unsigned int muc,
                                                           const NewRoomEvent& event) {
    const std::string id(event.roomjid);
    mVisits[muc] = {event.hAccount, id, !mSettings.skipPersistentRooms};
    const auto known = mRoomsByAddress.find(id);
    const auto room = known == mRoomsByAddress.end() ? add(id) : known->second;
    room->stored = 0;
    room->isLoaded = false;
    if (room->store) room->store->takeProblem();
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

void MessageStoreManagerXmppMultiUserImpl::onMultiUserChatReady(unsigned int muc,
                                                                const MultiUserChatReadyEvent&) {
    const auto visit = mVisits.find(muc);
    if (visit == mVisits.end()) return;
    visit->second.isKnown = true;
    for (const auto& tell : std::exchange(visit->second.past, {})) tell();
}

void MessageStoreManagerXmppMultiUserImpl::onMultiUserChatSubjectChanged(
    unsigned int muc, const MultiUserChatSubjectChangedEvent&) {
    const auto room = roomOf(muc);
    if (!room || !room->store || std::exchange(room->isLoaded, true)) return;
    HistoryLoadedEvent event;
    event.hMessageStore = room->handle;
    event.hAccount = mVisits.at(muc).account;
    event.errorText = room->store->takeProblem();
    if (!event.errorText.empty()) event.result = kFailed;
    mTell([event](MessageStoreManagerInterface& module) {
        module.fire("MessageStoreHandler::onHistoryLoaded", &MessageStoreHandler::onHistoryLoaded,
                    event);
    });
}

// ---- What is told

/// Without one the room is not kept until the next visit.
bool MessageStoreManagerXmppMultiUserImpl::makeStore(const std::shared_ptr<Room>& room) {
    auto store =
        std::make_unique<MessageStoreImpl>(mReactor, std::string(mSettings.cacheDir), mIsEnding);
    if (!store->create(room->id)) {
        mRoomsByAddress.erase(room->id);
        tellError("The history of " + room->id + " cannot be kept: " + store->takeProblem());
        return false;
    }
    room->store = std::move(store);
    tellCreated(*room);
    return true;
}

void MessageStoreManagerXmppMultiUserImpl::onMultiUserChatNewMessage(
    unsigned int muc, const MultiUserChatNewMessageEvent& event) {
    const auto room = roomOf(muc);
    if (!room || (!room->store && !makeStore(room))) return;
    MessageStoreImpl& store = *use(room);
    MessageInfo message;
    message.ID = event.messageId;
    message.senderID = event.jid;
    message.senderAlias = event.nickname;
    message.recipientID = room->id;
    message.plainText = event.plain;
    message.HTMLText = event.html;
    message.timestampMillis = event.timestamp * 1000 + event.millisecond;
    message.stanzaID = event.stanzaId;
    if (store.storeMessage(message, std::string(event.replaces))) ++room->stored;

    // When a room has told all that it can, what is older here is gone there, too. The first
    // message is not always the oldest: its clock may have been set back since.
    room->beginMillis = room->stored <= 1 ? message.timestampMillis
                                          : std::min(room->beginMillis, message.timestampMillis);
    if (room->stored > 1 && room->stored == room->expected) {
        store.deleteMessagesBefore(room->beginMillis);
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
