#include "DnsClient.h"

#include "base/BaseException.h"
#include "base/LogSubsystem.h"

namespace Orvane::Utils {
namespace {

using namespace std::chrono_literals;
using resip::Data;
using resip::DnsStub;

/// IANA keeps this name alive, with addresses of both kinds.
constexpr const char* kProbeHost = "example.com";
constexpr auto kPerServer = 5s;
constexpr auto kMargin = 500ms;

/// One question, asked from its making to its end.
template <typename Record>
class Lookup final : public resip::DnsResultSink {
public:
    Lookup(DnsStub& stub, const Data& name, int protocol, std::chrono::milliseconds timeout)
        : mStub(stub) {
        mStub.lookup<Record>(name, protocol, this, 0, static_cast<std::uint32_t>(timeout.count()));
    }
    ~Lookup() override { mStub.cancel(this); }

    bool isOver() const { return mAnswer.has_value(); }
    bool isAnswered() const {
        return mAnswer && mAnswer->status != resip::kDnsNoResponse &&
               mAnswer->status != resip::kDnsStopped;
    }
    std::vector<Record> records() const {
        return mAnswer ? mAnswer->records : std::vector<Record>();
    }

private:
    using DnsResultSink::onDnsResult;
    void onDnsResult(const resip::DnsAnswer<Record>& answer) override { mAnswer = answer; }

    DnsStub& mStub;
    std::optional<resip::DnsAnswer<Record>> mAnswer;
};

std::unique_ptr<DnsStub> makeStub(const DnsStub::DnsSettings& settings) try {
    return std::make_unique<DnsStub>(settings);
} catch (const resip::BaseException& error) {
    LOG_AT(Warning, LogSubsystem::PHONE, "No DNS: " << error.message());
    return nullptr;
}

std::size_t countServers(const DnsStub::DnsSettings& settings) {
    return settings.nameServers.size() + (settings.includeSystemDnsServers ? 1 : 0);
}

void warnOfTimeout(const char* type, const Data& name) {
    LOG_AT(Warning, LogSubsystem::PHONE, "DNS " << type << "query for " << name << " timed out");
}

}  // namespace

DnsStub::DnsSettings dnsSettingsOf(const orv::vector<orv::string>& nameServers,
                                   const orv::vector<orv::string>& additional) {
    const bool hasOwn = !nameServers.empty();
    const auto& texts = hasOwn ? nameServers : additional;
    DnsStub::DnsSettings dns;
    if (!texts.empty()) dns.nameServers.clear();
    for (const auto& text : texts) {
        if (const auto server = resip::GenericIPAddress::parse(text.view())) {
            dns.nameServers.push_back(*server);
        } else {
            LOG_AT(Err, LogSubsystem::PHONE, "invalid name server: " << text);
        }
    }
    dns.includeSystemDnsServers = !hasOwn;
    return dns;
}

DnsClient::DnsClient(const DnsStub::DnsSettings& settings, std::stop_token stop)
    : mStop(std::move(stop)),
      mStub(makeStub(settings)),
      mOnStop(mStop, [this] { mInterruptor.interrupt(); }) {}

DnsClient::~DnsClient() = default;

template <typename Condition>
void DnsClient::driveUntil(Condition isDone) {
    resip::FdSet fds;
    while (!isDone() && !mStop.stop_requested()) {
        fds.clear();
        mInterruptor.buildFdSet(fds);
        mStub->buildFdSet(fds);
        fds.wait(static_cast<int>(mStub->getTimeTillNextProcessMS()));
        mStub->process(fds);
    }
}

std::optional<resip::GenericIPAddress> DnsClient::query(const Data& host, IpVersion version,
                                                        std::chrono::milliseconds timeout,
                                                        bool takeFirstAnswer) {
    return ask(host, version, timeout, takeFirstAnswer).best;
}

DnsClient::Addresses DnsClient::ask(const Data& host, IpVersion version,
                                    std::chrono::milliseconds timeout, bool takeFirstAnswer) {
    if (const auto literal = resip::GenericIPAddress::parse(host)) return {literal, true};
    if (!mStub) return {};

    std::optional<Lookup<resip::DnsHostRecord>> v4;
    std::optional<Lookup<resip::DnsAAAARecord>> v6;
    if (version != IpVersion_V6) v4.emplace(*mStub, host, DnsStub::Sip, timeout);
    if (version != IpVersion_V4) v6.emplace(*mStub, host, DnsStub::Sip, timeout);
    const auto isAnswered = [&] { return (v4 && v4->isAnswered()) || (v6 && v6->isAnswered()); };
    driveUntil([&] {
        return (takeFirstAnswer && isAnswered()) ||
               ((!v4 || v4->isOver()) && (!v6 || v6->isOver()));
    });

    if (takeFirstAnswer) {
        if (!isAnswered()) warnOfTimeout("", host);
    } else {
        if (v4 && !v4->isAnswered()) warnOfTimeout("A ", host);
        if (v6 && !v6->isAnswered()) warnOfTimeout("AAAA ", host);
    }

    Addresses result{.isAnswered = isAnswered()};
    const auto take = [&](const auto& lookup) {
        if (result.best || !lookup) return;
        const auto records = lookup->records();
        if (!records.empty()) result.best = records.front().address;
    };
    if (version == IpVersion_Auto_PreferV6) take(v6);
    take(v4);
    take(v6);
    return result;
}

std::optional<std::vector<DnsClient::SrvTarget>> DnsClient::querySrv(DnsStub::Protocol protocol,
                                                                     const Data& name) {
    if (!mStub) return std::nullopt;
    const Lookup<resip::DnsSrvRecord> lookup(*mStub, name, protocol, kPerServer);
    driveUntil([&] { return lookup.isOver(); });
    if (!lookup.isAnswered()) {
        warnOfTimeout("SRV ", name);
        return std::nullopt;
    }
    std::vector<SrvTarget> targets;
    for (const auto& record : lookup.records()) {
        // RFC 2782: an empty target says that there is no such service.
        if (!record.target.empty()) targets.push_back({record.target, record.port});
    }
    return targets;
}

DnsClient::SrvTarget DnsClient::querySrvFirst(DnsStub::Protocol protocol, const Data& name) {
    const auto targets = querySrv(protocol, name);
    return targets && !targets->empty() ? targets->front() : SrvTarget();
}

bool DnsClient::probeDns(const Data& host, IpVersion version, DnsStub::DnsSettings& settings) {
    if (!mStub) return false;
    LOG_AT(Stack, LogSubsystem::PHONE,
           "DnsClient::probeDns(target:" << host << ", ipVersion:" << version
                                         << ", numServers:" << settings.nameServers.size() << ")");
    if (countServers(settings) < 2) {
        LOG_AT(Stack, LogSubsystem::PHONE,
               "DnsClient::probeDns: Skipping DNS probe, includeSystemDnsServers: "
                   << settings.includeSystemDnsServers
                   << ", nameServers.size: " << settings.nameServers.size());
        return true;
    }
    const Data name = host.empty() ? kProbeHost : host;
    LOG_AT(Stack, LogSubsystem::PHONE, "DnsClient::probeDns: Probing DNS with " << name);
    Addresses found = ask(name, version, kPerServer + kMargin, true);
    if (!found.isAnswered) {
        if (!mStub->applyReorderedNameServers(settings)) {
            LOG_AT(Err, LogSubsystem::PHONE,
                   "DnsClient::probeDns: No DNS result and no server list change, aborting!");
            return true;
        }
        found = ask(name, version, (countServers(settings) - 1) * kPerServer + kMargin, true);
    }
    mStub->applyReorderedNameServers(settings);
    LOG_AT(Stack, LogSubsystem::PHONE,
           (found.isAnswered && !found.best
                ? "DnsClient::probeDns: Got empty DNS result, assuming server is online."
                : "DnsClient::probeDns finished"));
    return found.isAnswered;
}

}  // namespace Orvane::Utils
