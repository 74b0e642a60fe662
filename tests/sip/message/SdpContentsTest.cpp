/*
 * Checks that session descriptions can be read, changed and written back. A body accepts any of
 * the texts here and reports errors when session() is asked for, not in the constructor. Media
 * look up attributes and connections in their session when they have none of their own, and the
 * tests follow that link through changes, copies and a replaced session. The last tests cover what
 * is refused and what is hidden from logs.
 */
#include "sip/message/SdpContents.h"

#include "sip/message/SipMessage.h"

namespace resip {
namespace {

// The origin version is the largest 64-bit number. Payload type -1 is out of range, 102 has no
// rtpmap, and ptime stands both in the session and in the second medium.
constexpr const char* kOffer =
    "v=0\r\n"
    "o=alice 2890844526 18446744073709551615 IN IP4 192.0.2.1\r\n"
    "s=-\r\n"
    "c=IN IP4 192.0.2.1\r\n"
    "t=0 0\r\n"
    "a=ptime:20\r\n"
    "a=sendrecv\r\n"
    "m=audio 49170 RTP/AVP 0 9 96 101 102 -1\r\n"
    "a=rtpmap:-1 PCMU/8000\r\n"
    "a=rtpmap:96 opus/48000/2\r\n"
    "a=fmtp:96 useinbandfec=1; stereo=0\r\n"
    "a=rtpmap:101 telephone-event/8000\r\n"
    "a=fmtp:101 0-15\r\n"
    "a=recvonly\r\n"
    "m=message 7394 TCP/MSRP *\r\n"
    "c=IN IP6 2001:db8::1\r\n"
    "a=accept-types:message/cpim text/plain\r\n"
    "a=ptime:30\r\n";

TEST(SdpContents, GivesWhatTheOfferSays) {
    const SdpContents body(kOffer);
    const auto& session = body.session();
    EXPECT_EQ(session.origin.user, "alice");
    EXPECT_EQ(session.origin.version, UINT64_MAX);
    EXPECT_EQ(session.connection().address, "192.0.2.1");
    ASSERT_EQ(session.media().size(), 2u);

    const auto& audio = session.media()[0];
    std::string codecs;
    for (const auto& codec : audio.codecs) {
        codecs += codec.name.toString() + " " + std::to_string(codec.payloadType) + " " +
                  std::to_string(codec.clockRate) + " [" + codec.encodingParameters.toString() +
                  "] [" + codec.formatParameters.toString() + "]\n";
    }
    // 0 and 9 have no rtpmap and take name and rate from the fixed payload types of RTP/AVP. 102
    // and -1 cannot be resolved, so they stay behind in formats, as does the rtpmap of -1 among
    // the attributes.
    EXPECT_EQ(codecs,
              "PCMU 0 8000 [] []\n"
              "G722 9 8000 [] []\n"
              "opus 96 48000 [2] [useinbandfec=1; stereo=0]\n"
              "telephone-event 101 8000 [] [0-15]\n");
    EXPECT_THAT(audio.formats, testing::ElementsAre("102", "-1"));  // what is that?
    EXPECT_THAT(audio.getValues("rtpmap"), testing::ElementsAre("-1 PCMU/8000"));
    // Found in the session, as audio has no ptime itself; the second medium answers 30 from its
    // own line.
    EXPECT_EQ(audio.getFirstValue("ptime"), "20");
    EXPECT_FALSE(audio.existsOwn("ptime"));
    EXPECT_EQ(audio.connections().front().address, "192.0.2.1");

    const auto& message = session.media()[1];
    EXPECT_EQ(message.connections().front().address, "2001:db8::1");
    EXPECT_THAT(message.getValues("accept-types"), testing::ElementsAre("message/cpim text/plain"));
    EXPECT_EQ(message.getFirstValue("ptime"), "30");
}

TEST(SdpContents, WritesEveryLineItsOwnWay) {
    SdpContents body(
        "v=0\n"
        "o=J Doe 1 2 IN IP4 10.47.16.5\n"
        "i=A seminar\n"
        "u=http://example.com/sdp.pdf\n"
        "e=j.doe@example.com (Jane Doe)\n"
        "p=Jane Doe <+1 617 555-6011>\n"
        "c=IN IP4 224.2.17.12/127/3\n"
        "b=AS:128\n"
        "t=2873397496 2873404696\n"
        "r=7d 1h 0 25h\n"
        "z=2882844526 -1h 2898848070 0\n"
        "k=clear:secret\n"
        "x=something new\n"
        "m=audio 49170/2 RTP/AVP 96 0 18\n"
        "a=fmtp:18 annexb=no\n"
        "a=inactive\n"
        "a=rtpmap:96 L8/8000\n"
        "m=image 0 udptl t38\n"
        "c=IN IP6 FF15::101/3\n");
    // Raises 2 to 3, and the changed body is written anew. J Doe gets an underscore because spaces
    // separate the fields of that line, the missing name becomes a dash, 7d becomes 604800 seconds
    // and 25h 90000. The unknown x line is gone. Payload 18, which has an fmtp, gains an rtpmap,
    // while 0 gets none.
    body.session().origin.version++;
    EXPECT_EQ(body.bodyData(),
              "v=0\r\n"
              "o=J_Doe 1 3 IN IP4 10.47.16.5\r\n"
              "s=-\r\n"
              "i=A seminar\r\n"
              "u=http://example.com/sdp.pdf\r\n"
              "e=j.doe@example.com (Jane Doe)\r\n"
              "p=+1 617 555-6011 (Jane Doe)\r\n"
              "c=IN IP4 224.2.17.12/127/3\r\n"
              "b=AS:128\r\n"
              "t=2873397496 2873404696\r\n"
              "r=604800 3600 0 90000\r\n"
              "z=2882844526 -3600 2898848070 0\r\n"
              "k=clear:secret\r\n"
              "m=audio 49170/2 RTP/AVP 96 0 18\r\n"
              "a=rtpmap:96 L8/8000\r\n"
              "a=rtpmap:18 G729/8000\r\n"
              "a=fmtp:18 annexb=no\r\n"
              "a=inactive\r\n"
              "m=image 0 udptl t38\r\n"
              "c=IN IP6 FF15::101/3\r\n");
}

TEST(SdpContents, IsBuiltByTheApplication) {
    SdpContents body;
    auto& session = body.session();
    session.origin = {"-", 7, 1, "2001:db8::1"};
    session.setConnection(SdpConnection("2001:db8::1"));
    SdpMedium audio("audio", 5004, "RTP/AVP");
    audio.codecs = {{"PCMU", 0, 8000}, {"opus", 96, 48000, "2"}};
    audio.addAttribute("sendrecv");
    session.addMedium(audio);
    // The first medium was taken as a copy, so this flag affects just the second, where PCMU gets
    // its rtpmap as well. Opus needs one either way, as 96 has no fixed meaning.
    audio.alwaysWriteRtpmap = true;
    session.addMedium(audio);
    EXPECT_EQ(body.bodyData(),
              "v=0\r\no=- 7 1 IN IP6 2001:db8::1\r\ns=-\r\nc=IN IP6 2001:db8::1\r\nt=0 0\r\n"
              "m=audio 5004 RTP/AVP 0 96\r\na=rtpmap:96 opus/48000/2\r\na=sendrecv\r\n"
              "m=audio 5004 RTP/AVP 0 96\r\na=rtpmap:0 PCMU/8000\r\na=rtpmap:96 opus/48000/2\r\n"
              "a=sendrecv\r\n");

    SdpContents again(body.bodyData());
    again.session();
    EXPECT_EQ(again.bodyData(), body.bodyData());

    // Written as it is, this name would add a medium of its own, so writing throws instead.
    session.name = "x\r\nm=audio 1 RTP/AVP 0";
    EXPECT_THROW(body.bodyData(), ParseException);
}

TEST(SdpContents, MediaKnowWhatTheirSessionSays) {
    SdpContents body(kOffer);
    // Taken before the session changes, so it goes on giving the old ptime and address, even after
    // the body is replaced. Added to the new body, it answers from that session, which has no
    // ptime.
    SdpMedium copy = body.session().media()[0];
    body.session().clearAttribute("ptime");
    body.session().addAttribute("ice-ufrag", "abcd");
    body.session().setConnection(SdpConnection("0.0.0.0"));

    const SdpMedium& audio = body.session().media()[0];
    EXPECT_FALSE(audio.exists("ptime"));
    EXPECT_EQ(audio.getFirstValue("ice-ufrag"), "abcd");
    EXPECT_EQ(audio.connections().front().address, "0.0.0.0");

    body = SdpContents();
    EXPECT_EQ(copy.getFirstValue("ptime"), "20");
    EXPECT_EQ(copy.connections().front().address, "192.0.2.1");
    EXPECT_FALSE(body.session().addMedium(copy).exists("ptime"));
}

TEST(SdpContents, RefusesWhatNobodyCouldFollow) {
    const std::string start = "v=0\r\no=- 1 1 IN IP4 192.0.2.1\r\n";
    const auto times = [](int count, const std::string& line) {
        std::string lines;
        for (int i = 0; i < count; ++i) lines += line;
        return lines;
    };
    // Some cases sit just past a limit, such as port 65536. Sixty-four message media and one audio
    // are refused although 1000 message media alone pass below, so the higher limit does not hold
    // for a mixture.
    for (const std::string& text : {
             std::string(),
             std::string("hello"),
             std::string("v=0\r\ns=-\r\n"),
             std::string("v=0\r\no=1 IN IP4 192.0.2.1\r\n"),
             start + "c=IN IP4\r\n",
             start + "s=a\rb\r\n",
             start + std::string("s=a\0b\r\n", 7),
             start + "m=audio RTP/AVP 0\r\n",
             start + "m=audio 65536 RTP/AVP 0\r\n",
             start + "m=audio 5004/17 RTP/AVP 0\r\n",
             start + "m=audio 5004/4294967295 RTP/AVP 0\r\n",
             start + "m=audio 5004\r\n",
             start + "m=audio 5004 RTP/AVP" + times(65, " 0"),
             start + times(65, "m=audio 5004 RTP/AVP 0\r\n"),
             start + times(64, "m=message 9 TCP/MSRP *\r\n") + "m=audio 5004 RTP/AVP 0\r\n",
             start + times(1001, "m=message 9 TCP/MSRP *\r\n"),
             start + times(257, "a=x\r\n"),
             start + "m=audio 5004 RTP/AVP 0\r\n" + times(257, "a=x\r\n"),
         }) {
        const SdpContents body(text);
        EXPECT_THROW(body.session(), ParseException) << text;
        // A failed parse leaves the text as it came.
        EXPECT_EQ(body.bodyData(), text);
    }
    const SdpContents files(start + times(1000, "m=message 9 TCP/MSRP *\r\n"));
    EXPECT_EQ(files.session().media().size(), 1000u);
}

TEST(SdpContents, IsLoggedWithoutItsKeys) {
    std::ostringstream log;
    // Logging does not need a complete description. The method and the crypto suite stay readable,
    // and just the key material after them is replaced.
    log << SdpContents(
        "k=clear:secret\r\na=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:secret\r\n"
        "a=ice-pwd:secret\r\na=ptime:20\r\n");
    EXPECT_EQ(log.str(),
              "k=clear:<redacted>\r\na=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:<redacted>\r\n"
              "a=ice-pwd:<redacted>\r\na=ptime:20\r\n");
}

}  // namespace
}  // namespace resip
