#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "DialogSet.h"
#include "DialogUsageManager.h"
#include "InstalledHandlers.h"
#include "OpenRequests.h"
#include "Redirection.h"
#include "RingingCalls.h"
#include "sip/transaction/SipStack.h"

namespace resip {

/// The inside of a DialogUsageManager: leads every message to the usage that it is for.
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
    void expectAnswer(const SipMessage& request, Usage& owner) {
        mRequests.receive(request, owner);
    }
    /// A peer's call that waits for its answer.
    void addRinging(const ServerInviteSessionHandle& call, const SipMessage& invite);
    /// Comes back through `process` after that time.
    void postLater(std::unique_ptr<Message> message, std::uint32_t ms);
    void forget(Usage& usage) { mRequests.forget(usage); }
    /// Something in this set has finished. What is over is deleted after the message in hand.
    void mayBeOver(DialogSet& set);
    /// The usage that a message belongs to which was given out for editing.
    Usage* ownerOf(const SipMessage& message) const;
    /// Whether a BYE of ours has no answer yet.
    bool isHangingUp() const { return mRequests.hasBye(); }
    /// The request of ours that a response answers.
    std::shared_ptr<const SipMessage> requestFor(const SipMessage& response) const;

    // ---- Messages

    /// Never throws what an application or a peer's message brings about.
    void dispatch(Message& message);
    /// Runs a step that calls the application. False, and a line in the log, when it throws.
    bool attempt(const std::function<void()>& step);

    // ---- What the manager sets, and everybody reads

    InstalledHandlers handlers;
    std::shared_ptr<MasterProfile> masterProfile = std::make_shared<MasterProfile>();
    std::unique_ptr<ClientAuthManager> auth;
    std::unique_ptr<AppDialogSetFactory> factory;
    std::unique_ptr<KeepAliveManager> keepAlive;

    const std::map<DialogSetId, std::unique_ptr<DialogSet>>& sets() const noexcept { return mSets; }
    DialogSet* findSet(const DialogSetId& id) const;

    // ---- The end

    void beginShutdown(DumShutdownHandler* handler);
    void dropEverything();
    bool isShutDown() const noexcept { return mState == State::ShutDown; }
    void onStackGone() { mStack = nullptr; }
    bool hasStack() const noexcept { return mStack; }

private:
    enum class State { Running, ShuttingDown, ShutDown };

    DialogSet& makeDialogSet(AppDialogSet* app, std::shared_ptr<UserProfile> profile);
    DialogSet& addDialogSet(std::unique_ptr<AppDialogSet> app,
                            std::shared_ptr<UserProfile> profile);
    void handle(Message& message);
    void refuseIllegal(const Message& message);
    void onTransactionTerminated(const TransactionTerminated& ended);
    void onResponse(SipMessage& response);
    void onLateResponse(const SipMessage& response);
    bool answerChallenge(const OpenRequests::Sent& outstanding, const SipMessage& response);
    bool followRedirection(const OpenRequests::Sent& outstanding, const SipMessage& response);
    bool repeatOvertaken(const OpenRequests::Sent& outstanding, const SipMessage& response);
    void sendAgain(const OpenRequests::Sent& outstanding,
                   const std::shared_ptr<SipMessage>& request);
    void onRequest(const SipMessage& request);
    void onRequestInDialog(const SipMessage& request);
    void onCancel(const SipMessage& request);
    void onFirstRequest(const SipMessage& request);
    /// What is wrong with a request that begins something; 0: nothing.
    int objection(const SipMessage& request);
    std::unique_ptr<AppDialogSet> appFor(const SipMessage& request);
    void beginUsage(DialogSet& set, const SipMessage& request);
    void respond(const SipMessage& request, int statusCode);
    void sweep();

    DialogUsageManager& mDum;
    SipStack* mStack;
    State mState = State::Running;
    DumShutdownHandler* mShutdownHandler = nullptr;
    std::map<DialogSetId, std::unique_ptr<DialogSet>> mSets;
    OpenRequests mRequests;
    std::map<DialogSetId, Redirection> mRedirections;
    RingingCalls mRinging;
    /// Whoever has many addresses cannot push these out.
    RingingCalls mRingingThroughServer;
    std::set<DialogSetId> mMayBeOver;
    bool mIsDispatching = false;
};

}  // namespace resip
