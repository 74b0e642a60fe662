#pragma once

#include <orvane/DovrinConferenceHandler.h>
#include <rapidjson/fwd.h>

#include <map>
#include <optional>
#include <set>

namespace Orvane::WebSocket {
class WebSocketCommand;
}

namespace Orvane::DOVRIN {
namespace Account {
class DovrinAccountManagerImpl;
}
namespace Conference {

/// The conferences of one account: asks the service, and makes events of what it says. Lives with
/// the account.
class DovrinConferenceManagerImpl {
public:
    explicit DovrinConferenceManagerImpl(Account::DovrinAccountManagerImpl& account)
        : mAccount(account) {}

    /// Only the first one, until it is taken away.
    void setHandler(DovrinConferenceHandler* handler) {
        if (!mHandler) mHandler = handler;
    }
    DovrinConferenceHandler* takeHandler() { return std::exchange(mHandler, nullptr); }

    /// Whom a command concerns: what its failure event says.
    struct Subject {
        ConferenceHandle conference = -1;
        int participant = -1;
    };
    /// False when it cannot be sent, which the handler has heard by then.
    bool send(WebSocket::WebSocketCommand& command, Subject subject);

    void subscribe(const SubscriptionInfo& info);
    void unsubscribe(const orv::string& bridge);
    /// The last one that has not been ended.
    void subscribeAgain();

    void onMessage(const rapidjson::Value& message);

private:
    struct KnownConference {
        orv::string bridgeNumber;
        std::set<int> participants;
    };
    struct Subscription {
        SubscriptionInfo info;
        std::optional<ConferenceHandle> conference;  ///< once the service has named it
    };

    template <typename Handle, typename Event>
    void fire(int (DovrinConferenceHandler::*callback)(Handle, const Event&), Handle handle,
              const Event& event);
    void fireFailure(std::string_view command, Subject subject, const orv::string& text, int code);

    // Readers of messages.
    template <typename Head, auto callback>
    void onNews(const rapidjson::Value& message);
    void onStatus(const rapidjson::Value& message);
    void onConnectionInfo(const rapidjson::Value& message);
    void onSubscribed(const rapidjson::Value& message);
    void onList(const rapidjson::Value& message);
    template <bool wasAskedFor>
    void onConference(const rapidjson::Value& message);
    void onParticipant(const rapidjson::Value& message);
    void onScreenShare(const rapidjson::Value& message);
    void onMode(const rapidjson::Value& message);

    Account::DovrinAccountManagerImpl& mAccount;
    DovrinConferenceHandler* mHandler = nullptr;
    std::map<ConferenceHandle, KnownConference> mConferences;
    std::optional<Subscription> mSubscription;
};

}  // namespace Conference
}  // namespace Orvane::DOVRIN
