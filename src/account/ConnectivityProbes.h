#pragma once

#include <array>
#include <memory>

#include "reactor/DeadlineTimer.h"
#include "sip/dialog/OutOfDialog.h"
#include "sip/message/SipMessage.h"

namespace Orvane {
namespace SipAccount {

class SipAccountImpl;

/// Finds out over which IP version the registrar can be reached, before a REGISTER is sent: an
/// OPTIONS goes to it over each one, and the first hop answers it. On the phone's worker.
class ConnectivityProbes final : public resip::OutOfDialogHandler,
                                 private resip::DeadlineTimerHandler {
public:
    explicit ConnectivityProbes(SipAccountImpl& account);

    /// Sends `registration` once the preferred IP version has answered, or the other one alone.
    void sendAfterProbes(std::shared_ptr<resip::SipMessage> registration);
    /// Forgets the REGISTER that waits.
    void cancel();

    bool onSuccess(resip::ClientOutOfDialogReqHandle, const resip::SipMessage& response) override;
    bool onFailure(resip::ClientOutOfDialogReqHandle, const resip::SipMessage& response) override;
    bool onReceivedRequest(resip::ServerOutOfDialogReqHandle, const resip::SipMessage&) override {
        return false;
    }

private:
    enum class Answer { None, OfStack, OfServer };
    struct Probe {
        std::shared_ptr<const resip::SipMessage> request;  ///< null when none is under way
        Answer answer = Answer::None;
    };

    void sendProbe(resip::IpVersion version);
    bool onAnswer(const char* callback, const resip::SipMessage& response);
    Probe& probe(resip::IpVersion version) { return mProbes[static_cast<std::size_t>(version)]; }
    void onTimer(unsigned short timerId, void*) override;
    void sendRegistration();

    SipAccountImpl& mAccount;
    std::shared_ptr<resip::SipMessage> mRegistration;  ///< null unless it waits
    std::array<Probe, 2> mProbes;
    resip::DeadlineTimer mTimer;
};

}  // namespace SipAccount
}  // namespace Orvane
