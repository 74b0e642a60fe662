/*
 * On destruction, asks a still attached account for an unforced disable if something restricts it.
 */
#include "SipAccountImplDisabler.h"

#include "SipAccountImpl.h"

namespace Orvane {
namespace SipAccount {

SipAccountImplDisabler::~SipAccountImplDisabler() {
    if (mAccount && mAccount->isRestricted()) mAccount->disable(false);
}

}  // namespace SipAccount
}  // namespace Orvane
