#pragma once

#include <functional>
#include <memory>

#include "sip/transaction/DnsResult.h"
#include "sip/transaction/TupleMarkManager.h"

namespace Orvane {
namespace SipAccount {

/// Finds the address behind a URI, as requests to it would. On the phone's worker; deleting it ends
/// the search.
class ServerLookup final : private resip::DnsResult::Listener {
public:
    /// An any-address stands for no server. `isSilent`: no name server says whether there is one.
    using Callback = std::function<void(const resip::Tuple& server, bool isSilent)>;

    /// `found` is called once, perhaps at once.
    ServerLookup(std::shared_ptr<resip::DnsStub> dns,
                 const resip::TransportCapabilities& transports, const resip::Uri& uri,
                 Callback found)
        : mFound(std::move(found)), mResult(std::move(dns), mMarks, transports, *this) {
        mResult.lookup(uri);
        if (mResult.state() != resip::DnsResult::State::Pending) onDnsResult();
    }

private:
    void onDnsResult() override {
        const auto state = mResult.findNext();
        if (state == resip::DnsResult::State::Pending) return;
        mFound(state == resip::DnsResult::State::Available ? mResult.next() : resip::Tuple(),
               state == resip::DnsResult::State::Error);
    }

    const Callback mFound;
    resip::TupleMarkManager mMarks;
    resip::DnsResult mResult;
};

}  // namespace SipAccount
}  // namespace Orvane
