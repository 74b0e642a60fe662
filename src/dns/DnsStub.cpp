/*
 * Turns lookups from many threads into questions to name servers and hands the answers to sinks. A
 * lookup waits under its question, which is queued for the owner's thread; there `process` answers
 * it from the cache or asks the servers, collects results, applies deadlines and calls the sinks
 * last. Lookups for one question share it and its reply. When servers fail, an old cached reply
 * takes the place of the failure if there is one. The queues are shared under one mutex, while
 * sockets, cache and the record of silent questions are touched without it and so belong to the
 * owner's thread.
 */
#include "DnsStub.h"

#include <list>

#include "DnsCache.h"
#include "IpSynth.h"
#include "NameServerList.h"
#include "base/BaseException.h"
#include "base/Clock.h"
#include "base/Log.h"
#include "base/Random.h"

namespace resip {
namespace {

constexpr int kDnsPort = 53;
/// More than that at once comes from a fault or an attack.
constexpr std::size_t kMostLookups = 10'000;

// Some home routers drop every question of a kind that they do not know, such as for IPv6
// addresses or services. Once the servers have answered others, these get that much longer,
constexpr std::uint64_t kAddressPatienceMs = 1000;
constexpr std::uint64_t kServicePatienceMs = 2500;
// and whoever asks for the same again waits this long.
constexpr std::uint64_t kRepeatedPatienceMs = 300;

// Guards the list behind `defaults`, which hands out a bare reference: whoever calls that must
// hold this for as long as the reference is in use.
std::mutex sDefaultsMutex;
std::vector<GenericIPAddress>& defaults() {
    static std::vector<GenericIPAddress> servers;
    return servers;
}

// Gives the servers in the order to try them: those of the settings first, then the system's. The
// system is also asked when the settings name none, whatever the flag says.
std::vector<GenericIPAddress> serversOf(const DnsStub::DnsSettings& settings) {
    std::vector<GenericIPAddress> servers;
    const auto add = [&](GenericIPAddress server) {
        // Done before the search for duplicates, so that one address given with port 0 and again
        // with port 53 counts once.
        if (server.getPort() == 0) server.setPort(kDnsPort);
        if (std::ranges::find(servers, server) == servers.end()) servers.push_back(server);
    };
    std::ranges::for_each(settings.nameServers, add);
    if (servers.empty() || settings.includeSystemDnsServers) {
        std::ranges::for_each(NameServer::systemServers(), add);
    }
    if (servers.empty()) throw BaseException("no name servers");
    return servers;
}

// Makes spellings of one name share a question and a cache entry: "Example.COM." becomes
// "example.com". One dot at most is cut off. The spelling of the caller lives on in
// `Lookup::name`.
Data normalized(const Data& name) {
    const Data lower = name.toLower();
    return lower.endsWith(".") ? lower.substr(0, lower.size() - 1) : lower;
}

// That a name does not exist is a proper answer: it goes into the cache like records do, and no
// old reply replaces it.
bool hasFailed(DnsStatus status) {
    return status != kDnsOk && status != kDnsNoSuchName;
}

/// For the addresses of the other kind.
DnsQuestion counterpart(const DnsQuestion& question) {
    const bool isV4 = question.type == kDnsType<DnsHostRecord>;
    return {isV4 ? kDnsType<DnsAAAARecord> : kDnsType<DnsHostRecord>, question.name};
}

// ---- The order in which to try

template <typename Record>
void putInOrder(std::vector<Record>&) {}

// Pairs compare by order first and by preference among equals: (10, 20), (10, 50), (20, 5). Full
// ties stay as the server sent them.
void putInOrder(std::vector<DnsNaptrRecord>& records) {
    std::ranges::stable_sort(records, {}, [](const DnsNaptrRecord& record) {
        return std::pair(record.order, record.preference);
    });
}

/// RFC 2782: by priority, then by a draw in which weight is luck. Weight 0 comes last.
void putInOrder(std::vector<DnsSrvRecord>& records) {
    std::ranges::stable_sort(records, {}, &DnsSrvRecord::priority);
    // Each round fills one place. The candidates are the records from `first` on that share its
    // priority; the sort has put them side by side.
    for (auto first = records.begin(); first != records.end(); ++first) {
        const auto end = std::find_if(first, records.end(), [&](const DnsSrvRecord& record) {
            return record.priority != first->priority;
        });
        int total = 0;
        for (auto at = first; at != end; ++at) total += at->weight;
        // Only weights of 0 are left in this priority, so they keep the order they have. This also
        // keeps the modulo below from dividing by zero.
        if (total == 0) continue;
        int drawn = Random::getRandom() % total;
        // Weights 60, 30 and 10 make a total of 100. A draw of 75 goes to 15 and then to -15, so
        // the second record wins. A weight of 0 cannot take a draw below zero, which is why it
        // loses to the others.
        const auto winner = std::find_if(
            first, end, [&](const DnsSrvRecord& record) { return (drawn -= record.weight) < 0; });
        // Moves the winner to the front and keeps the order of the rest, among whom the next round
        // draws with a smaller total: 60 and 10 make 70.
        std::rotate(first, winner, winner + 1);
    }
}

}  // namespace

void DnsStub::setDefaultNameServers(std::vector<GenericIPAddress> servers) {
    const std::lock_guard lock(sDefaultsMutex);
    defaults() = std::move(servers);
}

std::vector<GenericIPAddress> DnsStub::defaultNameServers() {
    const std::lock_guard lock(sDefaultsMutex);
    return defaults();
}

/// Lookups cross threads under mMutex, which no sink is called under. The rest belongs to the
/// owner's thread.
class DnsStub::Impl {
public:
    // Throws a BaseException when no server is found. Members are set up in the order of their
    // declaration, and `mServers` needs `mAddresses` and `mOnSocketCreated`, so these must stay
    // declared before it.
    Impl(const DnsSettings& settings, std::function<void(int fd)> onSocketCreated,
         AsyncProcessHandler* wakeUp)
        : mOnSocketCreated(std::move(onSocketCreated)),
          mWakeUp(wakeUp),
          mSettings(settings),
          mAddresses(serversOf(settings)),
          mServers(std::make_unique<NameServerList>(mAddresses, mOnSocketCreated)) {}

    // One request of one sink. It sits in `mWaiting` under its question and moves into a `Due`
    // once its reply is settled.
    struct Lookup {
        Data name;  ///< as it was asked for
        int protocol;
        DnsResultSink* sink;
        std::uint64_t tag;
        std::uint64_t untilMs;  ///< monotonic
        bool wasAsked = false;  ///< from its beginning; else it joined a question under way
    };

    void add(DnsQuestion question, Lookup lookup);
    void prepare(DnsQuestion question);
    void cancel(const DnsResultSink* sink);
    void abandon();
    void stop();
    void process(FdSet& fds);
    std::uint32_t getTimeTillNextProcessMS() const;
    void reInit(const DnsSettings& settings, bool dropCache);

    NameServerList& servers() { return *mServers; }
    DnsCache& cache() { return mCache; }
    DnsSettings settings() const {
        const std::lock_guard lock(mMutex);
        return mSettings;
    }

private:
    using Reply = std::shared_ptr<const DnsReply>;
    // An answer ready to be given. The shared pointer keeps the records alive even if the cache
    // drops them meanwhile.
    struct Due {
        Lookup lookup;
        Reply reply;
    };
    // How long a question has gone without an answer. It stays when its lookups have given up, so
    // that later ones for the same question wait less.
    struct Silence {
        std::uint64_t sinceMs;
        std::uint64_t hopeUntilMs = 0;  ///< 0: nothing says yet that it will last
    };
    // The thread is noted so that a sink may call `cancel` from within its own call without
    // waiting for itself.
    struct Call {
        const DnsResultSink* sink;
        std::thread::id thread;
    };

    void askNew();
    void noteAsked(const DnsQuestion& question);
    void followSystem();
    void takeResults();
    void noteAnswer(const DnsQuestion& question, DnsStatus status);
    Reply replyWithoutServers(const DnsQuestion& question, DnsStatus failure) const;
    void answer(const DnsQuestion& question, const Reply& reply);
    bool isDispensable(const DnsQuestion& question, std::uint64_t sinceMs) const;
    void shortenWaits();
    void giveUp(DnsStatus status, std::uint64_t untilMs);
    void deliver();
    void call(std::unique_lock<std::mutex>& lock, const Due& due);

    const std::function<void(int fd)> mOnSocketCreated;
    AsyncProcessHandler* const mWakeUp;

    // Guards the members from `mSettings` to `mCalls`. It is not recursive: `answer`, `giveUp` and
    // `noteAsked` take it themselves and must be called without it.
    mutable std::mutex mMutex;
    std::condition_variable mCallEnded;
    DnsSettings mSettings;
    bool mIsStopped = false;
    // To be looked at by the next `askNew`. A question may be in here more than once, and with
    // nobody waiting when it comes from `prepare`.
    std::vector<DnsQuestion> mNew;
    std::multimap<DnsQuestion, Lookup> mWaiting;
    std::deque<Due> mDue;
    std::list<Call> mCalls;  ///< into sinks, running

    // Kept apart from the order in `mServers`, which changes when servers are silent;
    // `followSystem` compares with this one and would otherwise take a reordering for a change of
    // the system.
    std::vector<GenericIPAddress> mAddresses;  ///< of the servers, as they were set up
    std::unique_ptr<NameServerList> mServers;
    DnsCache mCache;
    std::map<DnsQuestion, Silence> mUnanswered;
    std::uint64_t mLastAnswerMs = 0;  ///< to any question
};

// ---- From any thread

void DnsStub::Impl::add(DnsQuestion question, Lookup lookup) {
    // A `unique_lock`, since `call` has to release it while the sink runs.
    std::unique_lock lock(mMutex);
    if (mIsStopped) {
        // No `process` will come any more, so the sink is called right here, before `lookup`
        // returns.
        return call(lock, {lookup, std::make_shared<DnsReply>(question.type, kDnsStopped)});
    }
    if (mWaiting.size() < kMostLookups) {
        mNew.push_back(question);
        mWaiting.emplace(std::move(question), std::move(lookup));
    } else {
        // The refusal goes through the queue and reaches the sink from `process`, like other
        // answers.
        mDue.push_back({lookup, std::make_shared<DnsReply>(question.type, kDnsServerFailed)});
    }
    if (mWakeUp) mWakeUp->notify();  // under the lock: after `stop` it may be gone
}

// Leaves no lookup behind, so a good answer just goes into the cache. A `lookup` that comes while
// the question is open joins it.
void DnsStub::Impl::prepare(DnsQuestion question) {
    const std::lock_guard lock(mMutex);
    if (mIsStopped) return;
    mNew.push_back(std::move(question));
    if (mWakeUp) mWakeUp->notify();
}

void DnsStub::Impl::cancel(const DnsResultSink* sink) {
    std::unique_lock lock(mMutex);
    // The question itself goes on, and its answer still reaches the cache.
    std::erase_if(mWaiting, [&](const auto& waiting) { return waiting.second.sink == sink; });
    std::erase_if(mDue, [&](const Due& due) { return due.lookup.sink == sink; });
    // A due answer is taken off the queue and entered in `mCalls` under one hold of the lock, so
    // it is found either above or here. A call on this very thread is left out, as waiting for it
    // would never end.
    mCallEnded.wait(lock, [&] {
        return std::ranges::none_of(mCalls, [&](const Call& call) {
            return call.sink == sink && call.thread != std::this_thread::get_id();
        });
    });
}

// ---- The owner's thread

void DnsStub::Impl::process(FdSet& fds) {
    mServers->process(fds);
    askNew();
    takeResults();
    shortenWaits();
    giveUp(kDnsNoResponse, Clock::monoMs());
    deliver();
}

void DnsStub::Impl::askNew() {
    std::vector<DnsQuestion> questions;
    {
        const std::lock_guard lock(mMutex);
        // Takes the questions out in one step, so that cache and servers are used without the lock
        // and other threads can go on adding.
        questions.swap(mNew);
    }
    const auto isKnown = [this](const auto& question) { return mCache.find(question) != nullptr; };
    // The system is looked up when at least one question has to go out, and not for rounds that
    // are empty or served by the cache.
    if (!std::ranges::all_of(questions, isKnown)) followSystem();
    for (const auto& question : questions) {
        if (const auto known = mCache.find(question)) {
            answer(question, known);
        } else {
            // Keeps the map bounded. What is lost is how long questions were silent, so their
            // patience starts anew.
            if (mUnanswered.size() >= kMostLookups) mUnanswered.clear();
            // Leaves an existing entry as it is: a repeated question keeps its first time and the
            // patience already set.
            mUnanswered.try_emplace(question, Silence{Clock::monoMs()});
            if (mServers->ask(question)) noteAsked(question);
        }
    }
}

// Marks those who wait when the question goes out. Later ones stay unmarked, and `answer` asks
// again for them if the servers were silent.
void DnsStub::Impl::noteAsked(const DnsQuestion& question) {
    const std::lock_guard lock(mMutex);
    const auto [first, last] = mWaiting.equal_range(question);
    for (auto at = first; at != last; ++at) at->second.wasAsked = true;
}

/// A VPN, or the user, may name other servers without any change of addresses.
void DnsStub::Impl::followSystem() {
    try {
        // Reads `mSettings` without the lock, which is fine because `reInit` alone writes it, on
        // this same thread. The cache is kept.
        if (serversOf(mSettings) != mAddresses) reInit(mSettings, false);
    } catch (const BaseException& error) {
        LOG_AT(Err, Subsystem::RESIP, "DNS: stays with the old servers: " << error.message());
    }
}

void DnsStub::Impl::takeResults() {
    for (auto& result : mServers->takeResults()) {
        LOG_AT(Debug, Subsystem::RESIP,
               "DNS: " << result.question << ": " << result.reply.status
                       << (result.reply.isEmpty() ? ", no records" : ""));
        noteAnswer(result.question, result.reply.status);
        if (hasFailed(result.reply.status)) {
            answer(result.question, replyWithoutServers(result.question, result.reply.status));
            continue;
        }
        const auto reply = std::make_shared<const DnsReply>(std::move(result.reply));
        // One answer tells of the network and not of a host, and the next network has another.
        const bool mayStay = result.question.name != Nat64Discovery::kQuestion;
        if (mayStay) mCache.add(result.question, reply);
        answer(result.question, reply);
    }
}

/// Name servers restart, and some are away for hours. Those of the past are mostly still there.
DnsStub::Impl::Reply DnsStub::Impl::replyWithoutServers(const DnsQuestion& question,
                                                        DnsStatus failure) const {
    // An old reply carries its own status, so the sink sees an ordinary answer and not the
    // failure.
    if (auto old = mCache.findOld(question)) return old;
    return std::make_shared<DnsReply>(question.type, failure);
}

void DnsStub::Impl::noteAnswer(const DnsQuestion& question, DnsStatus status) {
    // A refusal or an error counts too, since it shows that a server can be reached.
    if (status != kDnsNoResponse) mLastAnswerMs = Clock::monoMs();
    const auto asked = mUnanswered.find(question);
    if (asked == mUnanswered.end()) return;
    // Servers that are silent to everything tell nothing about this question.
    if (status != kDnsNoResponse || mLastAnswerMs < asked->second.sinceMs) mUnanswered.erase(asked);
}

void DnsStub::Impl::answer(const DnsQuestion& question, const Reply& reply) {
    const std::lock_guard lock(mMutex);
    // The network may be back since the last datagram: who came later has not been heard yet.
    auto [at, last] = mWaiting.equal_range(question);
    while (at != last) {
        if (reply->status == kDnsNoResponse && !at->second.wasAsked) {
            ++at;
            continue;
        }
        mDue.push_back({std::move(at->second), reply});
        at = mWaiting.erase(at);
    }
    // Someone was passed over above, so the question goes out again in the next round;
    // `getTimeTillNextProcessMS` gives 0 until then.
    if (mWaiting.contains(question)) mNew.push_back(question);
}

/// Whether those who ask can go on without the answer, and it is late.
bool DnsStub::Impl::isDispensable(const DnsQuestion& question, std::uint64_t sinceMs) const {
    if (mCache.findOld(question)) return true;
    // Services have no counterpart. For them it is enough that the servers have answered something
    // since this was asked.
    if (!isForAddresses(question)) return mLastAnswerMs >= sinceMs;
    // RFC 8305 3: who has addresses of one kind does not wait long for the other.
    const auto others = mCache.find(counterpart(question));
    return others && !others->isEmpty();
}

void DnsStub::Impl::shortenWaits() {
    const std::uint64_t now = Clock::monoMs();
    const std::lock_guard lock(mMutex);
    for (auto& [question, silence] : mUnanswered) {
        const auto [first, last] = mWaiting.equal_range(question);
        // Nobody waits and the patience is set, so there is nothing to do. Without a patience the
        // loop goes on even for nobody, so that the time of a prepared question runs already.
        if (first == last && silence.hopeUntilMs != 0) continue;
        if (!isDispensable(question, silence.sinceMs)) continue;
        if (silence.hopeUntilMs == 0) {
            silence.hopeUntilMs =
                now + (isForAddresses(question) ? kAddressPatienceMs : kServicePatienceMs);
        }
        // An address question found dispensable at 10000 has hope until 11000, and its lookups end
        // then. One that joins at 20000 finds that time past and gets until 20300. The minimum
        // below only ever shortens, so later rounds do not push a deadline back.
        const auto until = std::max(silence.hopeUntilMs, now + kRepeatedPatienceMs);
        for (auto at = first; at != last; ++at) {
            at->second.untilMs = std::min(at->second.untilMs, until);
        }
    }
}

/// Answers with a failure whoever did not want to wait longer than this.
void DnsStub::Impl::giveUp(DnsStatus status, std::uint64_t untilMs) {
    const std::lock_guard lock(mMutex);
    for (auto at = mWaiting.begin(); at != mWaiting.end();) {
        if (at->second.untilMs > untilMs) {
            ++at;
            continue;
        }
        // The end may come from another thread than the cache's.
        const auto reply = status == kDnsStopped
                               ? std::make_shared<DnsReply>(at->first.type, status)
                               : replyWithoutServers(at->first, status);
        mDue.push_back({std::move(at->second), reply});
        at = mWaiting.erase(at);
    }
}

void DnsStub::Impl::deliver() {
    std::unique_lock lock(mMutex);
    // Checks the queue afresh each time, since the lock was free during the call: other answers
    // may have been added, or cleared by `cancel` or `abandon`.
    while (!mDue.empty()) {
        const Due due = std::move(mDue.front());
        mDue.pop_front();
        call(lock, due);
    }
}

/// Gives one answer, with the lock released. `cancel` waits for that on other threads.
void DnsStub::Impl::call(std::unique_lock<std::mutex>& lock, const Due& due) {
    const Lookup& lookup = due.lookup;
    const auto running = mCalls.insert(mCalls.end(), {lookup.sink, std::this_thread::get_id()});
    lock.unlock();
    try {
        std::visit(
            [&]<typename Record>(const std::vector<Record>& records) {
                // The answer has its own copy of the records. Sorting it leaves the shared reply
                // untouched, and each lookup gets its own draw among services.
                DnsAnswer<Record> answer{due.reply->status, records, lookup.name, lookup.protocol,
                                         lookup.tag};
                putInOrder(answer.records);
                lookup.sink->onDnsResult(answer);
            },
            due.reply->records);
    } catch (const std::exception& error) {
        // Caught here so that the lock is taken again and the call is struck off; otherwise
        // `cancel` on another thread would wait forever.
        LOG_AT(Err, Subsystem::RESIP, "DNS: a sink threw " << error.what());
    }
    lock.lock();
    mCalls.erase(running);
    mCallEnded.notify_all();
}

std::uint32_t DnsStub::Impl::getTimeTillNextProcessMS() const {
    std::uint64_t wait = mServers->getTimeTillNextProcessMS();
    const std::uint64_t now = Clock::monoMs();
    const std::lock_guard lock(mMutex);
    // Work is queued already, so the owner should not sleep.
    if (!mNew.empty() || !mDue.empty()) return 0;
    for (const auto& [question, lookup] : mWaiting) {
        // An overdue lookup gives 0, where the unsigned difference would wrap to a huge wait.
        // Without a deadline the difference is so large that it has no effect.
        wait = std::min(wait, lookup.untilMs > now ? lookup.untilMs - now : 0);
    }
    return static_cast<std::uint32_t>(wait);
}

void DnsStub::Impl::reInit(const DnsSettings& settings, bool dropCache) {
    // What can throw for want of servers comes first, and members are replaced after that, so a
    // failure leaves the old servers at work.
    auto addresses = serversOf(settings);
    mServers = std::make_unique<NameServerList>(addresses, mOnSocketCreated);
    mAddresses = std::move(addresses);
    mUnanswered.clear();
    if (dropCache) mCache.clear();
    const std::lock_guard lock(mMutex);
    mSettings = settings;
    // The old list took its open questions with it, so all that are waited for are put up again
    // for the new one.
    for (const auto& [question, lookup] : mWaiting) mNew.push_back(question);
}

void DnsStub::Impl::stop() {
    {
        const std::lock_guard lock(mMutex);
        // Set before the lookups are ended: from here on `add` puts nothing into `mWaiting`, so
        // none can slip in behind `giveUp`.
        mIsStopped = true;
    }
    giveUp(kDnsStopped, UINT64_MAX);
    deliver();
}

void DnsStub::Impl::abandon() {
    const std::lock_guard lock(mMutex);
    mWaiting.clear();
    mDue.clear();
}

// ----

DnsStub::DnsStub(const DnsSettings& settings, std::function<void(int fd)> onSocketCreated,
                 AsyncProcessHandler* wakeUp)
    : mImpl(std::make_shared<Impl>(settings, std::move(onSocketCreated), wakeUp)) {}

// When a sink destroys the stub, `process` or `stop` still holds the implementation. Clearing the
// queues makes its `deliver` end after the current call.
DnsStub::~DnsStub() {
    mImpl->abandon();
}

void DnsStub::buildFdSet(FdSet& fds) {
    mImpl->servers().buildFdSet(fds);
}

void DnsStub::process(FdSet& fds) {
    const auto kept = mImpl;  // a sink may let go of the stub
    kept->process(fds);
}

std::uint32_t DnsStub::getTimeTillNextProcessMS() const {
    return mImpl->getTimeTillNextProcessMS();
}

void DnsStub::stop() {
    // Sinks are called from here too, and one of them may destroy the stub.
    const auto kept = mImpl;
    kept->stop();
}

template <typename Record>
void DnsStub::lookup(const Data& name, int protocol, DnsResultSink* sink, std::uint64_t tag,
                     std::uint32_t waitMs) {
    // A `waitMs` of 0 means no deadline of the caller's own; `shortenWaits` may still set one.
    const std::uint64_t until = waitMs ? Clock::monoMs() + waitMs : UINT64_MAX;
    mImpl->add({kDnsType<Record>, normalized(name)}, {name, protocol, sink, tag, until});
}

template <typename Record>
void DnsStub::prepare(const Data& name) {
    mImpl->prepare({kDnsType<Record>, normalized(name)});
}

// The templates are defined in this file, so other files can link just the record types listed
// here. A further type needs its line, a `kDnsType` and a place in `DnsReply::Records`.
template void DnsStub::prepare<DnsHostRecord>(const Data&);
template void DnsStub::prepare<DnsSrvRecord>(const Data&);
template void DnsStub::lookup<DnsHostRecord>(const Data&, int, DnsResultSink*, std::uint64_t,
                                             std::uint32_t);
template void DnsStub::lookup<DnsAAAARecord>(const Data&, int, DnsResultSink*, std::uint64_t,
                                             std::uint32_t);
template void DnsStub::lookup<DnsSrvRecord>(const Data&, int, DnsResultSink*, std::uint64_t,
                                            std::uint32_t);
template void DnsStub::lookup<DnsNaptrRecord>(const Data&, int, DnsResultSink*, std::uint64_t,
                                              std::uint32_t);
template void DnsStub::lookup<DnsCnameRecord>(const Data&, int, DnsResultSink*, std::uint64_t,
                                              std::uint32_t);

void DnsStub::cancel(const DnsResultSink* sink) {
    mImpl->cancel(sink);
}

void DnsStub::reInit(const DnsSettings& settings, bool dropCache) {
    try {
        mImpl->reInit(settings, dropCache);
    } catch (const BaseException& error) {
        LOG_AT(Err, Subsystem::RESIP,
               "Failed to re-initialize async dns library: " << error.message());
        throw BaseException("Failed to re-initialize async dns library");
    }
}

DnsStub::DnsSettings DnsStub::getSettings() const {
    return mImpl->settings();
}

bool DnsStub::applyReorderedNameServers(DnsSettings& settings) const {
    if (!mImpl->servers().isReordered()) return false;
    settings.nameServers = mImpl->servers().addresses();
    // The list now holds the system's servers as well. With the flag off and a list that is not
    // empty, `serversOf` does not ask the system, so the new order stands and later changes of the
    // system are not followed.
    settings.includeSystemDnsServers = false;
    return true;
}

void DnsStub::clearCache() {
    mImpl->cache().clear();
}
std::uint64_t DnsStub::cacheGeneration() const {
    return mImpl->cache().generation();
}
void DnsStub::freezeCache(int key) {
    mImpl->cache().freeze(key);
}
void DnsStub::unfreezeCache(int key) {
    mImpl->cache().unfreeze(key);
}
bool DnsStub::hasEntryOfType(int recordType) const {
    return mImpl->cache().hasRecordOfType(recordType);
}

}  // namespace resip
