#pragma once

#include "sip/dialog/OutOfDialog.h"

namespace Orvane {
namespace SipAccount {

class SipAccountImpl;

/// Answers the NOTIFYs that servers send without a subscription: keep-alives, and news of waiting
/// messages, which the account passes on.
class UnsolicitedNotifyHandler final : public resip::OutOfDialogHandler {
public:
    explicit UnsolicitedNotifyHandler(SipAccountImpl& account) : mAccount(account) {}

    bool onReceivedRequest(resip::ServerOutOfDialogReqHandle request,
                           const resip::SipMessage& message) override;
    bool onSuccess(resip::ClientOutOfDialogReqHandle, const resip::SipMessage&) override {
        return false;
    }
    bool onFailure(resip::ClientOutOfDialogReqHandle, const resip::SipMessage&) override {
        return false;
    }

private:
    SipAccountImpl& mAccount;
};

}  // namespace SipAccount
}  // namespace Orvane
