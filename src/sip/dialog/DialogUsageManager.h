#pragma once

#include <memory>
#include <vector>

#include "AppDialogSet.h"
#include "ClientPublication.h"
#include "ClientRegistration.h"
#include "DumHandlers.h"
#include "HandlerSelector.h"
#include "InviteSession.h"
#include "OutOfDialog.h"
#include "PagerMessage.h"
#include "Profile.h"
#include "Subscription.h"
#include "sip/message/TokenValue.h"
#include "sip/transaction/TransactionUser.h"

namespace resip {

class AsyncProcessHandler;
class ClientAuthManager;
class DumCore;
class KeepAliveManager;
class SipStack;

/// The dialog layer of one user agent: registrations, calls, subscriptions, publications, messages.
///
/// Made, driven and deleted on the stack's thread; only `post` is for all. Callbacks come out of
/// `process` alone, and may call back, end or delete whatever they are about. No handler is owned.
/// It may outlive its SipStack: then it does nothing, and requests throw DumException.
class DialogUsageManager final : public TransactionUser {
public:
    explicit DialogUsageManager(SipStack& stack);
    ~DialogUsageManager() override;

    /// Handles one waiting message. False when there was none.
    bool process();

    // ---- Requests. What a `make...` gives back can be changed until it is sent, and costs nothing
    // when it never is. `dialogs` belongs to the dialog layer from the call on, also when that
    // throws; null: a plain one. One that had a request before throws, and nothing changes.

    std::shared_ptr<SipMessage> makeRegistration(const NameAddr& target,
                                                 AppDialogSet* dialogs = nullptr);
    std::shared_ptr<SipMessage> makeRegistration(const NameAddr& target,
                                                 std::shared_ptr<UserProfile> profile,
                                                 AppDialogSet* dialogs = nullptr);
    /// Without an offer the peer makes one.
    std::shared_ptr<SipMessage> makeInviteSession(const NameAddr& target, const SdpContents* offer,
                                                  AppDialogSet* dialogs = nullptr);
    std::shared_ptr<SipMessage> makeInviteSession(const NameAddr& target,
                                                  std::shared_ptr<UserProfile> profile,
                                                  const SdpContents* offer,
                                                  AppDialogSet* dialogs = nullptr);
    /// The call that a REFER asks for. Whoever asked hears through `progress` how it gets on, when
    /// that is valid.
    std::shared_ptr<SipMessage> makeInviteSessionFromRefer(const SipMessage& refer,
                                                           std::shared_ptr<UserProfile> profile,
                                                           ServerSubscriptionHandle progress,
                                                           const SdpContents* offer,
                                                           AppDialogSet* dialogs = nullptr);
    std::shared_ptr<SipMessage> makeSubscription(const NameAddr& target, const Data& event,
                                                 std::uint32_t expires = 0,
                                                 AppDialogSet* dialogs = nullptr);
    std::shared_ptr<SipMessage> makeSubscription(const NameAddr& target,
                                                 std::shared_ptr<UserProfile> profile,
                                                 const Data& event, std::uint32_t expires = 0,
                                                 AppDialogSet* dialogs = nullptr);
    std::shared_ptr<SipMessage> makePublication(const NameAddr& target, const Contents& body,
                                                const Data& event, std::uint32_t expires = 0,
                                                AppDialogSet* dialogs = nullptr);
    std::shared_ptr<SipMessage> makeOutOfDialogRequest(const NameAddr& target, MethodTypes method,
                                                       AppDialogSet* dialogs = nullptr);
    ClientPagerMessageHandle makePagerMessage(const NameAddr& target,
                                              AppDialogSet* dialogs = nullptr);

    /// Fills in what only the stack knows, on the object given, and sends a copy.
    void send(std::shared_ptr<SipMessage> message);

    /// Runs the command from `process`, after those posted before. Any thread.
    void post(std::unique_ptr<Message> message);

    // ---- Look-ups. An invalid handle when there is none.

    AppDialogSetHandle findAppDialogSet(const DialogSetId& id);
    InviteSessionHandle findSession(const DialogId& id);
    /// The session that a Replaces, Join or Target-Dialog header names. The code says why not: 481,
    /// 486 or 603; 0 with a session.
    std::pair<InviteSessionHandle, int> findSession(const CallIdValue& header);

    // ---- Set-up. Any time; null: none.

    SipStack& stack() const;
    std::shared_ptr<MasterProfile> getMasterProfile() const;
    void setMasterProfile(std::shared_ptr<MasterProfile> profile);
    void setClientAuthManager(std::unique_ptr<ClientAuthManager> manager);
    void setAppDialogSetFactory(std::unique_ptr<AppDialogSetFactory> factory);
    void setKeepAliveManager(std::unique_ptr<KeepAliveManager> manager);

    void setRedirectHandler(RedirectHandler* handler);
    void setDialogSetHandler(DialogSetHandler* handler);
    void setDialogDnsResultHandler(DialogDnsResultHandler* handler);
    void setClientRegistrationHandler(ClientRegistrationHandler* handler);
    void setServerPagerMessageHandler(ServerPagerMessageHandler* handler);
    void setClientPagerMessageHandler(ClientPagerMessageHandler* handler);
    /// Does nothing once a selector from outside decides.
    void setInviteSessionHandler(InviteSessionHandler* handler);
    /// Not owned; outlives its use here.
    void setInviteSessionHandlerSelector(InviteSessionHandlerSelector* selector);

    void addClientSubscriptionHandler(const Data& event, ClientSubscriptionHandler* handler);
    void addServerSubscriptionHandler(const Data& event, ServerSubscriptionHandler* handler);
    void addClientPublicationHandler(const Data& event, ClientPublicationHandler* handler);
    void addOutOfDialogHandler(MethodTypes method, OutOfDialogHandler* handler, bool atBack = true);
    void removeOutOfDialogHandler(MethodTypes method, OutOfDialogHandler* handler);
    bool hasOutOfDialogHandler(MethodTypes method, OutOfDialogHandler* handler) const;

    /// Incoming features see messages after authentication and before the usages; outgoing ones see
    /// what is about to be sent.
    void addIncomingFeature(std::shared_ptr<DumFeature> feature);
    void addOutgoingFeature(std::shared_ptr<DumFeature> feature);

    // ---- The end.

    /// Ends every registration here and tells no server.
    void stopRegistration();
    /// Ends every usage properly; `onDumCanBeDeleted` follows when the last has gone.
    void shutdown(DumShutdownHandler* handler);
    /// Drops everything at once, without traffic and without `onDumCanBeDeleted`. Not
    /// for callbacks: what called them goes too.
    void forceShutdown(DumShutdownHandler* handler);

    // ---- TransactionUser

    const Data& name() const override;
    bool wantsTerminations() const override { return true; }
    void onStackGone() override;

private:
    AsyncProcessHandler* const mWakeUp;  ///< the stack's; null: its owner looks by itself
    const std::unique_ptr<DumCore> mCore;
};

}  // namespace resip
