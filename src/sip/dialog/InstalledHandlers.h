#pragma once

#include <map>
#include <memory>
#include <vector>

#include "ClientPublication.h"
#include "ClientRegistration.h"
#include "DumHandlers.h"
#include "HandlerSelector.h"
#include "OutOfDialog.h"
#include "PagerMessage.h"
#include "Subscription.h"
#include "sip/message/MethodTypes.h"

namespace resip {

/// Who hears of what happens in a dialog layer, as set through DialogUsageManager. Null: nobody.
/// None is owned but for the features.
struct InstalledHandlers {
    InstalledHandlers() = default;
    InstalledHandlers(const InstalledHandlers&) = delete;
    InstalledHandlers& operator=(const InstalledHandlers&) = delete;

    DefaultInviteSessionHandlerSelector allCalls;
    InviteSessionHandlerSelector* calls = &allCalls;
    RedirectHandler* redirections = nullptr;
    DialogSetHandler* dialogSets = nullptr;
    DialogDnsResultHandler* dnsResults = nullptr;
    ClientRegistrationHandler* registrations = nullptr;
    ServerPagerMessageHandler* serverPager = nullptr;
    ClientPagerMessageHandler* clientPager = nullptr;
    std::map<Data, ClientSubscriptionHandler*> clientSubscriptions;  ///< by event, as the next two
    std::map<Data, ServerSubscriptionHandler*> serverSubscriptions;
    std::map<Data, ClientPublicationHandler*> publications;
    std::map<MethodTypes, std::vector<OutOfDialogHandler*>> outOfDialog;
    std::vector<std::shared_ptr<DumFeature>> incoming;
    std::vector<std::shared_ptr<DumFeature>> outgoing;

    /// The one for an event, or null.
    template <typename Handler>
    static Handler* find(const std::map<Data, Handler*>& handlers, const Data& event) {
        const auto entry = handlers.find(event);
        return entry == handlers.end() ? nullptr : entry->second;
    }
};

}  // namespace resip
