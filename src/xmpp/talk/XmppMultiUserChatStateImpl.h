/*
 * Declares the store that turns the events of rooms into state that can be queried at any time. It
 * is both the manager that applications ask and a handler that receives the events, with the
 * handlers kept private. Handlers write through change() and the queries read through collect() or
 * a direct lookup, all under the same mutex. The result of creating a room has to come before its
 * other events, as those only alter an existing entry.
 */
#pragma once

#include <orvane/XmppMultiUserChatStateManager.h>

#include <map>
#include <mutex>

#include "XmppMultiUserChatHandlerInternal.h"

namespace Orvane::XmppMultiUserChat {

/// Keeps what the rooms' events say, once it observes them. Events come on the worker; any thread
/// asks.
class XmppMultiUserChatStateImpl final : public XmppMultiUserChatStateManager,
                                         public XmppMultiUserChatHandlerStub,
                                         private XmppMultiUserChatSyncHandler {
public:
    /// All rooms of an account that ends.
    void forget(XmppAccountHandle account);

    // Fills in a copy, which the caller may read without a lock and which later events do not
    // alter.
    int getState(XmppMultiUserChatHandle muc, XmppMultiUserChatState& state) override;
    // Appends to states and returns 0 even if the account has no rooms.
    int getStateForAccount(XmppAccountHandle account,
                           orv::vector<XmppMultiUserChatStateInfo>& states) override;
    int getAllStates(orv::vector<XmppMultiUserChatStateInfo>& states) override;

private:
    void onServiceAvailability(XmppAccountHandle, const ServiceAvailabilityEvent&) override;
    void onParticipantAdded(XmppMultiUserChatHandle, const ParticipantAddedEvent&) override;
    void onParticipantRemoved(XmppMultiUserChatHandle, const ParticipantRemovedEvent&) override;
    void onParticipantUpdated(XmppMultiUserChatHandle, const ParticipantUpdatedEvent&) override;
    void onParticipantSelfUpdated(XmppMultiUserChatHandle,
                                  const ParticipantSelfUpdatedEvent&) override;
    void onMultiUserChatReady(XmppMultiUserChatHandle, const MultiUserChatReadyEvent&) override;
    void onMultiUserChatSubjectChanged(XmppMultiUserChatHandle,
                                       const MultiUserChatSubjectChangedEvent&) override;
    // No messages are stored here, so a retraction has nothing to change.
    void onMultiUserChatNewMessageRetraction(
        XmppMultiUserChatHandle, const MultiUserChatNewMessageRetractionEvent&) override {}
    void onLocalUserLeft(XmppMultiUserChatHandle, const LocalUserLeftEvent&) override;
    void onMultiUserChatConfigurationRequested(
        XmppMultiUserChatHandle, const MultiUserChatConfigurationRequestedEvent&) override;
    void onMultiUserChatRoomStateChanged(XmppMultiUserChatHandle,
                                         const MultiUserChatRoomStateChangedEvent&) override;
    // The only handler that adds a room to mStates.
    int onCreateMultiUserChatResult(XmppMultiUserChatHandle,
                                    const XmppMultiUserChatCreatedResultEvent&) override;

    // Both templates are defined in the .cpp beside their callers; a use from another source file
    // would not link.
    template <typename Change>
    void change(XmppMultiUserChatHandle muc, Change change);
    template <typename IsWanted>
    void collect(orv::vector<XmppMultiUserChatStateInfo>& states, IsWanted isWanted);
    XmppMultiUserChatState withServices(XmppMultiUserChatState state) const;

    // Guards both maps. It is not recursive, so a method that holds it must not call one that
    // locks it.
    std::mutex mMutex;
    std::map<XmppMultiUserChatHandle, XmppMultiUserChatState> mStates;
    // Kept apart from mStates because services belong to an account and can arrive before its
    // first room. An entry lasts until forget(), even after the last room is left.
    std::map<XmppAccountHandle, orv::vector<ServiceAvailabilityEvent>> mServices;
};

}  // namespace Orvane::XmppMultiUserChat
