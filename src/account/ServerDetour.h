#pragma once

#include "sip/dialog/DumHandlers.h"

namespace Orvane {
namespace SipAccount {

class SipAccountImpl;

/// Calls know the server by the address at which they began. Where the present network does not
/// lead there, as from IPv6 to IPv4, what they send goes to the address where the account is
/// registered now. On the way out of the dialog layer.
class ServerDetour final : public resip::DumFeature {
public:
    ServerDetour(resip::DialogUsageManager& dum, SipAccountImpl& account)
        : DumFeature(dum), mAccount(account) {}
    ProcessingResult process(resip::Message* message) override;

private:
    SipAccountImpl& mAccount;
};

}  // namespace SipAccount
}  // namespace Orvane
