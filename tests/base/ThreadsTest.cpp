/*
 * Checks the pieces that threads are built from: a queue, a set of descriptors to wait on, a way
 * to end that wait, a thread class and the raising of priorities. The two kinds of wait count
 * differently: for Fifo::getNext, 0 means without limit and -1 not at all, while for FdSet::wait
 * it is the reverse. Tests that change a thread's priority or filter its system calls do so in a
 * thread of their own, which takes the change with it when it ends.
 */
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "base/Clock.h"
#include "base/Fifo.h"
#include "base/SelectInterruptor.h"
#include "base/ThreadIf.h"
#include "base/ThreadPriority.h"

namespace {

using resip::FdSet;
using resip::Fifo;
using resip::SelectInterruptor;
using resip::ThreadIf;
using resip::Clock::monoMs;

TEST(Fifo, WaitsAsLongAsItIsAskedTo) {
    Fifo<int> fifo;
    EXPECT_EQ(fifo.getNext(-1), nullptr);
    const auto start = monoMs();
    EXPECT_EQ(fifo.getNext(30), nullptr);
    EXPECT_GE(monoMs(), start + 30);

    std::atomic<bool> returned{false};
    // Calls again and again, since a single interruption could come before getNext has begun to
    // wait.
    std::thread other([&] {
        while (!returned) fifo.interruptWaiters();
    });
    EXPECT_EQ(fifo.getNext(0), nullptr);
    returned = true;
    other.join();

    // A null pointer is an entry like others and ends the wait.
    fifo.add(nullptr);
    EXPECT_EQ(fifo.getNext(0), nullptr);
    fifo.add(new int(2));
    // What was added before closing is still handed out, and after that getNext no longer waits.
    fifo.close();
    EXPECT_EQ(*fifo.getNext(0), 2);
    EXPECT_EQ(fifo.getNext(0), nullptr);
}

TEST(Fifo, HandsOnEverythingOnceAndInOrder) {
    struct Entry {
        int writer;
        int number;
    };
    constexpr int kWriters = 3;
    constexpr int kEntries = 20'000;
    Fifo<Entry> fifo;
    std::vector<std::thread> writers;
    for (int writer = 0; writer < kWriters; ++writer) {
        writers.emplace_back([&, writer] {
            for (int i = 0; i < kEntries; ++i) fifo.add(new Entry{writer, i});
        });
    }
    // Holds the number expected next from each writer. Entries of different writers may mix, but
    // those of one writer must arrive as 0, 1, 2 and so on.
    std::array<int, kWriters> next{};
    for (int i = 0; i < kWriters * kEntries; ++i) {
        const auto entry = fifo.getNext(0);
        ASSERT_EQ(entry->number, next[static_cast<std::size_t>(entry->writer)]++);
    }
    for (auto& writer : writers) writer.join();
}

TEST(Fifo, RemovesWhatMatchesAndKeepsTheRestInOrder) {
    Fifo<std::shared_ptr<int>> fifo;
    const auto counted = std::make_shared<int>();
    for (int i = 0; i < 4; ++i) fifo.add(new std::shared_ptr<int>(i % 2 ? counted : nullptr));
    fifo.add(nullptr);
    fifo.removeIf([](const auto& entry) { return entry != nullptr; });
    // The two removed entries held a share each, so a count of 1 shows that they were deleted.
    EXPECT_EQ(counted.use_count(), 1);
    // Two entries with an empty shared_ptr remain, and the null pointer, which has no value to
    // show to the predicate.
    EXPECT_EQ(fifo.size(), 3u);
    EXPECT_NE(fifo.getNext(-1), nullptr);
    EXPECT_NE(fifo.getNext(-1), nullptr);
    EXPECT_EQ(fifo.getNext(-1), nullptr);
    EXPECT_TRUE(fifo.empty());
}

TEST(FdSet, AnswersForEachDescriptor) {
    int fds[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, fds), 0);
    // Gives a number that was a descriptor a moment ago and is none now.
    const int closed = ::dup(fds[0]);
    ::close(closed);

    FdSet set;
    // A negative descriptor is ignored and does not make the wait fail.
    set.setRead(-1);
    set.setRead(fds[0]);
    set.setRead(fds[0]);
    EXPECT_EQ(set.wait(0), 0);
    set.setWrite(fds[0]);
    set.setRead(fds[1]);
    EXPECT_EQ(set.wait(0), 1);
    EXPECT_TRUE(set.canWrite(fds[0]));
    EXPECT_FALSE(set.canRead(fds[0]) || set.canRead(fds[1]) || set.canWrite(fds[1]));

    set.setRead(closed);
    // Returns at once in spite of -1, as the closed descriptor counts as an error. The answers for
    // the others are filled in all the same.
    EXPECT_EQ(set.wait(-1), -1);
    EXPECT_EQ(errno, EBADF);
    EXPECT_TRUE(set.hasError(closed) && set.canWrite(fds[0]));

    set.clear();
    EXPECT_FALSE(set.hasError(closed) || set.canWrite(fds[0]));
    set.setRead(fds[0]);
    ::close(fds[1]);
    // The result of 1 also shows that clear() forgot the closed descriptor, which would have made
    // this -1.
    EXPECT_EQ(set.wait(-1), 1);
    EXPECT_TRUE(set.canRead(fds[0])) << "the end of the connection is there to read";
    ::close(fds[0]);
}

TEST(SelectInterruptor, EndsOneWaitHoweverOftenItIsCalled) {
    SelectInterruptor interruptor;
    FdSet set;
    interruptor.buildFdSet(set);
    std::thread other([&] {
        for (int i = 0; i < 100; ++i) interruptor.interrupt();
    });
    EXPECT_EQ(set.wait(-1), 1);
    // Joined before process(), so that no late call can make the set ready again.
    other.join();
    interruptor.process(set);
    EXPECT_EQ(set.wait(0), 0);
}

TEST(ThreadIf, SleepsUntilShutdownAndMayDeleteItself) {
    struct Worker : ThreadIf {
        explicit Worker(std::atomic<int>& ended, bool deletesItself)
            : ended(ended), deletesItself(deletesItself) {}
        void thread() override {
            // A worker that deletes itself leaves after the first wait, the other kind stays until
            // shutdown().
            while (!waitForShutdown(1) && !deletesItself) {
            }
            // Members are gone after the delete, so the reference to the counter is fetched before
            // it.
            auto& counter = ended;
            if (deletesItself) delete this;
            ++counter;
        }
        std::atomic<int>& ended;
        const bool deletesItself;
    };
    std::atomic<int> ended{0};
    Worker worker(ended, false);
    worker.run();
    EXPECT_FALSE(worker.waitForShutdown(5));
    worker.shutdown();
    worker.join();
    EXPECT_EQ(ended, 1);

    // Nobody can join these, so the counter tells when they are done: 50 of them and the first
    // worker make 51. The wait also keeps the counter alive while they use it.
    for (int i = 0; i < 50; ++i) (new Worker(ended, true))->run();
    while (ended < 51) std::this_thread::yield();
}

TEST(ThreadPriority, IsNeverLowered) {
    std::thread([] {
        const sched_param high{20};
        // Round robin at 20 is set first, and the call below must not replace it with something
        // lower.
        if (::sched_setscheduler(0, SCHED_RR, &high) != 0) GTEST_SKIP() << "needs a right to it";
        resip::putThisThreadInRealTime();
        sched_param now{};
        ::sched_getparam(0, &now);
        EXPECT_EQ(now.sched_priority, high.sched_priority);
    }).join();
}

/// Root's services run under such filters as well.
TEST(ThreadPriority, IsNotWorthTheProcess) {
    std::thread([] {
        // The number of the system call is loaded and compared twice. A match for setpriority
        // skips one step and lands on the kill, as does a match for sched_setscheduler. Other
        // numbers skip the kill and are allowed.
        sock_filter steps[] = {
            BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_setpriority, 1, 0),
            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_sched_setscheduler, 0, 1),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
        };
        const sock_fprog filter{std::size(steps), steps};
        ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
        ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
        // If either call reached the kernel with one of the two numbers from this thread, the
        // whole test process would end here.
        resip::raiseThisThread(-5);
        resip::putThisThreadInRealTime();
    }).join();
}

}  // namespace
