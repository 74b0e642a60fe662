#pragma once

#include <orvane/SipAccountHandler.h>

#include "TimedEventCounter.h"
#include "base/Tuple.h"
#include "reactor/DeadlineTimer.h"
#include "sip/dialog/DumHandlers.h"
#include "sip/dialog/OutOfDialog.h"

namespace Orvane {
namespace SipAccount {

class SipAccountImpl;

/// Brings an account back to its best server, if the settings want that.
///
/// When the server that DNS puts first fails, the account registers with the next one and would
/// stay there. So it asks the first one, now and then, whether it is back; then it looks all
/// servers up anew and registers. On the phone's worker.
class ZMDialogDnsResultManager final : public resip::DialogDnsResultHandler,
                                       public resip::OutOfDialogHandler,
                                       private resip::DeadlineTimerHandler {
public:
    explicit ZMDialogDnsResultManager(SipAccountImpl& account);

    /// The registrar has accepted a REGISTER. A refresh may have gone to another server than the
    /// one before, and no status tells.
    void onRegistered();
    /// The account is in another status now.
    void onStatus(SipAccountStatusChangedEvent::Status status);
    /// The network has changed: another server may be the best one.
    void startAnew();

    void onDnsResult(const resip::DnsResultDataMessage& message) override;
    bool onSuccess(resip::ClientOutOfDialogReqHandle, const resip::SipMessage& response) override {
        return onAnswer(response);
    }
    bool onFailure(resip::ClientOutOfDialogReqHandle, const resip::SipMessage& response) override {
        return onAnswer(response);
    }
    bool onReceivedRequest(resip::ServerOutOfDialogReqHandle, const resip::SipMessage&) override {
        return false;
    }

private:
    enum class State {
        Learning,   ///< which server is the best one: the next look-up tells
        Decided,    ///< the registration will tell whether it is in use
        OnBest,     ///< nothing to do
        OnAnother,  ///< waits to ask the best one
        Asking,
    };

    void enter(State next);
    void waitToAsk();
    void onTimer(unsigned short timerId, void*) override;
    bool mayReset() const;
    bool onAnswer(const resip::SipMessage& response);
    void reset();

    SipAccountImpl& mAccount;
    State mState = State::Learning;
    resip::Tuple mBest;
    resip::DeadlineTimer mTimer;
    resip::Data mCallId;  ///< of the question that is under way
    TimedEventCounter mResets{600};
};

}  // namespace SipAccount
}  // namespace Orvane
