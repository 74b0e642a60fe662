#pragma once

#include <vector>

#include "sip/dialog/PagerMessage.h"

namespace Orvane {
namespace SipAccount {

/// A module that sends or receives MESSAGEs over an account.
class ZMPagerMessageHandlerDelegate : public resip::ServerPagerMessageHandler,
                                      public resip::ClientPagerMessageHandler {
public:
    virtual bool isMyMessage(const resip::SipMessage& message) = 0;
    virtual bool isMyResponse(resip::ClientPagerMessageHandle pager,
                              const resip::SipMessage& response) = 0;
};

/// Gives each MESSAGE, and the answers to our own, to the first delegate that claims it. The
/// account has one, on the phone's worker.
class ZMPagerMessageHandler final : public resip::ServerPagerMessageHandler,
                                    public resip::ClientPagerMessageHandler {
public:
    /// Does nothing for one that is there already.
    void addDelegate(ZMPagerMessageHandlerDelegate* delegate, bool atBack);
    void clearDelegates() { mDelegates.clear(); }

    void onMessageArrived(resip::ServerPagerMessageHandle pager,
                          const resip::SipMessage& message) override;
    void onSuccess(resip::ClientPagerMessageHandle pager,
                   const resip::SipMessage& response) override;
    void onFailure(resip::ClientPagerMessageHandle pager, const resip::SipMessage& response,
                   std::unique_ptr<resip::Contents> unsent) override;

private:
    ZMPagerMessageHandlerDelegate* whoseResponse(resip::ClientPagerMessageHandle pager,
                                                 const resip::SipMessage& response) const;

    std::vector<ZMPagerMessageHandlerDelegate*> mDelegates;
};

}  // namespace SipAccount
}  // namespace Orvane
