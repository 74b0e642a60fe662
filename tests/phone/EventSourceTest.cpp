/*
 * Checks how events travel from a worker reactor to their listeners in EventSource2, EventSource,
 * AppHandlers and EventPump. Firing calls the observers at once and puts callbacks for matching
 * app handlers into a queue; process then runs that queue on the thread that calls it. The tests
 * therefore fire on the worker, look at the observers, call process and then look at the handlers.
 * Much of the rest concerns removal: what becomes of callbacks still queued or just running when
 * their handler goes, since it may be deleted right afterwards.
 */
#include "phone/events/EventSource.h"

#include <gtest/gtest.h>

#include "phone/events/AppHandlers.h"
#include "phone/events/EventPump.h"

namespace Orvane {
namespace {

struct Event {
    int number;
    friend std::ostream& operator<<(std::ostream& out, const Event& e) { return out << e.number; }
};

struct Handler {
    virtual ~Handler() = default;
    virtual int onEvent(unsigned handle, const Event& event) = 0;
};
// An event fired through a member of this interface is not heard by a plain Handler.
struct HandlerInternal : Handler {
    virtual int onInternal(unsigned handle, const Event& event) = 0;
};

/// Writes down what it hears, and does something when it hears it.
template <typename Base>
struct Recorder : Base {
    int onEvent(unsigned handle, const Event& event) override {
        heard.emplace_back(handle, event.number);
        if (then) then();
        return 0;
    }
    std::vector<std::pair<unsigned, int>> heard;
    std::function<void()> then;
};
struct InternalRecorder : Recorder<HandlerInternal> {
    int onInternal(unsigned handle, const Event& event) override { return onEvent(handle, event); }
};
using App = Recorder<Handler>;
/// Modules listen through more than one interface.
struct OtherHandler {
    virtual ~OtherHandler() = default;
};
struct TwoHandlers : EventSyncHandler<Handler>, EventSyncHandler<OtherHandler> {};
using Observer = Recorder<TwoHandlers>;
using Heard = std::vector<std::pair<unsigned, int>>;

struct FakePhone : EventSourcePhone {
    explicit FakePhone(resip::Reactor* worker) : reactor(worker) {}
    resip::Reactor* getSdkReactor() override { return reactor; }
    void onCallbackQueued() override { ++queued; }
    resip::Reactor* reactor;
    std::atomic<int> queued{0};
};

class EventSourceTest : public testing::Test {
protected:
    using Source = EventSource2<EventHandler<Handler, unsigned, std::string>>;

    EventSourceTest() {
        worker->addRef();
        worker->start();
        source = std::make_unique<Source>(worker, std::make_shared<CallbackFifoHolder2>(&phone),
                                          true, LogSubsystem::PHONE);
    }
    ~EventSourceTest() override {
        // The source was given the worker as a plain pointer, so it has to go before the reference
        // to the worker is given up.
        source.reset();
        worker->release();
    }
    // Returns after the work is done. Callers depend on that: they capture their locals and
    // parameters by reference and look at the outcome in the next line.
    void onWorker(std::function<void()> work) {
        worker->execute(resip::makeStaticReadCallback(std::move(work)));
    }
    void fire(unsigned handle, int number, const std::string& filter = "") {
        onWorker([&] {
            // The first handle selects the registrations, the second is the argument that onEvent
            // receives.
            source->fireEvent(filter, "onEvent", &Handler::onEvent, handle, handle, Event{number});
        });
    }

    resip::Reactor* worker = new resip::Reactor("events");
    FakePhone phone{worker};
    std::unique_ptr<Source> source;
};

TEST_F(EventSourceTest, EachRegistrationHearsItsEventsOnce) {
    App all, one, filtered;
    Observer observer;
    onWorker([&] {
        source->addAppHandler(&all);
        source->addAppHandler(&all, 1);
        source->addAppHandler(&one, 1);
        source->addAppHandler(&filtered, 1, "dialog");
        // Must add nothing to the count below: the first event is queued for all and one, the
        // second for all, the third for all, one and filtered, which makes 2 + 1 + 3 = 6. The
        // double registration of all counts once.
        source->addAppHandler(reinterpret_cast<Handler*>(std::uintptr_t{0xDEADBEFF}), 1);
    });
    source->addSdkObserver(&observer);
    fire(1, 10);
    fire(2, 20);
    fire(1, 30, "dialog");
    EXPECT_EQ(observer.heard, (Heard{{1, 10}, {2, 20}, {1, 30}}));
    EXPECT_TRUE(all.heard.empty());
    EXPECT_EQ(phone.queued, 6);

    EXPECT_EQ(source->process(-1), 0);
    EXPECT_EQ(all.heard, (Heard{{1, 10}, {2, 20}, {1, 30}}));
    EXPECT_EQ(one.heard, (Heard{{1, 10}, {1, 30}}));
    EXPECT_EQ(filtered.heard, (Heard{{1, 30}}));
}

TEST_F(EventSourceTest, InternalEventsReachOnlyThoseWhoImplementThem) {
    App plain;
    InternalRecorder internal;
    onWorker([&] {
        source->addAppHandler(&plain);
        source->addAppHandler(&internal);
        source->fireEvent(std::string(), "onInternal", &HandlerInternal::onInternal, 1u, 1u,
                          Event{5});
        // Queued through another interface of the same object, and gone all the same.
        source->retire(source->removeAppHandler(&internal));
    });
    source->process(-1);
    EXPECT_TRUE(plain.heard.empty());
    EXPECT_TRUE(internal.heard.empty());
}

// Marks the observers of OldSource that fireEvent calls directly instead of through the queue.
struct SyncMark {
    virtual ~SyncMark() = default;
};
struct MarkedRecorder : Recorder<Handler>, SyncMark {};
struct OldSource : EventSource<unsigned, Handler, SyncMark> {
    using EventSource::EventSource;
    using EventSource::fireEvent;
};

TEST_F(EventSourceTest, ARemovedHandlerCanBeDeletedWhoeverIsInsideIt) {
    EventSource2<EventHandler<Handler>> plain(&phone, false, LogSubsystem::PHONE);
    AppHandlers<Handler> handlers(plain, plain);
    OldSource old(worker);
    const auto fire = [&] {
        onWorker([&] {
            plain.fireEvent({}, "onEvent", &Handler::onEvent, 7u, 7u, Event{1});
            old.fireEvent("onEvent", &Handler::onEvent, 7u, 7u, Event{1});
        });
    };
    std::atomic<bool> stop{false};
    std::thread pump([&] {
        while (!stop) {
            plain.process(1);
            old.process(-1);
        }
    });
    for (int i = 0; i < 300; ++i) {
        struct Slow : App {
            int onEvent(unsigned, const Event&) override {
                isInside = true;
                std::this_thread::sleep_for(std::chrono::microseconds(200));
                isInside = false;
                return 0;
            }
            std::atomic<bool> isInside{false};
        };
        auto handler = std::make_unique<Slow>();
        handlers.set(7, handler.get());
        old.setHandler(7, handler.get());
        for (int event = 0; event < 3; ++event) fire();
        // Both ways of removal have to wait for a running call. The cast gives the two arms of the
        // conditional the same type, void.
        i % 2 ? static_cast<void>(handlers.set(7, nullptr)) : handlers.remove(7);
        old.setHandler(7, nullptr);
        // The handler is deleted at the end of this round, so a call still inside it would use
        // freed memory.
        ASSERT_FALSE(handler->isInside);
    }
    stop = true;
    pump.join();

    // From inside the handler nobody waits for it.
    App app;
    // The pump thread has been joined, so process below calls this on the test's own thread; a
    // removal that waited for the running call would wait for itself.
    app.then = [&] { handlers.remove(7); };
    handlers.set(7, &app);
    fire();
    plain.process(-1);
    EXPECT_EQ(app.heard.size(), 1u);
}

TEST_F(EventSourceTest, RemovalDropsWhatIsQueuedOnlyWhenNothingIsLeftOfTheHandler) {
    App leaving, staying;
    onWorker([&] {
        source->addAppHandler(&leaving, 1);
        source->addAppHandler(&staying, 1);
        source->addAppHandler(&staying, 2);
    });
    // Queued for both before either is removed. staying keeps its registration for handle 2, so
    // its queued event survives the removal for handle 1.
    fire(1, 10);
    onWorker([&] {
        source->retire(source->removeAppHandler(&leaving, 1));
        source->retire(source->removeAppHandler(&staying, 1));
    });
    source->process(-1);
    EXPECT_TRUE(leaving.heard.empty());
    EXPECT_EQ(staying.heard, (Heard{{1, 10}}));
}

TEST_F(EventSourceTest, AnObserverMayRemoveAndDeleteAnotherDuringTheEvent) {
    auto victims = std::make_unique<std::array<Observer, 2>>();
    auto shared = std::make_shared<Observer>();
    // Whichever of the two is called first removes the other.
    for (auto& victim : *victims) {
        victim.then = [&, self = &victim] {
            for (auto& other : *victims) {
                if (&other != self) source->removeSdkObserver(&other);
            }
        };
        source->addSdkObserver(&victim);
    }
    source->addSharedSdkObserver(shared);
    fire(1, 10);
    EXPECT_EQ((*victims)[0].heard.size() + (*victims)[1].heard.size(), 1u);
    EXPECT_EQ(shared->heard.size(), 1u);
    for (auto& victim : *victims) source->removeSdkObserver(&victim);
    victims.reset();
    // The shared observer is let go without being removed, and the next event must not reach freed
    // memory.
    shared.reset();
    fire(1, 20);
}

TEST_F(EventSourceTest, TheEndOfTheSourceLetsWaitingReadersGo) {
    std::atomic<int> result{1};
    std::thread reader([&] { result = source->process(0); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    source->interruptProcess();
    reader.join();
    EXPECT_EQ(result, 0);
    // With no reader waiting, the interruption is remembered, and the next process(0) returns at
    // once.
    source->interruptProcess();  // for a thread that is just about to wait
    EXPECT_EQ(source->process(0), 0);

    // Held separately, because the source is destroyed while the reader still waits in this queue.
    // That end gives -1, an interruption 0.
    const auto queue = source->callbackFifo();
    reader = std::thread([&] { result = CallbackFifoHolder::process(queue, 0); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    source.reset();
    reader.join();
    EXPECT_EQ(result, -1);
}

TEST_F(EventSourceTest, WhoTellsWithoutEndKeepsNobodyFromTheOthers) {
    const auto pump = std::make_shared<EventPump>();
    const auto busy = std::make_shared<CallbackFifoHolder2>(&phone);
    const auto calm = std::make_shared<CallbackFifoHolder2>(&phone);
    pump->add(busy);
    pump->add(calm);
    int told = 0, toldBefore = 0;
    const std::function<void()> tell = [&] {
        // Queues itself again, with a limit so that a failing run ends as well. One pass runs what
        // was queued when it began: two calls from busy, then the one from calm, which sees told
        // at 2. The two calls queued meanwhile run in the next pass and make 4.
        if (++told < 10'000) busy->post(resip::makeStaticReadCallback(tell));
    };
    busy->post(resip::makeStaticReadCallback(tell));
    busy->post(resip::makeStaticReadCallback(tell));
    calm->post(resip::makeStaticReadCallback([&] { toldBefore = told; }));
    EXPECT_EQ(EventPump::process(pump, -1), 0);
    EXPECT_EQ(toldBefore, 2);
    EXPECT_EQ(CallbackFifoHolder::process(busy, -1), 0);
    EXPECT_EQ(told, 4);
}

TEST_F(EventSourceTest, OneHandlerPerHandle) {
    OldSource old(worker);
    App first, second;
    MarkedRecorder observer;
    const auto fireOld = [&](int number) {
        onWorker([&] { old.fireEvent("onEvent", &Handler::onEvent, 1u, 1u, Event{number}); });
    };
    // Static, so that the hook can reach it without a capture. It ends at 2: the events 5 and 10
    // were queued for a handler, while 20 found none, and the direct call to the observer does not
    // count.
    static int hooked = 0;
    old.setCallbackHook([](void*) { ++hooked; }, nullptr);
    old.setHandler(1, &first);
    fireOld(5);
    old.setHandler(1, &second);  // the first has heard everything, and may go
    EXPECT_EQ(first.heard, (Heard{{1, 5}}));
    old.addObserver(1, &observer);
    fireOld(10);
    EXPECT_EQ(observer.heard, (Heard{{1, 10}}));
    EXPECT_TRUE(second.heard.empty());
    old.setHandler(1, nullptr);  // runs what was queued
    fireOld(20);
    old.process(-1);
    EXPECT_EQ(first.heard.size(), 1u);
    EXPECT_EQ(second.heard, (Heard{{1, 10}}));
    EXPECT_EQ(hooked, 2);
    old.removeObserver(1, &observer);

    // On the worker what waits is dropped, but not for other objects of the same handler.
    old.setHandler(1, &first);
    old.setHandler(2, &first);
    first.heard.clear();
    // Removing handle 2 leaves first registered for handle 1, so its queued 30 is heard. In the
    // second round nothing is left of it, and the queued 30 is dropped.
    for (const unsigned gone : {2u, 1u}) {
        fireOld(30);
        onWorker([&] { old.setHandler(gone, nullptr); });
        old.process(-1);
    }
    EXPECT_EQ(first.heard, (Heard{{1, 30}}));
}

}  // namespace
}  // namespace Orvane
