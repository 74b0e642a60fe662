#pragma once

#include <orvane/SipAccountHandler.h>

#include "base/Tuple.h"
#include "reactor/DeadlineTimer.h"
#include "sip/dialog/OutOfDialog.h"

namespace Orvane {
namespace SipAccount {

class SipAccountImpl;

/// Asks the server that an account is registered with, time and again, whether it is there, if the
/// settings want that. Without an answer the account registers anew. On the phone's worker.
class ZMOptionsPingManager final : public resip::OutOfDialogHandler,
                                   private resip::DeadlineTimerHandler {
public:
    explicit ZMOptionsPingManager(SipAccountImpl& account);

    /// The account is in another status now.
    void onStatus(SipAccountStatusChangedEvent::Status status);

    bool onSuccess(resip::ClientOutOfDialogReqHandle, const resip::SipMessage& response) override;
    bool onFailure(resip::ClientOutOfDialogReqHandle, const resip::SipMessage& response) override;
    bool onReceivedRequest(resip::ServerOutOfDialogReqHandle, const resip::SipMessage&) override {
        return false;
    }

private:
    std::uint32_t interval() const;  ///< in ms; 0: the settings want no pings
    void waitFor(std::uint32_t ms);
    void onTimer(unsigned short timerId, void*) override;
    /// `name`: of the event that brings it.
    bool takes(const char* name, const resip::SipMessage& response);

    SipAccountImpl& mAccount;
    resip::DeadlineTimer mTimer;
    resip::Data mCallId;  ///< of the ping that waits for its answer, or ""
    std::uint64_t mSentMs = 0;
    std::int64_t mWallAheadMs = 0;  ///< of the clock that nobody sets
};

}  // namespace SipAccount
}  // namespace Orvane
