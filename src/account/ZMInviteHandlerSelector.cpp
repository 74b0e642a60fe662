#include "ZMInviteHandlerSelector.h"

#include "sip/dialog/InviteSession.h"

namespace Orvane {
namespace SipAccount {

resip::InviteSessionHandler* ZMInviteHandlerSelector::selectHandler(
    resip::InviteSessionHandle session) {
    resip::AppDialogSet* const dialogs = session->getAppDialogSet().get();
    const auto* const claimed = dynamic_cast<ZMInviteHandlerSelectorDialogSet*>(dialogs);
    return claimed ? claimed->handler() : mDefaultHandler;
}

}  // namespace SipAccount
}  // namespace Orvane
