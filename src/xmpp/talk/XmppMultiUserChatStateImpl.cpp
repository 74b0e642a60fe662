/*
 * Keeps the last known state of each room by applying events to a map and handing out copies of
 * it. A creation result enters the room, later events change its entry in place, and leaving or
 * forgetting the account takes it out. Services are kept per account and joined to a room's state
 * only when somebody asks. One mutex covers both maps, so events and questions may come from
 * different threads. Events for a room that was not entered, or is already gone, change nothing.
 */
#include "XmppMultiUserChatStateImpl.h"

#include <orvane/Result.h>

#include <algorithm>

#include "base/LogSubsystem.h"

namespace Orvane::XmppMultiUserChat {
namespace {

// Compares nicknames exactly and returns the first match, or end(). The iterator points into the
// stored state, so it may be used only while mMutex is held, as it is inside change().
template <typename Participants>
auto findIn(Participants& participants, const orv::string& nickname) {
    return std::find_if(participants.begin(), participants.end(),
                        [&](const auto& one) { return one.nickname == nickname; });
}

}  // namespace

// ---- What is asked

XmppMultiUserChatState XmppMultiUserChatStateImpl::withServices(
    XmppMultiUserChatState state) const {
    // The caller must hold mMutex, since mServices is read here without locking. The state came by
    // value, so the services go into the copy and not into mStates. An account with no services
    // yet leaves the state as it was.
    const auto services = mServices.find(state.account);
    if (services != mServices.end()) state.services = services->second;
    return state;
}

int XmppMultiUserChatStateImpl::getState(XmppMultiUserChatHandle muc,
                                         XmppMultiUserChatState& state) {
    std::lock_guard lock(mMutex);
    const auto known = mStates.find(muc);
    // An unknown handle gives kFailed and leaves the caller's state untouched.
    if (known == mStates.end()) {
        LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
               "XmppMultiUserChatStateImpl::getState(): " << this << " invalid muc handle: " << muc
                                                          << " muc map size: " << mStates.size());
        return kFailed;
    }
    state = withServices(known->second);
    return 0;
}

template <typename IsWanted>
void XmppMultiUserChatStateImpl::collect(orv::vector<XmppMultiUserChatStateInfo>& states,
                                         IsWanted isWanted) {
    // The lock is held for the whole walk, so the result is one consistent picture. Therefore
    // isWanted must not call a method that locks mMutex again. Matches are appended in the order
    // of their handles, and what the vector held before stays.
    std::lock_guard lock(mMutex);
    for (const auto& [muc, state] : mStates) {
        if (isWanted(state)) states.push_back({muc, withServices(state)});
    }
}

int XmppMultiUserChatStateImpl::getStateForAccount(
    XmppAccountHandle account, orv::vector<XmppMultiUserChatStateInfo>& states) {
    // The vector may arrive with entries in it, so growth is the test and not emptiness. With 2
    // entries before and 2 after, nothing was found; that is logged but still returns 0.
    const auto known = states.size();
    collect(states, [&](const auto& state) { return state.account == account; });
    if (states.size() == known) {
        LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
               "XmppMultiUserChatStateImpl::getMultiUserChatHandles(): "
                   << this << " no muc mapping found for account: " << account);
    }
    return 0;
}

int XmppMultiUserChatStateImpl::getAllStates(orv::vector<XmppMultiUserChatStateInfo>& states) {
    collect(states, [](const auto&) { return true; });
    return 0;
}

// ---- What happens

void XmppMultiUserChatStateImpl::forget(XmppAccountHandle account) {
    // Both maps are cleared under one lock, so nobody sees the account's rooms without their
    // services. Events that still arrive for these rooms find no entry and are dropped by
    // change().
    std::lock_guard lock(mMutex);
    mServices.erase(account);
    std::erase_if(mStates, [&](const auto& entry) { return entry.second.account == account; });
}

int XmppMultiUserChatStateImpl::onCreateMultiUserChatResult(
    XmppMultiUserChatHandle muc, const XmppMultiUserChatCreatedResultEvent& event) {
    std::lock_guard lock(mMutex);
    // Starts from an empty state even if the handle was known, so nothing of an earlier room shows
    // through. The account must be set here, because getStateForAccount(), withServices() and
    // forget() go by it.
    mStates[muc] = {};
    mStates[muc].account = event.account;
    return 0;
}

void XmppMultiUserChatStateImpl::onLocalUserLeft(XmppMultiUserChatHandle muc,
                                                 const LocalUserLeftEvent&) {
    std::lock_guard lock(mMutex);
    // From here on getState() fails for this handle. The account's services stay, as its other
    // rooms share them.
    mStates.erase(muc);
}

void XmppMultiUserChatStateImpl::onServiceAvailability(XmppAccountHandle account,
                                                       const ServiceAvailabilityEvent& event) {
    std::lock_guard lock(mMutex);
    // The first service of an account creates its list, whether or not the account has a room yet.
    auto& services = mServices[account];
    const auto known = std::find_if(services.begin(), services.end(), [&](const auto& service) {
        return service.service == event.service;
    });
    // Each service appears once, with its newest event last: a list of A, B becomes B, A when A
    // reports again.
    if (known != services.end()) services.erase(known);
    services.push_back(event);
}

template <typename Change>
void XmppMultiUserChatStateImpl::change(XmppMultiUserChatHandle muc, Change change) {
    std::lock_guard lock(mMutex);
    // A late event must not bring back a room that was left, hence find() and not operator[]. The
    // function passed in runs under the lock and must not call anything that takes mMutex.
    if (const auto known = mStates.find(muc); known != mStates.end()) change(known->second);
}

void XmppMultiUserChatStateImpl::onParticipantAdded(XmppMultiUserChatHandle muc,
                                                    const ParticipantAddedEvent& event) {
    change(muc, [&](XmppMultiUserChatState& state) {
        // Who changes his nickname stands there already.
        const auto known = findIn(state.participants, event.nickname);
        // Without the search a repeated nickname would stand in the list twice.
        if (known == state.participants.end()) return state.participants.push_back(event.state);
        *known = event.state;
    });
}

void XmppMultiUserChatStateImpl::onParticipantUpdated(XmppMultiUserChatHandle muc,
                                                      const ParticipantUpdatedEvent& event) {
    change(muc, [&](XmppMultiUserChatState& state) {
        const auto known = findIn(state.participants, event.nickname);
        // The entry is found by the event's nickname but replaced as a whole. If an update for ann
        // carries a state named anna, the entry is anna from then on, and an added event for anna
        // overwrites it.
        if (known != state.participants.end()) *known = event.state;
    });
}

void XmppMultiUserChatStateImpl::onParticipantRemoved(XmppMultiUserChatHandle muc,
                                                      const ParticipantRemovedEvent& event) {
    change(muc, [&](XmppMultiUserChatState& state) {
        const auto known = findIn(state.participants, event.nickname);
        if (known != state.participants.end()) state.participants.erase(known);
    });
}

void XmppMultiUserChatStateImpl::onParticipantSelfUpdated(
    XmppMultiUserChatHandle muc, const ParticipantSelfUpdatedEvent& event) {
    // Only self changes; the participants list is left alone.
    change(muc, [&](XmppMultiUserChatState& state) { state.self = event.state; });
}

void XmppMultiUserChatStateImpl::onMultiUserChatReady(XmppMultiUserChatHandle muc,
                                                      const MultiUserChatReadyEvent& event) {
    change(muc, [&](XmppMultiUserChatState& state) {
        // The other room fields keep what earlier events set.
        state.room.name = event.room;
        state.room.isReady = true;
    });
}

void XmppMultiUserChatStateImpl::onMultiUserChatSubjectChanged(
    XmppMultiUserChatHandle muc, const MultiUserChatSubjectChangedEvent& event) {
    change(muc, [&](XmppMultiUserChatState& state) { state.room.subject = event.subject; });
}

void XmppMultiUserChatStateImpl::onMultiUserChatConfigurationRequested(
    XmppMultiUserChatHandle muc, const MultiUserChatConfigurationRequestedEvent& event) {
    change(muc, [&](XmppMultiUserChatState& state) {
        state.dataform = event.dataform;
        state.configurations = event.configurations;
    });
}

void XmppMultiUserChatStateImpl::onMultiUserChatRoomStateChanged(
    XmppMultiUserChatHandle muc, const MultiUserChatRoomStateChangedEvent& event) {
    // Replaces the whole room record, so name, subject and isReady also take what this event
    // carries.
    change(muc, [&](XmppMultiUserChatState& state) { state.room = event.state; });
}

}  // namespace Orvane::XmppMultiUserChat
