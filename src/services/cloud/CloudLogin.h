#pragma once

#include <orvane/NetworkChangeManager.h>

#include "AuthRequest.h"
#include "CloudRequests.h"
#include "OrchestrationRequest.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane::CloudConnector {

/// The way of a connector from a password to its servers, anew after each change of the network.
/// Lives on the worker; its owner owns the servers' connections.
///
/// | state | how it begins | how it goes on |
/// |---|---|---|
/// | Off | new; `stop` | `start`. The network means nothing |
/// | Waiting | there is no network | it is back: Authenticating |
/// | Authenticating | `start`: asks for a token | Locating; refused: Failed |
/// | Locating | `onToken`: the owner asks for the servers | he says `finish`: Running, or Failed |
/// | Running, Failed | | `start`, or a change of the network: Authenticating |
///
/// Whoever has called `start` hears of a failure and decides. A way that nobody has asked for,
/// after a change of the network or with an expired token, begins again by itself until the servers
/// can be reached or refuse the password.
class CloudLogin final : resip::DeadlineTimerHandler {
public:
    class Owner {
    public:
        virtual AuthRequest tokenRequest() = 0;
        /// Ask for the servers with `locate` or `run`, connect to them, and call `finish`.
        virtual void onToken(const std::string& token) = 0;
        virtual void onTokenRefused(const AuthRequest::Result& result) = 0;
        /// The lines are dead until the next `onToken`.
        virtual void onNoNetwork() = 0;
        /// There is another way to the servers: cut the lines that use the former one.
        virtual void onOtherAddress() = 0;
        /// The orchestration server does not answer, and is asked again and again.
        virtual void onSilence(const std::string& error) = 0;

    protected:
        ~Owner() = default;
    };

    /// `name` is the owner's class. The thread for its requests gets it, too.
    CloudLogin(PhoneInterface* phone, Owner& owner, const char* name);
    /// Waits for nobody, and the owner hears no more.
    ~CloudLogin();

    void start();
    void stop();
    /// A server does not take the token any more: the way begins anew.
    void renew();
    void onNetworkChange(const NetworkChangeEvent& event);
    bool isWaiting() const { return mState == State::Waiting; }

    // ---- While Locating.

    /// Like CloudRequests::run, but `then` is dropped when this attempt is over.
    template <typename Result>
    void run(std::function<Result(CloudRequests&)> work, std::function<void(const Result&)> then) {
        mRequests->run<Result>(std::move(work),
                               [=, this, attempt = mAttempt](const Result& result) {
                                   if (attempt == mAttempt) then(result);
                               });
    }
    void locate(const OrchestrationRequest& request,
                std::function<void(const OrchestrationRequest::Result&)> then);
    void finish(bool isRunning);

    /// For requests that do not belong to the log-in. They take turns with it.
    CloudRequests& requests() { return *mRequests; }

private:
    enum class State { Off, Waiting, Authenticating, Locating, Running, Failed };

    void drop();
    void begin();
    void tryLater();
    void onTimer(unsigned short, void*) override { begin(); }
    void ask(const OrchestrationRequest& request, int silences,
             std::function<void(const OrchestrationRequest::Result&)> then);

    PhoneInterface* const mPhone;
    const char* const mName;  ///< whose log-in it is, for the log
    Owner& mOwner;
    const std::shared_ptr<CloudRequests> mRequests;
    State mState = State::Off;
    unsigned mAttempt = 0;  ///< counts: answers to an earlier one are dropped
    orv::string mLocalAddress;
    bool mIsAskedFor = false;  ///< by whoever called `start`
    std::uint32_t mPauseMs = 0;
    resip::DeadlineTimer mPause;  ///< before the next attempt
};

}  // namespace Orvane::CloudConnector
