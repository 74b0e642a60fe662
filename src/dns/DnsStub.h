#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "DnsRecords.h"
#include "base/FdSet.h"
#include "base/SelectInterruptor.h"

namespace resip {

/// A caching resolver without a thread of its own.
///
/// Its owner calls `buildFdSet`, waits, and calls `process`, out of which the answers come. Any
/// thread may look up and cancel; everything else is for the owner's.
class DnsStub {
public:
    /// For settings made from then on. Any thread.
    static void setDefaultNameServers(std::vector<GenericIPAddress> servers);
    static std::vector<GenericIPAddress> defaultNameServers();

    struct DnsSettings {
        std::vector<GenericIPAddress> nameServers = defaultNameServers();  ///< port 0: 53
        bool includeSystemDnsServers = true;  ///< after the list; an empty list means them as well
        bool enableIpv6 = true;               ///< false: SIP looks for no IPv6 addresses
        int defaultSipPort = 0;               ///< when neither URI nor SRV names one; 0: 5060
        int defaultSipsPort = 0;              ///< 0: 5061
    };
    /// Who asks; comes back with the answer.
    enum Protocol { Sip = 1, Stun = 2, Xmpp = 5 };

    /// `onSocketCreated` runs before a socket is used; `wakeUp` when there is something to process.
    /// Throws a BaseException when the resolver library fails.
    explicit DnsStub(const DnsSettings& settings,
                     std::function<void(int fd)> onSocketCreated = nullptr,
                     AsyncProcessHandler* wakeUp = nullptr);
    /// Whoever still waits hears nothing more.
    ~DnsStub();
    DnsStub(const DnsStub&) = delete;
    DnsStub& operator=(const DnsStub&) = delete;

    void buildFdSet(FdSet& fds);
    void process(FdSet& fds);
    std::uint32_t getTimeTillNextProcessMS() const;
    /// The owner will call `process` no more. Every question, open or to come, ends with
    /// kDnsStopped, at once and on the thread that asks.
    void stop();

    /// `Record` is one of those in DnsRecords.h. An answer comes in any case; silent servers get
    /// five seconds each, and the first of them five more. `waitMs` ends that earlier, and so does
    /// a server that answers other questions but not this one. What was known until a day ago comes
    /// again after a second or two, in place of a failure.
    template <typename Record>
    void lookup(const Data& name, int protocol, DnsResultSink* sink, std::uint64_t tag = 0,
                std::uint32_t waitMs = 0);
    /// Asks ahead of a `lookup` that may follow. Addresses (DnsHostRecord) and services
    /// (DnsSrvRecord).
    template <typename Record>
    void prepare(const Data& name);
    /// When this returns no call to `sink` runs on another thread, and none will come.
    void cancel(const DnsResultSink* sink);

    /// Asks other servers from now on, open questions included. Throws a BaseException when that
    /// fails, and stays with the old ones.
    void reInit(const DnsSettings& settings, bool dropCache);
    /// Any thread.
    DnsSettings getSettings() const;
    /// Servers that keep silent go to the back. When that has happened, writes the new order into
    /// `settings`, with the system's servers in it, and gives back true.
    bool applyReorderedNameServers(DnsSettings& settings) const;

    void clearCache();
    /// How often the cache was cleared, for those who keep what they learned by it.
    std::uint64_t cacheGeneration() const;
    /// While any key holds, answers stay good past their time.
    void freezeCache(int key);
    void unfreezeCache(int key);
    /// Whether the cache holds a record of this type: 28 for AAAA.
    bool hasEntryOfType(int recordType) const;

private:
    class Impl;
    const std::shared_ptr<Impl> mImpl;
};

}  // namespace resip
