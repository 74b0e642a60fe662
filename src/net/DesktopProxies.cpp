#include "DesktopProxies.h"

#include <dbus/dbus.h>
#include <proxy.h>

#include <deque>
#include <future>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/ThreadIf.h"

namespace Orvane {
namespace {

using Answer = std::optional<std::string>;
using Question = std::packaged_task<Answer()>;

constexpr std::chrono::milliseconds kLook{50};

/// For ever: another one, after its engine for scripts was unloaded, crashes the process.
pxProxyFactory* newFactory() {
    static auto& factories = *new std::vector<pxProxyFactory*>;
    return factories.emplace_back(px_proxy_factory_new());
}

/// A user's session, from log-in to log-out. A factory of libproxy hears GNOME's settings from a
/// program that ends with the session's D-Bus; who asks it afterwards waits for ever, in a busy
/// loop.
class Session {
public:
    Session() {
        if (mBus) dbus_connection_set_exit_on_disconnect(mBus, false);
    }
    ~Session() {
        if (!mBus) return;
        dbus_connection_close(mBus);
        dbus_connection_unref(mBus);
    }
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;

    bool hasEnded() const {
        if (mBus) dbus_connection_read_write(mBus, 0);
        return mBus && !dbus_connection_get_is_connected(mBus);
    }
    pxProxyFactory* factory() const { return mFactory; }

private:
    DBusConnection* const mBus = dbus_bus_get_private(DBUS_BUS_SESSION, nullptr);
    pxProxyFactory* const mFactory = newFactory();
};

Answer ask(const std::string& url) {
    static auto& session = *new std::unique_ptr<Session>;  // for ever, like the desk
    if (!session || session->hasEnded()) session = std::make_unique<Session>();
    pxProxyFactory* const factory = session->factory();
    const std::unique_ptr<char*, decltype(&px_proxy_factory_free_proxies)> proxies(
        factory ? px_proxy_factory_get_proxies(factory, url.c_str()) : nullptr,
        px_proxy_factory_free_proxies);
    if (!proxies) return std::nullopt;
    return *proxies ? *proxies : "";
}

/// Whoever asks keeps his question; one that nobody keeps is not put any more.
class Desk {
public:
    void put(const std::shared_ptr<Question>& question) {
        const std::lock_guard lock(mMutex);
        std::erase_if(mQuestions, [](const auto& one) { return one.expired(); });
        mQuestions.push_back(question);
        if (mIsServed) return;
        std::thread([this] { serve(); }).detach();
        mIsServed = true;
    }

private:
    void serve() {
        resip::nameThisThread("Orvane_Proxies");
        while (const auto question = next()) (*question)();
    }
    std::shared_ptr<Question> next() {
        const std::lock_guard lock(mMutex);
        while (!mQuestions.empty()) {
            const auto question = mQuestions.front().lock();
            mQuestions.pop_front();
            if (question) return question;
        }
        mIsServed = false;
        return nullptr;
    }

    std::mutex mMutex;
    std::deque<std::weak_ptr<Question>> mQuestions;
    bool mIsServed = false;
};

}  // namespace

std::optional<std::string> DesktopProxies::find(const std::string& url,
                                                const std::function<bool()>& givesUp) {
    static Desk& desk = *new Desk;  // for ever: its thread may still be there when the process ends
    const auto question = std::make_shared<Question>([url] { return ask(url); });
    std::future<Answer> answer = question->get_future();
    desk.put(question);
    while (answer.wait_for(kLook) != std::future_status::ready) {
        if (givesUp()) return std::nullopt;
    }
    return answer.get();
}

}  // namespace Orvane
