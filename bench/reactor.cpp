// Handing work to a thread: the reactor beside one thread that runs a Boost.Asio context.

#include <benchmark/benchmark.h>

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <future>

#include "reactor/Reactor.h"

namespace {

constexpr int kPosts = 100'000;

struct ReactorTarget {
    ReactorTarget() {
        reactor->addRef();
        reactor->start();
    }
    ~ReactorTarget() { reactor->release(); }
    template <typename Work>
    void post(Work work) {
        reactor->post(resip::makeStaticReadCallback(work));
    }
    resip::Reactor* reactor = new resip::Reactor("bench");
};

struct AsioTarget {
    ~AsioTarget() {
        // As long as the guard holds, run() does not return and join() would wait forever.
        guard.reset();
        thread.join();
    }
    template <typename Work>
    void post(Work work) {
        boost::asio::post(context, work);
    }
    boost::asio::io_context context;
    boost::asio::executor_work_guard<boost::asio::io_context::executor_type> guard{
        context.get_executor()};
    // Declared last, so that the context and its guard exist before run() starts; without the
    // guard it could return at once for want of work.
    std::thread thread{[this] { context.run(); }};
};

/// `range(0)` threads post together; one round ends when all has run.
template <typename Target>
void post(benchmark::State& state) {
    const auto threads = static_cast<int>(state.range(0));
    Target target;
    for (auto _ : state) {
        // Counts what is posted after the division: 8 threads post 12,500 each, 100,000 together.
        std::atomic<int> left{kPosts / threads * threads};
        std::promise<void> done;
        std::vector<std::thread> posters;
        for (int t = 0; t < threads; ++t) {
            posters.emplace_back([&] {
                for (int i = 0; i < kPosts / threads; ++i) {
                    target.post([&] {
                        if (--left == 0) done.set_value();
                    });
                }
            });
        }
        for (auto& poster : posters) poster.join();
        done.get_future().wait();
    }
    state.SetItemsProcessed(state.iterations() * kPosts);
}

BENCHMARK(post<ReactorTarget>)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(post<AsioTarget>)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
