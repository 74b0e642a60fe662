/*
 * Checks how changes of the local addresses are noticed and reported, first with scripted readings
 * and then with real addresses in a network namespace. Readings plays a script to the watcher, and
 * awaitEnd tells the test when the last reading has been seen often enough. PhoneOnTestNetwork
 * puts such a source beneath a phone, so that reports pass through the SDK reactor to observers
 * and, by way of process, to app handlers. A Readings object must outlive the watcher that calls
 * it, so it is declared first.
 */
#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <orvane/NetworkChangeEventManager.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <sstream>

#include "OwnNetwork.h"
#include "phone/PhoneInterface.h"
#include "phone/network/NetworkChangeManagerInterface.h"

namespace {

std::atomic<int> pausedSeconds{0};

}  // namespace

/// As in a virtual machine that was paused: its system's time is set afterwards, and no other clock
/// has gone on.
extern "C" int clock_gettime(clockid_t clock, timespec* now) noexcept {
    // Goes straight to the kernel, because calling clock_gettime here would call this function
    // again.
    const auto result = ::syscall(SYS_clock_gettime, clock, now);
    // Shifting this one clock opens a gap to the others, which is how a pause shows.
    if (clock == CLOCK_REALTIME) now->tv_sec += pausedSeconds;
    return static_cast<int>(result);
}

namespace Orvane {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

/// Readings of the local addresses, played one after the other; the last one stays. "AB*3" stands
/// for three readings of the addresses A and B, "!" for one that fails, "-" for no address.
class Readings {
public:
    void play(const std::string& script) {
        std::lock_guard lock(mMutex);
        std::istringstream words(script);
        for (std::string word; words >> word;) {
            const auto star = word.find('*');
            const int times = star == word.npos ? 1 : std::stoi(word.substr(star + 1));
            mScript.insert(mScript.end(), times, word.substr(0, star));
        }
    }
    /// A "z" among the addresses: nothing has run for a minute before that reading; a "b": the
    /// clock was set back by one.
    std::uint64_t now() {
        std::lock_guard lock(mMutex);
        return mNowMs;
    }
    /// A "w": the system has turned to another way out; an "r": from the same address, but in
    /// another network.
    resip::Data wayOut() {
        std::lock_guard lock(mMutex);
        // Begins as "A 0"; a "w" makes it "B 0", an "r" "A 1". There are three letters, so a
        // script may hold at most two "w".
        return resip::Data("ABC"[mWay]) + " " + std::to_string(mRouter);
    }
    LocalAddresses read() {
        std::lock_guard lock(mMutex);
        // The front has had its turn, or is the initial "-", so it goes before the next is read:
        // with "A B" played on a fresh object the first read gives A. The last reading is kept,
        // and mExtra counts its repeats.
        if (mScript.size() > 1) {
            mScript.pop_front();
        } else {
            ++mExtra;
            mCondition.notify_all();
        }
        if (mScript.front() == "!") throw std::runtime_error("unreadable");
        LocalAddresses addresses;
        for (char c : mScript.front()) {
            // Each of these letters acts whenever its reading is read. The last reading is read
            // over and over, so a script must not end in one that has them.
            if (c == 'z') {
                mNowMs += 60'000;
            } else if (c == 'b') {
                mNowMs -= 60'000;
            } else if (c == 'w') {
                ++mWay;
            } else if (c == 'r') {
                ++mRouter;
            } else if (c != '-') {
                addresses.insert(resip::Data(c));
            }
        }
        return addresses;
    }
    /// Until the script has been read, and whatever it leads to has been reported.
    void awaitEnd() {
        std::unique_lock lock(mMutex);
        // mExtra stands still until the script is down to its last reading, so these are seven
        // repeats of that one, counted from this call.
        const int enough = mExtra + 7;
        mCondition.wait(lock, [&] { return mScript.size() == 1 && mExtra >= enough; });
    }
    NetworkChangeManagerImpl::Source source() {
        return {[this] { return read(); }, 1, [this] { return now(); },
                [this] { return wayOut(); }};
    }

private:
    std::mutex mMutex;
    std::condition_variable mCondition;
    // Never empty: play adds, and read removes while more than one is left, so front() is valid.
    std::deque<std::string> mScript{"-"};
    int mExtra = 0;
    // An hour, so that a "b" can take a minute off the unsigned number without going below zero:
    // 3'600'000 - 60'000 = 3'540'000.
    std::uint64_t mNowMs = 3'600'000;
    int mWay = 0, mRouter = 0;
};

std::string describe(const NetworkChangeEvent& event) {
    std::string text = event.networkTransport == TransportWiFi ? "WiFi" : "None";
    for (const auto& address : event.interfacesUp) text += std::string(" +") + address.c_str();
    for (const auto& address : event.interfacesDown) text += std::string(" -") + address.c_str();
    return text;
}

TEST(NetworkChangeTest, AChangeIsReportedOnceItHasSettled) {
    struct Case {
        const char* readings;
        // The first reading is the starting state and is not reported. In the plain rows five
        // equal readings after a change are too few, as AB*5 in the third row shows, and six are
        // enough, as in "A*3 -*6 B*6", which reports both changes. Changes that follow each other
        // too fast are added up: from A through AB, ABC and C to BC gives one event, +B +C -A.
        std::vector<std::string> events;
    };
    for (const auto& [readings, events] : std::initializer_list<Case>{
             {"A*20", {}},
             {"A*3 AB*6", {"WiFi +B"}},
             {"A*3 AB*5 A ABC*5 C*5 BC*20", {"WiFi +B +C -A"}},
             {"A*3 -*6 B*6", {"None -A", "WiFi +B"}},
             {"A*3 !*20 A*3", {}},
             {"A*3 !*20 AB*3 !*2 AB", {"WiFi +B"}},
             {"A B A*6 B*2 A*6", {"WiFi"}},  // back where it began: news once
             {"A*3 AB*6 zAB AB*9 zAB AB*9", {"WiFi +B", "WiFi", "WiFi"}},
             {"A*9 zA A B*9 zB B - B*9", {"WiFi", "WiFi +B -A", "WiFi", "WiFi"}},  // told soon
             {"A*9 zA zA A B*9", {"WiFi", "WiFi +B -A"}},  // asleep again before that
             {"A*9 bA A*9", {"WiFi"}},
             {"AB*9 wAB AB*9 wA A*9", {"WiFi", "WiFi -B"}},
             {"AC*9 - rAB AB*9", {"WiFi +B +A -C -A"}},
             // A leaves while C comes and goes all the time
             {"AB*9 BC*5 B*5 BC*5 B*5 BC*5 B*5 AB*9", {"WiFi -A", "WiFi +A"}},
         }) {
        Readings script;
        std::vector<std::string> heard;
        {
            script.play(readings);
            // Writes heard from the watcher's thread, so the inner block ends the network before
            // heard is compared.
            NetworkChangeManagerImpl network(script.source(), [&](const NetworkChangeEvent& event) {
                heard.push_back(describe(event));
            });
            network.start();
            script.awaitEnd();
        }
        EXPECT_EQ(heard, events) << readings;
    }
}

TEST(NetworkChangeTest, ChannelOfAWifiFrequency) {
    // Frequencies are in MHz and channels 5 MHz apart: (2412 - 2407) / 5 = 1, (5180 - 5000) / 5 =
    // 36, and from 4915 to 4980 counted from 4000, (4915 - 4000) / 5 = 183. Channel 14 at 2484
    // lies off that grid. 2473 and 5866 are each 1 MHz past a channel and must give -1.
    for (const auto& [frequency, channel] :
         std::initializer_list<std::pair<int, int>>{{-1, -1},
                                                    {2412, 1},
                                                    {2472, 13},
                                                    {2473, -1},
                                                    {2484, 14},
                                                    {4915, 183},
                                                    {4980, 196},
                                                    {5035, 7},
                                                    {5180, 36},
                                                    {5865, 173},
                                                    {5866, -1}}) {
        EXPECT_EQ(NetworkChangeManagerImpl::wifiFrequencyToChannel(frequency), channel);
    }
}

/// Writes down which of its functions was called, with what.
template <typename Base>
struct Recorder : Base {
    int onNetworkChange(const NetworkChangeEvent& event) override {
        heard.push_back("all: " + describe(event));
        return 0;
    }
    int onNetworkChangeEx(int handle, const NetworkChangeEvent& event) override {
        heard.push_back(std::to_string(handle) + ": " + describe(event));
        return 0;
    }
    std::vector<std::string> heard;
};
using App = Recorder<NetworkChangeHandler>;

/// A phone with a second network change module, whose addresses the test makes.
struct PhoneOnTestNetwork {
    explicit PhoneOnTestNetwork(NetworkChangeManagerImpl::Source source) {
        // Runs on the SDK reactor and is finished when execute returns, which the capture of
        // source by reference and the use of network right afterwards both need.
        phone->getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
            network = new NetworkChangeManagerInterface(phone, std::move(source));
            phone->registerInterface("TestNetwork", network);
        }));
    }
    ~PhoneOnTestNetwork() { Phone::release(phone); }

    PhoneInterface* const phone = static_cast<PhoneInterface*>(Phone::create());
    NetworkChangeManagerInterface* network = nullptr;
};

TEST(NetworkChangeTest, EachHandleHasOneHandlerWhichIsGoneOnceRemoved) {
    Readings script;
    PhoneOnTestNetwork test(script.source());
    NetworkChangeManager& network = *test.network;
    EXPECT_EQ(network.create(), 1);
    EXPECT_EQ(network.create(), 2);
    EXPECT_EQ(network.networkTransport(), TransportNone);

    // A is in place before anyone listens, so it is the starting state; B is the first news.
    script.play("A");
    Recorder<EventSyncHandler<NetworkChangeHandler>> module;
    test.network->addSdkObserver(&module);
    App second, other;
    {
        App first;
        network.setHandler(1, &first);
        network.setHandler(1, &second);
    }
    network.setHandler(2, &other);
    EXPECT_EQ(network.networkTransport(), TransportWiFi);

    script.play("AB");
    while (other.heard.empty()) network.process(0);
    test.network->removeSdkObserver(&module);
    EXPECT_EQ(module.heard.front(), "all: WiFi +B");
    EXPECT_THAT(second.heard, ElementsAre("1: WiFi +B"));
    EXPECT_THAT(other.heard, ElementsAre("2: WiFi +B"));

    script.play("-");
    script.awaitEnd();
    // Brings the report of the lost addresses into the queues of the handlers before these are
    // removed; otherwise the next two calls might have nothing to drop or to deliver.
    test.phone->getSdkReactor()->flush();
    network.setHandler(1, nullptr);  // drops what it has not heard
    network.destroy(2);              // lets it hear that
    script.play("C");
    script.awaitEnd();
    test.phone->getSdkReactor()->flush();
    network.process(-1);
    EXPECT_EQ(second.heard.size(), 1u);
    EXPECT_THAT(other.heard, ElementsAre("2: WiFi +B", "2: None -A -B"));
}

/// Otherwise accounts that were made meanwhile would wait for it for ever.
TEST(NetworkChangeTest, APhoneWithoutANetworkWatchesForOneUnasked) {
    Readings script;
    PhoneOnTestNetwork test(script.source());
    Recorder<EventSyncHandler<NetworkChangeHandler>> module;
    test.network->addSdkObserver(&module);
    // The watch begins with "-", so A is a change and is reported, unlike an address that is there
    // from the start.
    test.network->initialize(false);
    script.play("A");
    script.awaitEnd();
    test.network->removeSdkObserver(&module);
    EXPECT_THAT(module.heard, ElementsAre("all: WiFi +A"));
}

TEST(NetworkChangeTest, AReaderFindsTheChangesInItsQueue) {
    Readings script;
    PhoneOnTestNetwork test(script.source());
    EXPECT_EQ(NetworkChangeEventManager::getInterface(nullptr), nullptr);
    auto* events = NetworkChangeEventManager::getInterface(test.network);
    ASSERT_NE(events, nullptr);
    EXPECT_EQ(NetworkChangeEventManager::getInterface(test.network), events);

    EventQueueRegistration all, none;
    events->registerEventQueue(all, {});
    events->registerEventQueue(none, {NetworkChangeEventType_None});
    // Both queues are registered before this, so the change from no address to A and B becomes
    // event 1 of the unfiltered queue. The other takes no change event and stays empty, though
    // registered.
    script.play("AB");
    NetworkChangeSnapshot snapshot;
    ASSERT_EQ(events->getEvent(all.queueId, all.lastEventId, snapshot, 0), 0);
    EXPECT_EQ(snapshot.eventId, 1u);
    EXPECT_EQ(snapshot.triggerEvent, NetworkChangeEventType_NetworkChanged);
    EXPECT_EQ(describe({snapshot.networkTransport, snapshot.interfacesUp, snapshot.interfacesDown}),
              "WiFi +A +B");
    EXPECT_FALSE(events->hasPendingEvents(none.queueId));
    EXPECT_TRUE(events->isEventQueueRegistered(none.queueId));
}

/// Gives the loopback interface one more address, or takes it away.
void setAddress(const char* address) {
    const int fd = ::socket(AF_INET, SOCK_DGRAM, 0);
    ifreq request{};
    std::strcpy(request.ifr_name, "lo:1");
    request.ifr_addr.sa_family = AF_INET;
    ::inet_pton(AF_INET, address, &reinterpret_cast<sockaddr_in&>(request.ifr_addr).sin_addr);
    EXPECT_EQ(::ioctl(fd, SIOCSIFADDR, &request), 0) << std::strerror(errno);
    std::strcpy(request.ifr_name, "lo");
    // The flags share a union with the address in ifreq, so they can only be set after the first
    // ioctl has used the address.
    request.ifr_flags = IFF_UP;
    EXPECT_EQ(::ioctl(fd, SIOCSIFFLAGS, &request), 0) << std::strerror(errno);
    ::close(fd);
}

/// Some VPNs name a router that has no hardware address.
TEST(NetworkChangeTest, KnowsTheWayOutByItsRouter) {
    const auto run = [](const char* commands) { return std::system(commands) == 0; };
    if (!resip::enterEmptyNetwork() || !run("ip link add cable type veth peer tunnel")) {
        GTEST_SKIP() << "no network namespaces here";
    }
    ASSERT_TRUE(
        run("ip address add 10.1.0.2/24 dev cable && ip address add 10.2.0.2/24 dev tunnel &&"
            "ip link set cable up && ip link set tunnel up arp off &&"
            "ip route add default via 10.1.0.1"));
    EXPECT_EQ(NetworkChangeManagerImpl::systemWayOut(), "") << "nobody has spoken with it";
    // Entered by hand, as no router answers here. The way out is the own address, a space and the
    // router's hardware address; tunnel has arp off, so there that last part is empty and the
    // space remains.
    ASSERT_TRUE(run("ip neighbour add 10.1.0.1 lladdr 02:00:00:00:00:01 dev cable"));
    EXPECT_EQ(NetworkChangeManagerImpl::systemWayOut(), "10.1.0.2 02:00:00:00:00:01");
    ASSERT_TRUE(run("ip route replace default via 10.2.0.1"));
    EXPECT_EQ(NetworkChangeManagerImpl::systemWayOut(), "10.2.0.2 ");
    EXPECT_THAT(NetworkChangeManagerImpl::systemSource().read(),
                ElementsAre("10.1.0.2", "10.2.0.2"))
        << "without fe80::";
}

TEST(NetworkChangeTest, HearsOfRealAddressesAndPauses) {
    if (!resip::enterEmptyNetwork()) GTEST_SKIP() << "no network namespaces here";
    auto source = NetworkChangeManagerImpl::systemSource();
    source.periodMs = 5;
    PhoneOnTestNetwork test(source);
    App app;
    test.network->setHandler(1, &app);
    // It watches from now on, not from somewhere behind the first address.
    test.phone->getSdkReactor()->execute(resip::makeStaticReadCallback([] {}));
    EXPECT_EQ(test.network->networkTransport(), TransportNone);
    setAddress("10.9.9.1");
    while (app.heard.size() < 1) test.phone->process(0);
    // The address stays while the system time jumps ahead by an hour, so the report names no
    // address: plain "WiFi".
    pausedSeconds = 3600;
    while (app.heard.size() < 2) test.phone->process(0);
    setAddress("0.0.0.0");
    while (app.heard.size() < 3) test.phone->process(0);
    EXPECT_THAT(app.heard, ElementsAre("1: WiFi +10.9.9.1", "1: WiFi", "1: None -10.9.9.1"));
}

}  // namespace
}  // namespace Orvane
