#pragma once

#include "sip/dialog/AppDialogSet.h"
#include "sip/dialog/HandlerSelector.h"

namespace Orvane {
namespace SipAccount {

/// The dialogs of a module that runs sessions of its own, such as a chat: it hears of them, and the
/// calls do not.
class ZMInviteHandlerSelectorDialogSet : public resip::AppDialogSet {
public:
    ZMInviteHandlerSelectorDialogSet(resip::DialogUsageManager& dum,
                                     resip::InviteSessionHandler* handler)
        : AppDialogSet(dum), mHandler(handler) {}

    resip::InviteSessionHandler* handler() const noexcept { return mHandler; }

private:
    resip::InviteSessionHandler* const mHandler;
};

/// Reports each session of an account to the module that it belongs to. The account has one, on the
/// phone's worker.
class ZMInviteHandlerSelector final : public resip::InviteSessionHandlerSelector {
public:
    /// For every session that no other module claims: the calls. Null refuses those.
    void setDefaultHandler(resip::InviteSessionHandler* handler) { mDefaultHandler = handler; }

    resip::InviteSessionHandler* selectHandler(resip::InviteSessionHandle session) override;

private:
    resip::InviteSessionHandler* mDefaultHandler = nullptr;
};

}  // namespace SipAccount
}  // namespace Orvane
