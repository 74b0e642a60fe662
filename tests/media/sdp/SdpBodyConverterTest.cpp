/*
 * Converts short SDP texts and compares the fields of the resulting `Sdp` with what the lines
 * mean. Each test writes its lines with plain line feeds, and `convert` puts the session head
 * before them, sets the line ends that SDP wants and runs both the parser and the converter, so an
 * exception may come from either. The last two tests look at cost: text that is short but
 * multiplies must be left alone or refused.
 */
#include "media/sdp/SdpBodyConverter.h"

#include <gtest/gtest.h>

#include <ctime>
#include <functional>

#include "sip/message/SdpContents.h"

using namespace sdpcontainer;

namespace {

// Ends with c=, so that a test can go on with b=, t= or m= in the order that SDP asks for.
constexpr const char* kHead = "v=0\r\no=- 1 1 IN IP4 192.0.2.1\r\ns=-\r\nc=IN IP4 192.0.2.1\r\n";

Sdp convert(const std::string& lines) {
    std::string text = kHead;
    for (const char c : lines) text += c == '\n' ? std::string("\r\n") : std::string(1, c);
    return recon::SdpBodyConverter::convert(resip::SdpContents(text));
}

/// "192.0.2.1:5000 192.0.2.1:5002"
std::string toText(const std::vector<SdpConnection>& connections) {
    std::string text;
    for (const auto& connection : connections) {
        if (!text.empty()) text += ' ';
        text += connection.address.toString() + ':' + std::to_string(connection.port);
    }
    return text;
}

}  // namespace

TEST(SdpBodyConverter, WhereRtpAndRtcpGo) {
    struct Case {
        const char* lines;
        const char* rtp;
        const char* rtcp;
    };
    // Without a=rtcp, RTCP goes to the port after that of RTP; "5000/2" stands for two pairs,
    // 5000/5001 and 5002/5003. RTCP is off when RR and RS are both 0, and each is inherited by
    // itself: RS:800 at the medium overrides the session's 0, and RTCP is back although RR stays
    // 0.
    for (const auto& c : std::initializer_list<Case>{
             {"m=audio 5000 RTP/AVP 0\n", "192.0.2.1:5000", "192.0.2.1:5001"},
             {"m=audio 5000/2 RTP/AVP 0\n", "192.0.2.1:5000 192.0.2.1:5002",
              "192.0.2.1:5001 192.0.2.1:5003"},
             {"m=audio 5000 RTP/AVP 0\na=rtcp:5005\n", "192.0.2.1:5000", "192.0.2.1:5005"},
             {"m=audio 5000 RTP/AVP 0\na=rtcp:7 IN IP6 2001:db8::1\n", "192.0.2.1:5000",
              "2001:db8::1:7"},
             {"b=RR:0\nb=RS:0\nt=0 0\nm=audio 5000 RTP/AVP 0\n", "192.0.2.1:5000", ""},
             {"b=RR:0\nb=RS:0\nt=0 0\nm=audio 5000 RTP/AVP 0\nb=RR:0\n", "192.0.2.1:5000", ""},
             {"b=RR:0\nb=RS:0\nt=0 0\nm=audio 5000 RTP/AVP 0\nb=RS:800\n", "192.0.2.1:5000",
              "192.0.2.1:5001"},
         }) {
        // A copy, as the converted description is gone at the end of this statement.
        const auto line = convert(c.lines).mediaLines.at(0);
        EXPECT_EQ(toText(line.connections), c.rtp) << c.lines;
        EXPECT_EQ(toText(line.rtcpConnections), c.rtcp) << c.lines;
    }
}

TEST(SdpBodyConverter, KeysInTheDescription) {
    struct Case {
        const char* value;
        CryptoSuite suite;
        // 0 stands for not given. "2^20" is 1048576, "1000" is taken as it is, and an exponent too
        // large for the field gives 0. "7:2" right behind the key is known by its colon as MKI 7
        // of 2 bytes, not as a lifetime.
        std::uint32_t lifetime, mki;
        unsigned mkiLength;
    };
    for (const auto& c : std::initializer_list<Case>{
             {"1 AES_CM_128_HMAC_SHA1_80 inline:a2V5|2^20|1:4", CryptoSuite::AesCm128HmacSha1Tag80,
              1 << 20, 1, 4},
             {"1 aes_cm_256_hmac_sha1_32 inline:a2V5|2^0", CryptoSuite::Aes256CmHmacSha1Tag32, 1, 0,
              0},
             {"1 AEAD_AES_128_GCM inline:a2V5|1000|7:2", CryptoSuite::AeadAes128Gcm, 1000, 7, 2},
             {"1 AEAD_AES_256_GCM inline:a2V5|7:2 KDR=1 UNENCRYPTED_SRTCP",
              CryptoSuite::AeadAes256Gcm, 0, 7, 2},
             {"1 AES_CM_128_HMAC_SHA1_80 inline:a2V5|2^4294967295",
              CryptoSuite::AesCm128HmacSha1Tag80, 0, 0, 0},
         }) {
        const auto line =
            convert(std::string("m=audio 9 RTP/SAVP 0\na=crypto:") + c.value + "\n").mediaLines[0];
        ASSERT_EQ(line.cryptos.size(), 1u) << c.value;
        EXPECT_EQ(line.cryptos[0].suite, c.suite) << c.value;
        const SdpCryptoKeyParam& param = line.cryptos[0].keyParams.at(0);
        EXPECT_EQ(param.key, "a2V5") << c.value;
        EXPECT_EQ(param.lifetime, c.lifetime) << c.value;
        EXPECT_EQ(param.mki, c.mki) << c.value;
        EXPECT_EQ(param.mkiLength, c.mkiLength) << c.value;
    }
}

TEST(SdpBodyConverter, MediaInheritWhatTheSessionSays) {
    const Sdp sdp = convert(
        "t=0 0\na=recvonly\na=ice-ufrag:all\na=ice-pwd:secret\n"
        "a=fingerprint:sha-1 AA:BB\na=fingerprint:sha-256 cc:dd\na=group:anat 1 2\n"
        "m=audio 5000 UDP/TLS/RTP/SAVPF 0\na=sendonly\na=ice-ufrag:own\na=ptime:30\n"
        "a=candidate:1 1 UDP 1 192.0.2.1 5001 typ relay raddr 192.0.2.9 x y\n"
        "a=candidate:10 1 UDP 7 192.0.2.1 5000 typ host generation 0\n"
        "a=candidate:2 1 tcp 9 192.0.2.1 9 typ host tcptype active\n"
        "m=Video 6000 RTP/AVP 96\na=rtpmap:96 H264/90000\na=rtcp-fb:* nack pli\n");
    const auto& audio = sdp.mediaLines.at(0);
    EXPECT_EQ(audio.protocol, TransportProtocol::Unknown);
    EXPECT_EQ(audio.direction, Direction::SendOnly);
    EXPECT_EQ(audio.iceUfrag, "own");
    EXPECT_EQ(audio.icePwd, "secret");
    // Of the two fingerprints of the session that of SHA-256 is taken, and in capitals.
    EXPECT_EQ(audio.fingerprint, "CC:DD");
    // 30 ms from a=ptime, in microseconds.
    EXPECT_EQ(audio.codecs.at(0).packetTime, 30000u);
    // All candidates name component 1, so it is the ports that count: 5000 is where RTP goes and
    // 5001 where RTCP goes.
    EXPECT_TRUE(audio.hasRtpCandidate() && audio.hasRtcpCandidate());
    // The TCP candidate is left out. The others are ordered by priority, 7 before 1, although the
    // text has them the other way round.
    ASSERT_EQ(audio.candidates().size(), 2u);
    EXPECT_EQ(audio.candidates().begin()->foundation, "10");
    EXPECT_EQ(audio.candidates().rbegin()->relatedAddress, "192.0.2.9");

    const auto& video = sdp.mediaLines.at(1);
    EXPECT_EQ(video.mediaType, MediaType::Video);
    EXPECT_EQ(video.direction, Direction::RecvOnly);
    // -1 stands for the asterisk, feedback for every payload type.
    EXPECT_EQ(video.rtcpFeedback.at(0).payloadType, -1);
    EXPECT_EQ(sdp.groups.at(0).mids, (std::vector<resip::Data>{"1", "2"}));
}

TEST(SdpBodyConverter, RefusesWhatIsMalformedAndLeavesOutWhatIsUnknown) {
    struct Case {
        const char* attribute;
        // True where the whole description is refused with an exception; false where the attribute
        // is dropped and the medium stays. A potential configuration is checked as well but not
        // applied: a broken a=acap is refused, a well-formed one gives no key.
        bool isMalformed;
    };
    for (const auto& c : std::initializer_list<Case>{
             {"crypto:1 NEW_SUITE inline:a", false},
             {"crypto:x AES_CM_128_HMAC_SHA1_80 inline:a", true},
             {"crypto:1 AES_CM_128_HMAC_SHA1_80 inline", true},
             {"crypto:1 AES_CM_128_HMAC_SHA1_80 inline:a WSH", true},
             {"candidate:1 1 UDP 1 192.0.2.1 5000", false},
             {"candidate:1 x UDP 1 192.0.2.1 5000 typ host", true},
             {"ssrc:4711", true},
             {"rtcp:port", true},
             {"tcap:1 RTP/SAVP\na=acap:1 crypto:1 AES_CM_128_HMAC_SHA1_80 inline:a\na=pcfg:1 t=1 "
              "a=[1]|2",
              false},
             {"acap:1 crypto:x AES_CM_128_HMAC_SHA1_80 inline:a\na=pcfg:1 a=1", true},
         }) {
        const std::string lines = std::string("m=audio 9 RTP/AVP 0\na=") + c.attribute + "\n";
        if (c.isMalformed) {
            EXPECT_THROW(convert(lines), resip::ParseException) << lines;
        } else {
            const auto line = convert(lines).mediaLines.at(0);
            EXPECT_TRUE(line.cryptos.empty() && line.candidates().empty()) << lines;
        }
    }
}

/// One attribute of 25 KB, named 12,000 times for each of five media: 1.5 GB out of 50 KB.
TEST(SdpBodyConverter, BuildsNoVariantsOfWhatCouldBe) {
    std::string lines = "a=acap:1 ssrc:1 " + std::string(25'000, 'x') + "\na=pcfg:1 a=1";
    // Gives 60 alternatives, divided by "|", of 200 references each. They stand before the first
    // medium and so hold for all five.
    for (int i = 0; i < 12'000; ++i) lines += i % 200 ? ",1" : "|1";
    lines += "\n";
    for (int i = 0; i < 5; ++i) lines += "m=audio 9 RTP/AVP 0\n";
    const std::clock_t start = std::clock();
    EXPECT_EQ(convert(lines).mediaLines.size(), 5u);
    EXPECT_LT(static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC, 0.5);
}

/// Each medium would have all of them: 50 KB, and a tenth of a second each time.
TEST(SdpBodyConverter, RefusesMuchThatHoldsForManyMedia) {
    std::string lines;
    for (int i = 0; i < 200; ++i) {
        lines += "a=candidate:1 1 UDP 1 192.0.2.1 5000 typ host" + std::string(200, ' ') + "\n";
    }
    EXPECT_EQ(convert(lines + "m=audio 9 RTP/AVP 0\n").mediaLines.size(), 1u);
    // One medium with these 200 candidates was accepted. Sixty need little more than 1 KB of text
    // but would hold 12,000 candidates, so the limit has to look at the product and not at the
    // length.
    for (int i = 0; i < 60; ++i) lines += "m=audio 9 RTP/AVP 0\n";
    EXPECT_THROW(convert(lines), resip::ParseException);
}
