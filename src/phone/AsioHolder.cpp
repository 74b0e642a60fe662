#include "AsioHolder.h"

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <future>

#include "base/LogSubsystem.h"
#include "base/ThreadIf.h"

namespace Orvane {
namespace {

constexpr std::chrono::seconds kPatience{5};
constexpr std::chrono::milliseconds kUsualEnd{200};

class AsioHolderImpl final : public AsioHolder {
public:
    AsioHolderImpl() {
        // The first timer opens the context's descriptors. Later there may be none left, where
        // nobody can be told.
        boost::asio::steady_timer(mRun->context);
    }
    ~AsioHolderImpl() override {
        stop();
        // The context waits for a name that is being looked up, and a silent name server takes its
        // time: nobody shall wait with it for long.
        std::promise<void> ended;
        const auto end = ended.get_future();
        try {
            std::thread thread([run = std::move(mRun), ended = std::move(ended)]() mutable {
                run.reset();
                ended.set_value();
            });
            const bool hasEnded = end.wait_for(kUsualEnd) == std::future_status::ready;
            hasEnded ? thread.join() : thread.detach();
        } catch (const std::system_error&) {
            // No thread is left: then it has ended here.
        }
    }

    void start() override {
        std::promise<void> ended;
        mEnded = ended.get_future();
        // The thread owns its share of the context: it may outlive this object.
        mThread = std::thread([run = mRun, ended = std::move(ended)]() mutable {
            work(run->context);
            ended.set_value();
        });
    }

    void stop() override {
        if (!mThread.joinable()) return;
        mRun->guard.reset();
        mRun->context.stop();
        const bool onItself = mThread.get_id() == std::this_thread::get_id();
        if (!onItself && mEnded.wait_for(kPatience) == std::future_status::ready) {
            mThread.join();
        } else {
            mThread.detach();
        }
    }

    boost::asio::io_context& ioContext() override { return mRun->context; }

    void post(void (*function)(void*), void* context) override {
        boost::asio::post(mRun->context, [=] { function(context); });
    }

    std::shared_ptr<const std::atomic<bool>> mark() override {
        auto reached = std::make_shared<std::atomic<bool>>(false);
        boost::asio::post(mRun->context, [reached] { *reached = true; });
        return reached;
    }

private:
    struct Run {
        boost::asio::io_context context;
        boost::asio::executor_work_guard<boost::asio::io_context::executor_type> guard{
            context.get_executor()};
    };

    static void work(boost::asio::io_context& context) {
        resip::nameThisThread("Orvane_Asio");
        for (;;) {
            try {
                context.run();
                return;
            } catch (const std::exception& error) {
                LOG_AT(Crit, LogSubsystem::PHONE,
                       "an asynchronous-I/O handler threw " << error.what());
            }
        }
    }

    std::shared_ptr<Run> mRun = std::make_shared<Run>();
    std::thread mThread;
    std::future<void> mEnded;
};

}  // namespace

std::shared_ptr<AsioHolder> AsioHolder::create() {
    return std::make_shared<AsioHolderImpl>();
}

}  // namespace Orvane
