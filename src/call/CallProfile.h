#pragma once

#include <orvane/SipConversationSettings.h>

#include "account/Account.h"

namespace recon {
class ConversationProfile;
}

namespace Orvane {
namespace SipConversation {

/// What the calls of an account follow, beside the account itself.
struct CallProfileSources {
    const SipConversationSettings& settings;  ///< for the present network
    /// What servers behind a NAT64 gateway hear in place of our address; "" when there is none.
    resip::Data overrideSourceIp;
    StunClient::Server stunServer;  ///< that the DNS names for the account's domain
    bool offersTelephoneEvents = true;
    bool videoNackEnabled = true;
    bool dtlsSrtpEnabled = true;
};

/// Puts into a profile how calls are made from now on. Asks the system for the way to the server,
/// and waits for nobody.
void fillCallProfile(recon::ConversationProfile& profile, const SipAccount::Account& account,
                     const CallProfileSources& sources);

/// Reads "host", "host:port" or "[address]:port"; 3478 without a port. No host: none is named.
StunClient::Server parseNatServer(std::string_view text);

}  // namespace SipConversation
}  // namespace Orvane
