// What a received packet costs on a reactor that has many other sockets and timers.

#include "reactor/Reactor.h"

#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <unistd.h>

#include "reactor/DeadlineTimer.h"

namespace resip {
namespace {

// Times one byte on its way through a reactor and back while other sockets and timers are
// registered there. The reactor watches one end of each socket pair and echoes what arrives; the
// benchmark writes to the other end, taking the pairs in turn. Sockets and timers are set up and
// taken down in callbacks given to execute(), and the code behind each call relies on the callback
// having run.
struct Echo final : ReactorSocket {
    Echo() {
        if (::socketpair(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0, fds) != 0) std::abort();
    }
    ~Echo() {
        for (int fd : fds) ::close(fd);
    }
    void onReadable() override {
        char byte;
        while (::read(fds[0], &byte, 1) == 1) (void)!::write(fds[0], &byte, 1);
    }
    int fds[2];
};

struct Silent final : DeadlineTimerHandler {
    void onTimer(unsigned short, void*) override {}
};

void packetThereAndBack(benchmark::State& state) {
    auto* reactor = new Reactor("bench");
    reactor->addRef();
    reactor->start();
    std::vector<std::unique_ptr<Echo>> sockets(static_cast<std::size_t>(state.range(0)));
    std::vector<std::unique_ptr<DeadlineTimer>> timers(static_cast<std::size_t>(state.range(1)));
    Silent silent;
    reactor->execute(makeStaticReadCallback([&] {
        for (auto& socket : sockets) {
            socket = std::make_unique<Echo>();
            reactor->watch(socket->fds[0], socket.get());
        }
        for (auto& timer : timers) {
            timer = std::make_unique<DeadlineTimer>(reactor);
            timer->expires_from_now(3'600'000);
            timer->async_wait(&silent, 0, nullptr);
        }
    }));
    char byte = 'x';
    std::size_t next = 0;
    for (auto _ : state) {
        const int fd = sockets[next++ % sockets.size()]->fds[1];
        (void)!::write(fd, &byte, 1);
        // The socket does not block, so this spins until the echo is there, and the spinning
        // counts in the measured process time.
        while (::read(fd, &byte, 1) != 1) {
        }
    }
    reactor->execute(makeStaticReadCallback([&] {
        // Watches and timers end while the sockets and the handler `silent` still exist; both are
        // locals that go when the function returns.
        for (auto& socket : sockets) reactor->unwatch(socket->fds[0]);
        timers.clear();
    }));
    reactor->release();
}
BENCHMARK(packetThereAndBack)
    ->ArgNames({"sockets", "timers"})
    ->Args({2, 0})
    ->Args({2000, 0})
    ->Args({2, 5000})
    ->MeasureProcessCPUTime();

}  // namespace
}  // namespace resip
