// Encrypted calls to a softphone of another make: it whistles, and tells whether it hears us.

#include <link.h>
#include <malloc.h>
#include <srtp2/srtp.h>

#include "Baresip.h"
#include "TestStream.h"
#include "base/Random.h"
#include "media/transport/RTPPortAllocator.h"
#include "media/transport/SrtpSession.h"
#include "sip/CallLog.h"
#include "sip/UserAgent.h"

namespace flowmanager {
namespace {

using resip::Baresip;

/// One call, with a peer and a SIP agent of its own.
class SecureCall {
public:
    // The encryption goes into the peer's account as its mediaenc parameter. Both modules are
    // loaded for every call, so only that parameter decides between keys in the SDP and DTLS.
    SecureCall(FlowManager& manager, const std::string& encryption)
        : mBaresip("ausine,440", ";mediaenc=" + encryption,
                   "module srtp.so\nmodule dtls_srtp.so\n") {
        unsigned rtcp = 0;
        // The allocator is a temporary, but the pair stays reserved until the destructor gives it
        // back through the static freeRTPPortPair().
        recon::RTPPortAllocator().allocateRTPPort(mPort, rtcp, {}, "127.0.0.1");
        // The stream has to sit on the reserved port, because connect() writes the same number
        // into its offer.
        stream =
            std::make_unique<TestStream>(manager, TestStreamOptions{.rtcp = true, .port = mPort});
        mAlice.dum->setInviteSessionHandler(&mLog);
    }
    // The stream goes first, so that its sockets no longer use the pair when somebody else may get
    // it.
    ~SecureCall() {
        stream = nullptr;
        recon::RTPPortAllocator::freeRTPPortPair(mPort);
    }

    /// The peer's line for audio; its port is 0 when there is no call.
    resip::SdpMedium connect(const std::string& protocol, const std::string& attributes) {
        // Payload type 0 is G.711 in its mu-law form, the only format on offer and the one that
        // talk() sends. The attributes end the text, so they must bring their own line ends.
        const resip::SdpContents offer(
            "v=0\r\no=- 7 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\nm=audio " +
            std::to_string(mPort) + " " + protocol + " 0\r\n" + attributes);
        mAlice.dum->send(mAlice.dum->makeInviteSession(resip::NameAddr(mBaresip.uri()), &offer));
        // ASSERT_TRUE cannot stand in a function that returns a value. The failure is therefore
        // noted here, and the caller stops at the port of the empty medium.
        EXPECT_TRUE(resip::drive({&mAlice}, [&] { return mLog.has("connected"); })) << mLog.heard;
        if (!mLog.has("connected")) return {};
        return mLog.call->remoteSdp().session().media().front();
    }
    // RTCP is sent to the port after that of RTP; an a=rtcp line in the answer is not looked at.
    void send(const resip::SdpMedium& peer) {
        const auto port = static_cast<std::uint16_t>(peer.port);
        stream->stream->rtpFlow()->setActiveDestination("127.0.0.1", port, {}, {}, false);
        stream->stream->rtcpFlow()->setActiveDestination("127.0.0.1", port + 1, {}, {}, false);
    }
    // Looks for more than 1000 samples above 1000 within one recording. The square wave of talk()
    // swings between about -16,000 and 16,000, and only its upper half counts here, so a click or
    // a faint hum is not enough.
    bool isHeard() const {
        for (const auto& sound : mBaresip.heard()) {
            const auto isLoud = [](std::int16_t sample) { return sample > 1000; };
            if (std::count_if(sound.samples.begin(), sound.samples.end(), isLoud) > 1000) {
                return true;
            }
        }
        return false;
    }

    std::unique_ptr<TestStream> stream;

private:
    Baresip mBaresip;
    unsigned mPort = 0;
    resip::UserAgent mAlice;
    resip::CallLog mLog;
};

// libsrtp has one state for the whole process. Here the application has started it before us and
// then shuts it down behind our back; sessions must still come into being after both.
TEST(SrtpSession, SharesItsLibraryWithTheApplication) {
    // 30 bytes are a key of 16 and a salt of 14.
    const SrtpKey key{AesCm128Tag80, std::string(30, 'k')};
    ASSERT_EQ(srtp_init(), 0);
    EXPECT_TRUE(SrtpSession::startLibrary());
    EXPECT_TRUE(SrtpSession::create(SrtpSession::Direction::Outbound, key));
    ASSERT_EQ(srtp_shutdown(), 0);
    EXPECT_TRUE(SrtpSession::create(SrtpSession::Direction::Outbound, key));
}

/// Programs that bring their libraries along have no others.
TEST(SrtpSession, NeedsNoLibraryThatTheLinkerDoesNotName) {
    // The callback runs once for each loaded object. The comma expression counts and then returns
    // 0, since any other value would end the walk early.
    const auto countLibraries = [] {
        int count = 0;
        ::dl_iterate_phdr(
            [](dl_phdr_info*, std::size_t, void* to) { return ++*static_cast<int*>(to), 0; },
            &count);
        return count;
    };
    const int before = countLibraries();
    EXPECT_TRUE(SrtpSession::startLibrary());
    EXPECT_EQ(countLibraries(), before);
}

// One inbound session hears a steady speaker and 20,000 strangers with one packet each. It must go
// on understanding the speaker without keeping much for each stranger.
TEST(SrtpSession, RemembersWhoSpeaksAndNotAllWhoEverDid) {
    ASSERT_TRUE(SrtpSession::startLibrary());
    const SrtpKey key{AesCm128Tag80, std::string(30, 'k')};
    const auto inbound = SrtpSession::create(SrtpSession::Direction::Inbound, key);
    const auto speaker = SrtpSession::create(SrtpSession::Direction::Outbound, key);
    // Builds an RTP packet of 12 bytes of head and 8 of zeros, protects it in place and tells
    // whether the inbound session accepts it. The array has kTrailer bytes to spare because
    // protect() makes the packet longer: by 10 bytes, to 30, with an 80-bit tag. Only the low 16
    // bits of the number travel.
    const auto isHeard = [&](SrtpSession& sender, unsigned source, unsigned number) {
        const auto byte = [](unsigned value) { return static_cast<std::uint8_t>(value); };
        constexpr std::size_t kSize = 20;
        std::uint8_t packet[kSize + SrtpSession::kTrailer] = {0x80, 0, byte(number >> 8),
                                                              byte(number)};
        packet[9] = byte(source >> 16);
        packet[10] = byte(source >> 8);
        packet[11] = byte(source);
        const std::size_t size = sender.protect(packet, kSize, false);
        return !inbound->unprotect({packet, size}, false).empty();
    };
    // Past 65,536 both ends count one rollover that is not in the packet, and the tag depends on
    // it. If the inbound session forgot the speaker and learnt it anew, it would begin with no
    // rollover and refuse the packets checked below.
    unsigned number = 0;
    while (number < 70'000) isHeard(*speaker, 0, ++number);  // they begin anew at 65,536
    const auto before = mallinfo2().uordblks;
    std::shared_ptr<SrtpSession> others;
    for (unsigned i = 0; i < 20'000; ++i) {
        if (i % 100 == 0) {
            // The senders keep something for each source as well. A new one for every hundred
            // sources holds that down, so that the measured growth is that of the inbound session.
            others = SrtpSession::create(SrtpSession::Direction::Outbound, key);
            ASSERT_TRUE(isHeard(*speaker, 0, ++number));
        }
        ASSERT_TRUE(isHeard(*others, i + 1, 1));
    }
    // A million bytes over 20,000 sources is 50 for each, too little to keep a stream's state for
    // all of them.
    EXPECT_LT(mallinfo2().uordblks, before + 1'000'000);
}

// Sets up five calls that live side by side, four with keys in the SDP and one with DTLS, and only
// then lets sound pass in each, both ways.
TEST(SecureCall, EachSuiteProtectsSoundAndReports) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    manager.initializeDtlsFactory("a@example.org", 1001, "", "");

    struct Suite {
        const char* name;
        SrtpCryptoSuite suite;
    };
    std::map<std::string, std::unique_ptr<SecureCall>> calls;
    for (const Suite& one :
         {Suite{"AES_CM_128_HMAC_SHA1_80", AesCm128Tag80},
          Suite{"AES_CM_128_HMAC_SHA1_32", AesCm128Tag32}, Suite{"AEAD_AES_128_GCM", AesGcm128},
          Suite{"AEAD_AES_256_GCM", AesGcm256}}) {
        SecureCall& call = *(calls[one.name] = std::make_unique<SecureCall>(manager, "srtp-mand"));
        // The length counts key and salt together, as the inline value holds the two joined: 30
        // bytes, or 40 characters of base64, for the first suite.
        const auto key = resip::Random::getCryptoRandom(
            MediaStream::getSrtpCryptoPolicy(one.suite).cipherKeyLength);
        const auto peer =
            call.connect("RTP/SAVP", std::string("a=crypto:1 ") + one.name +
                                         " inline:" + key.toBase64().c_str() + "\r\n");
        ASSERT_NE(peer.port, 0) << one.name;
        const std::string theirs = peer.getValues("crypto").front().toString();
        // Each end chooses the key for what it sends. Ours from the offer protects the outbound
        // packets, and theirs from the answer opens the inbound ones; the 7 skips the word inline
        // with its colon.
        call.stream->stream->createOutboundSRTPSession({one.suite, key});
        call.stream->stream->createInboundSRTPSession(
            {one.suite, resip::Data(theirs.substr(theirs.find("inline:") + 7)).fromBase64()});
        call.send(peer);
    }
    {
        SecureCall& call = *(calls["DTLS"] = std::make_unique<SecureCall>(manager, "dtls_srtp"));
        const auto peer = call.connect("UDP/TLS/RTP/SAVP",
                                       "a=setup:actpass\r\na=fingerprint:SHA-256 " +
                                           manager.getMyCertFingerprint().toString() + "\r\n");
        ASSERT_NE(peer.port, 0);
        const std::string theirs = peer.getValues("fingerprint").front().toString();
        // RTP and RTCP have a port each and so a handshake each; both flows need the fingerprint
        // to check the peer's certificate. The attribute is the name of the hash, a space and the
        // digest, and only the digest is passed on.
        for (const auto& flow : {call.stream->stream->rtpFlow(), call.stream->stream->rtcpFlow()}) {
            flow->setRemoteSDPFingerprint(theirs.substr(theirs.find(' ') + 1));
        }
        call.send(peer);
        EXPECT_TRUE(call.stream->log.waitFor("dtls"));
    }

    for (const auto& [name, call] : calls) {
        // Blocks for a second while 50 packets go out. The peer whistles meanwhile, so that about
        // as many come in.
        call->stream->talk();
        EXPECT_TRUE(call->stream->log.waitFor("rtp *", 50)) << name;
        EXPECT_TRUE(call->stream->log.waitFor("rtcp *")) << name;
        EXPECT_TRUE(call->isHeard()) << name;
    }
}

}  // namespace
}  // namespace flowmanager
