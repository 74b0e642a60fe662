#include "XmppVCardStateImpl.h"

#include <orvane/Result.h>

namespace Orvane::XmppVCard {

void XmppVCardStateImpl::switchOn() {
    std::lock_guard lock(mMutex);
    mIsOn = true;
}

void XmppVCardStateImpl::onFetched(const VCardFetchedEvent& event) {
    std::lock_guard lock(mMutex);
    if (!mIsOn || !event.handle) return;
    mStates[{event.handle, std::string(event.jid.view())}] = {
        event.handle, event.account, event.jid, {event.detail, 0, 0}};
}

void XmppVCardStateImpl::onResult(const VCardOperationResultEvent& event) {
    std::lock_guard lock(mMutex);
    const auto known = mStates.find({event.handle, std::string(event.jid.view())});
    if (known == mStates.end()) return;
    XmppVCardStatus& status = known->second.state;
    (event.type ? status.storeResult : status.fetchResult) = event.result;
}

void XmppVCardStateImpl::forget(XmppVCardHandle vcard) {
    std::lock_guard lock(mMutex);
    std::erase_if(mStates, [&](const auto& entry) { return entry.first.first == vcard; });
}

template <typename IsWanted>
int XmppVCardStateImpl::collect(orv::vector<XmppVCardState>& states, IsWanted isWanted) {
    std::lock_guard lock(mMutex);
    int result = kFailed;
    for (const auto& [key, state] : mStates) {
        if (!isWanted(state)) continue;
        states.push_back(state);
        result = 0;
    }
    return result;
}

int XmppVCardStateImpl::getState(XmppVCardHandle vcard, const orv::string& jid,
                                 XmppVCardStatus& state) {
    std::lock_guard lock(mMutex);
    const auto known = mStates.find({vcard, std::string(jid.view())});
    if (known == mStates.end()) return kFailed;
    state = known->second.state;
    return 0;
}

int XmppVCardStateImpl::getAllStates(XmppVCardHandle vcard, orv::vector<XmppVCardState>& states) {
    return collect(states, [&](const XmppVCardState& state) { return state.vcard == vcard; });
}

int XmppVCardStateImpl::getStateForAccount(XmppAccountHandle account,
                                           orv::vector<XmppVCardState>& states) {
    return collect(states, [&](const XmppVCardState& state) { return state.account == account; });
}

int XmppVCardStateImpl::getAllStates(orv::vector<XmppVCardState>& states) {
    collect(states, [](const XmppVCardState&) { return true; });
    return 0;
}

}  // namespace Orvane::XmppVCard
