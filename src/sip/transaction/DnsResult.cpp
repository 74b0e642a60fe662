/*
 * Finds the addresses for a URI in the steps of RFC 3263 and gives them out one at a time, best
 * first. lookup() enters at NAPTR, SRV or host records, or takes a numeric address at once. Each
 * question raises mMissing and each answer lowers it; the last one of a step starts the next step.
 * Addresses go through take(), which sorts them by their marks, and settle() then sets the state.
 * The user calls findNext() before each next(), and this may ask for the servers of the next SRV
 * priority.
 */
#include "DnsResult.h"

#include <algorithm>
#include <ostream>
#include <span>

#include "TupleMarkManager.h"
#include "base/Log.h"
#include "sip/message/Uri.h"

namespace resip {
namespace {

/// A stranger's zone may name as many servers as it likes; this many are looked up.
constexpr std::size_t kMostServers = 20;
// Counts untried and grey addresses together; take() drops what comes after.
constexpr std::size_t kMostAddresses = 64;

/// Some home routers drop questions for services. The second name server still has its chance, and
/// the host itself is found before the transaction ends.
constexpr std::uint32_t kServicePatienceMs = 5500;

struct Protocol {
    TransportType type;
    std::string_view naptrService;
    std::string_view srvPrefix;
};
// The order is a preference: usableTransports() keeps it, and lookup() takes the first usable one
// when the URI leaves the choice.
constexpr Protocol kProtocols[] = {{TransportType::UDP, "SIP+D2U", "_sip._udp."},
                                   {TransportType::TCP, "SIP+D2T", "_sip._tcp."},
                                   {TransportType::TLS, "SIPS+D2T", "_sips._tcp."}};

// UDP and "example.com" give "_sip._udp.example.com". The type has to be in the table, as the find
// is not tested; callers pass only types that usableTransports() has listed.
Data srvName(TransportType type, const Data& domain) {
    const auto protocol = std::ranges::find(kProtocols, type, &Protocol::type);
    return protocol->srvPrefix + domain;
}

TransportType transportOf(const DnsNaptrRecord& record) {
    for (const auto& protocol : kProtocols) {
        if (record.service.equalsNoCase(protocol.naptrService)) return protocol.type;
    }
    return TransportType::UNKNOWN;
}

}  // namespace

// The parameter stub is moved from, so the settings are read through the member mStub, which has
// to be initialized before mSettings.
DnsResult::DnsResult(std::shared_ptr<DnsStub> stub, TupleMarkManager& marks,
                     const TransportCapabilities& transports, Listener& listener)
    : mStub(std::move(stub)),
      mMarks(marks),
      mTransports(transports),
      mListener(listener),
      mSettings(mStub->getSettings()) {
    mMarks.followCache(mStub->cacheGeneration());
}

DnsResult::~DnsResult() {
    // The stub was given this object to answer to, and must not call it once it is gone.
    if (mState == State::Pending) mStub->cancel(this);
}

// ---- What can be used

bool DnsResult::canUse(TransportType type, IpVersion version) const {
    return mTransports.has(type, version) && (version == IpVersion::V4 || mSettings.enableIpv6);
}

std::vector<TransportType> DnsResult::usableTransports() const {
    std::vector<TransportType> types;
    for (const auto& [type, naptrService, srvPrefix] : kProtocols) {
        if (mIsSecure && type != TransportType::TLS) continue;
        if (canUse(type, IpVersion::V4) || canUse(type, IpVersion::V6)) types.push_back(type);
    }
    return types;
}

/// What the URI asks for; UNKNOWN when it leaves the choice, or asks for what there is not.
TransportType DnsResult::transportOf(const Uri& uri) const {
    const TransportType type = toTransportType(uri.param("transport"));
    if (!mIsSecure) return type;
    // With "sips" a transport of TCP means TLS on top of it. UDP cannot carry that, and UNKNOWN is
    // no usable transport.
    return type == TransportType::UDP ? TransportType::UNKNOWN : TransportType::TLS;
}

int DnsResult::defaultPort(TransportType type) const {
    if (type == TransportType::TLS) {
        return mSettings.defaultSipsPort ? mSettings.defaultSipsPort : 5061;
    }
    return mSettings.defaultSipPort ? mSettings.defaultSipPort : 5060;
}

// ---- RFC 3263 4

void DnsResult::lookup(const Uri& uri) {
    // Set first, because usableTransports() and transportOf() below depend on it.
    mIsSecure = uri.scheme() == "sips";
    mName = uri.host();
    // A "maddr" changes only what is looked up. The addresses still get the URI's host as their
    // domain, through mName.
    mTarget = uri.param("maddr");
    if (mTarget.empty()) mTarget = mName;
    mPort = uri.port();
    // While this is set, settle() goes on to further SRV priorities although it has addresses
    // already, until take() meets the home server or no servers are left.
    mSeeksHome = mMarks.home() && mMarks.home()->targetDomain().equalsNoCase(mName);
    const bool leavesChoice = uri.param("transport").empty();
    const auto usable = usableTransports();
    if (leavesChoice) {
        if (!usable.empty()) mTransport = usable.front();
    } else {
        mTransport = transportOf(uri);
    }
    // Only for a numeric address. mPort itself stays 0 without a port in the URI, which is what
    // leads to the SRV records below.
    const int port = mPort ? mPort : defaultPort(mTransport);
    if (const auto address = GenericIPAddress::parse(mTarget, port)) {
        lookupNumeric(Tuple(*address, mTransport));
    } else if (std::ranges::find(usable, mTransport) == usable.end()) {
        mState = State::Finished;
    } else if (mPort) {
        // A port in the URI rules out NAPTR and SRV records: the host's own addresses are asked
        // for.
        lookupHosts({{mTarget, mTransport, mPort}});
    } else if (leavesChoice) {
        // Few domains have NAPTR records. What comes next without them is under way by then.
        for (const auto type : usable) mStub->prepare<DnsSrvRecord>(srvName(type, mTarget));
        mStub->prepare<DnsHostRecord>(mTarget);
        // Desktops look for a name like "pbx" among the neighbours, for four seconds each time.
        const bool isShort = mTarget.find(".") == Data::npos;
        if (isShort) return lookupServices(servicesOf(usable));
        ask<DnsNaptrRecord>(mTarget, 0, kServicePatienceMs);
    } else {
        mStub->prepare<DnsHostRecord>(mTarget);
        lookupServices({{srvName(mTransport, mTarget), mTransport}});
    }
}

void DnsResult::onDnsResult(const DnsAnswer<DnsNaptrRecord>& answer) {
    if (!isLast(answer.status)) return;
    std::vector<Service> services;
    const auto usable = usableTransports();
    for (const auto& record : answer.records) {
        const TransportType type = resip::transportOf(record);
        if (std::ranges::find(usable, type) == usable.end()) continue;
        // Only the flag "s" names an SRV record to ask for next; records with other flags are
        // passed over. If none is left, the usual service names of the domain are tried.
        if (record.flags.equalsNoCase("s")) services.push_back({record.replacement, type});
    }
    lookupServices(services.empty() ? servicesOf(usable) : std::move(services));
    tell();
}

// ---- Names of services

/// Those that a domain without NAPTR records may have.
std::vector<DnsResult::Service> DnsResult::servicesOf(
    const std::vector<TransportType>& types) const {
    std::vector<Service> services;
    for (const auto type : types) services.push_back({srvName(type, mTarget), type, {}});
    return services;
}

void DnsResult::lookupServices(std::vector<Service> services) {
    if (services.size() > kMostServers) services.resize(kMostServers);
    mServices = std::move(services);
    for (std::size_t i = 0; i < mServices.size(); ++i) {
        // The index goes along as the tag, so each answer finds its service whatever order the
        // answers come in.
        ask<DnsSrvRecord>(mServices[i].name, i, kServicePatienceMs);
    }
}

void DnsResult::onDnsResult(const DnsAnswer<DnsSrvRecord>& answer) {
    const std::span all(answer.records);
    const auto first = all.first(std::min(all.size(), kMostServers));
    mServices[answer.tag].records.assign(first.begin(), first.end());
    // Records wait in their service until all answers are there. The order of the servers thus
    // follows the services and not the speed of the name servers.
    if (!isLast(answer.status)) return;
    takeServices();
    tell();
}

void DnsResult::takeServices() {
    for (std::size_t i = 0; i < mServices.size(); ++i) {
        for (const auto& record : mServices[i].records) {
            // RFC 2782: a service that a domain does not offer has the root for its host.
            if (record.target.empty() || mSrvTargets.size() == kMostServers) continue;
            // The index i stays with each server, so that lookupNextServers() does not mix equal
            // priorities of different services.
            mSrvTargets.push_back({mServices[i].name, mServices[i].transport, i, record});
        }
    }
    mServices.clear();
    if (mSrvTargets.empty()) {
        // Without any SRV record the domain itself is taken for the host, at the default port:
        // 5061 for TLS unless the settings have another.
        lookupHosts({{mTarget, mTransport, defaultPort(mTransport)}});
    } else {
        settle();
    }
}

/// Those of one priority together, so that the marks on them can tell which is first.
void DnsResult::lookupNextServers() {
    // A copy, since pop_front() below destroys the element while the loop still compares with it.
    const SrvTarget first = mSrvTargets.front();
    mTransport = first.transport;
    mPort = first.record.port;
    mSrvHost = first.record.target;
    std::vector<Host> hosts;
    while (!mSrvTargets.empty()) {
        const SrvTarget& next = mSrvTargets.front();
        // Of the priorities 10, 10 and 20 in one service, the first two are looked up now. The
        // third stays in mSrvTargets until settle() needs it.
        if (next.service != first.service || next.record.priority != first.record.priority) break;
        hosts.push_back({next.record.target, next.transport, next.record.port});
        mSrvTargets.pop_front();
    }
    lookupHosts(std::move(hosts));
}

// ---- Names of hosts

void DnsResult::lookupHosts(std::vector<Host> hosts) {
    mHosts = std::move(hosts);
    for (std::size_t i = 0; i < mHosts.size(); ++i) {
        const Host& host = mHosts[i];
        if (canUse(host.transport, IpVersion::V4)) ask<DnsHostRecord>(host.name, i);
        if (canUse(host.transport, IpVersion::V6)) ask<DnsAAAARecord>(host.name, i);
    }
    if (mMissing == 0) takeHosts();  // the transport has gone meanwhile
}

void DnsResult::onDnsResult(const DnsAnswer<DnsHostRecord>& answer) {
    for (const auto& record : answer.records) mHosts[answer.tag].ipv4.push_back(record.address);
    if (!isLast(answer.status)) return;
    takeHosts();
    tell();
}

void DnsResult::onDnsResult(const DnsAnswer<DnsAAAARecord>& answer) {
    // With mNumeric set this answers the NAT64 question, and there is no host that its tag could
    // mean. The count is lowered here and not by isLast(), so a failed question is not held
    // against an address that is known anyway.
    if (mNumeric) {
        --mMissing;
        mNat64.conclude(answer);
        takeNumeric();
        return tell();
    }
    for (const auto& record : answer.records) mHosts[answer.tag].ipv6.push_back(record.address);
    if (!isLast(answer.status)) return;
    takeHosts();
    tell();
}

void DnsResult::takeHosts() {
    for (auto& host : mHosts) {
        // The preferred IP version goes first within each host, not across hosts: the second
        // host's addresses come behind both kinds of the first.
        auto& first = mTransports.preferIpv6() ? host.ipv6 : host.ipv4;
        auto& second = mTransports.preferIpv6() ? host.ipv4 : host.ipv6;
        for (const auto& address : first) take(address, host.transport, host.port);
        for (const auto& address : second) take(address, host.transport, host.port);
    }
    settle();
}

// ---- Addresses

void DnsResult::lookupNumeric(const Tuple& address) {
    mNumeric = address;
    // A gateway matters only to an IPv4 address that can be embedded, with IPv6 in use and no
    // black mark on the address. The question is sent only while nothing is known of a prefix.
    const bool mayNeedGateway = address.isV4() && Nat64Prefix::canEmbed(address) &&
                                canUse(address.getType(), IpVersion::V6) &&
                                mMarks.markOf(address) != TupleMarkManager::Mark::Black;
    if (mayNeedGateway) mNat64 = Nat64Discovery::known();
    if (mayNeedGateway && mNat64.state() == Nat64Discovery::State::Unknown) {
        ask<DnsAAAARecord>(Nat64Discovery::kQuestion, 0, Nat64Discovery::kPatienceMs);
    } else {
        takeNumeric();
    }
}

void DnsResult::takeNumeric() {
    const Tuple address = *std::exchange(mNumeric, std::nullopt);
    const auto& prefix = mNat64.prefix();
    const auto synthesized = prefix ? prefix->embed(address) : std::nullopt;
    if (synthesized) take(*synthesized, address.getType(), address.getPort());
    // The embedded address goes in first and the plain one follows if IPv4 can be used. Without an
    // embedded one the plain address is taken in any case, so that there is something to try.
    if (!synthesized || canUse(address.getType(), IpVersion::V4)) {
        take(address, address.getType(), address.getPort());
    }
    settle();
    if (mState == State::Available) {
        LOG_AT(Debug, Subsystem::RESIP,
               "DnsResult::lookupInternal(): " << *this << " Numeric result so return immediately: "
                                               << mUntried.front()
                                               << " ipv6 synth: " << synthesized.has_value());
    } else {
        LOG_AT(Debug, Subsystem::RESIP,
               "DnsResult::lookupInternal(): "
                   << *this
                   << " Numeric result, but this result is currently blacklisted: " << address);
    }
}

void DnsResult::take(const GenericIPAddress& address, TransportType type, int port) {
    Tuple tuple(address, type);
    tuple.setPort(port);
    tuple.setTargetDomain(mName);
    // Several names may lead to one address, which is queued only once among the untried.
    if (std::ranges::find(mUntried, tuple) != mUntried.end()) return;
    if (mUntried.size() + mGrey.size() == kMostAddresses) return;
    const auto isWhite = [this](const Tuple& other) {
        return isHome(other) || mMarks.markOf(other) == TupleMarkManager::Mark::White;
    };
    auto mark = mMarks.markOf(tuple);
    const bool isBad =
        mark == TupleMarkManager::Mark::Black || mark == TupleMarkManager::Mark::Grey;
    if (isHome(tuple)) {
        // The search ends even if the home server has a bad mark; it is then sorted like any other
        // and does not go to the front.
        mSeeksHome = false;
        if (!isBad) return mUntried.push_front(tuple);
    }
    // Doubt weighs more than a white mark: such a server waits among the grey ones.
    if (!isBad && mMarks.isInDoubt(tuple)) mark = TupleMarkManager::Mark::Grey;
    switch (mark) {
        case TupleMarkManager::Mark::Black:
            // Dropped altogether, unlike a grey one, which settle() brings back when nothing else
            // is left.
            break;
        case TupleMarkManager::Mark::Grey:
            mGrey.push_back(tuple);
            break;
        case TupleMarkManager::Mark::White:
            // Goes behind the home server and earlier white ones, but before all unmarked: home,
            // W1, N1 and a new W2 become home, W1, W2, N1.
            mUntried.insert(std::ranges::find_if_not(mUntried, isWhite), tuple);
            break;
        case TupleMarkManager::Mark::None:
            mUntried.push_back(tuple);
            break;
    }
}

bool DnsResult::isHome(const Tuple& server) const {
    return mMarks.home() == server;
}

// ---- The state

DnsResult::State DnsResult::findNext() {
    // next() may have taken the last address, so the state is worked out anew. Pending waits for
    // answers, and Finished and Error do not change any more.
    if (mState == State::Available) settle();
    return mState;
}

void DnsResult::settle() {
    // Unasked servers come before grey addresses, so a grey one is tried only after every SRV
    // priority has been used up.
    if ((mUntried.empty() || mSeeksHome) && !mSrvTargets.empty()) {
        // Has to be set before the call: if no question can be asked, lookupNextServers() comes
        // back through here and sets the final state itself. Each such round takes at least one
        // server away, so it ends.
        mState = State::Pending;
        return lookupNextServers();
    }
    if (mUntried.empty()) {
        // Every server has failed. Always the same one first would keep us from one that is back.
        std::ranges::stable_sort(mGrey, {},
                                 [this](const Tuple& server) { return mMarks.endOfMark(server); });
        mUntried.assign(mGrey.begin(), mGrey.end());
        mGrey.clear();
    }
    if (!mUntried.empty()) {
        mState = State::Available;
    } else {
        // Error tells that some question got no proper answer, so there may be addresses that were
        // not found; Finished means that there are no more.
        mState = mHasFailed ? State::Error : State::Finished;
    }
}

void DnsResult::tell() {
    // Called only when an answer has come in. What lookup() or findNext() settles at once, their
    // caller reads from the state.
    if (mState != State::Pending) mListener.onDnsResult();
}

Tuple DnsResult::next() {
    // Needs the state Available, which is what guarantees an address at the front.
    Tuple next = std::move(mUntried.front());
    mUntried.pop_front();
    return next;
}

std::size_t DnsResult::alternatives() const noexcept {
    // A server not looked up yet counts as one, however many addresses its name may turn out to
    // have.
    return mSrvTargets.size() + mUntried.size() + mGrey.size();
}

template <typename Record>
void DnsResult::ask(const Data& name, std::size_t tag, std::uint32_t waitMs) {
    // Counted before the stub is asked, so that no answer can find its question missing from the
    // count.
    ++mMissing;
    mStub->lookup<Record>(name, DnsStub::Sip, this, tag, waitMs);
}

bool DnsResult::isLast(DnsStatus status) {
    // "No such name" is a valid answer and no failure. This counts the answer as well, so it has
    // to be called exactly once for each.
    if (status != kDnsOk && status != kDnsNoSuchName) mHasFailed = true;
    return --mMissing == 0;
}

// ----

std::ostream& operator<<(std::ostream& out, const SrvTarget& srv) {
    return out << srv.key << " " << srv.transport << " " << srv.record.priority << " "
               << srv.record.weight << " " << srv.record.target << ":" << srv.record.port;
}

std::ostream& operator<<(std::ostream& out, DnsResult::State state) {
    // Has to stand in the order of the values of State, which serve as the index.
    static constexpr const char* kNames[] = {"Available", "Pending", "Finished", "Destroyed",
                                             "Error"};
    const auto index = static_cast<std::size_t>(state);
    return out << (index < std::size(kNames) ? kNames[index] : "Unknown");
}

std::ostream& operator<<(std::ostream& out, const DnsResult& result) {
    return out << result.target() << " " << result.transport() << ":" << result.port() << " "
               << result.state();
}

}  // namespace resip
