#include "XmppRosterInterface.h"

#include <orvane/Result.h>

namespace Orvane::XmppRoster {

XmppRosterManager* XmppRosterManager::getInterface(Phone* phone) {
    return XmppRosterInterface::get(phone, "XmppRosterInterface");
}

XmppRosterManagerInternal* XmppRosterManagerInternal::getInternalInterface(Phone* phone) {
    return XmppRosterInterface::get(phone, "XmppRosterInterface");
}

XmppRosterInterface::XmppRosterInterface(PhoneInterface* phone,
                                         XmppAccount::XmppAccountInterface* accounts)
    : XmppFeatureModule(phone, accounts, {"XmppRosterManager", "XmppRosterInterface", "roster"},
                        LogSubsystem::XMPP_ROSTER) {}

// ---- What is known

void XmppRosterInterface::remember(XmppRosterHandle roster, const orv::vector<RosterItem>& all) {
    if (!roster) return;
    std::map<std::string, RosterItem> items;
    for (const RosterItem& item : all) items[std::string(item.address.view())] = item;
    std::lock_guard lock(mMutex);
    mStates[roster] = std::move(items);
}

void XmppRosterInterface::remember(XmppRosterHandle roster, const RosterItem& item) {
    if (!roster) return;
    std::lock_guard lock(mMutex);
    mStates[roster][std::string(item.address.view())] = item;
}

void XmppRosterInterface::forget(XmppRosterHandle roster, const orv::string& address) {
    std::lock_guard lock(mMutex);
    if (const auto state = mStates.find(roster); state != mStates.end()) {
        state->second.erase(std::string(address.view()));
    }
}

void XmppRosterInterface::forget(XmppRosterHandle roster) {
    std::lock_guard lock(mMutex);
    mStates.erase(roster);
}

int XmppRosterInterface::getRosterState(XmppRosterHandle roster, orv::vector<RosterItem>& items) {
    items.clear();
    std::lock_guard lock(mMutex);
    const auto state = mStates.find(roster);
    if (state == mStates.end()) return kFailed;
    for (const auto& [address, item] : state->second) items.push_back(item);
    return 0;
}

void XmppRosterInterface::setRichPresenceNode(const orv::string& node) {
    post([this, node = std::string(node.view())] { mRichPresenceNode = node; });
}

// ---- Operations

XmppRosterHandle XmppRosterInterface::createRoster(XmppAccountHandle account) {
    return createFor(account, "XmppRosterManager::createRoster");
}

int XmppRosterInterface::acceptSubscriptionRequest(XmppRosterHandle roster,
                                                   const orv::string& address) {
    return postTo(roster, "acceptSubscriptionRequest",
                  [=](XmppRosterImpl& impl) { impl.sendSubscription("subscribed", address, ""); });
}

int XmppRosterInterface::rejectSubscriptionRequest(XmppRosterHandle roster,
                                                   const orv::string& address) {
    return postTo(roster, "rejectSubscriptionRequest", [=](XmppRosterImpl& impl) {
        impl.sendSubscription("unsubscribed", address, "");
    });
}

int XmppRosterInterface::cancelAcceptedSubscription(XmppRosterHandle roster,
                                                    const orv::string& address,
                                                    const orv::string& message) {
    return postTo(roster, "cancelAcceptedSubscription", [=](XmppRosterImpl& impl) {
        impl.sendSubscription("unsubscribed", address, message);
    });
}

int XmppRosterInterface::addRosterItem(XmppRosterHandle roster, const orv::string& address,
                                       const orv::string& displayName,
                                       const orv::vector<orv::string>& groups) {
    return postTo(roster, "addRosterItem",
                  [=](XmppRosterImpl& impl) { impl.addRosterItem(address, displayName, groups); });
}

int XmppRosterInterface::updateRosterItem(XmppRosterHandle roster, const orv::string& address,
                                          const orv::string& displayName,
                                          const orv::vector<orv::string>& groups) {
    return postTo(roster, "updateRosterItem", [=](XmppRosterImpl& impl) {
        impl.updateRosterItem(address, displayName, groups);
    });
}

int XmppRosterInterface::removeRosterItem(XmppRosterHandle roster, const orv::string& address) {
    return postTo(roster, "removeRosterItem",
                  [=](XmppRosterImpl& impl) { impl.removeRosterItem(address); });
}

int XmppRosterInterface::subscribePresence(XmppRosterHandle roster, const orv::string& address,
                                           const orv::string& displayName,
                                           const orv::vector<orv::string>& groups,
                                           const orv::string& message) {
    return postTo(roster, "subscribePresence", [=](XmppRosterImpl& impl) {
        impl.subscribePresence(address, displayName, groups, message);
    });
}

int XmppRosterInterface::unsubscribePresence(XmppRosterHandle roster, const orv::string& address) {
    return postTo(roster, "unsubscribePresence",
                  [=](XmppRosterImpl& impl) { impl.sendSubscription("unsubscribe", address, ""); });
}

}  // namespace Orvane::XmppRoster
