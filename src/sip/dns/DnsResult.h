#pragma once

#include <cstdint>
#include <deque>
#include <iosfwd>
#include <memory>
#include <vector>

#include "DnsStub.h"
#include "base/Tuple.h"
#include "sip/message/Uri.h"

namespace resip {

class TupleMarkManager;

/// What a stack could send with. DnsResult looks for nothing that could not be used.
class TransportCapabilities {
public:
    virtual bool has(TransportType type, IpVersion version) const = 0;
    virtual bool preferIpv6() const = 0;

protected:
    ~TransportCapabilities() = default;
};

/// Where one request can go: the addresses behind a URI, in the order to try them (RFC 3263).
///
/// Deleting it ends its look-ups; the listener is not called any more then.
class DnsResult {
public:
    enum class State { Available = 0, Pending = 1, Finished = 2, Destroyed = 3, Error = 4 };

    class Listener {
    public:
        /// The state, or what is available, has changed. Comes out of DnsStub::process.
        virtual void onDnsResult() = 0;

    protected:
        ~Listener() = default;
    };

    DnsResult(std::shared_ptr<DnsStub> stub, TupleMarkManager& marks,
              const TransportCapabilities& transports, Listener& listener);
    ~DnsResult();

    /// Once. A numeric host gives its result at once: look at `state` when this returns.
    void lookup(const Uri& uri);

    State state() const;
    /// Takes the next address; only when one is available. It carries the name that was asked for.
    Tuple next();

    /// SRV records not used yet and addresses not tried yet.
    std::size_t alternatives() const;

    // What there is, without taking it.
    const std::deque<Tuple>& untriedTuples() const;
    const std::vector<DnsSrvRecord>& srvRecords() const;
    std::vector<Tuple> greyListed() const;
    const Data& target() const;
    TransportType transport() const;
    int port() const;
    const Data& srvTarget() const;

private:
    class Impl;
    std::unique_ptr<Impl> mImpl;
};

std::ostream& operator<<(std::ostream& out, const DnsResult& result);

}  // namespace resip
