/*
 * Races senders of RTP and RTCP against changes of key, suite, destination and redundancy, and
 * searches all that the peer gets for a readable secret. The threads of Senders share the flow's
 * sender and never pause, while the test's own thread makes the changes and empties the peer's
 * socket between them.
 */
#include "TestStream.h"
#include "media/transport/DatagramSocket.h"

namespace flowmanager {
namespace {

constexpr std::string_view kSecret = "nobody else may read this";

/// Senders of RTP and RTCP that never stop, as an engine's threads are.
class Senders {
public:
    explicit Senders(std::shared_ptr<FlowSender> sender) {
        for (const bool isRtcp : {false, true}) {
            mThreads.emplace_back([this, sender, isRtcp] {
                std::vector<std::uint8_t> packet(12);
                packet[0] = 0x80;
                packet[1] = isRtcp ? 200 : 0;
                packet.insert(packet.end(), kSecret.begin(), kSecret.end());
                while (!mStop) {
                    // The sequence number has 16 bits, high byte first: after 00 FF comes 01 00.
                    if (!isRtcp && ++packet[3] == 0) ++packet[2];
                    sender->send(packet, isRtcp);
                }
            });
        }
    }
    // The threads use mStop, so they must have ended before the members go.
    ~Senders() {
        mStop = true;
        for (auto& thread : mThreads) thread.join();
    }

private:
    std::atomic<bool> mStop{false};
    std::vector<std::thread> mThreads;
};

TEST(SendPath, NothingLeavesInClearWhateverChangesMeanwhile) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    reTurn::asio_error_code error;
    const auto peer = DatagramSocket::bind(*resip::GenericIPAddress::parse("127.0.0.1"), error);
    const auto port = static_cast<std::uint16_t>(peer->localAddress().getPort());
    unsigned received = 0;
    const auto read = [&] {
        std::uint8_t buffer[2000];
        resip::GenericIPAddress source;
        // Takes what is waiting and returns at the first empty packet.
        while (true) {
            const auto packet = peer->receive(buffer, source, error);
            if (packet.empty()) return;
            ++received;
            EXPECT_EQ(std::search(packet.begin(), packet.end(), kSecret.begin(), kSecret.end()),
                      packet.end());
        }
    };

    for (int round = 0; round < 20; ++round) {
        TestStream one(manager);
        // The threads start before encryption is asked for and before there is a destination, so
        // the beginning is raced too.
        const Senders senders(one.stream->rtpFlow()->sender());
        one.stream->setSrtpOutboundActive(true);
        for (int key = 0; key < 20; ++key) {
            // Keys 0 and 1 have the same bytes but different suites; key 2 changes both.
            const auto suite = key % 2 == 0 ? AesCm128Tag80 : AesCm128Tag32;
            one.stream->createOutboundSRTPSession(
                {suite, std::string(30, static_cast<char>(key / 2))});
            // The port is 0 for keys 4, 9, 14 and 19, so the destination changes back and forth.
            one.stream->rtpFlow()->setActiveDestination("127.0.0.1", key % 5 == 4 ? 0 : port, {},
                                                        {}, false);
            one.stream->rtpFlow()->setRedundancyFactor(1 + key % 2);
            one.stream->rtpFlow()->setHandler(nullptr);  // waits for what was posted before
            read();
        }
    }
    // Without this the test would also pass if nothing arrived.
    EXPECT_GT(received, 100U);
}

}  // namespace
}  // namespace flowmanager
