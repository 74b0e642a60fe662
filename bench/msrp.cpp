// A file of 1 GB over MSRP, beside the same file over a plain TCP connection.

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <thread>

#include "base/LocalFile.h"
#include "msrp/FileMover.h"

namespace {

using namespace Orvane;
using namespace Orvane::Msrp;

constexpr std::uint64_t kSize = 1'000'000'000;

/// A file to send and a place for it, in the system's folder for such.
struct Folder {
    Folder() {
        std::filesystem::create_directories(path);
        std::ofstream out(from, std::ios::binary);
        const std::string block(1'000'000, 'x');
        for (std::uint64_t written = 0; written < kSize; written += block.size()) out << block;
    }
    ~Folder() { std::filesystem::remove_all(path); }

    const std::filesystem::path path =
        std::filesystem::temp_directory_path() / ("orvane-bench-" + std::to_string(::getpid()));
    const std::filesystem::path from = path / "from", to = path / "to";
};

/// Reads, sends, receives and writes: what cannot be spared.
void overTcp(benchmark::State& state) {
    const Folder folder;
    for (auto _ : state) {
        const Listener listener = Listener::open();
        const int out = ::socket(AF_INET, SOCK_STREAM, 0);
        const resip::Tuple to("127.0.0.1", listener.port);
        if (::connect(out, &to.getSockaddr(), to.length()) != 0) return state.SkipWithError("TCP");
        const int in = ::accept(listener.fd, nullptr, nullptr);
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
        std::thread sender(copy, ::open(folder.from.c_str(), O_RDONLY), out);
        copy(in, ::open(folder.to.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600));
        sender.join();
        ::close(listener.fd);
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(kSize));
}

struct Owner final : FileMover::Handler {
    void onFileProgress(FileMover::FileId, int) override {}
    void onFileEnded(FileMover::FileId, Outcome outcome) override { ended.set_value(outcome); }
    std::promise<Outcome> ended;
};

void overMsrp(benchmark::State& state) {
    const Folder folder;
    auto* const reactor = new resip::Reactor("owner");
    reactor->addRef();
    reactor->start();
    for (auto _ : state) {
        Owner alice, bob;
        std::optional<FileMover> sender, receiver;
        reactor->execute(resip::makeStaticReadCallback([&] {
            sender.emplace(*reactor, alice);
            receiver.emplace(*reactor, bob);
            const Uri from = sender->open(1, "127.0.0.1"), to = receiver->open(1, "127.0.0.1");
            receiver->receive(1, folder.to, kSize);
            receiver->connect(1, {from}, std::nullopt);
            sender->send(1, folder.from, kSize);
            sender->connect(1, {to}, resip::Tuple("127.0.0.1", to.port));
        }));
        if (alice.ended.get_future().get() != Outcome::Delivered ||
            bob.ended.get_future().get() != Outcome::Delivered) {
            state.SkipWithError("the file did not arrive");
        }
        reactor->execute(resip::makeStaticReadCallback([&] {
            sender.reset();
            receiver.reset();
        }));
    }
    reactor->release();
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(kSize));
}

void measured(benchmark::internal::Benchmark* benchmark) {
    benchmark->Iterations(3)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK(overTcp)->Apply(measured);
BENCHMARK(overMsrp)->Apply(measured);

}  // namespace
