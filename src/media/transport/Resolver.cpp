/*
 * Turns a host name, a numeric address or a cache entry into a list of addresses and hands it to a
 * handler on the reactor. Each request becomes a question under a tag of its own. The stub's
 * answers are posted to the reactor, where they fill the question, and the last one takes it out
 * of the map and calls the handler. Questions and stub are used on the reactor without a lock;
 * only the static cache has a mutex. Posted callbacks hold the implementation weakly, so they do
 * not prolong its life.
 */
#include "Resolver.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "base/BaseException.h"
#include "base/Log.h"
#include "dns/DnsStub.h"
#include "dns/IpSynth.h"
#include "reactor/Reactor.h"

namespace resip {
namespace {

constexpr int kHostNotFound = 11001;
constexpr std::uint32_t kNat64PatienceMs = 2000;

}  // namespace

/// Asks the stub, whose answers may come on any thread, and goes on on the reactor.
class Resolver::Impl final : private DnsResultSink,
                             private ReactorEventHandler,
                             public std::enable_shared_from_this<Impl> {
public:
    // One request from its start to the call of its handler. The handler is a raw pointer, so its
    // owner has to cancel before it goes away.
    struct Question {
        Data host;
        int port = 0;
        ResolverHandler* handler = nullptr;
        unsigned short requestId = 0;
        void* userData = nullptr;
        bool wantsV6 = false;
        int open = 0;  ///< answers of name servers that are still to come
        std::vector<Tuple> addresses;
    };

    Impl(Reactor& reactor, std::shared_ptr<DnsStub> stub)
        : mReactor(reactor), mStub(std::move(stub)) {}

    /// On the reactor. Nobody hears anything afterwards.
    void end() {
        // Only a stub made here was registered with the reactor. The stub knows this object by a
        // raw pointer and must forget it before it goes; with the questions gone, callbacks
        // already posted find no tag.
        if (mDrivesStub) mReactor.unregisterEventHandler(this);
        if (mStub) mStub->cancel(this);
        mQuestions.clear();
    }

    void updateStaticCache(const Data& host, std::vector<Tuple> addresses) {
        std::lock_guard lock(mCacheMutex);
        // Replaces what was known of the host. An empty list makes lookupStaticCache treat the
        // host as unknown again.
        mCache[host] = std::move(addresses);
    }
    std::vector<Tuple> cached(const Data& host) {
        std::lock_guard lock(mCacheMutex);
        const auto entry = mCache.find(host);
        return entry == mCache.end() ? std::vector<Tuple>() : entry->second;
    }

    void ask(Question question, bool v4) {
        // Another network has other name servers.
        if (mDrivesStub && mQuestions.empty()) mStub->reInit(DnsStub::DnsSettings(), true);
        // Tags are not used again, so a late answer to a cancelled question finds nothing instead
        // of filling another one.
        const auto tag = ++mLastTag;
        const bool wantsV6 = question.wantsV6;
        // Copied before the question is moved into the map.
        const Data host = question.host;
        Question& asked = mQuestions[tag] = std::move(question);
        // Addresses that are there already come from the cache or a numeric host, and then no name
        // is looked up.
        const bool isNumeric = !asked.addresses.empty();
        if (!isNumeric && v4) ask<DnsHostRecord>(asked, host, tag);
        if (!isNumeric && wantsV6) ask<DnsAAAARecord>(asked, host, tag);
        // A network may lead to IPv4 hosts through a gateway alone.
        if (wantsV6 && Nat64Discovery::known().state() == Nat64Discovery::State::Unknown) {
            ask<DnsAAAARecord>(asked, Data(Nat64Discovery::kQuestion), tag, kNat64PatienceMs);
        }
        // Nothing to wait for: the addresses were known, or there is no stub. The answer is posted
        // all the same, so that the handler is not called from within the request.
        if (asked.open == 0) {
            mReactor.post(makeReadCallback(&Impl::answer, weak_from_this(), tag));
        }
    }
    void cancel(const ResolverHandler* handler) {
        std::erase_if(mQuestions,
                      [&](const auto& entry) { return entry.second.handler == handler; });
    }

private:
    template <typename Record>
    void ask(Question& question, const Data& name, std::uint64_t tag, std::uint32_t waitMs = 0) {
        // Without a stub the count stays as it is, and the question ends with what it has.
        if (!hasStub()) return;
        ++question.open;
        mStub->lookup<Record>(name, DnsStub::Stun, this, tag, waitMs);
    }

    /// Makes a stub of our own when there is none. False without name servers.
    bool hasStub() {
        if (mStub) return true;
        // After an exception mStub is still null, so the next lookup tries again.
        try {
            mStub =
                std::make_shared<DnsStub>(DnsStub::DnsSettings(), nullptr, &mReactor.interruptor());
        } catch (const BaseException& error) {
            LOG_AT(Warning, Subsystem::RESIP, "Resolver: " << error);
            return false;
        }
        mDrivesStub = true;
        mReactor.registerEventHandler(this);
        return true;
    }

    void onDnsResult(const DnsAnswer<DnsHostRecord>& answer) override { take(answer); }
    void onDnsResult(const DnsAnswer<DnsAAAARecord>& answer) override {
        // The discovery's own answer goes to Nat64Discovery. The question gets an empty answer
        // with the same tag, which lowers its count without adding addresses that do not belong to
        // its host.
        if (answer.name != Nat64Discovery::kQuestion) return take(answer);
        Nat64Discovery::known().conclude(answer);
        take(DnsAnswer<DnsAAAARecord>{.tag = answer.tag});
    }

    template <typename Record>
    void take(const DnsAnswer<Record>& answer) {
        // May run on the stub's thread: it touches no question, only copies the addresses and
        // posts them.
        std::vector<GenericIPAddress> found;
        for (const Record& record : answer.records) found.push_back(record.address);
        mReactor.post(
            makeReadCallback(&Impl::onFound, weak_from_this(), answer.tag, std::move(found)));
    }

    void onFound(std::uint64_t tag, const std::vector<GenericIPAddress>& found) {
        const auto entry = mQuestions.find(tag);
        if (entry == mQuestions.end()) return;
        Question& question = entry->second;
        for (const GenericIPAddress& address : found) {
            question.addresses.emplace_back(address, TransportType::UDP);
        }
        // A host asked for in both versions while the prefix is unknown has open at 3, so the
        // handler is called after the third answer. The addresses stand in the order in which the
        // answers came.
        if (--question.open == 0) answer(tag);
    }

    void answer(std::uint64_t tag) {
        // Taken out of the map before the handler runs, so the handler may ask or cancel without
        // touching the question in use here.
        auto entry = mQuestions.extract(tag);
        if (entry.empty()) return;
        Question& question = entry.mapped();
        // Before the ports are set, so that the added IPv6 addresses get theirs as well.
        if (question.wantsV6) embed(question.addresses);
        for (Tuple& address : question.addresses) address.setPort(question.port);
        // An empty list gives kHostNotFound whatever the cause, also when no stub could be made.
        question.handler->onResolved(question.requestId, question.addresses, question.userData,
                                     question.addresses.empty() ? kHostNotFound : 0);
    }

    /// Adds the IPv6 forms of IPv4 addresses where there are no others.
    static void embed(std::vector<Tuple>& addresses) {
        const auto prefix = Nat64Discovery::known().prefix();
        const auto isV4 = [](const Tuple& address) { return address.isV4(); };
        // One IPv6 address in the list is enough to add nothing.
        if (!prefix || !std::all_of(addresses.begin(), addresses.end(), isV4)) return;
        // The count is fixed beforehand because the list grows: two IPv4 addresses become up to
        // four, with the IPv6 forms at the end.
        for (std::size_t i = 0, count = addresses.size(); i < count; ++i) {
            if (const auto v6 = prefix->embed(addresses[i])) {
                addresses.emplace_back(*v6, TransportType::UDP);
            }
        }
    }

    // The reactor calls these only after hasStub has registered us, when mStub is set.
    void process(FdSet& fds) override { mStub->process(fds); }
    void buildFdSet(FdSet& fds) override { mStub->buildFdSet(fds); }
    std::uint32_t timeTillNext() override { return mStub->getTimeTillNextProcessMS(); }
    const char* name() const override { return "Resolver"; }

    Reactor& mReactor;
    std::shared_ptr<DnsStub> mStub;
    bool mDrivesStub = false;
    std::map<std::uint64_t, Question> mQuestions;
    std::uint64_t mLastTag = 0;

    std::mutex mCacheMutex;  ///< the phone's worker writes, the reactor reads
    std::map<Data, std::vector<Tuple>> mCache;
};

Resolver::Resolver(Reactor& reactor, std::shared_ptr<DnsStub> stub)
    : mReactor(reactor), mImpl(std::make_shared<Impl>(reactor, std::move(stub))) {}

Resolver::~Resolver() {
    // The questions and the stub belong to the reactor, so the clean-up goes through it.
    mReactor.execute(makeStaticReadCallback([this] { mImpl->end(); }));
}

void Resolver::updateStaticCache(const Data& host, std::vector<Tuple> addresses) {
    mImpl->updateStaticCache(host, std::move(addresses));
}

bool Resolver::lookupStaticCache(const Data& host, const Data& port, ResolverHandler* handler,
                                 unsigned short requestId, void* userData) {
    auto addresses = mImpl->cached(host);
    if (addresses.empty()) return false;
    // With v4 false and wantsV6 left false, this sends no DNS query and the cached addresses come
    // back alone. After a false return above, the handler hears nothing.
    mImpl->ask({.host = host,
                .port = port.toInt(),
                .handler = handler,
                .requestId = requestId,
                .userData = userData,
                .addresses = std::move(addresses)},
               false);
    return true;
}

void Resolver::async_resolveImpl(const Data& host, bool v4, bool v6, const Data& port,
                                 ResolverHandler* handler, unsigned short requestId,
                                 void* userData) {
    LOG_AT(Debug, Subsystem::RESIP,
           "Resolver::async_resolveImpl() " << this << " begin for " << host);
    Impl::Question question{.host = host,
                            .port = port.toInt(),
                            .handler = handler,
                            .requestId = requestId,
                            .userData = userData,
                            .wantsV6 = v6};
    // A numeric host is delivered whatever v4 and v6 say; v6 then only decides whether its IPv6
    // form may be added.
    if (const auto numeric = GenericIPAddress::parse(host)) {
        question.addresses.emplace_back(*numeric, TransportType::UDP);
    }
    mImpl->ask(std::move(question), v4);
}

void Resolver::cancel(ResolverHandler* handler) {
    mImpl->cancel(handler);
}

}  // namespace resip
