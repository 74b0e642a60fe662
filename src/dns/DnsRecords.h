#pragma once

#include <cstdint>
#include <iosfwd>
#include <vector>

#include "base/Data.h"
#include "base/GenericIPAddress.h"

namespace resip {

struct DnsHostRecord {
    GenericIPAddress address;
};
struct DnsAAAARecord {
    GenericIPAddress address;
};
struct DnsSrvRecord {
    Data target;
    int port = 0;
    int priority = 0;
    int weight = 0;
};
struct DnsNaptrRecord {
    int order = 0;
    int preference = 0;
    Data flags;
    Data service;
    Data regexp;
    Data replacement;
};
struct DnsCnameRecord {
    Data name;
};

/// What came of a question. A server that does not know the name has answered all the same.
enum DnsStatus {
    kDnsOk = 0,  ///< also when the name has no record of that kind
    kDnsNoSuchName,
    kDnsServerFailed,  ///< it refused, failed, or sent what is no answer
    kDnsNoResponse,    ///< no server answered
    kDnsStopped,       ///< the resolver has ended
};

std::ostream& operator<<(std::ostream& out, DnsStatus status);

template <typename Record>
struct DnsAnswer {
    DnsStatus status = kDnsOk;
    std::vector<Record> records;
    Data name;              ///< as it was asked for
    int protocol = 0;       ///< as given to `lookup`
    std::uint64_t tag = 0;  ///< as given to `lookup`
};

/// Hears the answers to its questions.
class DnsResultSink {
public:
    virtual ~DnsResultSink() = default;
    virtual void onDnsResult(const DnsAnswer<DnsHostRecord>&) {}
    virtual void onDnsResult(const DnsAnswer<DnsAAAARecord>&) {}
    virtual void onDnsResult(const DnsAnswer<DnsSrvRecord>&) {}    ///< in the order to try
    virtual void onDnsResult(const DnsAnswer<DnsNaptrRecord>&) {}  ///< in the order to try
    virtual void onDnsResult(const DnsAnswer<DnsCnameRecord>&) {}
};

}  // namespace resip
