#include <mutex>

#include "XmppAccountJsonProxyInterface.h"
#include "XmppRosterJsonRecords.h"

namespace Orvane::XmppRoster {
namespace {

/// XmppRosterManager on another phone. Handlers belong to accounts.
class XmppRosterJsonProxyInterface final
    : public JsonApi::JsonProxy<XmppRosterManagerJsonProxy, XmppRosterHandler> {
public:
    XmppRosterJsonProxyInterface(PhoneInterface* phone,
                                 XmppAccount::XmppAccountJsonProxyInterface* accounts)
        : JsonProxy(phone, "XmppRosterJsonApi", {.handle = "roster", .record = "args"},
                    accounts->callbackFifo()) {
        EVENT(onRosterUpdate);
        EVENT(onSubscriptionRequest);
        EVENT(onUnsubscriptionRequest);
        EVENT(onRosterPresence);
        EVENT(onSelfPresence);
        EVENT(onError);
        on("onRosterState", [this](const rapidjson::Value& function) {
            const auto event = recordOf<JsonProxyRosterStateEvent>(function, "args");
            for (const XmppRosterState& state : event.rosterState) {
                mAccounts[state.roster] = state.account;
            }
            deliver(mStateHandler, &XmppRosterJsonProxyStateHandler::onRosterState, event);
        });
        on("onRosterItems", [this](const rapidjson::Value& function) {
            const auto event = recordOf<JsonProxyRosterItemsEvent>(function, "args");
            {
                std::lock_guard lock(mItemsMutex);
                const auto asked = mItems.find(event.roster);
                if (asked != mItems.end()) asked->second.answer(event);
            }
            deliver(mStateHandler, &XmppRosterJsonProxyStateHandler::onRosterItems, event);
        });
    }

    int setHandler(XmppAccountHandle account, XmppRosterHandler* handler) override {
        JsonProxy::setHandler(account, handler);
        const bool release = !handler;
        return REQUEST(account, release);
    }
    XmppRosterHandle createRoster(XmppAccountHandle account) override {
        const XmppRosterHandle roster = newHandle();
        post([=, this] { mAccounts[roster] = account; });
        return REQUEST_AS(create, roster, account) == 0 ? roster : 0;
    }
    int acceptSubscriptionRequest(XmppRosterHandle roster, const orv::string& address) override {
        return REQUEST(roster, address);
    }
    int rejectSubscriptionRequest(XmppRosterHandle roster, const orv::string& address) override {
        return REQUEST(roster, address);
    }
    int cancelAcceptedSubscription(XmppRosterHandle roster, const orv::string& address,
                                   const orv::string& message) override {
        return REQUEST(roster, address, message);
    }
    int addRosterItem(XmppRosterHandle roster, const orv::string& address,
                      const orv::string& displayName,
                      const orv::vector<orv::string>& groups) override {
        return REQUEST(roster, address, displayName, groups);
    }
    int updateRosterItem(XmppRosterHandle roster, const orv::string& address,
                         const orv::string& displayName,
                         const orv::vector<orv::string>& groups) override {
        return REQUEST(roster, address, displayName, groups);
    }
    int removeRosterItem(XmppRosterHandle roster, const orv::string& address) override {
        return REQUEST(roster, address);
    }
    int subscribePresence(XmppRosterHandle roster, const orv::string& address,
                          const orv::string& displayName, const orv::vector<orv::string>& groups,
                          const orv::string& message) override {
        return REQUEST(roster, address, displayName, groups, message);
    }
    int unsubscribePresence(XmppRosterHandle roster, const orv::string& address) override {
        return REQUEST(roster, address);
    }

    int getRosterState(XmppRosterHandle roster, orv::vector<RosterItem>& items) override {
        const auto answer = ASK(answersAbout(roster), roster);
        if (answer) {
            items = answer->rosterItems;
            return 0;
        }
        LOG_AT(Warning, LogSubsystem::XMPP_ROSTER,
               "XmppRosterJsonProxyInterface::getRosterState(): state request for roster: "
                   << roster << " timed out, no response received from server");
        return kFailed;
    }

    int setStateHandler(XmppRosterJsonProxyStateHandler* handler) override {
        return replace(mStateHandler, handler);
    }
    int requestRosterState(XmppRosterHandle roster) override { return REQUEST(roster); }
    int requestRosterStateForAccount(XmppAccountHandle account) override {
        return REQUEST(account);
    }
    int requestAllRosterState() override { return REQUEST(); }

private:
    const LogSubsystem& logSubsystem() const override { return LogSubsystem::XMPP_ROSTER; }

    /// Of one roster: the answer says which one it is about.
    using ItemAnswers = JsonApi::Answers<std::optional<JsonProxyRosterItemsEvent>>;

    std::optional<unsigned> keyOf(XmppRosterHandle roster) override {
        const auto account = mAccounts.find(roster);
        return account == mAccounts.end() ? std::nullopt : std::optional(account->second);
    }
    /// Any thread.
    ItemAnswers& answersAbout(XmppRosterHandle roster) {
        std::lock_guard lock(mItemsMutex);
        const auto [entry, isNew] =
            mItems.try_emplace(roster, std::nullopt, std::chrono::seconds(5));
        if (isNew) post([this, &answers = entry->second] { add(answers); });
        return entry->second;
    }

    XmppRosterJsonProxyStateHandler* mStateHandler = nullptr;
    std::map<XmppRosterHandle, XmppAccountHandle> mAccounts;  ///< of the rosters; of the worker
    std::mutex mItemsMutex;
    std::map<XmppRosterHandle, ItemAnswers> mItems;  ///< under mItemsMutex; none ever leaves
};

}  // namespace

XmppRosterManagerJsonProxy* XmppRosterManagerJsonProxy::getInterface(Phone* phone) {
    auto* const accounts = XmppAccount::XmppAccountJsonProxyInterface::of(phone);
    if (!accounts) return nullptr;
    return PhoneInterface::getOrCreateModule<XmppRosterJsonProxyInterface>(
        phone, "XmppRosterManagerJsonProxy", accounts);
}

}  // namespace Orvane::XmppRoster
