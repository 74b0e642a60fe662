/*
 * Checks how SDP offers and answers are made, read and turned into stream plans. Offers come in as
 * literal text or from makeOffer, go through makeAnswer, and the pair of descriptions then goes to
 * planStreams; results are mostly compared as short strings from the text helpers. The fixture
 * holds the profile and codecs that these calls share, while MediaTerms say what one side wants.
 * Later offers and answers also get the description before them, which fixes line order, payload
 * types and version. The last test leaves SDP aside and checks which INVITE headers may make a
 * phone answer by itself.
 */
#include "conversation/SdpRules.h"

#include <gtest/gtest.h>

#include <sstream>

#include "conversation/ConversationProfile.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/transport/MediaStream.h"
#include "sip/message/SdpContents.h"
#include "sip/message/SipMessage.h"

namespace recon {
namespace {

using resip::SdpContents;
using enum SecureMediaMode;

constexpr const char* kFingerprint = "AA:BB";

// ---- What softphones and a browser's stack offer. Lines that say nothing to us are left out.

#define SESSION "v=0\r\no=- 3973360361 7 IN IP4 192.0.2.1\r\ns=-\r\nc=IN IP4 192.0.2.1\r\nt=0 0\r\n"
// The 40 base64 characters after inline: make 30 bytes, which is what this suite needs: a 16-byte
// key and a 14-byte salt.
#define KEY "a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:ruKRKIJzcLTA8eUuI+rIJizfURDshDaVfP37Kh1A\r\n"
// One character fewer than KEY, so it gives less than the 30 bytes needed. The line looks like a
// key but cannot be used as one.
#define SHORT_KEY \
    "a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:ruKRKIJzcLTA8eUuI+rIJizfURDshDaVfP37Kh0\r\n"
// Long enough, but for the suite with the 32-bit tag, which terms() does not list. An answer made
// from those terms finds no suite in common, while readOffer still counts it as SDES.
#define LATER_KEY \
    "a=crypto:2 AES_CM_128_HMAC_SHA1_32 inline:yX/fkJ8Kb24jCiIFYGiMeGKk3ay3B0loMBu/erBj\r\n"
// With actpass the offerer leaves the choice of DTLS client or server to the answerer.
#define DTLS "a=setup:actpass\r\na=fingerprint:SHA-256 CC:DD\r\n"
#define SPEECH                                                                              \
    "a=rtpmap:0 PCMU/8000\r\na=rtpmap:96 opus/48000/2\r\na=rtpmap:101 telephone-event/8000" \
    "\r\na=fmtp:101 0-15\r\n"
#define BROWSER                                                                                   \
    "v=0\r\no=- 4006993274 1 IN IP4 0.0.0.0\r\ns=-\r\nt=0 0\r\na=group:BUNDLE 0 1\r\n"            \
    "m=audio 9 UDP/TLS/RTP/SAVPF 96 0\r\nc=IN IP4 0.0.0.0\r\na=mid:0\r\na=rtcp-mux\r\n"           \
    "a=rtcp:9 IN IP4 0.0.0.0\r\na=rtpmap:96 opus/48000/2\r\na=ice-ufrag:L1JG\r\n"                 \
    "a=ice-pwd:6mfi0WZ4z5vpPwHa4Ln2Zg\r\na=candidate:1 1 udp 2130706431 192.0.2.2 55111 typ host" \
    "\r\na=candidate:2 1 udp 2130706431 6cbc.local 55112 typ host\r\n" DTLS                       \
    "m=video 9 UDP/TLS/RTP/SAVPF 97\r\nc=IN IP4 0.0.0.0\r\na=mid:1\r\na=rtpmap:97 "               \
    "VP8/90000\r\n" DTLS

class SdpRules : public testing::Test {
protected:
    // Pins the local address, and turns G729 off where the codec factory has it, so that the
    // payload lists expected below do not depend on which codecs were built in.
    SdpRules() {
        profile.localInterfaceOverride = "192.0.2.9";
        const auto optional = codecs.getAudioCodecByName("G729", -1);
        if (optional) optional->enabled = false;
    }

    // What one side wants: two-way audio with the given protection, and no video. Each suite gets
    // a key of just the length its policy asks for, filled with one letter, so that two sides
    // given different letters can be told apart in their plans.
    static MediaTerms terms(SecureMediaMode mode, bool required, char keys = 'k') {
        MediaTerms terms;
        terms.fingerprint = kFingerprint;
        terms.audio = {MediaDirection::SendReceive, false, mode, required, {}};
        for (const auto suite : {flowmanager::AesCm128Tag80, flowmanager::AesGcm256}) {
            const auto size = flowmanager::MediaStream::getSrtpCryptoPolicy(suite).cipherKeyLength;
            terms.audio.keys.push_back({suite, std::string(size, keys)});
        }
        return terms;
    }
    SdpContents offer(const MediaTerms& wanted, const SdpContents* before = nullptr) {
        return makeOffer(wanted, profile, codecs, before);
    }
    std::optional<SdpContents> answer(const SdpContents& offer, const MediaTerms& wanted,
                                      const SdpContents* before = nullptr) {
        return makeAnswer(offer, wanted, profile, codecs, before);
    }
    // planStreams orders its plans by kind of media, not by line: audio is at 0 even when an image
    // line comes first, and video is at 1 even when it is the only line.
    StreamPlan plan(const SdpContents& local, const SdpContents& remote, const MediaTerms& wanted) {
        return planStreams(local, &remote, wanted, codecs).at(0);
    }

    ConversationProfile profile{std::make_shared<resip::MasterProfile>()};
    webrtc_recon::CodecFactoryImpl codecs;
};

std::string text(const StreamPlan& plan) {
    std::ostringstream out;
    out << plan;
    return out.str();
}

/// "audio 9 RTP/AVP 0 8 sendrecv" for each line
std::string text(const SdpContents& description) {
    std::string text;
    for (const auto& line : description.session().media()) {
        if (!text.empty()) text += " | ";
        text +=
            line.name.toString() + ' ' + std::to_string(line.port) + ' ' + line.protocol.toString();
        // Formats that are not RTP payload types do not appear here; a refused T.38 line reads
        // "image 0 udptl".
        for (const auto& codec : line.codecs) text += ' ' + std::to_string(codec.payloadType);
        // Prints a direction only if the line states one, which is why refused lines in the
        // expected texts have none.
        for (const char* direction : {"sendrecv", "sendonly", "recvonly", "inactive"}) {
            if (line.exists(direction)) text += std::string(" ") + direction;
        }
    }
    return text;
}

TEST_F(SdpRules, AnswersWhatOthersOffer) {
    struct Case {
        const char* offer;
        SecureMediaMode mode;
        bool required;
        const char* answer;  ///< null: none
        const char* plan = "";
    };
    // Kept in a variable of its own because a case stores just the pointer, and the text has to
    // live as long as the loop.
    const std::string held = SESSION "m=audio 5000 RTP/AVP 0\r\na=sendonly\r\n";
    for (const auto& c : std::initializer_list<Case>{
             {SESSION "m=audio 5000 RTP/AVP 0 96 101\r\n" SPEECH, None, false,
              "audio 9 RTP/AVP 0 96 101 sendrecv", "audio sendrecv PCMU 192.0.2.1:5000"},
             {held.c_str(), None, false, "audio 9 RTP/AVP 0 recvonly",
              "audio recvonly PCMU 192.0.2.1:5000"},
             {SESSION "m=audio 5000 RTP/AVP 0\r\nc=IN IP4 0.0.0.0\r\n", None, false,
              "audio 9 RTP/AVP 0 recvonly", "audio recvonly PCMU"},
             {SESSION "m=image 5002 udptl t38\r\nm=audio 5000 RTP/AVP 0\r\nm=audio 6000 RTP/AVP 0"
                      "\r\n",
              None, false, "image 0 udptl | audio 9 RTP/AVP 0 sendrecv | audio 0 RTP/AVP 0",
              "audio sendrecv PCMU 192.0.2.1:5000"},
             {SESSION "m=audio 5000 RTP/AVP 101\r\na=rtpmap:101 telephone-event/8000\r\n", None,
              false, nullptr},
             {SESSION "m=audio 5000 RTP/AVP 3\r\n", None, false, nullptr},
             {SESSION "m=audio 5000 RTP/AVP 0\r\na=rtcp:x\r\n", None, false, nullptr},

             // A key, as an offer and as a demand.
             {SESSION "m=audio 5000 RTP/AVP 0\r\n" KEY, None, false, "audio 9 RTP/AVP 0 sendrecv",
              "audio sendrecv PCMU 192.0.2.1:5000"},
             {SESSION "m=audio 5000 RTP/AVP 0\r\n" KEY, Sdes, true, "audio 9 RTP/AVP 0 sendrecv",
              "audio sendrecv PCMU 192.0.2.1:5000 srtp"},
             {SESSION "m=audio 5000 RTP/AVP 0\r\n", Sdes, true, nullptr},
             {SESSION "m=audio 5000 RTP/SAVPF 0\r\n" KEY, Sdes, false,
              "audio 9 RTP/SAVPF 0 sendrecv", "audio sendrecv PCMU 192.0.2.1:5000 srtp"},
             {SESSION "m=audio 5000 RTP/SAVP 0\r\n" KEY, None, false, nullptr},
             {SESSION "m=audio 5000 RTP/SAVP 0\r\n" SHORT_KEY, Sdes, false, nullptr},
             {SESSION "m=audio 5000 RTP/SAVP 0\r\n" LATER_KEY, Sdes, false, nullptr},
             {SESSION "m=audio 5000 RTP/SAVP 0\r\n" KEY "m=audio 5000 RTP/AVP 0\r\n", None, false,
              "audio 0 RTP/SAVP 0 | audio 9 RTP/AVP 0 sendrecv",
              "audio sendrecv PCMU 192.0.2.1:5000"},

             {SESSION DTLS "m=audio 5000 UDP/TLS/RTP/SAVPF 0\r\n", Dtls, true,
              "audio 9 UDP/TLS/RTP/SAVPF 0 sendrecv", "audio sendrecv PCMU 192.0.2.1:5000 dtls"},
             {SESSION DTLS "m=audio 5000 UDP/TLS/RTP/SAVP 0\r\n", Sdes, false, nullptr},
             {BROWSER, Dtls, false,
              "audio 9 UDP/TLS/RTP/SAVPF 96 0 sendrecv | video 0 UDP/TLS/RTP/SAVPF 97",
              "audio sendrecv opus 0.0.0.0:9 dtls"},
             // Its candidates come later, whatever address it names.
             {SESSION DTLS "m=audio 9 UDP/TLS/RTP/SAVPF 0\r\na=ice-ufrag:L1JG\r\n"
                           "a=ice-pwd:6mfi0WZ4z5vpPwHa4Ln2Zg\r\n",
              Dtls, false, "audio 9 UDP/TLS/RTP/SAVPF 0 sendrecv",
              "audio sendrecv PCMU 0.0.0.0:9 dtls"},
         }) {
        const SdpContents offered{resip::Data(c.offer)};
        const auto wanted = terms(c.mode, c.required);
        const auto answered = answer(offered, wanted);
        // Stops the test at a wrong outcome, since the checks after it read the answer.
        ASSERT_EQ(answered.has_value(), c.answer != nullptr) << c.offer;
        if (!answered) continue;
        EXPECT_EQ(text(*answered), c.answer) << c.offer;
        EXPECT_EQ(text(plan(*answered, offered, wanted)), c.plan) << c.offer;
    }
}

/// Whatever two phones want: they protect the call in the same way, or there is none.
TEST_F(SdpRules, BothSidesAgreeOnProtection) {
    for (const auto caller : {None, Sdes, Dtls}) {
        for (const auto callee : {None, Sdes, Dtls}) {
            // Bit 0 says that the caller insists on protection, bit 1 that the callee does: 2 is
            // the callee alone, 3 is both.
            for (const int required : {0, 1, 2, 3}) {
                const auto a = terms(caller, required & 1, 'a');
                const auto b = terms(callee, required & 2, 'b');
                // Insisting on protection while the mode is None contradicts itself, so those
                // combinations are left out.
                if ((caller == None && a.audio.secureRequired) ||
                    (callee == None && b.audio.secureRequired)) {
                    continue;
                }
                const auto offered = offer(a);
                const auto answered = answer(offered, b);
                const std::string name = std::to_string(int(caller)) + std::to_string(int(callee)) +
                                         std::to_string(required);
                if (!answered) {
                    // The call may fail only if somebody insists and the modes differ. With Sdes
                    // against Dtls and required 0 there has to be an answer, and both plans then
                    // come out as None.
                    EXPECT_TRUE(required && caller != callee) << name;
                    continue;
                }
                const auto ours = plan(offered, *answered, a);
                const auto theirs = plan(*answered, offered, b);
                EXPECT_EQ(ours.secureMode, caller == callee ? caller : None) << name;
                EXPECT_EQ(theirs.secureMode, ours.secureMode) << name;
                EXPECT_FALSE(ours.protectionMissing || theirs.protectionMissing) << name;
                EXPECT_EQ(ours.negotiated.rtcpMux, caller == Dtls) << name;  // for browsers
                // Caller keys are made of 'a' and callee keys of 'b', so a side that took its own
                // key for the peer's would show up here.
                EXPECT_EQ(ours.localKey, theirs.remoteKey) << name;
                EXPECT_EQ(ours.remoteKey, theirs.localKey) << name;
                // Exactly one side may be the DTLS client, or the handshake would never start or
                // would start from both ends. Without DTLS on both sides the two flags are equal.
                EXPECT_EQ(ours.isDtlsClient != theirs.isDtlsClient,
                          caller == Dtls && callee == Dtls)
                    << name;
            }
        }
    }
}

// Here the peer answers a secure offer without usable protection, once in the clear and once with
// the short key. The plan falls back to None in both cases, and protectionMissing reports it only
// if protection was required.
TEST_F(SdpRules, NoticeProtectionThatIsMissing) {
    const SdpContents clear{resip::Data(SESSION "m=audio 5000 RTP/AVP 0\r\n")};
    const SdpContents other{resip::Data(SESSION "m=audio 5000 RTP/SAVP 0\r\n" SHORT_KEY)};
    for (const auto mode : {Sdes, Dtls}) {
        for (const bool required : {false, true}) {
            const auto wanted = terms(mode, required);
            for (const auto* answer : {&clear, &other}) {
                // this-> is needed because the new variable already hides the method of the same
                // name inside its own initializer.
                const auto plan = this->plan(offer(wanted), *answer, wanted);
                EXPECT_EQ(plan.secureMode, None);
                EXPECT_EQ(plan.protectionMissing, required);
            }
        }
    }
}

TEST_F(SdpRules, LaterOffersKeepLinesAndPayloadTypes) {
    // The peer turns familiar numbers round: 9, by standard G.722, is Opus here, and PCMA comes as
    // 120 instead of 8. Later offers must go on using the numbers in that sense, list them first,
    // and give our other codecs numbers that are not taken.
    const SdpContents first(resip::Data(SESSION
                                        "m=image 5002 udptl t38\r\nm=audio 5000 RTP/AVP 9 120\r\n"
                                        "a=rtpmap:120 PCMA/8000\r\na=rtpmap:9 opus/48000/2\r\n"));
    auto wanted = terms(None, false);
    const auto answered = answer(first, wanted);
    ASSERT_TRUE(answered);
    wanted.audio.held = true;
    const auto held = offer(wanted, &*answered);
    // Opus has the number of our G.722.
    EXPECT_EQ(text(held), "image 0 udptl | audio 9 RTP/AVP 9 120 121 0 101 sendonly");
    // A changed description in the same session keeps the session id and raises the version by
    // exactly one.
    EXPECT_EQ(held.session().origin.version, answered->session().origin.version + 1);
    EXPECT_EQ(held.session().origin.sessionId, answered->session().origin.sessionId);

    // Dropping the audio sets its port to 0 but leaves the line and its payload types where they
    // were, since lines are matched by position and may not disappear.
    wanted.audio.direction = MediaDirection::None;
    const auto none = offer(wanted, &held);
    EXPECT_EQ(text(none), "image 0 udptl | audio 0 RTP/AVP 9 120 121 0 101");

    // Answering the same offer again changes nothing, so keepVersion puts the earlier version
    // back. held does differ from the answer, being sendonly for one thing, and so keeps its
    // raised version.
    auto same = answer(first, terms(None, false), &*answered);
    keepVersion(*same, *answered);
    EXPECT_EQ(same->session().origin.version, answered->session().origin.version);
    auto other = held;
    keepVersion(other, *answered);
    EXPECT_EQ(other.session().origin.version, held.session().origin.version);

    // Another protection has a line of its own, and keeps it.
    auto secure = offer(terms(Sdes, true), &held);
    // Offering the same terms twice must reuse the secure line added the first time; otherwise the
    // count below would be 4.
    secure = offer(terms(Sdes, true), &secure);
    // The first 61 characters end right after "audio 9 RTP". That shows the order and ports of the
    // lines and leaves the rest of the secure line open.
    EXPECT_EQ(text(secure).substr(0, 61),
              "image 0 udptl | audio 0 RTP/AVP 9 120 121 0 101 | audio 9 RTP");
    EXPECT_EQ(secure.session().media().size(), 3u);
}

/// Some answer and send with numbers of their own, whatever those mean in our offer.
TEST_F(SdpRules, KnowWhatComesUnderThePeersNumbers) {
    const SdpContents offer(resip::Data(SESSION "m=video 5000 RTP/AVP 126 100\r\n"
                                                "a=rtpmap:126 H264/90000\r\n"
                                                "a=rtpmap:100 VP8/90000\r\n"));
    // The answer text starts with the payload list, as it is put straight after "RTP/AVP ".
    struct Case {
        const char* answer;
        const char* comes;
    };
    // A new number, 99, is added to what we offered. A single number used differently takes the
    // peer's meaning: 100 becomes H264. If the peer swaps both numbers, the meanings from our
    // offer stay.
    for (const auto& c : std::initializer_list<Case>{
             {"99\r\na=rtpmap:99 H264/90000\r\n", "126 H264 100 VP8 99 H264 "},
             {"100\r\na=rtpmap:100 H264/90000\r\n", "126 H264 100 H264 "},
             {"100 126\r\na=rtpmap:100 H264/90000\r\na=rtpmap:126 VP8/90000\r\n",
              "126 H264 100 VP8 "},
         }) {
        const SdpContents answer(resip::Data(SESSION "m=video 6000 RTP/AVP ") + c.answer);
        std::string comes;
        // Payload types we must be ready to receive are in receiveLocal, in the order offered,
        // with any extra one of the peer's at the end.
        const auto plans = planStreams(offer, &answer, {}, codecs);
        for (const auto& codec : plans.at(1).receiveLocal) {
            comes += std::to_string(codec.payloadType) + ' ' + codec.mimeSubtype.toString() + ' ';
        }
        EXPECT_EQ(comes, c.comes);
    }
}

/// Some name what their network card has, or more.
TEST_F(SdpRules, TakeAnyBandwidthForPictures) {
    const SdpContents offer(resip::Data(SESSION "m=video 5000 RTP/AVP 100\r\n"
                                                "a=rtpmap:100 VP8/90000\r\n"));
    // AS counts kilobits per second and TIAS bits. 4294968 times 1000 is just past what 32 bits
    // hold and would wrap round to 704; 4000000000 is too large for a signed 32-bit number. Such
    // values must still give at least 2,000,000, not a tiny or negative rate. Only the lower bound
    // is checked.
    for (const auto& [line, least] : {std::pair("b=AS:1000", 900'000),
                                      {"b=AS:4294968", 2'000'000},
                                      {"b=AS:2147483647", 2'000'000},
                                      {"b=TIAS:4000000000", 2'000'000}}) {
        const SdpContents answer(resip::Data(SESSION "m=video 6000 RTP/AVP 100\r\n") + line +
                                 "\r\na=rtpmap:100 VP8/90000\r\n");
        EXPECT_GE(planStreams(offer, &answer, {}, codecs).at(1).negotiated.bandwidth, least)
            << line;
    }
}

/// By that they measure the line. Their number for it stays.
TEST_F(SdpRules, TellBrowsersWhenTheirPacketsCame) {
    const std::string browser =
        SESSION DTLS "m=video 5000 UDP/TLS/RTP/SAVPF 97\r\na=rtpmap:97 VP8/90000\r\n";
    const std::string numbers =
        "a=rtcp-fb:97 transport-cc\r\na=extmap:5 "
        "http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01\r\n";
    // Joins the number of "* transport-cc" lines to the first seven characters of the first
    // extmap: "13 http:" is one feedback line and extension number 3. With neither present it is
    // just "0".
    const auto told = [](const SdpContents& description) {
        const auto& video = description.session().media().front();
        const auto feedback = video.getValues("rtcp-fb");
        const auto count = std::count(feedback.begin(), feedback.end(), "* transport-cc");
        return std::to_string(count) + video.getFirstValue("extmap").toString().substr(0, 7);
    };
    profile.videoCapabilitiesEnabled = true;
    auto wanted = terms(Dtls, false);
    // Moves the terms for audio over to video and leaves audio with the empty ones, so the first
    // line of each description is the video.
    std::swap(wanted.video, wanted.audio);
    EXPECT_EQ(told(offer(wanted)), "13 http:");
    // Our own offers number the extension 3, but a browser that chose 5 gets 5 back. One that
    // named neither feedback nor extension gets neither, in the answer or in the next offer built
    // on it.
    for (const auto& [offered, expected] :
         std::initializer_list<std::pair<std::string, std::string>>{{browser + numbers, "15 http:"},
                                                                    {browser, "0"}}) {
        const auto answered = answer(SdpContents{resip::Data(offered)}, wanted);
        ASSERT_TRUE(answered);
        EXPECT_EQ(told(*answered), expected);
        EXPECT_EQ(told(offer(wanted, &*answered)), expected);
    }
}

TEST_F(SdpRules, ReadWhatACallerWants) {
    struct Case {
        const char* offer;
        SecureMediaMode mode;
        bool required, mismatch, unknown;
    };
    // Protection counts as required only when the caller leaves no way round it: a key on RTP/AVP,
    // or a plain line after the secure one, makes it optional. A malformed attribute such as
    // ssrc:x is reported as a codec mismatch, just like a codec we lack. An offer with only an
    // image line is unknown as well.
    for (const auto& c : std::initializer_list<Case>{
             {SESSION "m=audio 5000 RTP/AVP 0\r\n", None, false, false, false},
             {SESSION "m=audio 5000 RTP/AVP 0\r\n" KEY, Sdes, false, false, false},
             {SESSION "m=audio 5000 RTP/SAVP 0\r\n" LATER_KEY, Sdes, true, false, false},
             {SESSION "m=audio 5000 RTP/SAVP 0\r\n" KEY "m=audio 5000 RTP/AVP 0\r\n", Sdes, false,
              false, false},
             {SESSION DTLS "m=audio 5000 UDP/TLS/RTP/SAVPF 0\r\n", Dtls, true, false, false},
             {BROWSER, Dtls, true, false, false},
             {SESSION "m=audio 5000 RTP/AVP 3\r\n", None, false, true, false},
             {SESSION "m=audio 5000 RTP/AVP 0\r\na=ssrc:x\r\n", None, false, true, false},
             {SESSION "m=image 5002 udptl t38\r\n", None, false, true, true},
         }) {
        const auto offered = readOffer(SdpContents{resip::Data(c.offer)}, profile, codecs);
        EXPECT_EQ(offered.settings.secureAudioMode, c.mode) << c.offer;
        EXPECT_EQ(offered.settings.secureAudioRequired, c.required) << c.offer;
        EXPECT_EQ(offered.codecMismatch, c.mismatch) << c.offer;
        EXPECT_EQ(offered.audioMismatch, c.mismatch) << c.offer;
        EXPECT_EQ(offered.isUnknown, c.unknown) << c.offer;
    }
}

TEST(ConversationProfile, WhoMayMakeThePhoneAnswer) {
    struct Case {
        const char* headers;
        bool allowed, required;
    };
    ConversationProfile profile{std::make_shared<resip::MasterProfile>()};
    profile.answerModeAllowed = profile.autoAnswerModeAllowed = true;
    // A Priv-Answer-Mode line goes before Answer-Mode: in the third case required can only come
    // from it, and the plain Auto beside it does not get the call answered. In Call-Info,
    // answer-after counts as a header parameter, in any letter case and with spaces round the
    // equals sign, but not inside the angle brackets of an address. A delay of 0 is accepted, one
    // of 10 is not.
    for (const auto& c : std::initializer_list<Case>{
             {"Answer-Mode: Auto;require\r\n", true, true},
             {"Answer-Mode: auto\r\n", false, false},
             {"Priv-Answer-Mode: Auto;require\r\nAnswer-Mode: Auto\r\n", false, true},
             {"Call-Info: <sip:x@y>;answer-after=0\r\n", true, false},
             {"Call-Info: <http://y/?answer-after=0>\r\n", false, false},
             {"Call-Info: Answer-After = 0\r\n", true, false},
             {"Call-Info: <sip:x@y>;answer-after=10\r\n", false, false},
             {"", false, false},
         }) {
        // Each header text brings its own line end, so the last one added here is the blank line
        // that closes the headers, also when the case has none.
        const auto invite = resip::SipMessage::fromWire(std::string("INVITE sip:a@b SIP/2.0\r\n") +
                                                        c.headers + "\r\n");
        const auto decision = profile.allowsAutomaticAnswer(*invite);
        EXPECT_EQ(decision.allowed, c.allowed) << c.headers;
        EXPECT_EQ(decision.required, c.required) << c.headers;
        // Without this permission none of the headers may have any effect. It is set back
        // afterwards because all cases share one profile.
        profile.autoAnswerModeAllowed = false;
        EXPECT_FALSE(profile.allowsAutomaticAnswer(*invite).allowed) << c.headers;
        profile.autoAnswerModeAllowed = true;
    }
}

}  // namespace
}  // namespace recon
