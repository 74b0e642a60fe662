#pragma once

#include <functional>
#include <map>
#include <memory>

#include "dns/DnsStub.h"

namespace Orvane {

/// Finds the STUN server of a SIP domain through DNS (RFC 5389 9). On the thread that drives the
/// resolver.
class StunClient final : private resip::DnsResultSink {
public:
    struct Server {
        resip::Data host;  ///< "": there is none
        int port = 0;
    };
    using Callback = std::function<void(const Server&)>;

    explicit StunClient(std::shared_ptr<resip::DnsStub> dns) : mDns(std::move(dns)) {}
    /// Whoever still waits hears nothing more.
    ~StunClient() override { mDns->cancel(this); }

    /// Calls `found` once, within five seconds; at once for an address, which names no domain. A
    /// port behind `domain` does not count.
    void resolveStunServer(const resip::Data& domain, Callback found);

private:
    using DnsResultSink::onDnsResult;
    void onDnsResult(const resip::DnsAnswer<resip::DnsSrvRecord>& answer) override;

    const std::shared_ptr<resip::DnsStub> mDns;
    std::map<std::uint64_t, Callback> mWaiting;  ///< by the tag of its question
    std::uint64_t mLastTag = 0;
};

}  // namespace Orvane
