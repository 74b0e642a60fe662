#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "EventEngine.h"
#include "SipEventManagerInterface.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane {
namespace SipEvent {

/// What we have asked a peer or a server for. It lasts when it begins anew in another dialog.
struct OwnSubscription {
    std::vector<resip::NameAddr> participants;
    bool isList = false;
    bool offersEow = false;
    bool wasActive = false;
    bool hasState = false;              ///< the last NOTIFY told one
    resip::AppDialogSetHandle dialogs;  ///< from its start on
    resip::ClientSubscriptionHandle client;
    std::uint64_t begunMs = 0;
    int hastyEnds = 0;                            ///< in a row, each right after its beginning
    std::unique_ptr<resip::DeadlineTimer> pause;  ///< until it begins again
};

/// What a peer has asked us for.
struct PeerSubscription {
    resip::ServerSubscriptionHandle server;
    std::string watcher;  ///< see `mWatchers`
    int weight = 1;       ///< by the length of the request, much of which is kept
    bool isAnswered = false;
};

/// A subscription under the number that the application knows.
struct SipEventSubscriptionCreationInfo {
    SipEventSubscriptionHandle handle = 0;
    std::string package;
    SipEventSubscriptionSettings settings;  ///< the seconds are those asked for, by whomever
    SipSubscriptionState told = SipSubscriptionState_NotStarted;  ///< the handler knows this state
    std::variant<OwnSubscription, PeerSubscription> side;

    /// Null when it is a peer's.
    OwnSubscription* own() { return std::get_if<OwnSubscription>(&side); }
    /// Null when it is ours.
    PeerSubscription* peers() { return std::get_if<PeerSubscription>(&side); }
};

/// The subscriptions of one account, ours and those of peers.
class SipEventManagerImpl final
    : public EventEngine<SipEventManagerInterface, SipEventSubscriptionCreationInfo>,
      private resip::ClientSubscriptionHandler,
      private resip::ServerSubscriptionHandler,
      private resip::DeadlineTimerHandler {
public:
    using Subscription = SipEventSubscriptionCreationInfo;

    SipEventManagerImpl(SipEventManagerInterface* module, SipAccount::Account& account)
        : EventEngine(module, account) {}

    void create(SipEventSubscriptionHandle handle);
    void addParticipant(Subscription& subscription, const orv::string& address, bool isEventServer);
    void start(Subscription& subscription);
    /// Lets go of the dialog: `start` begins another. Nothing happens to a peer's.
    void reset(Subscription& subscription);
    void refresh(Subscription& subscription);
    void end(Subscription& subscription, resip::SubscriptionEnd reason, int retryAfter);

    void accept(Subscription& subscription, const SipEventState& state, bool suppressNotify);
    void provisionalAccept(Subscription& subscription, const SipEventState& state);
    void reject(Subscription& subscription, int statusCode);
    static void notify(Subscription& subscription, const SipEventState& state,
                       std::string_view body);

    void fireError(const Subscription& subscription, const std::string& text) override;

private:
    template <typename Member, typename Event>
    void tellOf(const Subscription& subscription, const char* name, Member member,
                const Event& event) {
        tell(subscription.package, name, member, subscription.handle, event);
    }
    void tellState(Subscription& subscription, SipSubscriptionState state);
    /// Null for a dialog that a subscription has left.
    Subscription* of(const resip::ClientSubscriptionHandle& client);
    Subscription* of(const resip::ServerSubscriptionHandle& server);

    // ---- With the account
    void serve(const std::string& package) override;
    void adornMasterProfile(resip::MasterProfile& profile) override;
    void registerSdkDialogSetFactory(SipAccount::AppDialogSetFactory& factory) override;
    void onRegistrationSuccess(const SipAccount::SipRegistrationSuccessEvent& event) override;
    void onDumBeingDestroyed() override;

    // ---- Ours
    void onNewSubscription(resip::ClientSubscriptionHandle client,
                           const resip::SipMessage& notify) override;
    void onUpdateActive(resip::ClientSubscriptionHandle client, const resip::SipMessage& notify,
                        bool outOfOrder) override;
    void onUpdatePending(resip::ClientSubscriptionHandle client, const resip::SipMessage& notify,
                         bool outOfOrder) override;
    void onUpdateExtension(resip::ClientSubscriptionHandle client, const resip::SipMessage& notify,
                           bool outOfOrder) override;
    int onRequestRetry(resip::ClientSubscriptionHandle client, int retrySeconds,
                       const resip::SipMessage& response) override;
    void onTerminated(resip::ClientSubscriptionHandle client,
                      const resip::SipMessage* message) override;
    void onReadyToSend(resip::ClientSubscriptionHandle client, resip::SipMessage&) override;

    int retrySecondsAfter(const resip::SipMessage& response);
    int nextRetryInterval();
    void beginAgain(Subscription& subscription);
    void startAnewIn(std::uint32_t ms, SipEventSubscriptionHandle handle, OwnSubscription& own);
    void onTimer(unsigned short, void* subscription) override;
    void takeBody(const Subscription& subscription, const resip::SipMessage& notify);

    // ---- Those of peers
    void onNewSubscription(resip::ServerSubscriptionHandle server,
                           const resip::SipMessage& subscribe) override;
    void onRefresh(resip::ServerSubscriptionHandle server,
                   const resip::SipMessage& subscribe) override;
    void onNotifyRejected(resip::ServerSubscriptionHandle server,
                          const resip::SipMessage& response) override;
    void onTerminated(resip::ServerSubscriptionHandle server) override;
    void onReadyToSend(resip::ServerSubscriptionHandle, resip::SipMessage&) override {}

    void tellNewContact(PeerSubscription& peer);
    /// Says yes to a SUBSCRIBE, once.
    static void answer(PeerSubscription& peer, unsigned int asked, const SipEventState& state);

    bool hasRoomFor(const std::string& watcher) const;

    std::map<resip::AppDialogSetHandle, SipEventSubscriptionHandle> mOurs;
    std::map<resip::ServerSubscriptionHandle, SipEventSubscriptionHandle> mTheirs;
    std::multiset<std::string> mWatchers;    ///< through which host, who, and for what
    std::map<std::string, int> mWatchersAt;  ///< their weight, by host
    int mRetryInterval = 0;                  ///< seconds; of all our subscriptions
};

}  // namespace SipEvent
}  // namespace Orvane
