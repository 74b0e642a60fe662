/*
 * Finds the NAT64 prefix of the network by asking the name servers for a well-known name, and
 * turns IPv4 addresses into IPv6 ones with it. The functions that may wait go through discover,
 * which runs a short-lived DnsStub while the process-wide record is Unknown; the others work on a
 * copy of that record. Results come back through conclude, and record() is touched only with
 * sMutex held.
 */
#include "IpSynth.h"

#include "DnsStub.h"
#include "base/Log.h"

namespace resip {
namespace {

std::mutex sMutex;
Nat64Discovery& record() {
    static Nat64Discovery discovery;
    return discovery;
}

class Discoverer final : public DnsResultSink {
public:
    explicit Discoverer(Nat64Discovery& discovery) : mDiscovery(discovery) {}

    void run(const DnsStub::DnsSettings& settings) {
        DnsStub stub(settings);
        stub.lookup<DnsAAAARecord>(Nat64Discovery::kQuestion, DnsStub::Sip, this, 0,
                                   Nat64Discovery::kPatienceMs);
        FdSet fds;
        while (!mIsDone) {
            fds.clear();
            stub.buildFdSet(fds);
            // Wakes after 100 ms at the latest, so the stub is processed even when no socket
            // stirs. mIsDone is a plain bool, so the answer has to arrive on the thread that runs
            // this loop.
            fds.wait(static_cast<int>(std::min(stub.getTimeTillNextProcessMS(), 100u)));
            stub.process(fds);
        }
    }

    void onDnsResult(const DnsAnswer<DnsAAAARecord>& answer) override {
        mDiscovery.conclude(answer);
        mIsDone = true;
    }

private:
    Nat64Discovery& mDiscovery;
    bool mIsDone = false;
};

Nat64Discovery discover(const DnsStub& stub) {
    static std::mutex oneAtATime;
    // Held during the whole wait: callers that come meanwhile queue here and then find the first
    // one's result in known(). TimedOut is such a result too, until a reset.
    const std::lock_guard lock(oneAtATime);
    Nat64Discovery discovery = Nat64Discovery::known();
    if (discovery.state() == Nat64Discovery::State::Unknown) {
        Discoverer(discovery).run(stub.getSettings());
    }
    return discovery;
}

}  // namespace

// ---- What the process knows

Nat64Discovery Nat64Discovery::known() {
    const std::lock_guard lock(sMutex);
    return record();
}

void Nat64Discovery::conclude(const DnsAnswer<DnsAAAARecord>& answer) {
    mState = answer.status == kDnsNoResponse ? State::TimedOut : State::None;
    for (const auto& entry : answer.records) {
        if (!mPrefix) mPrefix = Nat64Prefix::findIn(entry.address);
    }
    if (mPrefix) {
        mState = State::Found;
        LOG_AT(Info, Subsystem::RESIP, "Found DNS64/NAT64 prefix: " << *mPrefix);
    } else if (mState == State::TimedOut) {
        LOG_AT(Debug, Subsystem::RESIP, "DNS64/NAT64 discovery failed");
    }
    const std::lock_guard lock(sMutex);
    // If a discovery began as network 3 and a reset has made the record 4, its result is not
    // stored, though its caller still gets it. A stopped question says nothing about the network
    // either.
    if (record().mNetwork == mNetwork && answer.status != kDnsStopped) record() = *this;
}

void resetDns64PrefixCache() {
    const std::lock_guard lock(sMutex);
    // Read before the record is cleared, since a counter that began at 0 again could match a
    // discovery still under way for an earlier network.
    const std::uint64_t network = record().mNetwork + 1;
    record() = {};
    record().mNetwork = network;
}

std::optional<GenericIPAddress> reachableForm(const GenericIPAddress& address, IpVersion sockets) {
    if (address.ipVersion() == sockets) return address;
    const auto prefix = Nat64Discovery::known().prefix();
    return prefix ? prefix->embed(address) : std::nullopt;
}

bool isDns64DiscoveryTimedOut() {
    return Nat64Discovery::known().state() == Nat64Discovery::State::TimedOut;
}

// ---- With waiting

std::optional<Nat64Prefix> getDns64Prefix(const DnsStub& stub, bool& timedOut) {
    const Nat64Discovery discovery = discover(stub);
    timedOut = discovery.state() == Nat64Discovery::State::TimedOut;
    return discovery.prefix();
}

std::optional<Tuple> synthesizeIpv6(const DnsStub& stub, const Tuple& ipv4, bool& timedOut) {
    const auto prefix = getDns64Prefix(stub, timedOut);
    const auto address = prefix ? prefix->embed(ipv4) : std::nullopt;
    if (!address) return std::nullopt;
    return Tuple(*address, ipv4.getType());
}

bool isNat64Network(const DnsStub& stub, bool& timedOut) {
    return getDns64Prefix(stub, timedOut).has_value();
}

// ----

namespace {

std::optional<Nat64Prefix> toPrefix(const GenericIPAddress& address, int length) {
    const auto& lengths = Nat64Prefix::kLengths;
    // The constructor of Nat64Prefix checks neither argument, so it happens here: 64 passes, 60
    // does not.
    if (address.isV4() || std::ranges::find(lengths, length) == lengths.end()) return std::nullopt;
    return Nat64Prefix(address, length);
}

}  // namespace

bool IpSynthTools::matchesPrefix(const GenericIPAddress& address, int prefixLength,
                                 const GenericIPAddress& prefix) {
    const auto known = toPrefix(prefix, prefixLength);
    return known && known->matches(address);
}

std::optional<GenericIPAddress> IpSynthTools::matchesPrefixAndExtractIpv4(
    const GenericIPAddress& address, int prefixLength, const GenericIPAddress& prefix) {
    const auto known = toPrefix(prefix, prefixLength);
    auto ipv4 = known ? known->extract(address) : std::nullopt;
    if (ipv4) ipv4->setPort(0);
    return ipv4;
}

}  // namespace resip
