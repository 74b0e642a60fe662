/*
 * Parses one SDP offer with two media and checks how the session, its codecs and its attributes
 * come out, above all what a medium takes from the session and what it sets itself.
 */
#include "sip/message/SdpContents.h"

#include "sip/message/SipMessage.h"

namespace resip {
namespace {

// The version is 2^64 - 1, the largest that 64 bits hold. Of the audio formats, 0 and 9 have no
// rtpmap but a fixed meaning in RTP/AVP, 96 and 101 are mapped here, and 102 is neither.
constexpr const char* kOffer =
    "v=0\r\n"
    "o=alice 2890844526 18446744073709551615 IN IP4 192.0.2.1\r\n"
    "s=-\r\n"
    "c=IN IP4 192.0.2.1\r\n"
    "t=0 0\r\n"
    "a=ptime:20\r\n"
    "a=sendrecv\r\n"
    "m=audio 49170 RTP/AVP 0 9 96 101 102\r\n"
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
    EXPECT_EQ(codecs,
              "PCMU 0 8000 [] []\n"
              "G722 9 8000 [] []\n"
              "opus 96 48000 [2] [useinbandfec=1; stereo=0]\n"
              "telephone-event 101 8000 [] [0-15]\n");
    EXPECT_THAT(audio.formats, testing::ElementsAre("102"));  // nobody says what it is
    // The mappings have gone into `codecs` and are not given again as attributes.
    EXPECT_FALSE(audio.exists("rtpmap"));
    EXPECT_EQ(audio.getFirstValue("ptime"), "20");
    // The 20 found above is the session's; the medium has no line of its own.
    EXPECT_FALSE(audio.existsOwn("ptime"));
    EXPECT_EQ(audio.connections().front().address, "192.0.2.1");

    const auto& message = session.media()[1];
    // Its own c= line goes before the session's, as does its ptime of 30 before 20.
    EXPECT_EQ(message.connections().front().address, "2001:db8::1");
    EXPECT_THAT(message.getValues("accept-types"), testing::ElementsAre("message/cpim text/plain"));
    EXPECT_EQ(message.getFirstValue("ptime"), "30");
}

}  // namespace
}  // namespace resip
