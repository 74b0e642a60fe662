#pragma once

#include <functional>
#include <memory>

#include "dns/DnsStub.h"
#include "dns/IpSynth.h"

namespace Orvane {
namespace SipAccount {

/// Finds out whether the present network leads to IPv4 hosts through a NAT64 gateway, unless the
/// process knows that already. On the phone's worker; deleting it ends the search.
class Nat64Lookup final : private resip::DnsResultSink {
public:
    /// `done` is called once, perhaps at once; silent name servers delay it for two seconds.
    Nat64Lookup(std::shared_ptr<resip::DnsStub> dns, std::function<void()> done)
        : mDns(std::move(dns)), mDone(std::move(done)) {
        if (mDiscovery.state() == resip::Nat64Discovery::State::Unknown) {
            mDns->lookup<resip::DnsAAAARecord>(resip::Data(resip::Nat64Discovery::kQuestion),
                                               resip::DnsStub::Sip, this, 0, kPatienceMs);
        } else {
            mDone();
        }
    }
    ~Nat64Lookup() override { mDns->cancel(this); }

private:
    static constexpr std::uint32_t kPatienceMs = 2000;

    void onDnsResult(const resip::DnsAnswer<resip::DnsAAAARecord>& answer) override {
        mDiscovery.conclude(answer);
        mDone();
    }

    const std::shared_ptr<resip::DnsStub> mDns;
    const std::function<void()> mDone;
    resip::Nat64Discovery mDiscovery = resip::Nat64Discovery::known();
};

}  // namespace SipAccount
}  // namespace Orvane
