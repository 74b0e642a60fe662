#include <arpa/inet.h>
#include <fcntl.h>
#include <orvane/PcapManager.h>
#include <orvane/Phone.h>
#include <sys/stat.h>

#include <filesystem>

#include "OwnNetwork.h"
#include "Program.h"
#include "base/Clock.h"

namespace Orvane::Pcap {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using News = std::vector<std::string>;

/// An application that captures, in a network of its own where it may.
class Capturing : public testing::Test, public PcapHandler {
protected:
    void SetUp() override {
        if (!resip::enterEmptyNetwork()) GTEST_SKIP() << "needs a network of its own";
        mPhone = Phone::create();
        capture = PcapManager::getInterface(mPhone);
        if (!capture) GTEST_SKIP() << "needs libpcap";
        capture->setHandler(this);
    }
    void TearDown() override { release(); }
    void release() {
        if (mPhone) Phone::release(std::exchange(mPhone, nullptr));
    }

    /// What happened until this did, too.
    News until(const std::string& what) {
        const auto end = resip::Clock::monoMs() + 10'000;
        while (mNews.empty() || mNews.back().find(what) == std::string::npos) {
            if (resip::Clock::monoMs() > end) break;
            capture->process(20);
        }
        return std::exchange(mNews, {});
    }

    /// A packet to an address that leads nowhere.
    static void send(const std::string& text, const char* address) {
        const int fd = ::socket(AF_INET, SOCK_DGRAM, 0);
        sockaddr_in to{};
        to.sin_family = AF_INET;
        to.sin_port = htons(5060);
        ::inet_pton(AF_INET, address, &to.sin_addr);
        ::sendto(fd, text.data(), text.size(), 0, reinterpret_cast<sockaddr*>(&to), sizeof to);
        ::close(fd);
    }

    /// What a packet analyser says to it, a line for each packet that `filter` lets through.
    static std::string analyse(const std::string& file, const std::string& filter) {
        const std::string command = "tshark -r " + file + " -Y '" + filter + "' 2>/dev/null";
        std::FILE* const pipe = ::popen(command.c_str(), "r");
        std::string text;
        char line[1024];
        while (std::fgets(line, sizeof line, pipe)) text += line;
        ::pclose(pipe);
        return text;
    }

    PcapManager* capture = nullptr;
    const std::string file =
        std::filesystem::temp_directory_path() / ("capture-" + std::to_string(::getpid()));

private:
    int onQueryInterfacesSuccess(const QueryInterfacesSuccessEvent& event) override {
        std::string text = "interfaces";
        for (const CaptureInterface& each : event.interfaces) {
            if (each.isSelected) text += " " + std::string(each.name + " " + each.ipAddress);
        }
        mNews.push_back(text);
        return 0;
    }
    int onCaptureStarted(const CaptureStartedEvent& event) override {
        mNews.push_back("started " + std::string(event.captureInterface.name));
        return 0;
    }
    int onCaptureCompleted(const CaptureCompletedEvent& event) override {
        mNews.push_back("completed " + std::string(event.fileName));
        return 0;
    }
    int onError(const ErrorEvent& event) override {
        mNews.push_back("error " + std::string(event.errorText));
        return 0;
    }

    Phone* mPhone = nullptr;
    News mNews;
};

TEST_F(Capturing, HoldsTheVeryLastPacket) {
    if (!resip::Program::isInstalled("tshark")) GTEST_SKIP() << "needs tshark";
    capture->setCaptureInterface("lo");
    capture->queryInterfaces();
    EXPECT_THAT(until("interfaces"), ElementsAre("interfaces lo 127.0.0.1"));
    for (int i = 0; i < 5; ++i) {
        capture->startCapture(file);
        EXPECT_THAT(until("started"), ElementsAre("started lo"));
        send("BYE sip:bob@example.org SIP/2.0\r\nCSeq: 1 BYE\r\n\r\n", "127.0.0.1");
        capture->stopCapture();
        EXPECT_THAT(until("completed"), ElementsAre("completed " + file));
        EXPECT_THAT(analyse(file, "sip"), HasSubstr("BYE sip:bob@example.org"));
    }
    const auto forOthers = std::filesystem::perms::group_all | std::filesystem::perms::others_all;
    EXPECT_EQ(std::filesystem::status(file).permissions() & forOthers,
              std::filesystem::perms::none);
    std::filesystem::remove(file);
}

TEST_F(Capturing, TakesTheWayToTheInternetUntilThatIsGone) {
    ASSERT_EQ(std::system("ip link add cable type veth peer name far && ip link set far up && "
                          "ip link set cable up && ip address add 192.0.2.10/24 brd + dev cable"),
              0);
    capture->startCapture(file);  // there is no such way yet
    EXPECT_THAT(until("started"), ElementsAre("started cable"));
    capture->stopCapture();
    until("completed");
    ASSERT_EQ(std::system("ip route add default via 192.0.2.1 && "
                          "ip neigh add 192.0.2.1 lladdr 02:00:00:00:00:01 dev cable"),
              0);
    capture->startCapture(file);
    EXPECT_THAT(until("started"), ElementsAre("started cable"));
    capture->startCapture(file + "2");
    EXPECT_THAT(until("error"), ElementsAre("error A capture is running already."));
    send("hello", "198.51.100.7");
    send("everybody", "224.0.0.251");
    ::usleep(50'000);
    ASSERT_EQ(std::system("ip link delete cable"), 0);
    EXPECT_THAT(until("completed"), ElementsAre(HasSubstr("error "), "completed " + file));
    EXPECT_THAT(analyse(file, "udp"), HasSubstr("198.51.100.7"));
    EXPECT_EQ(analyse(file, "!(ip.dst == 198.51.100.7)"), "");
    std::filesystem::remove(file);

    capture->setCaptureInterface("cable");
    capture->startCapture(file);
    EXPECT_THAT(until("error"), ElementsAre("error Could not select capture device."));
}

TEST_F(Capturing, HoldsUpNobodyWhileTheDiskHangs) {
    ASSERT_EQ(::mkfifo(file.c_str(), 0600), 0);  // opens only when somebody reads it
    capture->setCaptureInterface("lo");
    capture->startCapture(file);
    capture->queryInterfaces();
    EXPECT_THAT(until("interfaces"), ElementsAre("interfaces lo 127.0.0.1"));
    const int reader = ::open(file.c_str(), O_RDONLY | O_NONBLOCK);
    EXPECT_THAT(until("started"), ElementsAre("started lo"));
    capture->stopCapture();
    EXPECT_THAT(until("completed"), ElementsAre("completed " + file));
    ::close(reader);
    std::filesystem::remove(file);
}

TEST_F(Capturing, TellsOfAFullDisk) {
    capture->setCaptureInterface("lo");
    capture->startCapture("/dev/full");
    until("started");
    send("hello", "127.0.0.1");
    EXPECT_THAT(until("completed"),
                ElementsAre("error Could not write the capture: No space left on device",
                            "completed /dev/full"));

    // Whoever does not wait for the end of one capture has the next all the same.
    capture->startCapture(file);
    capture->stopCapture();
    capture->startCapture(file + "2");
    capture->stopCapture();
    EXPECT_THAT(
        until("completed " + file + "2"),
        ElementsAre("started lo", "completed " + file, "started lo", "completed " + file + "2"));
    // A phone that ends leaves a whole file.
    capture->startCapture(file);
    until("started");
    send("hello", "127.0.0.1");
    release();
    EXPECT_THAT(analyse(file, "udp"), HasSubstr("127.0.0.1"));
    std::filesystem::remove(file);
    std::filesystem::remove(file + "2");
}

}  // namespace
}  // namespace Orvane::Pcap
