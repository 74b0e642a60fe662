#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <memory>
#include <vector>

#include "base/Data.h"
#include "base/FdSet.h"
#include "base/GenericIPAddress.h"
#include "base/SelectInterruptor.h"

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
std::ostream& operator<<(std::ostream& out, const DnsSrvRecord& record);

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

/// The answer to one look-up. A `status` other than 0, or no records, is an answer too.
template <typename Record>
struct DnsAnswer {
    int status = 0;
    std::vector<Record> records;
    Data name;
    int protocol = 0;       ///< as given to `lookup`
    std::uint64_t tag = 0;  ///< as given to `lookup`
};

/// Hears answers, on the thread that calls DnsStub::process.
class DnsResultSink {
public:
    virtual ~DnsResultSink() = default;
    virtual void onDnsResult(const DnsAnswer<DnsHostRecord>&) {}
    virtual void onDnsResult(const DnsAnswer<DnsAAAARecord>&) {}
    virtual void onDnsResult(const DnsAnswer<DnsSrvRecord>&) {}  ///< in the order to try
    virtual void onDnsResult(const DnsAnswer<DnsNaptrRecord>&) {}
    virtual void onDnsResult(const DnsAnswer<DnsCnameRecord>&) {}
};

/// A caching resolver without a thread of its own. Queries may come from any thread.
class DnsStub {
public:
    struct DnsSettings {
        std::vector<GenericIPAddress> nameServers;
        bool includeSystemDnsServers = true;  ///< after the list; an empty list means them as well
        bool enableIpv6 = true;               ///< false: the SIP resolver asks for no AAAA
        int defaultSipPort = 0;               ///< when neither URI nor SRV names one; 0: 5060
        int defaultSipsPort = 0;              ///< 0: 5061
    };
    /// Who asks; comes back with the answer.
    enum Protocol { Sip = 1, Stun = 2, Xmpp = 5 };

    explicit DnsStub(const DnsSettings& settings,
                     std::function<void(int fd)> onSocketCreated = nullptr,
                     AsyncProcessHandler* wakeUp = nullptr);
    ~DnsStub();

    void buildFdSet(FdSet& fds);
    void process(FdSet& fds);
    std::uint32_t getTimeTillNextProcessMS() const;

    /// `Record` is one of DnsHostRecord, DnsAAAARecord, DnsSrvRecord, DnsNaptrRecord.
    template <typename Record>
    void lookup(const Data& name, int protocol, DnsResultSink* sink, std::uint64_t tag = 0);
    /// When this returns no call to `sink` runs, and none will.
    void cancel(DnsResultSink* sink);

    /// Asks other servers from now on. Throws when that fails, and stays with the old ones.
    void reInit(const DnsSettings& settings, bool dropCache);
    DnsSettings getSettings() const;
    static void setDefaultNameServers(std::vector<GenericIPAddress> servers);
    /// Puts servers that did not answer to the back of `settings`. True when that changed it.
    bool applyReorderedNameServers(DnsSettings& settings) const;

    void clearCache();
    /// While any key holds, answers stay good past their time.
    void freezeCache(int key);
    void unfreezeCache(int key);
    bool hasEntryOfType(int recordType) const;

private:
    class Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace resip
