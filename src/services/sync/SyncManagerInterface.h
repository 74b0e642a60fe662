/*
 * Fronts a set of remote sync sessions, which callers name by handle and which mSessions owns.
 * Calls come in with a SessionHandle, and find() and postTo() are the private ways from there to
 * the SyncManagerImpl behind it. Events go the other way, through fireEvent(), to the observers of
 * the whole module and then to the handler of the one session. Sessions and observers belong to
 * the module's thread, so whatever reads or changes them, fireEvent() included, has to run there.
 */
#pragma once

#include <map>

#include "SyncManagerImpl.h"
#include "phone/AsioModule.h"

namespace Orvane::RemoteSync {

class SyncManagerInterface final : public AsioModule, public RemoteSyncManagerInternal {
public:
    explicit SyncManagerInterface(PhoneInterface* phone);

    // ---- For sessions.

    using AsioModule::ioContext;
    // Asks the phone anew on each call and keeps no copy. phone() is dereferenced unchecked, so it
    // must not be null here.
    SslCipherOptions sslCipherOptions() const { return phone()->sslCipherOptions(); }
    /// First to the observers, then to the session's own handler.
    template <typename Event>
    void fireEvent(const SyncManagerImpl& session,
                   int (RemoteSyncHandler::*member)(const SessionHandle&, const Event&),
                   const Event& event) {
        // Walks a copy, because a callback may add or remove observers and so invalidate iterators
        // into mObservers. An observer added meanwhile hears only of later events.
        for (RemoteSyncHandler* observer : std::vector(mObservers)) {
            // The copy may still hold one that an earlier callback removed. With A and B in the
            // copy, if A takes B out of mObservers, B is skipped.
            if (isObserving(observer)) fire(observer, member, session.handle(), event);
        }
        // The session is read again here, after the observers have had their turn, so it must
        // outlive the whole loop. A handler that was replaced meanwhile is the one that gets the
        // event.
        fire(session.handler, member, session.handle(), event);
    }

    // ---- RemoteSyncManager

    SessionHandle create() override;
    // Calls that steer the session as a whole return an int, while those about its accounts, items
    // and conversations return a RequestHandle.
    int configureSettings(const SessionHandle& session,
                          const RemoteSyncSettings& settings) override;
    // A session has one handler, whereas the observers hear of the events of all sessions.
    int setHandler(const SessionHandle& session, RemoteSyncHandler* handler) override;
    int connect(const SessionHandle& session) override;
    int disconnect(const SessionHandle& session) override;
    int destroy(const SessionHandle& session) override;
    RequestHandle setAccounts(const SessionHandle& session,
                              const orv::vector<orv::string>& accounts) override;
    RequestHandle syncItem(const SessionHandle& session, const RemoteSyncItem& item) override;
    RequestHandle syncItems(const SessionHandle& session,
                            const orv::vector<RemoteSyncItem>& items) override;
    RequestHandle fetchRangeRevision(const SessionHandle& session, std::int64_t lowestRevision,
                                     std::int64_t highestRevision,
                                     const orv::vector<RemoteSyncItem::ItemType>& itemTypes,
                                     const orv::string& conversationID, const orv::string& account,
                                     bool includeDeleted, int count, int offset,
                                     bool ascending) override;
    // Takes the same list of types as fetchRangeRevision(), so the compiler does not notice when
    // revisions are passed here or times there.
    RequestHandle fetchRangeCreatedTime(const SessionHandle& session,
                                        std::int64_t lowestCreatedTime,
                                        std::int64_t highestCreatedTime,
                                        const orv::vector<RemoteSyncItem::ItemType>& itemTypes,
                                        const orv::string& conversationID,
                                        const orv::string& account, bool includeDeleted, int count,
                                        int offset, bool ascending) override;
    RequestHandle fetchConversations(const SessionHandle& session,
                                     const orv::vector<orv::string>& conversationIDs) override;
    // Picks conversations by a range of time and a page of it, where the other overload takes
    // their ids.
    RequestHandle fetchConversations(const SessionHandle& session,
                                     std::int64_t lowestClientCreatedTime,
                                     std::int64_t highestClientCreatedTime, int count,
                                     int offset) override;
    RequestHandle updateConversation(const SessionHandle& session, const orv::string& accountID,
                                     const orv::string& conversationID,
                                     std::int64_t highestClientCreatedTime, bool setItemsRead,
                                     bool setItemsDeleted, bool setItemsUserDeleted) override;
    RequestHandle getMessageCount(const SessionHandle& session, const orv::string& accountID,
                                  const orv::vector<RemoteSyncItem::ItemType>& itemTypes) override;
    // Four flags stand side by side, then two ints and two timestamps. Swapped neighbours still
    // compile, so check the order at each call.
    RequestHandle updateItem(const SessionHandle& session, const std::int64_t& serverID,
                             const orv::string& clientID, const orv::string& originalID,
                             const orv::string& stableID, bool itemRead, bool itemDeleted,
                             bool itemEdited, bool itemUserDeleted, int itemState, int callDuration,
                             std::int64_t deliveryTimestamp, std::int64_t readTimestamp) override;
    RequestHandle sendReaction(const SessionHandle& session,
                               const RemoteSyncReaction& reaction) override;
    RequestHandle fetchMessagesReactions(const SessionHandle& session, bool ascending, int offset,
                                         int count) override;
    RequestHandle updateItems(const SessionHandle& session,
                              const orv::vector<orv::string>& accounts,
                              const orv::vector<RemoteSyncItem::ItemType>& itemTypes,
                              const orv::vector<orv::string>& conversationIDs,
                              const orv::vector<std::int64_t>& serverIDs, bool isRead,
                              bool isDeleted, bool isEdited, bool isUserDeleted,
                              std::int64_t readTimestamp) override;
    // The qualified name is needed: a plain process(timeout) would find this override and call
    // itself without end.
    int process(int timeout) override { return AsioModule::process(timeout); }

    // ---- RemoteSyncManagerInternal

    void setCallbackHook(void (*function)(void*), void* context) override {
        // Qualified for the same reason as in process().
        AsioModule::setCallbackHook(function, context);
    }
    void addSdkObserver(RemoteSyncHandler* observer) override;
    void removeSdkObserver(RemoteSyncHandler* observer) override;

private:
    void endObjects() override;

    // Compares addresses only and does not look into the observer.
    bool isObserving(RemoteSyncHandler* observer) const {
        return std::find(mObservers.begin(), mObservers.end(), observer) != mObservers.end();
    }
    // The result is borrowed: the unique_ptr in mSessions owns the session, so do not keep the
    // pointer beyond its entry there.
    SyncManagerImpl* find(SessionHandle session);
    // The work is handed its session as an argument, so callers need to capture no pointer to one.
    // Being a std::function, it must be copyable, and a lambda that holds a unique_ptr does not
    // compile.
    int postTo(SessionHandle session, std::function<void(SyncManagerImpl&)> work);
    template <typename Fields>
    RequestHandle send(SessionHandle session, RequestHandle request, const char* name,
                       const Fields& fields);

    // Of the module's thread.
    std::map<SessionHandle, std::unique_ptr<SyncManagerImpl>> mSessions;
    // Not owned. Their order here is the order in which fireEvent() calls them.
    std::vector<RemoteSyncHandler*> mObservers;
};

}  // namespace Orvane::RemoteSync
