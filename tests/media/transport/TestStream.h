/*
 * Gives the tests a medium whose events they can wait for. A TestStream creates a stream in a
 * FlowManager and turns what the stream and its flows tell into lines of a shared Log; a test
 * sends, then blocks in waitFor(). The log has a lock because events may come on other threads.
 * The tuples and candidates have none, so they may be read only after the line that announces
 * them.
 */
#pragma once

#include <orvane/MediaTransportsReactorFactory.h>

#include <condition_variable>
#include <iostream>
#include <mutex>
#include <string>
#include <vector>

#include "media/transport/Flow.h"
#include "media/transport/FlowManager.h"
#include "media/transport/MediaTransportsReactorFactoryInterface.h"

namespace flowmanager {

/// What has happened, in order, for a test to wait on. Any thread.
class Log {
public:
    void add(std::string line) {
        std::lock_guard lock(mMutex);
        mLines.push_back(std::move(line));
        mChanged.notify_all();
    }
    /// Whether that many lines like `line` come within ten seconds. "rtp*": any that begins so.
    bool waitFor(const std::string& line, long count = 1) {
        const auto isWanted = [&](const std::string& one) {
            // With "rtp *" the star is cut off and "rtp " must begin the line; without a star the
            // whole line must be equal.
            return line.ends_with('*') ? one.starts_with(line.substr(0, line.size() - 1))
                                       : one == line;
        };
        std::unique_lock lock(mMutex);
        // Lines are not used up. The count runs from the start of the log, or from the last
        // clear(), so waiting twice for one "ready" succeeds at once the second time.
        const bool came = mChanged.wait_for(lock, std::chrono::seconds(10), [&] {
            return std::count_if(mLines.begin(), mLines.end(), isWanted) >= count;
        });
        // After a timeout the log is printed to help find the cause, without the packets, which
        // may be hundreds.
        for (const auto& one : mLines) {
            if (!came && !one.starts_with("rt")) std::cerr << "  heard: " << one << '\n';
        }
        return came;
    }
    // A copy, since the log may grow as soon as the lock is gone.
    std::vector<std::string> lines() {
        std::lock_guard lock(mMutex);
        return mLines;
    }
    void clear() {
        std::lock_guard lock(mMutex);
        mLines.clear();
    }

private:
    std::mutex mMutex;
    std::condition_variable mChanged;
    std::vector<std::string> mLines;
};

/// A pool of reactors for one test.
struct TestReactors {
    /// 0: as many as there are processors.
    explicit TestReactors(int count = 0) {
        for (int i = 0; i < count; ++i) pool->initializeSingleReactor();
        if (count == 0) pool->initialize();
        pool->addRef();
    }
    // The tests declare their reactors before the FlowManager, so that this runs when the manager
    // is gone.
    ~TestReactors() { pool->release(); }

    Orvane::Media::MediaTransportsReactorFactoryInterface* const pool =
        static_cast<Orvane::Media::MediaTransportsReactorFactoryInterface*>(
            Orvane::Media::MediaTransportsReactorFactory::create());
};

// Made for designated initializers: a test names only what differs from a plain stream on
// loopback. C++ wants the names in the order of this declaration.
struct TestStreamOptions {
    MediaStream::NatTraversalMode mode = MediaStream::NoNatTraversal;
    bool rtcp = false;
    std::string address = "127.0.0.1";
    std::string server = {};
    std::uint16_t serverPort = 0;
    std::string user = {}, password = {};
    bool turn = false;
    unsigned port = 0;
};

/// One medium of one end, with all that it tells: "ready", "error 437", "ice", "dtls", "way", and
/// each packet as "rtp ..." or "rtcp ...".
class TestStream final : public MediaStreamHandler {
public:
    explicit TestStream(FlowManager& manager, const TestStreamOptions& options = {})
        : stream(manager.createMediaStream(
              *this, reTurn::StunTuple(reTurn::StunTuple::UDP, options.address, options.port),
              options.rtcp, options.mode, options.server, options.serverPort, options.user,
              options.password, options.turn, 0)) {
        // There is no RTCP flow unless the options ask for one. The handler is set before
        // receiving begins, so that no early packet is lost.
        for (const auto& flow : {stream->rtpFlow(), stream->rtcpFlow()}) {
            if (!flow) continue;
            flow->setHandler(std::make_shared<Receiver>(sharedLog));
            flow->beginReceiving();
        }
    }

    reTurn::StunTuple rtpAddress() const { return stream->rtpFlow()->getLocalTuple(); }
    // Sets the way for RTP only; the RTCP flow, if there is one, keeps its own destination.
    void sendTo(const reTurn::StunTuple& peer) {
        stream->rtpFlow()->setActiveDestination(peer.getAddress().addressText(),
                                                static_cast<std::uint16_t>(peer.getPort()), {}, {},
                                                false);
    }
    /// An RTP packet, or an RTCP one, with this text behind its head of 12 or 8 bytes.
    void send(const std::string& text, bool isRtcp = false) {
        // The lengths are given because the heads contain zeros. 0xC9 is 201, a receiver report,
        // and its length field of 1 means two words, the 8 bytes of the head.
        std::string packet = isRtcp ? std::string("\x80\xC9\0\1\0\0\0\1", 8)
                                    : std::string("\x80\0\0\0\0\0\0\0\0\0\0\1", 12);
        if (!isRtcp) {
            // The number is raised here and used again in the next line. The first packet has
            // number 1, and number 256 is written as 1, 0.
            packet[2] = static_cast<char>(++sequence >> 8);
            packet[3] = static_cast<char>(sequence);
        }
        packet += text;
        // Without an RTCP flow both kinds share the RTP one. The flag still goes along, because
        // the sender cannot treat them alike.
        const auto flow = isRtcp && stream->rtcpFlow() ? stream->rtcpFlow() : stream->rtpFlow();
        flow->sender()->send({reinterpret_cast<const std::uint8_t*>(packet.data()), packet.size()},
                             isRtcp);
    }

    /// A second of noise in G.711.
    void talk() {
        // 12 bytes of head and 160 samples, which are 20 ms at 8000 a second.
        std::vector<std::uint8_t> packet(172);
        // Four samples low and four high give a square wave of 1000 Hz. In mu-law 0x10 stands for
        // -15,996 and 0x90 for 15,996.
        for (std::size_t i = 12; i < packet.size(); ++i) packet[i] = i % 8 < 4 ? 0x10 : 0x90;
        packet[0] = 0x80;
        packet[11] = 1;
        // Blocks for about a second, at the pace of real sound. The numbers begin at 0 in each
        // call and leave `sequence` alone, so a second call repeats those of the first.
        for (unsigned i = 0; i < 50; ++i) {
            packet[3] = static_cast<std::uint8_t>(i);
            // The timestamp counts samples. The last one is 49 * 160 = 7840, or 0x1EA0, so the two
            // low bytes are enough.
            packet[6] = static_cast<std::uint8_t>(i * 160 >> 8);
            packet[7] = static_cast<std::uint8_t>(i * 160);
            stream->rtpFlow()->sender()->send(packet, false);
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
    }

    const std::shared_ptr<Log> sharedLog = std::make_shared<Log>();  ///< flows end after the stream
    Log& log = *sharedLog;
    RtpRtcpTuples tuples;                ///< once "ready" is there
    reTurn::IceCandidate local, remote;  ///< once "ice" is there
    // Stays below everything the callbacks write. Members are set up in this order, and the stream
    // may call back while it is being created; at the end it goes before them.
    MediaStreamPtr stream;
    unsigned sequence = 0;  ///< of the latest packet

private:
    class Receiver final : public FlowHandler {
    public:
        explicit Receiver(std::shared_ptr<Log> log) : mLog(std::move(log)) {}
        void onReceiveSuccess(Flow&, const resip::Tuple&, std::span<const std::uint8_t> packet,
                              bool isRtcp) override {
            const std::size_t head = isRtcp ? 8 : 12;
            // A packet shorter than its head gives an empty text; subspan() must not start behind
            // the end.
            const auto body = packet.subspan(std::min(head, packet.size()));
            mLog->add((isRtcp ? "rtcp " : "rtp ") + std::string(body.begin(), body.end()));
        }
        void onWayOpened(Flow&) override { mLog->add("way"); }
        // Not logged, so that failures to receive do not disturb tests that count lines.
        void onReceiveFailure(Flow&, const reTurn::asio_error_code&) override {}
        void onFlowDestroyed(Flow&) override { mLog->add("destroyed"); }

    private:
        const std::shared_ptr<Log> mLog;
    };

    void onMediaStreamReady(MediaStream&, const RtpRtcpTuples& addresses) override {
        // The fields are written before the line is added. The lock of the log then makes them
        // visible to a thread that has seen the line.
        tuples = addresses;
        log.add("ready");
    }
    void onMediaStreamError(MediaStream&, unsigned code) override {
        log.add("error " + std::to_string(code));
    }
    void onRelayLost(MediaStream&) override { log.add("relay lost"); }
    void onIceComplete(MediaStream&, const reTurn::IceCandidate& rtp, const reTurn::IceCandidate&,
                       const reTurn::IceCandidate& peer, const reTurn::IceCandidate&,
                       bool) override {
        local = rtp;
        remote = peer;
        log.add("ice");
    }
    void onIceFailed(MediaStream&, const reTurn::StunTuple&, const reTurn::StunTuple&,
                     bool) override {
        log.add("ice failed");
    }
    void onDtlsHandshakeComplete(MediaStream&) override { log.add("dtls"); }
    void onDtlsFailed(MediaStream&, DtlsFailure why) override {
        log.add("dtls failed " + std::to_string(static_cast<int>(why)));
    }
};

}  // namespace flowmanager
