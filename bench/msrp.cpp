// A file over MSRP, beside the same file over a plain TCP connection: 1 GB on this machine, then
// 100 MB to somebody far away.

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <deque>
#include <filesystem>
#include <fstream>
#include <future>
#include <mutex>
#include <thread>

#include "base/LocalFile.h"
#include "msrp/FileMover.h"

namespace {

using namespace Orvane;
using namespace Orvane::Msrp;

// Measures how long a file takes from one path to another, once by FileMover and once by plain
// reads and writes over TCP. The size alone chooses the way: kNear goes straight over the
// loopback, while kFar passes through a Distance, which delays the bytes. Both benchmarks use the
// same Folder, whose file is written before the clock starts. An iteration of either ends only
// when sender and receiver are done.
constexpr std::int64_t kNear = 1'000'000'000, kFar = 100'000'000;

/// A file to send and a place for it, in the system's folder for such.
struct Folder {
    // Writes whole blocks of a million bytes, so the size should be a multiple of that:
    // 100'000'000 gives 100 blocks, but 1'500'000 would give two.
    explicit Folder(std::int64_t size) {
        std::filesystem::create_directories(path);
        std::ofstream out(from, std::ios::binary);
        const std::string block(1'000'000, 'x');
        for (; size > 0; size -= 1'000'000) out << block;
    }
    ~Folder() { std::filesystem::remove_all(path); }

    // The process ID keeps two runs at the same time out of each other's files. Declared before
    // from and to, which are built from it.
    const std::filesystem::path path =
        std::filesystem::temp_directory_path() / ("orvane-bench-" + std::to_string(::getpid()));
    const std::filesystem::path from = path / "from", to = path / "to";
};

// The caller owns the descriptor and has to close it.
int connectTo(int port) {
    const int fd = ::socket(AF_INET, SOCK_STREAM, 0);
    const resip::Tuple address("127.0.0.1", port);
    if (::connect(fd, &address.getSockaddr(), address.length()) != 0)
        throw std::runtime_error("TCP");
    return fd;
}

/// Passes one connection on, holding every byte for 25 ms each way, and at most 4 MiB at a time.
class Distance {
public:
    // The listener is open before the thread starts, so port() can be used at once. The thread
    // serves a single connection: it waits for it without limit, connects on to the real port and
    // runs one pass() for each direction. Both must have ended before the sockets are closed.
    explicit Distance(int to) {
        mThreads.emplace_back([this, to] {
            pollfd waiting{mListener.fd, POLLIN, 0};
            ::poll(&waiting, 1, -1);
            const int near = ::accept(mListener.fd, nullptr, nullptr);
            const int far = connectTo(to);
            std::thread back([&] { pass(far, near); });
            pass(near, far);
            back.join();
            ::close(near);
            ::close(far);
        });
    }
    // Waits until the connection has ended both ways, so whoever uses it must close their sockets
    // first.
    ~Distance() {
        for (std::thread& thread : mThreads) thread.join();
        ::close(mListener.fd);
    }
    int port() const { return mListener.port; }

private:
    using Clock = std::chrono::steady_clock;

    // The reader stamps each block with the time it is due, and this thread sends it then. With
    // two threads, reading goes on while older blocks wait, so the delay alone does not slow the
    // stream. The limit does: about 4 MiB in every 25 ms are some 170 MB/s.
    static void pass(int from, int to) {
        std::mutex mutex;
        std::condition_variable changed;
        std::deque<std::pair<Clock::time_point, std::string>> held;
        std::size_t size = 0;
        std::thread reader([&] {
            std::string bytes(256 * 1024, '\0');
            for (;;) {
                const ssize_t count = ::read(from, bytes.data(), bytes.size());
                std::unique_lock lock(mutex);
                // Looks at the size before the new block is added, so up to one block more than
                // the limit can be held.
                changed.wait(lock, [&] { return size < 4 * 1024 * 1024; });
                // End of stream and error both become an empty block, the sign for the sending
                // loop to stop.
                const auto read = static_cast<std::size_t>(std::max<ssize_t>(count, 0));
                held.emplace_back(Clock::now() + std::chrono::milliseconds(25),
                                  bytes.substr(0, read));
                size += read;
                changed.notify_all();
                if (read == 0) return;
            }
        });
        for (bool isOpen = true; isOpen;) {
            std::unique_lock lock(mutex);
            changed.wait(lock, [&] { return !held.empty(); });
            const auto [due, bytes] = std::move(held.front());
            held.pop_front();
            // Sleeping and sending happen without the lock, or the reader could not add blocks
            // meanwhile.
            lock.unlock();
            std::this_thread::sleep_until(due);
            isOpen = !bytes.empty();
            for (std::size_t done = 0; done < bytes.size();) {
                const ssize_t count =
                    ::send(to, bytes.data() + done, bytes.size() - done, MSG_NOSIGNAL);
                // Gives up this block but not the loop, which goes on emptying the queue.
                // Otherwise the reader could wait for room forever and never be joined.
                if (count < 0) break;
                done += static_cast<std::size_t>(count);
            }
            lock.lock();
            size -= bytes.size();
            changed.notify_all();
        }
        ::shutdown(to, SHUT_WR);
        reader.join();
    }

    const Listener mListener = Listener::open();
    std::vector<std::thread> mThreads;
};

/// Reads, sends, receives and writes: what cannot be spared.
void overTcp(benchmark::State& state) {
    const Folder folder(state.range(0));
    for (auto _ : state) {
        const Listener listener = Listener::open();
        std::optional<Distance> distance;
        if (state.range(0) == kFar) distance.emplace(listener.port);
        // connect() returns before anybody has called accept(), because the system completes the
        // connection in the listener's queue. So one thread can do both in turn.
        const int out = connectTo(distance ? distance->port() : listener.port);
        pollfd waiting{listener.fd, POLLIN, 0};
        ::poll(&waiting, 1, -1);
        const int in = ::accept(listener.fd, nullptr, nullptr);
        // Owns both descriptors. Closing the socket after the last byte is what ends the reading
        // loop on the other side.
        const auto copy = [](int from, int to) {
            std::array<char, 64 * 1024> bytes;
            for (ssize_t count; (count = ::read(from, bytes.data(), bytes.size())) > 0;) {
                for (ssize_t done = 0; done < count;) {
                    done +=
                        ::write(to, bytes.data() + done, static_cast<std::size_t>(count - done));
                }
            }
            ::close(from);
            ::close(to);
        };
        // Needs its own thread: the socket's buffers hold far less than the file, so sending
        // blocks unless somebody reads.
        std::thread sender(copy, ::open(folder.from.c_str(), O_RDONLY), out);
        copy(in, ::open(folder.to.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600));
        sender.join();
        ::close(listener.fd);
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

struct Owner final : FileMover::Handler {
    void onFileProgress(FileMover::FileId, int) override {}
    void onFileEnded(FileMover::FileId, FileMover::End end) override {
        ended.set_value(end.outcome);
    }
    // Can be set only once, so every iteration makes new owners.
    std::promise<Outcome> ended;
};

void overMsrp(benchmark::State& state) {
    const Folder folder(state.range(0));
    const auto size = static_cast<std::uint64_t>(state.range(0));
    auto* const reactor = new resip::Reactor("owner");
    reactor->addRef();
    reactor->start();
    for (auto _ : state) {
        Owner alice, bob;
        std::optional<Distance> distance;
        std::optional<FileMover> sender, receiver;
        // Both movers are made and used on the reactor's thread. The order matters: each open()
        // gives the address the other side needs, the receiver is ready before the sender
        // connects, and the Distance can start only when the receiver's port is known. The sender
        // still names the receiver's URI, even when its TCP connection leads to the Distance.
        reactor->execute(resip::makeStaticReadCallback([&] {
            sender.emplace(*reactor, alice);
            receiver.emplace(*reactor, bob);
            const Uri from = sender->open(1, "127.0.0.1"), to = receiver->open(1, "127.0.0.1");
            receiver->receive(1, folder.to, size);
            receiver->connect(1, {from}, std::nullopt);
            sender->send(1, folder.from, size);
            if (size == kFar) distance.emplace(to.port);
            sender->connect(1, {to},
                            resip::Tuple("127.0.0.1", distance ? distance->port() : to.port));
        }));
        // Waits on this thread, as the reactor's own has to stay free to move the file.
        if (alice.ended.get_future().get() != Outcome::Delivered ||
            bob.ended.get_future().get() != Outcome::Delivered) {
            state.SkipWithError("the file did not arrive");
        }
        // The movers go on the thread they worked on, before their handlers, and before the
        // Distance, whose destructor waits for the connection to close.
        reactor->execute(resip::makeStaticReadCallback([&] {
            sender.reset();
            receiver.reset();
        }));
    }
    reactor->release();
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

void measured(benchmark::internal::Benchmark* benchmark) {
    benchmark->ArgName("size")
        ->Arg(kNear)
        ->Arg(kFar)
        ->Iterations(3)
        ->MeasureProcessCPUTime()
        ->UseRealTime()
        ->Unit(benchmark::kMillisecond);
}
BENCHMARK(overTcp)->Apply(measured);
BENCHMARK(overMsrp)->Apply(measured);

}  // namespace
