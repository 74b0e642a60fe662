#pragma once

#include <memory>
#include <set>
#include <vector>

#include "dns/DnsStub.h"
#include "sip/message/Uri.h"
#include "sip/transaction/DnsResult.h"

namespace resip {
class UserProfile;
}

namespace Orvane {
namespace SipAccount {

/// The hosts of an account's own server: those to which the names of its registrar, its proxy and
/// its Service-Route lead. On the phone's worker.
class ServerHosts {
public:
    ServerHosts(std::shared_ptr<resip::DnsStub> dns,
                const resip::TransportCapabilities& transports);
    ~ServerHosts();

    /// From now on these names count.
    void setNames(const resip::UserProfile& profile);
    /// Looks for every address behind them, in its own time.
    void lookUp();
    /// Somebody has answered there. Counts when one of the names has led there.
    void noteAnswer(const resip::Tuple& source);

    /// `host`: a name or an address.
    bool has(std::string_view host) const;

private:
    class Search;

    void addName(const resip::Uri& uri);
    bool isName(std::string_view host) const;
    void add(const resip::Tuple& server);

    const std::shared_ptr<resip::DnsStub> mDns;
    const resip::TransportCapabilities& mTransports;
    std::vector<resip::Uri> mNames;
    std::vector<std::unique_ptr<Search>> mSearches;
    std::set<resip::Data> mAddresses;
};

}  // namespace SipAccount
}  // namespace Orvane
