#pragma once

#include <orvane/IpVersion.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <vector>

#include "base/SelectInterruptor.h"
#include "dns/DnsStub.h"

namespace Orvane::Utils {

/// `nameServers` in place of the system's or, without those, `additional` ones before them.
resip::DnsStub::DnsSettings dnsSettingsOf(const orv::vector<orv::string>& nameServers,
                                          const orv::vector<orv::string>& additional);

/// Looks up names and waits for the answer, so never on the phone's worker thread.
///
/// Made for one task, with a resolver of its own, by the thread that uses it. A stop request ends
/// every wait at once, as if no server answered.
class DnsClient {
public:
    struct SrvTarget {
        resip::Data host;  ///< "": none
        int port = 0;
    };

    explicit DnsClient(const resip::DnsStub::DnsSettings& settings, std::stop_token stop = {});
    ~DnsClient();

    /// An address of `host`, with port 0; one that is an address already comes back as it is.
    /// With `takeFirstAnswer` it waits for one IP version only, whichever is answered first.
    std::optional<resip::GenericIPAddress> query(const resip::Data& host, IpVersion version,
                                                 std::chrono::milliseconds timeout,
                                                 bool takeFirstAnswer = false);

    /// The servers of a service such as "_sip._udp.example.org", in the order to try. Nothing when
    /// no answer came within five seconds.
    std::optional<std::vector<SrvTarget>> querySrv(resip::DnsStub::Protocol protocol,
                                                   const resip::Data& name);
    SrvTarget querySrvFirst(resip::DnsStub::Protocol protocol, const resip::Data& name);

    /// Asks for `host`, or for a name that always exists, to see which name servers are alive, and
    /// puts those that keep silent at the end of `settings`. False when none of several answered.
    bool probeDns(const resip::Data& host, IpVersion version,
                  resip::DnsStub::DnsSettings& settings);

private:
    struct Addresses {
        std::optional<resip::GenericIPAddress> best;
        bool isAnswered = false;  ///< a server did, though perhaps that there is none
    };
    Addresses ask(const resip::Data& host, IpVersion version, std::chrono::milliseconds timeout,
                  bool takeFirstAnswer);
    template <typename Condition>
    void driveUntil(Condition isDone);

    const std::stop_token mStop;
    resip::SelectInterruptor mInterruptor;
    std::unique_ptr<resip::DnsStub> mStub;  ///< null when there is no resolver to be had
    const std::stop_callback<std::function<void()>> mOnStop;
};

}  // namespace Orvane::Utils
