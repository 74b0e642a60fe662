#pragma once

#include <iosfwd>

namespace Orvane {
namespace SipAccount {

enum class AccountRegState {
    NotRegistered,
    Registering,
    Registered,
    Unregistering,
    DoingRportReReg,  ///< removes a binding that NAT has made wrong; the right one follows
    WaitingToRegister,
    Refreshing,
    DoingOutboundReReg,  ///< the same, because the registrar does not know outbound
};

std::ostream& operator<<(std::ostream& out, AccountRegState state);

}  // namespace SipAccount
}  // namespace Orvane
