#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "DialogSet.h"
#include "DialogUsageManager.h"
#include "Redirection.h"
#include "sip/transaction/SipStack.h"

namespace resip {

/// The inside of a DialogUsageManager: what its usages share.
class DumCore {
public:
    DumCore(DialogUsageManager& dum, SipStack& stack);
    ~DumCore();

    DialogUsageManager& dum() const noexcept { return mDum; }
    /// Throws DumException when the stack has gone.
    SipStack& stack() const;

    /// Something new of ours, in a dialog set of its own. `app` null: a plain one.
    template <typename UsageType, typename... Args>
    UsageType& begin(AppDialogSet* app, std::shared_ptr<UserProfile> profile, Args&&... args) {
        DialogSet& set = makeDialogSet(app, std::move(profile));
        try {
            return set.addUsage<UsageType>(std::forward<Args>(args)...);
        } catch (...) {
            mayBeOver(set);
            throw;
        }
    }

    // ---- For usages

    void sendRequest(const std::shared_ptr<SipMessage>& request, Usage& owner);
    void sendResponse(const std::shared_ptr<SipMessage>& response);
    /// Whoever answers this request later; it hears when that is too late.
    void expectAnswer(const SipMessage& request, Usage& owner);
    /// Comes back through `process` after that time.
    void postLater(std::unique_ptr<Message> message, std::uint32_t ms);
    void forget(Usage& usage);
    /// Something in this set has finished. What is over is deleted after the message in hand.
    void mayBeOver(DialogSet& set);
    /// The usage that a message belongs to which was given out for editing.
    Usage* ownerOf(const SipMessage& message) const;
    /// The request of ours that a response answers.
    std::shared_ptr<const SipMessage> requestFor(const SipMessage& response) const;

    // ---- Messages

    /// Never throws what an application or a peer's message brings about.
    void dispatch(Message& message);
    /// Runs a step that calls the application. False, and a line in the log, when it throws.
    bool attempt(const std::function<void()>& step);

    // ---- The rest is data of the manager: see there.

    std::map<DialogSetId, std::unique_ptr<DialogSet>> sets;
    std::shared_ptr<MasterProfile> masterProfile = std::make_shared<MasterProfile>();
    std::unique_ptr<ClientAuthManager> auth;
    std::unique_ptr<AppDialogSetFactory> factory;
    std::unique_ptr<KeepAliveManager> keepAlive;
    RedirectHandler* redirectHandler = nullptr;
    DialogSetHandler* dialogSetHandler = nullptr;
    DialogDnsResultHandler* dnsHandler = nullptr;
    ClientRegistrationHandler* registrationHandler = nullptr;
    ServerPagerMessageHandler* serverPagerHandler = nullptr;
    ClientPagerMessageHandler* clientPagerHandler = nullptr;
    std::map<Data, ClientSubscriptionHandler*> clientSubscriptionHandlers;
    std::map<Data, ServerSubscriptionHandler*> serverSubscriptionHandlers;
    ServerSubscriptionHandler* serverSubscriptionHandler(const Data& event) const;
    std::map<Data, ClientPublicationHandler*> publicationHandlers;
    std::map<MethodTypes, std::vector<OutOfDialogHandler*>> outOfDialogHandlers;
    std::vector<std::shared_ptr<DumFeature>> incomingFeatures;
    std::vector<std::shared_ptr<DumFeature>> outgoingFeatures;
    InviteSessionHandlerSelector* inviteSelector = nullptr;
    std::unique_ptr<DefaultInviteSessionHandlerSelector> defaultSelector;

    enum class State { Running, ShuttingDown, ShutDown };
    State state = State::Running;
    DumShutdownHandler* shutdownHandler = nullptr;
    void beginShutdown(DumShutdownHandler* handler);
    void dropEverything();

    void onStackGone() { mStack = nullptr; }
    bool hasStack() const noexcept { return mStack; }

private:
    struct Outstanding {
        std::shared_ptr<const SipMessage> request;
        Usage* owner;
        bool isAnswered = false;  ///< an INVITE whose 2xx may come again
    };

    DialogSet& makeDialogSet(AppDialogSet* app, std::shared_ptr<UserProfile> profile);
    void handle(Message& message);
    void refuseIllegal(const Message& message);
    void onTransactionTerminated(const TransactionTerminated& ended);
    void onResponse(SipMessage& response);
    void onLateResponse(const SipMessage& response);
    bool answerChallenge(const Outstanding& outstanding, const SipMessage& response);
    bool followRedirection(const Outstanding& outstanding, const SipMessage& response);
    void sendAgain(const Outstanding& outstanding, const std::shared_ptr<SipMessage>& request);
    void onRequest(const SipMessage& request);
    void onRequestInDialog(const SipMessage& request);
    void onCancel(const SipMessage& request);
    void onFirstRequest(const SipMessage& request);
    /// What is wrong with a request that begins something; 0: nothing.
    int objection(const SipMessage& request) const;
    std::unique_ptr<AppDialogSet> appFor(const SipMessage& request);
    void beginUsage(DialogSet& set, const SipMessage& request);
    void respond(const SipMessage& request, int statusCode);
    void forgetAnswered(Usage& owner, bool invites);
    void sweep();

    DialogUsageManager& mDum;
    SipStack* mStack;
    std::map<Data, Outstanding> mRequests;  ///< by transaction
    /// Profiles of calls that are over, by transaction, as long as somebody may still answer them.
    std::map<Data, std::shared_ptr<UserProfile>> mPastCalls;
    std::map<Data, Usage*> mUnanswered;  ///< requests of peers, by transaction
    std::map<Data, Usage*> mBegun;       ///< by what tells a copy over another road (8.2.2.2)
    std::map<DialogSetId, Redirection> mRedirections;
    std::set<DialogSetId> mMayBeOver;
    bool mIsDispatching = false;
};

}  // namespace resip
