/*
 * Tells whether a host is one of the account's own servers, by name or by address. setNames() lays
 * down the names, lookUp() starts a DNS search for each, and the addresses found join the sources
 * of answers in one set. has() asks the names first and then that set. New names replace the old
 * ones, but addresses gathered earlier stay.
 */
#include "ServerHosts.h"

#include <algorithm>

#include "sip/dialog/Profile.h"
#include "sip/message/Characters.h"
#include "sip/transaction/TupleMarkManager.h"

namespace Orvane {
namespace SipAccount {
namespace {

/// Large providers change their addresses all day.
constexpr std::size_t kMostAddresses = 1000;

}  // namespace

/// Goes through all that a request could try.
class ServerHosts::Search final : private resip::DnsResult::Listener {
public:
    Search(ServerHosts& hosts, const resip::Uri& uri)
        : mHosts(hosts), mResult(hosts.mDns, mMarks, hosts.mTransports, *this) {
        mResult.lookup(uri);
        // Takes what the lookup has at once; what comes later arrives through onDnsResult().
        take();
    }

private:
    void onDnsResult() override { take(); }
    void take() {
        while (mResult.findNext() == resip::DnsResult::State::Available) mHosts.add(mResult.next());
    }

    ServerHosts& mHosts;
    // Must stand before mResult, which is handed it on construction and has to be destroyed first.
    resip::TupleMarkManager mMarks;
    resip::DnsResult mResult;
};

ServerHosts::ServerHosts(std::shared_ptr<resip::DnsStub> dns,
                         const resip::TransportCapabilities& transports)
    : mDns(std::move(dns)), mTransports(transports) {}
ServerHosts::~ServerHosts() = default;

void ServerHosts::setNames(const resip::UserProfile& profile) {
    mNames.clear();
    if (const auto proxy = profile.getOutboundProxy()) addName(*proxy);
    addName(profile.getDefaultFrom().uri());
    for (const auto& route : profile.getServiceRoute()) addName(route.uri());
}

void ServerHosts::addName(const resip::Uri& uri) {
    // Two URIs with the same host, whatever its case, need one search.
    if (!isName(uri.host())) mNames.push_back(uri);
}

void ServerHosts::lookUp() {
    // Ends the searches still running for earlier names.
    mSearches.clear();
    for (const auto& uri : mNames) mSearches.push_back(std::make_unique<Search>(*this, uri));
}

void ServerHosts::noteAnswer(const resip::Tuple& source) {
    if (isName(source.targetDomain())) add(source);
}

void ServerHosts::add(const resip::Tuple& server) {
    // With 1000 addresses held, the set starts over with the new one alone.
    if (mAddresses.size() >= kMostAddresses) mAddresses.clear();
    mAddresses.insert(server.addressText());
}

bool ServerHosts::isName(std::string_view host) const {
    return !host.empty() && std::any_of(mNames.begin(), mNames.end(), [&](const resip::Uri& uri) {
        return resip::equalsNoCase(uri.host(), host);
    });
}

bool ServerHosts::has(std::string_view host) const {
    return isName(host) || mAddresses.contains(resip::Data(host));
}

}  // namespace SipAccount
}  // namespace Orvane
