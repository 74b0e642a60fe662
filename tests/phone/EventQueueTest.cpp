/*
 * Fills event queues by hand and checks their numbering, filters, waiting readers, callbacks and
 * the deletion of idle ones. An event goes from publish into the queues that take its type and
 * leaves through a reader or through the queue's callback. A reader passes the number of the last
 * event it knows and a timeout: negative does not wait, 0 waits without limit.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/NetworkChangeEventManager.h>

#include <future>
#include <semaphore>

#include "phone/events/EventQueueModule.h"

namespace Orvane {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

constexpr auto kChanged = NetworkChangeEventType_NetworkChanged;
constexpr auto kOther = NetworkChangeEventType_None;

/// Event queues that the test itself fills.
class Queues final : public EventQueueModule<NetworkChangeEventManager, NetworkChangeSnapshot> {
public:
    Queues(PhoneInterface* phone, const EventQueueLimits* limits)
        : EventQueueModule(phone, "Queues", LogSubsystem::PHONE, *limits) {}
    bool hasPendingEvents(const EventQueueId& queueId) override { return holdsEvents(queueId); }
    bool isEventQueueRegistered(const EventQueueId& queueId) override {
        return isRegistered(queueId);
    }
    // The flag converts to 0 or 1, so firsts counts the registrations made when no other queue was
    // left.
    void onQueueRegistered(bool first) override { firsts += first; }
    using EventQueueModule::publish;
    int firsts = 0;
};

class EventQueueTest : public testing::Test {
protected:
    ~EventQueueTest() override { Phone::release(phone); }

    EventQueueId add(const orv::vector<NetworkChangeEventType>& types = {}) {
        EventQueueRegistration registration;
        queues->registerEventQueue(registration, types);
        return registration.queueId;
    }
    /// The numbers of what a reader gets that does not wait.
    std::vector<EventId> read(const EventQueueId& queue, EventId last) {
        orv::vector<NetworkChangeSnapshot> snapshots;
        queues->getEvents(queue, last, snapshots, -1);
        std::vector<EventId> numbers;
        for (const auto& snapshot : snapshots) numbers.push_back(snapshot.eventId);
        return numbers;
    }

    // Members are initialized in the order of declaration: limits and phone must come before
    // queues, whose initializer uses both.
    EventQueueLimits limits{200ms, 0ms};
    Phone* phone = Phone::create();
    Queues* queues = PhoneInterface::getOrCreateModule<Queues>(phone, "Queues", &limits);
};

TEST_F(EventQueueTest, QueuesCountWhatTheyAreForAndReadersGetWhatIsNew) {
    const auto all = add(), others = add({kOther});
    EXPECT_NE(all, others);
    EXPECT_EQ(queues->firsts, 1);
    // The fourth event alone is of the other type. The unfiltered queue numbers them 1 to 4, the
    // filtered one gives that event number 1, as each queue counts for itself.
    for (int i = 0; i < 4; ++i) queues->publish({}, i < 3 ? kChanged : kOther);

    NetworkChangeSnapshot snapshot;
    // Passing 1 drops event 1 and takes out event 2, so 3 and 4 remain for the next read; after
    // that even 0 finds nothing.
    EXPECT_EQ(queues->getEvent(all, 1, snapshot, -1), 0);
    EXPECT_EQ(snapshot.eventId, 2u);
    EXPECT_THAT(read(all, 1), ElementsAre(3, 4));
    EXPECT_EQ(queues->getEvent(all, 0, snapshot, 10), kEventQueueNoEvent);
    EXPECT_FALSE(queues->hasPendingEvents(all));
    EXPECT_THAT(read(others, 0), ElementsAre(1));

    EXPECT_EQ(queues->getEvent("none", 0, snapshot, 0), kEventQueueNotFound);
    EXPECT_EQ(queues->setEventQueueCallback("none", nullptr, nullptr), kEventQueueNotFound);
    EXPECT_EQ(queues->deleteEventQueue("none"), 0);
}

TEST_F(EventQueueTest, AWaitEndsWithTheEventOrWithTheQueue) {
    const auto queue = add();
    const auto wait = [&] {
        NetworkChangeSnapshot snapshot;
        return queues->getEvent(queue, 0, snapshot, 0);
    };
    auto reader = std::async(std::launch::async, wait);
    // The queue of a waiting reader is in use.
    std::this_thread::sleep_for(2 * limits.idle);
    EXPECT_TRUE(queues->isEventQueueRegistered(queue));
    queues->publish({}, kChanged);
    EXPECT_EQ(reader.get(), 0);

    reader = std::async(std::launch::async, wait);
    // Lets the reader begin to wait; should it come later, the queue is gone already and the
    // result is the same.
    std::this_thread::sleep_for(10ms);
    queues->deleteEventQueue(queue);
    EXPECT_EQ(reader.get(), kEventQueueNotFound);
}

/// The context of a callback that is slow, and must not be called once it is gone.
struct Listener {
    static void hear(NetworkChangeSnapshot* snapshot, void* context) {
        auto& self = *static_cast<Listener*>(context);
        self.busy = true;
        self.heard.push_back(snapshot->eventId);
        // Released before the sleep, so that the test goes on while this call still runs and busy
        // is true.
        self.called.release();
        std::this_thread::sleep_for(20ms);
        if (self.then) self.then();
        self.busy = false;
    }
    std::vector<EventId> heard;
    std::atomic<bool> busy{false};
    std::counting_semaphore<> called{0};
    std::function<void()> then;
};

TEST_F(EventQueueTest, ACallbackIsOutOfUseOnceReplacedAndLosesNothing) {
    const auto queue = add();
    queues->publish({}, kChanged);  // for a reader
    Listener first;
    queues->setEventQueueCallback(queue, &Listener::hear, &first);
    std::this_thread::sleep_for(2 * limits.idle);  // and a callback is a reader
    for (int i = 0; i < 3; ++i) queues->publish({}, kChanged);
    first.called.acquire();
    // Returns after a running call has ended, which is why busy must be false. What the callback
    // has not taken stays in the queue, so the two lists together hold 1 to 4 without gap or
    // double.
    queues->setEventQueueCallback(queue, nullptr, nullptr);
    EXPECT_FALSE(first.busy);
    auto everything = read(queue, 0);
    EXPECT_EQ(everything.front(), 1u);
    everything.insert(everything.end(), first.heard.begin(), first.heard.end());
    EXPECT_THAT(everything, UnorderedElementsAre(1, 2, 3, 4));

    // It may delete its own queue.
    Listener second;
    // Of the events 5 to 7 the first deletes the queue, so the callback must not hear 6 and 7.
    second.then = [&] { queues->deleteEventQueue(queue); };
    queues->setEventQueueCallback(queue, &Listener::hear, &second);
    for (int i = 0; i < 3; ++i) queues->publish({}, kChanged);
    PhoneInterface::from(phone)->callbackReactor()->flush();
    EXPECT_THAT(second.heard, ElementsAre(5));
    EXPECT_FALSE(queues->isEventQueueRegistered(queue));
}

TEST_F(EventQueueTest, AQueueThatNobodyReadsIsDeleted) {
    const auto read = add(), forgotten = add();
    // Twelve naps of a tenth of the idle time add up to 1.2 of it: enough for the forgotten queue
    // to expire, while each read keeps the other alive.
    for (int i = 0; i < 12; ++i) {
        this->read(read, 0);
        std::this_thread::sleep_for(limits.idle / 10);
    }
    EXPECT_TRUE(queues->isEventQueueRegistered(read));
    EXPECT_FALSE(queues->isEventQueueRegistered(forgotten));
    // The last reader has gone as well: nobody asks any more.
    std::this_thread::sleep_for(2 * limits.idle);
    queues->publish({}, kChanged);
    add();
    EXPECT_EQ(queues->firsts, 2);
}

}  // namespace
}  // namespace Orvane
