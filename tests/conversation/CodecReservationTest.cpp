/*
 * Checks that a call gives back its share of H.264 once its answer shows that it is not used.
 * `take` trims an offer to what can be had, and `keepAnswered` frees the rest.
 */
#include "conversation/CodecReservation.h"

#include <gtest/gtest.h>

#include "media/codecs/CodecFactoryImpl.h"
#include "sip/message/SdpContents.h"

namespace recon {
namespace {

#define SESSION "v=0\r\no=- 1 1 IN IP4 192.0.2.1\r\ns=-\r\nc=IN IP4 192.0.2.1\r\nt=0 0\r\n"
#define VP8 "a=rtpmap:100 VP8/90000\r\n"
#define H264 "a=rtpmap:126 H264/90000\r\n"

// Three calls can use H.264 at once.
TEST(CodecReservation, KeepsNoH264FromOthersThatTheCallDoesNotUse) {
    const auto codecs = std::make_shared<webrtc_recon::CodecFactoryImpl>();
    const auto takesH264 = [&](CodecReservation& call) {
        auto offer = resip::SdpContents(SESSION "m=video 5000 RTP/AVP 126 100\r\n" H264 VP8);
        call.take(codecs, offer);
        // Two codecs mean that H.264 was granted; without it VP8 stands alone.
        return offer.session().media().front().codecs.size() == 2;
    };
    const struct {
        const char* answer;
        bool usesH264;
    } cases[] = {
        {SESSION "m=video 6000 RTP/AVP 126\r\n" H264, true},
        {SESSION "m=video 6000 RTP/AVP 100\r\n" VP8, false},
        {SESSION "m=video 0 RTP/AVP 126\r\n" H264, false},
    };
    for (const auto& c : cases) {
        CodecReservation calls[3], another;
        for (CodecReservation& call : calls) EXPECT_TRUE(takesH264(call));
        // The three calls fill all places. Port 0 refuses the stream, so the last answer frees one
        // though it lists H.264.
        calls[1].keepAnswered(resip::SdpContents(c.answer));
        EXPECT_EQ(takesH264(another), !c.usesH264) << c.answer;
    }
}

}  // namespace
}  // namespace recon
