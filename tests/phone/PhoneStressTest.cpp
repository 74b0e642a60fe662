// Four application threads do everything at once to phones that come and go. Built with a
// sanitizer this finds what no single case would.

#include <gtest/gtest.h>

#include <random>

#include "phone/PhoneInterface.h"

namespace Orvane {
namespace {

struct Event {
    unsigned source;
    int number;
    friend std::ostream& operator<<(std::ostream& out, const Event& e) { return out << e.number; }
};
struct Handler {
    virtual ~Handler() = default;
    virtual int onEvent(unsigned handle, const Event& event) = 0;
};

/// Fires events with rising numbers for as long as it lives.
class Ticker : public EventSource2<EventHandler<Handler>>, public PhoneModule {
public:
    explicit Ticker(PhoneInterface* phone)
        : EventSource2(phone, true, LogSubsystem::PHONE), mPhone(phone) {}
    // The phone calls this at its end, so nobody else may delete a ticker.
    void Release() override { delete this; }
    // Runs on the worker alone, so the counter needs no lock. Numbers start at 1, above the
    // listener's initial 0.
    void tick() { fireEvent({}, "onEvent", &Handler::onEvent, 1u, 1u, Event{1, ++mNumber}); }

private:
    const PhoneRef mPhone;
    int mNumber = 0;
};

struct Listener : Handler {
    // Counts repeats as disorder too: 1, 2, 2 gives one.
    int onEvent(unsigned, const Event& event) override {
        if (event.number <= last) ++disorder;
        last = event.number;
        return ++heard;
    }
    int last = 0, heard = 0, disorder = 0;
};

// A phone from the plain factory for 0, one from a numbered pool for 1, and for anything else one
// that shares the worker of `shared`.
Phone* somePhone(int kind, PhoneInternal* shared) {
    if (kind == 0) return Phone::create();
    if (kind == 1) return PhoneInternal::create(kind);
    return PhoneInternal::create(shared);
}

void useAPhone(Phone* phone, std::mt19937& random) {
    auto* self = PhoneInterface::from(phone);
    phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
    auto* ticker = PhoneInterface::getOrCreateModule<Ticker>(phone, "Ticker");
    ASSERT_NE(ticker, nullptr);
    Listener listener;
    // Waits until the work has run, so it may refer to locals of the caller.
    const auto onWorker = [&](std::function<void()> work) {
        self->getSdkReactor()->execute(resip::makeStaticReadCallback(std::move(work)));
    };
    onWorker([&] { ticker->addAppHandler(&listener, 1); });
    constexpr int kTicks = 200;
    // Posts a tick per round and now and then fetches events or interrupts, so that queues of
    // various lengths build up.
    for (int i = 0; i < kTicks; ++i) {
        self->getSdkReactor()->post(resip::makeReadCallback(&Ticker::tick, ticker));
        if (random() % 8 == 0) phone->process(random() % 2 ? -1 : 1);
        if (random() % 16 == 0) phone->interruptProcess();
    }
    // Once the worker has run the posted ticks, a last call without waiting delivers the rest, and
    // the count is exact.
    self->getSdkReactor()->flush();
    phone->process(-1);
    EXPECT_EQ(listener.heard, kTicks);
    EXPECT_EQ(listener.disorder, 0);
    // The event is queued before the handler is removed, but must not reach it afterwards: the
    // listener lives on this stack.
    self->getSdkReactor()->post(resip::makeReadCallback(&Ticker::tick, ticker));
    onWorker([&] { ticker->retire(ticker->removeAppHandler(&listener, 1)); });
    phone->process(-1);
    EXPECT_EQ(listener.heard, kTicks);
}

TEST(PhoneStress, ManyThreadsManyPhones) {
    auto* shared = static_cast<PhoneInternal*>(static_cast<PhoneInterface*>(Phone::create()));
    std::vector<std::thread> threads;
    for (unsigned t = 0; t < 4; ++t) {
        threads.emplace_back([t, shared] {
            // Seeded by thread, so each thread makes the same choices in every run.
            std::mt19937 random(t);
            for (int round = 0; round < 3; ++round) {
                Phone* phone =
                    somePhone(static_cast<int>((t + static_cast<unsigned>(round)) % 3), shared);
                useAPhone(phone, random);
                Phone::release(phone);
            }
        });
    }
    for (auto& thread : threads) thread.join();
    // After the joins, since the threads still create phones from it.
    Phone::release(shared);
}

}  // namespace
}  // namespace Orvane
