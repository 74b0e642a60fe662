/*
 * Checks how codecs are listed, matched and adapted to what a peer's format parameters say. The
 * first test covers the parser of those parameters; the factory tests then cover order, limits and
 * matching, and the others the negotiation of H264, VP8, Opus and G.729. The negotiation tests run
 * tables of cases: each case copies the codec's own settings, lets the remote text change the copy
 * and compares the result. The factory tests build on state instead: a priority, a switch or a
 * reservation made in one step shows in the lists of the next.
 */
#include "media/codecs/CodecFactoryImpl.h"

#include <gtest/gtest.h>

#include "media/codecs/FormatParameters.h"
#include "media/codecs/G729CodecImpl.h"
#include "media/codecs/OpusCodecImpl.h"
#include "media/sdp/SdpCodec.h"
#include "sip/message/SdpLines.h"

namespace webrtc_recon {
namespace {

// One channel unless told otherwise, as in an SDP line that names no channels.
sdpcontainer::SdpCodec line(const char* name, unsigned rate, unsigned channels = 1) {
    sdpcontainer::SdpCodec codec;
    codec.mimeType = "audio";
    codec.mimeSubtype = name;
    codec.rate = rate;
    codec.channels = channels;
    return codec;
}

// Names match without regard to case, and quotes around a value are dropped. Neither "bitrate" in
// "maxaveragebitrate" nor "usedtx" in "sprop-usedtx" counts, and an empty item between two
// semicolons is passed over.
TEST(FormatParameters, AreWholeWords) {
    const struct {
        const char* format;
        const char* name;
        const char* value;  // null: none
    } cases[] = {
        {"useinbandfec=1; usedtx=0", "USEDTX", "0"},     {"annexb=\"no\"", "annexb", "no"},
        {"maxaveragebitrate=20000", "bitrate", nullptr}, {"usedtx", "usedtx", ""},
        {"sprop-usedtx=1;;usedtx=0", "usedtx", "0"},     {"", "usedtx", nullptr},
    };
    for (const auto& c : cases) {
        // Keeps two cases apart: a name without a value gives an empty text, a missing name gives
        // nothing.
        const auto wanted = c.value ? std::optional<std::string_view>(c.value) : std::nullopt;
        EXPECT_EQ(formatParameter(c.format, c.name), wanted) << c.format;
    }
    // Numbers are refused, not cut to fit: one above the limit, one with a letter behind it and
    // one too long for 64 bits.
    EXPECT_EQ(formatNumber("a=70000", "a", 0, 48000), std::nullopt);
    EXPECT_EQ(formatNumber("a=1x", "a", 0, 48000), std::nullopt);
    EXPECT_EQ(formatNumber("a=99999999999999999999", "a", 0, 48000), std::nullopt);
}

TEST(CodecFactory, OffersTheBestFirst) {
    CodecFactoryImpl factory;
    // Puts the names in a row in the factory's order, a space after each, so that one comparison
    // checks both content and order.
    const auto names = [&](bool disabledToo) {
        recon::SdpCodecs list;
        factory.getSdpCodecs(true, false, disabledToo, list);
        std::string names;
        for (const auto& codec : list) names += codec.mimeSubtype.toString() + ' ';
        return names;
    };
    std::string usual;  // G.729 and others are not in every build
    for (const char* name : {"opus", "G722", "PCMU", "PCMA", "G729", "telephone-event"}) {
        // Codecs that this build lacks are left out of the expectation, but the order of the
        // others still has to hold.
        if (factory.getAudioCodecByName(name, -1)) usual += std::string(name) + ' ';
    }
    EXPECT_EQ(names(false), usual);

    // A priority of 1 puts PCMU behind the others. The lookup also shows that names are found in
    // lower case.
    factory.getAudioCodecByName("pcmu", 8000)->priority = 1;
    EXPECT_TRUE(names(false).ends_with("PCMU "));
    // The display name leads to the same codec. Switched off, it leaves the usual list but keeps
    // its place in the full one.
    factory.getAudioCodecByDisplayName("G711 uLaw")->enabled = false;
    EXPECT_EQ(names(false).find("PCMU"), std::string::npos);
    EXPECT_TRUE(names(true).ends_with("PCMU "));
}

TEST(CodecFactory, OffersH264ToThreeCallsAtOnce) {
    CodecFactoryImpl factory;
    // Switched on to show that rtx follows H264: each apt names the payload type of the line it
    // repeats, and the lines go when H264 does.
    factory.getVideoCodecByName("rtx")->enabled = true;
    // Lists and reserves in one step, so each offer counts as one more call until its list is
    // released.
    const auto offer = [&] {
        recon::SdpCodecs list;
        factory.getSdpCodecs(false, true, false, list);
        factory.reserveCodecs(list);
        return list;
    };
    const auto write = [](const recon::SdpCodecs& list) {
        std::string text;
        for (const auto& codec : list) {
            text += codec.mimeSubtype.toString() + ' ' + std::to_string(codec.payloadType) + ' ' +
                    codec.formatParameters.toString() + '\n';
        }
        return text;
    };
    // Kept, as releaseCodecs() needs the list that was reserved.
    const auto first = offer();
    EXPECT_EQ(write(first),
              "H264 126 profile-level-id=428033;packetization-mode=1\n"
              "H264 127 profile-level-id=428033;packetization-mode=0\n"
              "VP8 100 \nrtx 96 apt=126\nrtx 97 apt=127\n");
    // The second and third call. The fourth finds no H264 left and gets VP8 alone, without an rtx
    // line.
    offer();
    offer();
    EXPECT_EQ(write(offer()), "VP8 100 \n");
    // One call ends, and the next offer gets H264 back with the same payload types as before.
    factory.releaseCodecs(first);
    EXPECT_EQ(write(offer()), write(first));
}

// The limits are counted in macroblocks of 16 x 16. Level 1f is 3.1: 1280 x 720 has 3600 of them,
// times 30 is its 108000 a second. Level 0c is 1.2: 352 x 288 has 396, and 6000 a second leave 15
// pictures. With max-mbps=40500, 720 x 480 has 1350, which allows 30. For VP8, max-fs=3600 is
// again 1280 x 720. Mode 1 is used where the peer names it, else 0.
TEST(VideoCodecs, SendWhatThePeerTakes) {
    CodecFactoryImpl factory;
    const struct {
        const char *codec, *remote;
        int width, height, framerate, kbps, mode;
    } cases[] = {
        {"H264", "profile-level-id=42e01f;packetization-mode=1", 1280, 720, 30, 2000, 1},
        {"H264", "profile-level-id=42e00c", 352, 288, 15, 384, 0},
        {"H264", "", 352, 288, 30, 1200, 0},
        {"H264", "profile-level-id=42e014;max-mbps=40500", 720, 480, 30, 2000, 0},
        {"VP8", "max-fs=3600;max-fr=15", 1280, 720, 15, 2000, 0},
        {"VP8", "", 1920, 1080, 30, 2000, 0},
    };
    for (const auto& c : cases) {
        const auto codec = factory.getVideoCodecByName(c.codec);
        webrtc::VideoCodec sent = codec->forms().back().codec;
        // Starts from the largest size of the codec, so that a smaller one in the result comes
        // from the negotiation.
        sent.width = codec->maxWidth;
        sent.height = codec->maxHeight;
        codec->negotiateFormatParameters(c.remote, sent);
        EXPECT_EQ(std::tuple(sent.width, sent.height, sent.maxFramerate, sent.maxBitrate,
                             sent.packetizationMode),
                  std::tuple(c.width, c.height, c.framerate, c.kbps, c.mode))
            << c.codec << ' ' << c.remote;
    }
}

// Names match without regard to case, and G711U is another name for PCMU. G722 at 16000 finds the
// line with 8000, the clock rate that SDP gives it although it samples at 16000. Opus matches with
// one channel as with two, but PCMU does not match with two. Another rate for opus or
// telephone-event is no match.
TEST(CodecFactory, FindsWhatAPeerMeans) {
    const recon::SdpCodecs ours{line("telephone-event", 8000), line("G722", 8000),
                                line("PCMU", 8000), line("opus", 48000, 2)};
    const struct {
        sdpcontainer::SdpCodec wanted;
        int index;
    } cases[] = {
        {line("pcmu", 8000), 2},      {line("G711U", 8000), 2},
        {line("G722", 16000), 1},     {line("OPUS", 48000, 1), 3},
        {line("opus", 16000, 2), -1}, {line("PCMU", 8000, 2), -1},
        {line("iLBC", 8000), -1},     {line("telephone-event", 48000), -1},
    };
    CodecFactoryImpl factory;
    recon::SdpCodecs known = ours;
    for (const auto& c : cases) {
        // Neither a right answer nor -1, so the test sees whether the function sets the index when
        // it finds nothing.
        int index = 7;
        const auto match = factory.findMatchingCodec(known, ours, c.wanted, index);
        EXPECT_EQ(index, c.index) << c.wanted.mimeSubtype;
        EXPECT_EQ(match.has_value(), c.index >= 0);
    }
}

// The peer can lower the rate but not raise it: 20000 is taken, while 510000 leaves 64000. Values
// out of range are ignored and not moved to the nearest limit, as a bitrate of 100 and a playback
// rate of 96000 show.
TEST(OpusCodec, SendsWhatThePeerWants) {
    OpusCodecImpl opus({-1, "opus", 48000, 960, 2, 64000});
    const struct {
        const char* remote;
        int rate;
        bool dtx;
        std::optional<int> playback;
    } cases[] = {
        {"", 64000, false, {}},
        {"maxaveragebitrate=20000; usedtx=1", 20000, true, {}},
        {"maxaveragebitrate=100;maxplaybackrate=96000", 64000, false, {}},
        {"MaxPlaybackRate=16000;maxaveragebitrate=510000;usedtx=0", 64000, false, 16000},
    };
    for (const auto& c : cases) {
        // A fresh copy, so that no case sees what the one before it has set.
        webrtc::CodecInst sent = opus.codec;
        opus.negotiateFormatParameters(c.remote, sent);
        EXPECT_EQ(sent.rate, c.rate) << c.remote;
        EXPECT_EQ(sent.dtx, c.dtx) << c.remote;
        EXPECT_EQ(sent.maxPlaybackRate, c.playback) << c.remote;
    }

    // A low rate limits what we send, a high one also tells the peer to send more.
    opus.configure(3, 0, false, 32000);
    // Still 64000, the rate the codec was made with, although 32000 is configured. The 128000
    // below is above it and is told.
    EXPECT_EQ(opus.formatParameters, "useinbandfec=1; usedtx=0; maxaveragebitrate=64000");
    opus.configure(3, 0, true, 128000);
    EXPECT_EQ(opus.formatParameters, "useinbandfec=1; usedtx=1; maxaveragebitrate=128000");
}

// Silence is left out if our own switch is on and the peer agrees. A peer that says nothing about
// annexb counts as a no without rfc7261 and as a yes with it. With the switch off, even its yes
// changes nothing.
TEST(G729Codec, LeavesSilenceOutWhenBothAgree) {
    G729CodecImpl g729({18, "G729", 8000, 160, 1, 8000});
    const struct {
        bool annexB, rfc7261;
        const char* remote;
        bool sent;
    } cases[] = {
        {true, false, "", false},
        {true, false, "annexb=yes", true},
        {true, false, "annexb=no", false},
        {true, true, "", true},
        {true, true, "annexb=\"no\"", false},
        {false, true, "annexb=yes", false},
    };
    for (const auto& c : cases) {
        g729.configure(c.annexB, c.rfc7261);
        webrtc::CodecInst sent = g729.codec;
        g729.negotiateFormatParameters(c.remote, sent);
        EXPECT_EQ(sent.annexB, c.sent) << c.remote << c.rfc7261;

        auto offered = line("G729", 8000);
        offered.formatParameters = c.remote;
        resip::SdpCodec answer;
        g729.adjustOutgoingCodec(offered, answer);
        // The answer speaks of annexb in one case: rfc7261 is on and the offer says no, with or
        // without quotes. Else its parameters stay empty.
        const bool says = c.rfc7261 && std::string_view(c.remote).find("no") != std::string::npos;
        EXPECT_EQ(answer.formatParameters, says ? "annexb=no" : "");
    }
}

}  // namespace
}  // namespace webrtc_recon
