/*
 * Checks the life of a phone: how it is created, serves its application through process(), and
 * ends in a fixed order without leaving threads, descriptors or events behind. Modules and hooks
 * write into a journal as they are called, and the tests compare its entries with the order they
 * expect. Work on a phone's modules is handed to its worker, where execute() waits for the result
 * and post() does not. Several tests force a race with sleeps and promises, so their time limits
 * are part of what they check.
 */
#include <dirent.h>
#include <gtest/gtest.h>
#include <openssl/opensslv.h>
#include <orvane/AddressTransformer.h>
#include <unistd.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <future>

#include "phone/AsioHolder.h"
#include "phone/PhoneInterface.h"

namespace {
// Starts as the version of the headers, so that phones can be created; one test changes it for a
// moment.
unsigned long tlsOfTheProgram = OPENSSL_VERSION_NUMBER;
}
// Defined in the program itself, so calls by this name end up here and not in the library. That
// lets a test pretend that another library was linked.
extern "C" unsigned long OpenSSL_version_num() {
    return tlsOfTheProgram;
}

namespace Orvane {
namespace {

using namespace std::chrono_literals;

/// What happened, in order, from any thread.
class Journal {
public:
    void note(std::string what) {
        std::lock_guard lock(mMutex);
        mEntries.push_back(std::move(what));
    }
    // Returns a copy, so a test can compare it while other threads go on writing.
    std::vector<std::string> entries() const {
        std::lock_guard lock(mMutex);
        return mEntries;
    }

private:
    mutable std::mutex mMutex;
    std::vector<std::string> mEntries;
};

struct Handler {
    virtual ~Handler() = default;
    virtual int onEvent(unsigned handle, const int& event) = 0;
};

/// A module that reports what becomes of it.
class Module : public EventSource2<EventHandler<Handler>>, public PhoneModule {
public:
    Module(PhoneInterface* phone, Journal& journal, std::string name)
        : EventSource2(phone, false, LogSubsystem::PHONE),
          journal(journal),
          name(std::move(name)),
          phone(phone),
          modules(*phone) {}
    // The body runs before the members are destroyed, so the journal and the phone can still be
    // used. Modules end in reverse order, so a look-up of one registered later must find nothing
    // by now.
    ~Module() override {
        journal.note(name + " gone");
        if (above && modules.getInterfaceByName(above)) journal.note("finds one that has gone");
    }
    void PreRelease() override { journal.note(name + " pre"); }
    // With checksLeft at 0 the first check passes. With 1 the first check says no and the second
    // yes.
    bool PreReleaseCompleted() override { return checksLeft-- <= 0; }
    // Asks the module below while that one still exists, then deletes itself unless it is to
    // linger. After the delete no member may be touched.
    void Release() override {
        journal.note(name + " release");
        if (below) below->ask();
        if (!lingers) delete this;
    }
    /// As managers carry out what applications ask for.
    void ask() {
        // The task holds a bare `this`, so it has to run before the module is deleted. The
        // expected journal has "first asked" ahead of "first release" for this reason.
        sdkReactor()->post(
            resip::makeStaticReadCallback([this] { journal.note(name + " asked"); }));
    }

    Journal& journal;
    const std::string name;
    const PhoneRef phone;
    const PhoneInterface& modules;
    int checksLeft = 0;
    // Release() then leaves the object alive, and the test has to delete it.
    bool lingers = false;
    Module* below = nullptr;      ///< of which this one asks something at its end
    const char* above = nullptr;  ///< for which it looks then
};

// Stores the text before it runs `then`, so an error counts as heard even if `then` throws or
// releases the phone.
struct Errors : PhoneHandler {
    int onError(const orv::string& module, const PhoneErrorEvent& event) override {
        heard.push_back(std::string(module.c_str()) + ": " + event.errorText.c_str());
        if (then) then();
        return 0;
    }
    std::vector<std::string> heard;
    std::function<void()> then;
};

// Leaves out names that begin with a dot, among them the entries for the folder itself and its
// parent. In a listing of descriptors the one opened here counts as well, which evens out when two
// results are compared.
int entriesIn(const char* path) {
    int count = 0;
    DIR* folder = ::opendir(path);
    while (const dirent* entry = ::readdir(folder)) count += entry->d_name[0] != '.';
    ::closedir(folder);
    return count;
}
// Linux lists one entry per thread in this folder.
int threadsNow() {
    return entriesIn("/proc/self/task");
}

class PhoneTest : public testing::Test {
protected:
    // Creates and registers the module on the worker. execute() returns after that has run, so the
    // pointer is set and the captured references are still valid.
    static Module* addModule(Phone* phone, Journal& journal, const char* name) {
        auto* self = PhoneInterface::from(phone);
        Module* module = nullptr;
        self->getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
            module = new Module(self, journal, name);
            self->registerInterface(name, module);
        }));
        return module;
    }
    Journal journal;
};

// Follows a whole release through the journal: the modules prepare in reverse order, the shutdown
// hooks run, the modules are released in reverse order, and the plain hooks come last.
TEST_F(PhoneTest, ReleaseEndsModulesInReverseAndLeavesNoThread) {
    Phone::release(Phone::create());  // what the process keeps after its first phone
    const int threadsBefore = threadsNow();

    auto* phone = static_cast<PhoneInterface*>(Phone::create());
    phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
    Module* const first = addModule(phone, journal, "first");
    Module* const second = addModule(phone, journal, "second");
    // Makes the release check twice, which takes at least the second measured below.
    second->checksLeft = 1;
    second->below = first;
    first->above = "second";
    const auto note = [](void* context) { static_cast<Journal*>(context)->note("hook"); };
    const auto ask = [](void* module) { static_cast<Module*>(module)->ask(); };
    const auto noteEnd = [](void* context) { static_cast<Journal*>(context)->note("end"); };
    const auto fail = [](void*) { throw std::runtime_error("a hook that fails costs nothing"); };
    // Failing hooks are added first, to show that those behind them still run.
    phone->addShutdownHook(fail, nullptr);
    phone->addHook(fail, nullptr);
    // Added before the one that notes "hook", yet "second asked" comes after it in the journal,
    // because asking only posts a task that runs once the hooks are done.
    phone->addShutdownHook(ask, second);
    phone->addShutdownHook(note, &journal);
    phone->addHook(noteEnd, &journal);

    const auto start = std::chrono::steady_clock::now();
    Phone::release(phone);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 1s);  // two checks
    EXPECT_EQ(journal.entries(),
              (std::vector<std::string>{"second pre", "first pre", "hook", "second asked",
                                        "second release", "second gone", "first asked",
                                        "first release", "first gone", "end"}));
    // Allows up to two seconds for threads that end on their own.
    for (int i = 0; i < 200 && threadsNow() > threadsBefore; ++i) {
        std::this_thread::sleep_for(10ms);  // nobody waits for what a look-up leaves behind
    }
    EXPECT_LE(threadsNow(), threadsBefore);
}

// The module keeps its PhoneRef after Release(), and the release of the phone has to wait until
// that is gone.
TEST_F(PhoneTest, AModuleThatLingersKeepsThePhoneAlive) {
    auto* phone = static_cast<PhoneInterface*>(Phone::create());
    Module* module = addModule(phone, journal, "module");
    module->lingers = true;
    auto* worker = phone->getSdkReactor();
    // A reference of the test's own, so that the worker can still be used and released after the
    // phone has ended.
    worker->addRef();
    // On another thread, because this call blocks until the module is deleted further down.
    auto released = std::async(std::launch::async, [&] { Phone::release(phone); });
    EXPECT_EQ(released.wait_for(1s), std::future_status::timeout);
    EXPECT_EQ(journal.entries().back(), "module release");
    // Drops the last hold on the phone, and the waiting release can finish.
    worker->execute(resip::makeStaticReadCallback([module] { delete module; }));
    released.get();
    worker->release();
}

TEST_F(PhoneTest, PhonesOfOneWorkerEndInAnyOrder) {
    // Without a phone to share with, or with a negative pool number, there is no phone but a null
    // pointer.
    EXPECT_EQ(PhoneInternal::create(static_cast<PhoneInternal*>(nullptr)), nullptr);
    EXPECT_EQ(PhoneInternal::create(-1), nullptr);

    auto* owner = static_cast<PhoneInterface*>(Phone::create());
    auto* sharing = static_cast<PhoneInterface*>(PhoneInternal::create(owner));
    auto* pooled = static_cast<PhoneInterface*>(PhoneInternal::create(1));
    auto* pooledToo = static_cast<PhoneInterface*>(PhoneInternal::create(1));
    EXPECT_EQ(sharing->getSdkReactor(), owner->getSdkReactor());
    EXPECT_EQ(sharing->asioHolder(), owner->asioHolder());
    EXPECT_EQ(pooled->getSdkReactor(), pooledToo->getSdkReactor());
    EXPECT_EQ(pooled->getSdkReactor()->name(), "SDK Pool 1");

    // The phone whose worker is shared goes first, and the other must still be able to run
    // something on it.
    Phone::release(owner);
    std::promise<void> alive;
    sharing->runOnSdkThreadSync([](void* p) { static_cast<std::promise<void>*>(p)->set_value(); },
                                &alive);
    // No waiting needed: the synchronous call returns after the function has run.
    EXPECT_EQ(alive.get_future().wait_for(0s), std::future_status::ready);
    for (Phone* phone : {sharing, pooled, pooledToo}) Phone::release(phone);
}

// Inner phones live on the threads of their outer one. They may be released at once, later, twice,
// from a hook or not at all before the outer phone ends, and each must still end once.
TEST_F(PhoneTest, InnerPhonesEndBeforeTheirOuterOne) {
    auto* const outer = static_cast<PhoneInterface*>(Phone::create());
    outer->initialize(static_cast<PhoneHandler*>(nullptr), false);
    const int threadsBefore = threadsNow();
    const auto inner = [&](const char* name) {
        auto* const phone = PhoneInterface::createInner(outer);
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        addModule(phone, journal, name);
        return phone;
    };
    auto* const early = inner("early");
    auto* const own = inner("own");
    auto* const late = inner("late");
    auto* const fromInside = inner("inside");
    // Four more phones, but no more threads.
    EXPECT_EQ(threadsNow(), threadsBefore);

    // The second request must not end the phone twice; the count at the bottom checks that.
    early->releaseLater();
    early->releaseLater();
    Phone::release(own);  // by somebody who thinks that it is his
    EXPECT_EQ(journal.entries().back(), "own gone");

    // The outer phone waits for those that are left, and for a handler that is inside a call.
    std::promise<void> entered;
    // A plain bool, written by the application's thread and read here. That works only because the
    // release of the outer phone waits for the handler to return.
    bool isOver = false;
    Errors errors;
    fromInside->setHandler(&errors);
    errors.then = [&] {
        entered.set_value();
        std::this_thread::sleep_for(2s);
        isOver = true;
    };
    fromInside->getSdkReactor()->execute(
        resip::makeStaticReadCallback([&] { fromInside->fireError("Module", "slow"); }));
    std::thread application([&] { fromInside->process(-1); });
    // Makes sure that the handler is inside its call before the release begins.
    entered.get_future().wait();
    // Asks for the end of an inner phone while the outer one is already shutting down.
    outer->addShutdownHook([](void* phone) { static_cast<PhoneInterface*>(phone)->releaseLater(); },
                           late);
    fromInside->releaseLater();
    Phone::release(outer);
    EXPECT_TRUE(isOver);
    application.join();
    for (const char* name : {"early gone", "late gone", "inside gone"}) {
        const auto entries = journal.entries();
        EXPECT_EQ(std::count(entries.begin(), entries.end(), name), 1) << name;
    }
}

// The asio thread needs the worker just while the phone is ending. If the release blocked the
// worker until that thread was done, each would wait for the other. The task must still run, and
// the release must stay below three seconds.
TEST_F(PhoneTest, ReleaseSurvivesAnAsioThreadThatWaitsForTheWorker) {
    auto* phone = static_cast<PhoneInterface*>(Phone::create());
    std::atomic<int> ran{0};
    struct Context {
        PhoneInterface* phone;
        std::atomic<int>* ran;
    } context{phone, &ran};
    phone->runOnAsioThread(
        [](void* p) {
            // Copied, so the task on the worker holds its own pointers and not one to this
            // function's argument.
            const Context c = *static_cast<Context*>(p);
            std::this_thread::sleep_for(700ms);  // into the release
            c.phone->getSdkReactor()->execute(resip::makeStaticReadCallback([c] { ++*c.ran; }));
        },
        &context);
    const auto start = std::chrono::steady_clock::now();
    Phone::release(phone);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 3s);
    EXPECT_EQ(ran, 1);
}

// Shows the three ways to call process(): a positive number waits that many milliseconds, 0 waits
// without limit and -1, used in other tests, doesn't wait. It returns 0 while the phone lives and
// -1 once it has ended.
TEST_F(PhoneTest, ProcessWaitsForAnySourceAndServesAll) {
    struct AppHandler : Handler {
        int onEvent(unsigned, const int& event) override { return heard = event; }
        int heard = 0;
    } handler;
    auto* phone = static_cast<PhoneInterface*>(Phone::create());
    Errors errors;
    phone->initialize(&errors, false);
    Module* module = addModule(phone, journal, "module");

    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(phone->process(50), 0);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 50ms);

    // The event of a module ends a wait without limit.
    std::thread later([&] {
        std::this_thread::sleep_for(50ms);
        // Fires an event of the module and an error of the phone, two sources that one loop has to
        // serve. Both handlers are called from process() on the test's thread, so their fields
        // need no lock.
        phone->getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
            module->addAppHandler(&handler, 1);
            module->fireEvent({}, "onEvent", &Handler::onEvent, 1u, 1u, 42);
            phone->fireError("Module", "trouble");
        }));
    });
    while (!handler.heard || errors.heard.empty()) EXPECT_EQ(phone->process(0), 0);
    EXPECT_EQ(handler.heard, 42);
    EXPECT_EQ(errors.heard, (std::vector<std::string>{"Module: trouble"}));
    later.join();

    // interruptProcess lets a waiting thread go, and so does the end of the phone.
    auto waiting = std::async(std::launch::async, [&] { return phone->process(0); });
    // Gives the other thread time to enter its wait.
    std::this_thread::sleep_for(20ms);
    phone->interruptProcess();
    EXPECT_EQ(waiting.get(), 0);
    // Nobody waits at this moment, so the request has to be remembered: the next call would
    // otherwise block for good.
    phone->interruptProcess();  // for a thread that is just about to wait
    EXPECT_EQ(phone->process(0), 0);
    waiting = std::async(std::launch::async, [&] { return phone->process(0); });
    std::this_thread::sleep_for(20ms);
    Phone::release(phone);
    EXPECT_EQ(waiting.get(), -1);
}

// An exception leaves process() with events still queued. The hook must announce those again, or
// an event loop that calls process() only when told would not fetch them.
TEST_F(PhoneTest, AHandlerThatThrowsLeavesNoEventUnannounced) {
    auto* phone = static_cast<PhoneInterface*>(Phone::create());
    Errors errors;
    phone->initialize(&errors, false);
    std::atomic<bool> isCalled{false};  // as an event loop knows it
    phone->setCallbackHook([](void* called) { *static_cast<std::atomic<bool>*>(called) = true; },
                           &isCalled);
    errors.then = [] { throw std::runtime_error("a bad day"); };
    phone->getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
        for (const char* text : {"first", "second", "third"}) phone->fireError("Module", text);
    }));
    // The flag is cleared before process() runs, so an announcement made during the call isn't
    // lost.
    while (isCalled.exchange(false)) {
        try {
            phone->process(-1);
        } catch (const std::runtime_error&) {
        }
        // Lets the worker finish what it has to announce before the flag is read again.
        phone->getSdkReactor()->flush();
    }
    EXPECT_EQ(errors.heard.size(), 3u);
    Phone::release(phone);
}

// The phone is gone when the handler returns, so process() has to stop there with -1. The second
// error, already queued, is dropped.
TEST_F(PhoneTest, AHandlerMayReleaseThePhoneThatCallsIt) {
    auto* phone = static_cast<PhoneInterface*>(Phone::create());
    Errors errors;
    phone->initialize(&errors, false);
    errors.then = [&] { Phone::release(phone); };
    phone->getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
        phone->fireError("Module", "first");
        phone->fireError("Module", "never heard");
    }));
    EXPECT_EQ(phone->process(-1), -1);
    EXPECT_EQ(errors.heard.size(), 1u);
}

struct SlowModule : PhoneModule {
    explicit SlowModule(PhoneInterface*) {
        // Counted before the pause, which keeps the creation going long enough for a second thread
        // to ask for the same module.
        ++made;
        std::this_thread::sleep_for(20ms);
    }
    void Release() override { delete this; }
    static inline std::atomic<int> made{0};
};

// The phone owns its transformer and deletes it when another takes its place. Here it is replaced
// while the worker is still inside transform(), so the old one must stay alive until that call is
// over.
TEST_F(PhoneTest, AnAddressTransformerIsReplacedWhenItIsOutOfUse) {
    struct Slow final : AddressTransformer {
        Slow(std::promise<void>& entered, bool& isInUse) : entered(entered), isInUse(isInUse) {}
        // Fails if the object is deleted during a call.
        ~Slow() override { EXPECT_FALSE(isInUse); }
        int transform(const orv::string&, AddressTransformContext, orv::string&) override {
            isInUse = true;
            // A promise can be set once, so this transformer serves a single call.
            entered.set_value();
            std::this_thread::sleep_for(50ms);
            isInUse = false;
            return 0;
        }
        std::promise<void>& entered;
        bool& isInUse;
    };
    std::promise<void> entered;
    bool isInUse = false;
    Phone* const phone = Phone::create();
    phone->setAddressTransformer(new Slow(entered, isInUse));
    PhoneInterface::from(phone)->getSdkReactor()->post(resip::makeStaticReadCallback([phone] {
        orv::string result;
        phone->getAddressTransformer()->transform("bob", {}, result);
    }));
    // Replaces it within the 50 ms that the call lasts.
    entered.get_future().wait();
    phone->setAddressTransformer(nullptr);
    Phone::release(phone);
}

// Two threads ask for the same module at once and must get the same object, made once. Without a
// phone, or during its shutdown, the answer is a null pointer.
TEST_F(PhoneTest, AModuleIsMadeOnceAndNeverWhileThePhoneEnds) {
    auto* phone = static_cast<PhoneInterface*>(Phone::create());
    const auto get = [&] { return PhoneInterface::getOrCreateModule<SlowModule>(phone, "Slow"); };
    auto other = std::async(std::launch::async, get);
    auto* mine = get();
    EXPECT_EQ(other.get(), mine);
    EXPECT_EQ(SlowModule::made, 1);
    EXPECT_EQ(PhoneInterface::getOrCreateModule<SlowModule>(nullptr, "Slow"), nullptr);

    struct Late {
        PhoneInterface* phone;
        // Starts as something other than null, so that a null afterwards proves that the hook ran
        // and was refused. It is not meant to be followed.
        SlowModule* module = reinterpret_cast<SlowModule*>(1);
    } late{phone};
    phone->addShutdownHook(
        [](void* p) {
            auto& late = *static_cast<Late*>(p);
            late.module = PhoneInterface::getOrCreateModule<SlowModule>(late.phone, "TooLate");
        },
        &late);
    Phone::release(phone);
    EXPECT_EQ(late.module, nullptr);
    EXPECT_EQ(SlowModule::made, 1);
}

TEST(Phone, SaysThatTheProgramBringsAnotherTlsLibrary) {
    tlsOfTheProgram = 0x1010107f;  // BoringSSL; to go on would crash
    EXPECT_THROW(Phone::create(), std::exception);
    EXPECT_THROW(PhoneInternal::create(0), std::exception);
    // Put back, since with the other number no later test could create a phone.
    tlsOfTheProgram = OPENSSL_VERSION_NUMBER;
}

/// Tests of applications look for what a released phone leaves open.
TEST(AsioHolderTest, LeavesNoDescriptorOpen) {
    const int before = entriesIn("/proc/self/fd");
    for (int i = 0; i < 20; ++i) {
        // The holder is a temporary and is destroyed at the end of this statement, so the count
        // has to be right at once.
        AsioHolder::create()->start();
        EXPECT_EQ(entriesIn("/proc/self/fd"), before);
    }
}

// Ending the holder must not wait for the context, whose destruction may be held up by a pending
// look-up.
TEST(AsioHolderTest, EndsWithoutWaitingForANameThatIsBeingLookedUp) {
    struct Slow {  // stands in for the look-up, which the context waits for
        explicit Slow(std::promise<void>& over) : over(over) {}
        ~Slow() {
            std::this_thread::sleep_for(1500ms);
            over.set_value();
        }
        std::promise<void>& over;
    };
    std::promise<void> over;
    auto holder = AsioHolder::create();
    // The holder isn't started, so the handler is not run but destroyed together with the context,
    // and that takes 1.5 seconds.
    boost::asio::post(holder->ioContext(), [slow = std::make_unique<Slow>(over)] {});
    const auto start = std::chrono::steady_clock::now();
    holder.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 500ms);
    // Keeps `over` alive until the slow destructor has used it.
    over.get_future().wait();
}

}  // namespace
}  // namespace Orvane
