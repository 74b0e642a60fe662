/*
 * Declares the client side of a registration as a usage of a DialogSet. The application's calls
 * and the stack's events, such as responses, timers and lost connections, come in through
 * overrides and meet in one shared state: the latest REGISTER, the contacts and the times kept for
 * them. What is asked for while a REGISTER is under way goes into mNext, which is one slot and not
 * a queue.
 */
#pragma once

#include <functional>
#include <optional>

#include "ClientRegistration.h"
#include "UsageOf.h"

namespace resip {

class ClientRegistrationUsage final : public UsageOf<ClientRegistration> {
public:
    ClientRegistrationUsage(DialogSet& set, const NameAddr& target);
    ~ClientRegistrationUsage() override;

    /// The first REGISTER, for editing.
    const std::shared_ptr<SipMessage>& request() const noexcept { return mRequest; }

    void addBinding(const NameAddr& contact) override;
    void removeMyBindings(bool stopWhenDone) override;
    void replaceBinding(const NameAddr& contact) override;
    void removeToo(const ParserContainer<NameAddr>& contacts) override;
    void requestRefresh(std::uint32_t expires) override;
    void end() override;
    void stop() override;
    // Hands out the member itself, not a copy: the reference lives as long as this usage and shows
    // later changes.
    const ParserContainer<NameAddr>& myContacts() const override { return mContacts; }
    std::uint32_t secondsToExpiry() const override;
    std::uint32_t requestedExpires() const override { return mRequestedExpires; }
    void send(std::shared_ptr<SipMessage> message) override;

    // Compares addresses, not contents, so an equal copy of the REGISTER does not count.
    bool isMaking(const SipMessage& message) const override { return &message == mRequest.get(); }
    void onResponse(const SipMessage& response) override;
    void onRequestRepeated(const std::shared_ptr<SipMessage>& request) override;
    void onTimer(int timer) override;
    void onConnectionTerminated(const Tuple& flow) override;
    void shutDown() override;

private:
    enum class State {
        Created = 0,
        Adding = 1,
        Refreshing = 2,
        Removing = 3,
        Registered = 4,
        RetryAdding = 5,
        RetryRefreshing = 6,
    };
    // Unscoped on purpose of use: the values convert by themselves to the int that onTimer
    // receives.
    enum Timer { kRefresh, kRetry, kAfterCalls };

    bool isBusy() const;
    void enter(State next);
    void repeat(State next);
    void endAfterCalls();
    void onSuccess(const SipMessage& response);
    void onRemoved(const SipMessage& response);
    void onFailure(const SipMessage& response);
    bool waitToRetry(const SipMessage& response);
    bool isOurs(const NameAddr& contact) const;
    // An empty result is something else than 0, which is a granted period of no seconds; callers
    // have to tell them apart.
    std::optional<std::uint32_t> grantedSeconds(const SipMessage& response) const;
    void scheduleRefresh(std::uint32_t granted);
    void keepFlow(const SipMessage& response);
    void dropFlow();
    ClientRegistrationHandler* handler() const;

    State mState = State::Created;
    std::shared_ptr<SipMessage> mRequest;  ///< the latest one
    ParserContainer<NameAddr> mContacts;
    ParserContainer<NameAddr> mReplaced;  ///< to be removed by the REGISTER that is under way
    // Has no initializer here, so the constructor must set it before requestedExpires() is read.
    std::uint32_t mRequestedExpires;
    std::uint64_t mExpiresAtMs = 0;
    bool mPeriodRaised = false;  ///< since the last success
    bool mEnding = false;
    std::uint64_t mEndsByMs = 0;  ///< whether or not calls have ended
    bool mStopWhenRemoved = false;
    /// What was asked for while another REGISTER was under way.
    std::function<void()> mNext;
    Tuple mFlow;
};

}  // namespace resip
