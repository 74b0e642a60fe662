#pragma once

#include <cstdint>
#include <deque>
#include <iosfwd>
#include <memory>
#include <vector>

#include "base/Tuple.h"
#include "dns/DnsStub.h"
#include "dns/IpSynth.h"

namespace resip {

class TupleMarkManager;
class Uri;

/// What a stack could send with. DnsResult looks for nothing that could not be used.
class TransportCapabilities {
public:
    virtual bool has(TransportType type, IpVersion version) const = 0;
    virtual bool preferIpv6() const = 0;

protected:
    ~TransportCapabilities() = default;
};

/// A server that an SRV record names for one kind of transport.
struct SrvTarget {
    Data key;  ///< the name that was asked for: _sip._udp.example.org
    TransportType transport;
    std::size_t service;  ///< the place of `key` among the names that were asked for
    DnsSrvRecord record;
};
std::ostream& operator<<(std::ostream& out, const SrvTarget& srv);

/// Where one request can go: the addresses behind a URI, in the order to try them (RFC 3263).
///
/// First of all comes the server where the account is registered, if it is among them. Servers of
/// one priority are looked up together, those of the next when the addresses at hand are used up.
/// So whoever needs another address first asks whether there is one:
///
///     switch (result.findNext()) {
///         case DnsResult::State::Available: return send(result.next());
///         case DnsResult::State::Pending: return;  // onDnsResult will come
///         default: return fail();
///     }
///
/// Deleting it ends its look-ups; the listener is not called any more then. On the stack's thread.
class DnsResult final : private DnsResultSink {
public:
    enum class State {
        Available = 0,
        Pending = 1,
        Finished = 2,  ///< used up, or nothing found
        Destroyed = 3,
        Error = 4,  ///< nothing found, and some question had no proper answer
    };

    class Listener {
    public:
        /// It is Pending no longer. Comes out of DnsStub::process; may delete the result.
        virtual void onDnsResult() = 0;

    protected:
        ~Listener() = default;
    };

    DnsResult(std::shared_ptr<DnsStub> stub, TupleMarkManager& marks,
              const TransportCapabilities& transports, Listener& listener);
    ~DnsResult() override;
    DnsResult(const DnsResult&) = delete;
    DnsResult& operator=(const DnsResult&) = delete;

    /// Once. A numeric host mostly gives its result at once: look at `state` when this returns.
    void lookup(const Uri& uri);

    /// As the look-up, the listener's last call or `findNext` left it.
    State state() const noexcept { return mState; }
    State findNext();
    /// Takes the next address. Only after `findNext` or `state` said Available. It carries the name
    /// that was asked for.
    Tuple next();

    /// SRV records not used yet and addresses not tried yet.
    std::size_t alternatives() const noexcept;

    // What there is, without taking it.
    const std::deque<Tuple>& untriedTuples() const noexcept { return mUntried; }
    const std::deque<SrvTarget>& srvRecords() const noexcept { return mSrvTargets; }
    const std::vector<Tuple>& greyListed() const noexcept { return mGrey; }
    const Data& target() const noexcept { return mTarget; }
    TransportType transport() const noexcept { return mTransport; }
    int port() const noexcept { return mPort; }
    const Data& srvTarget() const noexcept { return mSrvHost; }

private:
    /// A name under which SRV records stand.
    struct Service {
        Data name;
        TransportType transport;
        std::vector<DnsSrvRecord> records;
    };
    /// A name whose addresses are asked for.
    struct Host {
        Data name;
        TransportType transport;
        int port;
        std::vector<GenericIPAddress> ipv4;
        std::vector<GenericIPAddress> ipv6;
    };

    void onDnsResult(const DnsAnswer<DnsNaptrRecord>& answer) override;
    void onDnsResult(const DnsAnswer<DnsSrvRecord>& answer) override;
    void onDnsResult(const DnsAnswer<DnsHostRecord>& answer) override;
    void onDnsResult(const DnsAnswer<DnsAAAARecord>& answer) override;

    void lookupNumeric(const Tuple& address);
    void takeNumeric();
    std::vector<Service> servicesOf(const std::vector<TransportType>& types) const;
    void lookupServices(std::vector<Service> services);
    void takeServices();
    void lookupHosts(std::vector<Host> hosts);
    void takeHosts();
    void lookupNextServers();
    void take(const GenericIPAddress& address, TransportType type, int port);
    bool isHome(const Tuple& server) const;
    /// Decides the state by what there is now.
    void settle();
    void tell();

    template <typename Record>
    void ask(const Data& name, std::size_t tag, std::uint32_t waitMs = 0);
    /// Whether that was the last answer that was missing.
    bool isLast(DnsStatus status);

    bool canUse(TransportType type, IpVersion version) const;
    std::vector<TransportType> usableTransports() const;
    TransportType transportOf(const Uri& uri) const;
    int defaultPort(TransportType type) const;

    const std::shared_ptr<DnsStub> mStub;
    TupleMarkManager& mMarks;
    const TransportCapabilities& mTransports;
    Listener& mListener;
    const DnsStub::DnsSettings mSettings;

    State mState = State::Pending;
    bool mHasFailed = false;  ///< some question had no proper answer
    int mMissing = 0;         ///< answers
    std::vector<Service> mServices;
    std::vector<Host> mHosts;
    std::optional<Tuple> mNumeric;  ///< waits for what is known of the NAT64 gateway
    Nat64Discovery mNat64;

    bool mSeeksHome = false;  ///< servers of every priority, until the home is among them
    std::deque<Tuple> mUntried;
    std::vector<Tuple> mGrey;
    std::deque<SrvTarget> mSrvTargets;
    bool mIsSecure = false;
    Data mName;    ///< that a certificate must carry
    Data mTarget;  ///< that is looked up
    TransportType mTransport = TransportType::UNKNOWN;
    int mPort = 0;
    Data mSrvHost;
};

std::ostream& operator<<(std::ostream& out, DnsResult::State state);
std::ostream& operator<<(std::ostream& out, const DnsResult& result);

}  // namespace resip
