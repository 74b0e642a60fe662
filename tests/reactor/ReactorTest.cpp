/*
 * Puts a reactor through its paces with real threads, sockets and clocks: callbacks, timers and
 * descriptors are all served on the one thread it starts. The fixture hands a running reactor to
 * each test, which gives it work: `post` queues and returns, `execute` returns once the work has
 * run, and `flush` waits for what was queued before. Results are mostly plain, unlocked data
 * written on the reactor's thread, so the test thread looks at them only after an `execute`,
 * `flush`, `join` or future has put those writes behind it. Callbacks capture locals by reference,
 * so they must be drained or unregistered before a test body ends.
 */
#include "reactor/Reactor.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <future>
#include <numeric>

#include "base/Clock.h"
#include "reactor/DeadlineTimer.h"
#include "reactor/ThrottledInvoker.h"

namespace resip {
namespace {

using namespace std::chrono_literals;

class ReactorTest : public testing::Test {
protected:
    // The fixture holds one counted reference, taken before the thread starts. It is given back
    // with `release`, not `delete`.
    ReactorTest() {
        reactor->addRef();
        reactor->start();
    }
    ~ReactorTest() override {
        // Null when a test has given the fixture's reference away itself; a second release would
        // be one too many.
        if (reactor) reactor->release();
    }
    void post(std::function<void()> work) {
        reactor->post(makeStaticReadCallback(std::move(work)));
    }
    void execute(std::function<void()> work) {
        reactor->execute(makeStaticReadCallback(std::move(work)));
    }

    Reactor* reactor = new Reactor("test");
    std::vector<int> ran;  // of the reactor's thread
};

TEST_F(ReactorTest, RunsEverythingInPostingOrderFromManyThreads) {
    constexpr int kThreads = 4, kPosts = 20'000;
    // One counter for each posting thread. They and `disorder` change on the reactor's thread
    // alone, so they need no lock.
    std::vector<int> next(kThreads, 0);
    int disorder = 0;
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; ++t) {
        threads.emplace_back([&, t] {
            for (int i = 0; i < kPosts; ++i) {
                // Counts a fault when the callback that arrives is not the next one of its thread:
                // if number 5 came while `next[t]` was still 4, `disorder` would grow by one.
                // Order between different threads is not checked.
                reactor->post(makeStaticReadCallback([&, t, i] { disorder += next[t]++ != i; }));
                // Blocks 20 times per thread, so that waiting calls are mixed in among the plain
                // posts.
                if (i % 1000 == 0) execute([] {});
            }
        });
    }
    for (auto& thread : threads) thread.join();
    // The joins come first, so all 80,000 posts are queued by now and the flush covers them.
    reactor->flush();
    EXPECT_EQ(disorder, 0);
    EXPECT_EQ(next, std::vector<int>(kThreads, kPosts));
}

TEST_F(ReactorTest, ExecuteRunsAtOnceOnItsOwnThreadAndHandsExceptionsToTheCaller) {
    execute([&] {
        // The outer call already occupies the reactor's thread, so this has to wait for it to
        // return. The inner `execute` runs on the spot, hence 1 before 2. If it queued itself and
        // waited, it would block the very thread that must serve it.
        post([&] { ran.push_back(2); });
        execute([&] { ran.push_back(1); });
    });
    reactor->flush();
    EXPECT_EQ(ran, (std::vector{1, 2}));
    EXPECT_THROW(execute([] { throw std::runtime_error("no"); }), std::runtime_error);
    // Nobody waits for a posted callback, so its exception has no caller to go to. The `execute`
    // after it shows that the thread still works.
    post([] { throw std::runtime_error("logged, and the thread lives on"); });
    execute([&] { ran.push_back(3); });
    EXPECT_EQ(ran.back(), 3);
}

TEST_F(ReactorTest, ACallbackMayFlushTheQueueItStandsIn) {
    std::promise<void> posted;
    post([&] {
        // Holds on until 1 and 2 stand in the queue behind this callback; otherwise the nested
        // flush could find nothing to do.
        posted.get_future().wait();
        // Runs the rest of the queue from within, so 1 and 2 come before the 3 pushed afterwards.
        // Merely waiting here would never end, as this thread is the one that empties the queue.
        reactor->flush();
        ran.push_back(3);
    });
    post([&] { ran.push_back(1); });
    post([&] { ran.push_back(2); });
    posted.set_value();
    reactor->flush();
    EXPECT_EQ(ran, (std::vector{1, 2, 3}));
}

TEST_F(ReactorTest, AtTheEndQueuedWorkRunsAndLaterWorkIsRefused) {
    std::atomic<int> count{0};
    std::promise<void> go;
    // Keeps the thread busy, so that everything below piles up until `go`.
    post([&] { go.get_future().wait(); });
    // Each queued callback posts another one, and that happens only after `stop`. The expected 101
    // is these 100 second posts plus the one waiting `execute`.
    for (int i = 0; i < 100; ++i) post([&] { post([&] { ++count; }); });
    auto waiting = std::async(std::launch::async, [&] {
        return reactor->execute(makeStaticReadCallback([&] { ++count; }));
    });
    // Gives the other thread time to get its `execute` into the queue; were it to come after
    // `stop`, it would be refused.
    std::this_thread::sleep_for(20ms);
    reactor->stop();
    go.set_value();
    reactor->join();
    EXPECT_TRUE(waiting.get());
    EXPECT_EQ(count, 101);

    auto owned = std::make_shared<int>();
    // Refused callbacks must be destroyed too, not leaked: a surviving one would still share
    // `owned` and keep the count above 1.
    EXPECT_FALSE(reactor->post(makeStaticReadCallback([owned] {})));
    EXPECT_FALSE(reactor->execute(makeStaticReadCallback([owned] {})));
    EXPECT_EQ(owned.use_count(), 1);
}

TEST_F(ReactorTest, TheLastReferenceMayGoOnTheReactorsOwnThread) {
    std::promise<void> gone;
    struct Witness {
        explicit Witness(std::promise<void>& gone) : gone(gone) {}
        ~Witness() { gone.set_value(); }
        std::promise<void>& gone;
    };
    // Deleted with the reactor, whenever that is: it waits far longer than the test.
    auto witness = std::make_unique<Witness>(gone);
    reactor->postMS(makeStaticReadCallback([witness = std::move(witness)] {}), 1'000'000);
    // Copies the pointer into the callback, because the member is set to null on the next line,
    // perhaps before the callback runs. From there on the test must not touch the reactor.
    post([reactor = reactor] { reactor->release(); });
    reactor = nullptr;
    EXPECT_EQ(gone.get_future().wait_for(10s), std::future_status::ready);
}

// ---- Objects that end on their reactor

struct Bound : ReactorBinded {
    explicit Bound(std::vector<std::string>& log) : log(log) {}
    ~Bound() override { log.push_back("gone"); }
    // Ends the object with `delete`, so a `Bound` must come from `new`, and its log must outlive
    // it.
    void release() override { delete this; }
    void note(const std::string& what) { log.push_back(what); }
    std::vector<std::string>& log;
};

TEST_F(ReactorTest, AReleasedObjectHearsWhatWasQueuedBeforeAndNothingAfterwards) {
    std::vector<std::string> log;
    auto* object = new Bound(log);
    std::promise<void> go;
    post([&] { go.get_future().wait(); });
    // The thread is held, so both releases are queued ahead of the note, and yet the note is to be
    // heard first. The second release must not delete again: "gone" is expected once.
    object->releaseAfterQueued(reactor);
    object->releaseAfterQueued(reactor);  // harmless
    std::string text = "queued after the release, and still heard";
    reactor->post(makeReadCallback(&Bound::note, object, text));
    // Emptied while the call is still queued, so the expected log holds only if the callback
    // carries its own copy of the text.
    text.clear();
    go.set_value();
    reactor->flush();
    EXPECT_EQ(log, (std::vector<std::string>{"queued after the release, and still heard", "gone"}));

    // Released at once: its queued calls are dropped.
    log.clear();
    object = new Bound(log);
    execute([&] {
        reactor->post(makeReadCallback(&Bound::note, object, "dropped"));
        // Even on the reactor's own thread the object does not end inside this call, which is why
        // the next line may still name it. Calls queued on either side of the release are dropped.
        object->releaseOnReactor(reactor);
        reactor->post(makeReadCallback(&Bound::note, object, "dropped as well"));
        EXPECT_TRUE(log.empty());  // never from inside the call
    });
    reactor->flush();
    EXPECT_EQ(log, (std::vector<std::string>{"gone"}));
}

// ---- Timers and sockets

struct Alarm : DeadlineTimerHandler {
    // Must be set before a timer fires, since calling an empty `std::function` throws.
    std::function<void(unsigned short, void*)> then;
    void onTimer(unsigned short id, void* data) override { then(id, data); }
};

TEST_F(ReactorTest, TimersFireOnceInTimeAndCanBeArmedAgainFromTheirHandler) {
    Alarm alarm;
    auto* timer = new DeadlineTimer(reactor);
    std::promise<void> done;
    std::vector<std::uint64_t> at;
    // Runs three times: the first expiry comes 50 ms after arming, the second after a delay of 0,
    // the third after 60 ms. At the third it arms nothing more and wakes the test.
    alarm.then = [&](unsigned short id, void* data) {
        EXPECT_EQ(id, 7);
        EXPECT_EQ(data, &done);
        at.push_back(Clock::monoMs());
        if (at.size() == 3) return done.set_value();
        timer->expires_from_now(at.size() == 1 ? 0 : 60);  // 0: the very next turn
        timer->async_wait(&alarm, id, data);
    };
    const auto start = Clock::monoMs();
    execute([&] {
        timer->expires_from_now(50);
        timer->async_wait(&alarm, 7, &done);
    });
    ASSERT_EQ(done.get_future().wait_for(10s), std::future_status::ready);
    // A timer may be late on a busy machine but never early, so the lower bounds are exact while
    // the one upper bound is a generous second.
    EXPECT_GE(at[0], start + 50);
    EXPECT_LT(at[1], at[0] + 1000);
    EXPECT_GE(at[2], at[1] + 60);

    execute([&] {
        timer->expires_from_now(20);
        timer->async_wait(&alarm, 7, nullptr);
        // Cancelled in the same turn that armed it. The sleep below outlasts the 20 ms, so a timer
        // that still fired would make a fourth entry.
        timer->cancel();
    });
    delete timer;
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(at.size(), 3u);
}

TEST_F(ReactorTest, PostMSKeepsToItsDelay) {
    std::promise<std::uint64_t> at;
    const auto start = Clock::monoMs();
    reactor->postMS(makeStaticReadCallback([&] { at.set_value(Clock::monoMs()); }), 60);
    // A negative delay counts as none: this one is posted second but has to run before the 60 ms
    // one, whose future the test waits for.
    reactor->postMS(makeStaticReadCallback([&] { ran.push_back(1); }), -5);
    EXPECT_GE(at.get_future().get(), start + 60);
    EXPECT_EQ(ran, (std::vector{1}));
}

struct Echo : ReactorEventHandler {
    explicit Echo(int fd) : fd(fd) {}
    void buildFdSet(FdSet& fds) override { fds.setRead(fd); }
    void process(FdSet& fds) override {
        char byte;
        // Takes one byte a turn; what is left keeps the descriptor readable for the next. The `!`
        // is there because a bare cast to void does not quiet the warning about an unused result.
        if (fds.canRead(fd) && ::read(fd, &byte, 1) == 1) (void)!::write(fd, &byte, 1);
    }
    std::uint32_t timeTillNext() override { return kNoLimit; }
    const char* name() const override { return "Echo"; }
    int fd;
};

TEST_F(ReactorTest, ServesSocketsWhileCallbacksKeepComingAndOthersAreBroken) {
    int fds[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, fds), 0);
    const int high = ::fcntl(fds[0], F_DUPFD, 1500);  // beyond what a select set holds
    if (high < 0) GTEST_SKIP() << "no descriptor above 1024 allowed here";
    // `closed` watches a number that is not expected to be open, as a broken handler would; `echo`
    // must be served regardless.
    Echo echo(high), closed(high + 1);
    std::atomic<bool> stop{false};
    // Posts itself again each time, so the queue hardly ever runs dry until `stop` is set.
    std::function<void()> again = [&] {
        if (!stop) post(again);
    };
    execute([&] {
        reactor->registerEventHandler(&closed);
        reactor->registerEventHandler(&echo);
    });
    post(again);
    char byte = 'x';
    ASSERT_EQ(::write(fds[1], &byte, 1), 1);
    // Blocks until the byte has come back through `high`, which is a duplicate of `fds[0]`.
    // Callbacks that starved the sockets would hang the test here.
    ASSERT_EQ(::read(fds[1], &byte, 1), 1);
    stop = true;
    execute([&] {
        reactor->unregisterEventHandler(&closed);
        reactor->unregisterEventHandler(&echo);
    });
    reactor->flush();  // a last callback may have been posted before `stop` was seen
    for (int fd : {fds[0], fds[1], high}) ::close(fd);
}

/// Reads datagrams, and may end itself and others while it does.
struct Receiver : ReactorSocket {
    explicit Receiver(std::function<void(char)> then) : then(std::move(then)) {
        // Not blocking, so that the loop in `onReadable` stops at an empty socket instead of
        // holding up the reactor.
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0, fds), 0);
    }
    ~Receiver() {
        for (int fd : fds) ::close(fd);
    }
    void send(char byte) { EXPECT_EQ(::write(fds[1], &byte, 1), 1); }
    void onReadable() override {
        char byte;
        for (int i = 0; i < 16 && ::read(fds[0], &byte, 1) == 1; ++i) then(byte);
    }
    std::function<void(char)> then;
    int fds[2];
};

TEST_F(ReactorTest, SocketsAndTimersMayEndInsideTheirOwnCalls) {
    constexpr int kSockets = 50, kRounds = 40;
    std::vector<std::unique_ptr<Receiver>> sockets(kSockets);
    std::vector<std::unique_ptr<DeadlineTimer>> timers(kSockets);
    int heard = 0, rung = 0;
    Alarm alarm;
    alarm.then = [&](unsigned short id, void*) {
        ++rung;
        // Destroys the timer from within its own expiry; the id is its index.
        timers[id].reset();
    };
    // A socket may be ended by its neighbour and again by its own posted call, so the second finds
    // null and returns. It is unwatched before the destructor closes the descriptor, whose number
    // could then be given out anew.
    const auto end = [&](std::size_t i) {
        if (!sockets[i]) return;
        reactor->unwatch(sockets[i]->fds[0]);
        sockets[i].reset();
    };
    std::atomic<bool> stop{false};
    std::thread poster([&] {
        while (!stop) reactor->execute(new ReadCallbackNoOp);
    });
    for (int round = 0; round < kRounds; ++round) {
        execute([&] {
            // Everything is set up in one call on the reactor's thread, so no handler runs before
            // all 50 are in place.
            for (std::size_t i = 0; i < kSockets; ++i) {
                // Each ends its neighbour, which has something to read too, and itself.
                sockets[i] = std::make_unique<Receiver>([&, i](char) {
                    ++heard;
                    end((i + 1) % kSockets);
                    // Posted rather than done here, since `onReadable` is still looping over this
                    // object and running this very function.
                    post([&, i] { end(i); });
                });
                ASSERT_TRUE(reactor->watch(sockets[i]->fds[0], sockets[i].get()));
                sockets[i]->send('x');
                timers[i] = std::make_unique<DeadlineTimer>(reactor);
                timers[i]->async_wait(&alarm, static_cast<unsigned short>(i), nullptr);
            }
        });
        const auto isOver = [](const auto& all) {
            return std::none_of(all.begin(), all.end(), [](const auto& one) { return !!one; });
        };
        // Looks at the vectors on the thread that changes them, again and again until the round
        // has ended everything.
        for (bool over = false; !over;) execute([&] { over = isOver(sockets) && isOver(timers); });
    }
    stop = true;
    poster.join();
    EXPECT_EQ(rung, kSockets * kRounds);
    // A socket ended before its turn is never heard. One call ends at most two, itself and its
    // neighbour, so 50 sockets need at least 25 calls a round, or 1,000 of the 2,000 in all.
    EXPECT_GE(heard, kSockets * kRounds / 2);
}

TEST_F(ReactorTest, ThrottledInvokerRunsAtMostOncePerInterval) {
    using Orvane::Utils::ThrottledInvoker;
    auto* invoker = new ThrottledInvoker(reactor, 80);
    std::vector<std::pair<char, std::uint64_t>> calls;
    std::promise<void> second;
    const auto note = [&](char name) {
        return [&, name] {
            calls.emplace_back(name, Clock::monoMs());
            if (calls.size() == 2) second.set_value();
        };
    };
    EXPECT_TRUE(invoker->invoke(note('a')));
    // Makes sure that 'a' has run, so that 'b' has to wait out the interval.
    reactor->flush();
    EXPECT_TRUE(invoker->invoke(note('b')));
    EXPECT_FALSE(invoker->invoke(note('c')));
    // While 'b' is pending, 'c' is turned away by default, whereas 'd' takes the place of 'b'. So
    // 'd' is the second call, at least 80 ms after 'a'.
    EXPECT_TRUE(invoker->invoke(note('d'), ThrottledInvoker::WhilePending::Replace));
    ASSERT_EQ(second.get_future().wait_for(10s), std::future_status::ready);
    EXPECT_EQ(calls[0].first, 'a');
    EXPECT_EQ(calls[1].first, 'd');
    EXPECT_GE(calls[1].second, calls[0].second + 80);
    invoker->releaseOnReactor(reactor);
}

}  // namespace
}  // namespace resip
