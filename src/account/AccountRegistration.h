#pragma once

#include <orvane/SipAccountHandler.h>

#include <memory>
#include <optional>

#include "AccountRegState.h"
#include "RetryBackoff.h"
#include "ServerLookup.h"
#include "base/Tuple.h"
#include "reactor/DeadlineTimer.h"
#include "sip/dialog/ClientRegistration.h"

namespace Orvane {
namespace SipAccount {

class Account;
class AccountStack;
class ContactBinding;
class RegistrationOwner;

/// Registers an enabled account and keeps it registered: refreshes, failures and their waits, and
/// the address under which the registrar sees us. Lives from enable to the end of the SIP stack, on
/// the phone's worker.
class AccountRegistration final : public resip::ClientRegistrationHandler,
                                  private resip::DeadlineTimerHandler {
public:
    AccountRegistration(AccountStack& stack, RegistrationOwner& owner);

    /// Invalid before the first success, and after a failure.
    const resip::ClientRegistrationHandle& handle() const noexcept { return mRegistration; }
    /// Who answered the last successful REGISTER; for an account without registrar its server.
    const std::optional<resip::Tuple>& server() const noexcept { return mServer; }
    /// The address from which the last successful REGISTER was sent.
    const resip::Data& localHost() const noexcept { return mLocalHost; }

    /// An account without registrar counts as registered at once. Its features hear of it when its
    /// server is found, or known not to exist.
    void beginWithoutRegistrar();
    /// Registers, over the IP version that works. `expires` 0 asks for the time of the settings.
    void begin(std::uint32_t expires = 0);
    /// Sends a REGISTER now, unless the bindings last for `seconds` and a minute more; 0: always.
    /// Does nothing while one is on its way that replaces a wrong binding.
    void refresh(unsigned seconds);
    /// A request has got no answer, perhaps for want of its receiver. If the connection to the
    /// registrar dies as well, it was a dead zone, and a new REGISTER follows.
    void onSilence();
    /// The network has changed: a new REGISTER follows, and nothing that was learned counts.
    void startAnew();
    /// Ends it without telling the registrar.
    void discard();
    /// Removes the binding at the registrar.
    void end();

    /// Whether the settings want a new REGISTER after this failure. Then one follows after a while.
    /// For the failures of other requests, too.
    bool handle5xx(const resip::SipMessage& response);

    // ---- ClientRegistrationHandler
    void onSuccess(resip::ClientRegistrationHandle registration,
                   const resip::SipMessage& response) override;
    void onRemoved(resip::ClientRegistrationHandle registration,
                   const resip::SipMessage& response) override;
    void onFailure(resip::ClientRegistrationHandle registration,
                   const resip::SipMessage& response) override;
    void onRegistrationConnectionTerminated(resip::ClientRegistrationHandle registration) override;

private:
    using Status = SipAccountStatusChangedEvent;

    /// What the timer is for.
    enum class Step : unsigned short { TryAgain, Refresh };

    void onTimer(unsigned short next, void*) override;
    void enter(AccountRegState next);
    void report(Status::Status status, Status::Reason reason = Status::Reason_None);
    void reportLackOfDns();
    std::shared_ptr<resip::SipMessage> makeRequest() const;
    void resetBackoff();
    unsigned nextWait();
    void startTimer(Step next, unsigned seconds);
    void stopTimer();
    void tryAgain();
    void leaveDeadZone();

    /// The account is shutting down: `what` counts no more.
    bool isTooLate(const char* what) const;
    bool isForeign(const resip::ClientRegistrationHandle& registration) const;
    bool reRegistersOn(const resip::SipMessage& response) const;
    /// In how many seconds to register again after this failure; none: not at all.
    std::optional<unsigned> waitAfter(const resip::SipMessage& response);
    std::optional<unsigned> waitAfterAnswer(const resip::SipMessage& response);
    std::optional<unsigned> waitAfterSilence(const resip::SipMessage& response);
    void settle(const resip::SipMessage& response, std::optional<unsigned> seconds);
    Status::Reason reasonOf(const resip::SipMessage& response, bool isRetried) const;
    bool registerWithoutOutbound(const resip::SipMessage& response);

    /// Both put another contact in the place of ours.
    bool leaveOutbound(const resip::SipMessage& response);
    bool correctContact(const ContactBinding& binding);
    void replaceBinding(resip::NameAddr contact, AccountRegState reason);
    bool isReplacingBinding() const;
    void removeFormerBindings(const ContactBinding& binding);
    void reportRegistered(const resip::SipMessage& response, const resip::NameAddr& contact);

    AccountStack& mStack;
    Account& mAccount;  ///< its settings and its state
    RegistrationOwner& mOwner;
    AccountRegState mState = AccountRegState::NotRegistered;
    resip::ClientRegistrationHandle mRegistration;
    RetryBackoff mBackoff;
    RetryBackoff mRefusals;  ///< by a server that has accepted the account before
    resip::DeadlineTimer mTimer;
    std::optional<RetryBackoff> mReconnects;  ///< none: the last connection stood for a while
    std::uint64_t mAnsweredAtMs = 0;          ///< the last 2xx
    std::uint64_t mSilentAtMs = 0;            ///< the last request without an answer; 0: none
    bool mIsCutOff = false;                   ///< the connection of the last REGISTER has ended
    int mRouteFailures = 0;                   ///< on this network
    bool mLacksDns = false;                   ///< and the application knows
    bool mHasCorrected = false;               ///< once, until a binding is found right
    bool mIsMoving = false;                   ///< one REGISTER replaces the binding
    bool mHasTidied = false;                  ///< once on each network: some registrars keep all
    resip::NameAddr mNextContact;             ///< takes the place of the one that is being removed
    std::optional<resip::Tuple> mServer;
    resip::Data mLocalHost;
    std::unique_ptr<ServerLookup> mServerLookup;  ///< for an account without registrar
};

}  // namespace SipAccount
}  // namespace Orvane
