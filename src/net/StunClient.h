#pragma once

#include "DnsClient.h"

namespace Orvane {

/// Finds the STUN server of a SIP domain through DNS (RFC 5389 9). A value: whoever looks up on
/// another thread takes a copy there.
class StunClient {
public:
    explicit StunClient(resip::DnsStub::DnsSettings settings) : mSettings(std::move(settings)) {}

    void setDnsServers(resip::DnsStub::DnsSettings settings) { mSettings = std::move(settings); }

    /// Waits up to five seconds, so never on the phone's worker thread. A port behind `domain` does
    /// not count. An empty host when there is no such server.
    Utils::DnsClient::SrvTarget resolveStunServer(const resip::Data& domain,
                                                  std::stop_token stop = {}) const;

private:
    resip::DnsStub::DnsSettings mSettings;
};

}  // namespace Orvane
