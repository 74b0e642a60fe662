// Against another maker's ICE, DTLS and SRTP, of the kind that browsers have.

#include <regex>

#include "AiortcPeer.h"
#include "TestStream.h"

namespace flowmanager {
namespace {

using resip::AiortcPeer;

constexpr const char* kAddress = resip::kOwnAddress;

// `setup` settles who begins the handshake: "active" says that we do, "actpass" leaves it to him.
// The port stands in the m= line and in the one candidate, as RTP and RTCP share it by rtcp-mux.
// Name and password must stay the same as in follow() and in the calls of setIcePassword(), or the
// checks no longer match.
std::string description(TestStream& stream, const resip::Data& fingerprint, const char* setup) {
    const std::string port = std::to_string(stream.rtpAddress().getPort());
    return "v=0\r\no=- 1 1 IN IP4 10.9.9.1\r\ns=-\r\nt=0 0\r\na=group:BUNDLE 0\r\nm=audio " + port +
           " UDP/TLS/RTP/SAVPF 0\r\nc=IN IP4 10.9.9.1\r\na=sendrecv\r\na=mid:0\r\n"
           "a=rtpmap:0 PCMU/8000\r\na=rtcp-mux\r\na=ice-ufrag:ours\r\n"
           "a=ice-pwd:ours-password-of-22-characters\r\na=candidate:1 1 udp 2130706431 10.9.9.1 " +
           port + " typ host\r\na=fingerprint:sha-256 " + fingerprint.toString() +
           "\r\na=setup:" + setup + "\r\na=ssrc:1 cname:x\r\n";
}

// Gives the first group of the first match, so a pattern needs one. Without a match the result is
// empty, and no error tells of it.
std::string find(const std::string& text, const char* pattern) {
    std::smatch match;
    return std::regex_search(text, match, std::regex(pattern)) ? match[1].str() : "";
}

// Names and role go in before the candidates, with which the checks can begin. The user name for
// our checks has his part before ours, as in "his:ours".
void follow(TestStream& stream, const std::string& theirs, bool controlling) {
    const auto flow = stream.stream->rtpFlow();
    stream.stream->setRtcpMux(true);
    stream.stream->setIceUsernameAndPassword(find(theirs, "ice-ufrag:(\\S+)") + ":ours",
                                             find(theirs, "ice-pwd:(\\S+)"));
    flow->setIceRole(controlling);
    std::vector<reTurn::IceCandidate> candidates;
    const std::regex candidate("candidate:(\\S+) 1 udp \\d+ (\\S+) (\\d+)");
    for (std::sregex_iterator one(theirs.begin(), theirs.end(), candidate), end; one != end;
         ++one) {
        const auto port = static_cast<unsigned>(std::stoi((*one)[3]));
        candidates.push_back({.address = {reTurn::StunTuple::UDP, (*one)[2].str(), port},
                              .foundation = (*one)[1].str(),
                              .component = 1});
    }
    std::reverse(candidates.begin(), candidates.end());  // he prefers the first one
    flow->setActiveDestination(kAddress, 9, candidates, {}, true);
}

TEST(Aiortc, TalksWithUsAsOffererAndAsAnswerer) {
    if (const char* missing = AiortcPeer::prepare()) GTEST_SKIP() << missing;
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    manager.initializeDtlsFactory("a@example.org", 1001, "", "");
    const resip::Data fingerprint = manager.getMyCertFingerprint();
    const TestStreamOptions options{.mode = MediaStream::Ice, .address = kAddress};

    for (const bool weOffer : {true, false}) {
        AiortcPeer peer({weOffer ? "answer" : "offer"});
        TestStream stream(manager, options);
        const auto flow = stream.stream->rtpFlow();
        stream.stream->setIcePassword("ours-password-of-22-characters");
        // Who offers writes first: he needs our description before he can answer, and when he
        // offers, his is read before ours goes out.
        if (weOffer) peer.write(description(stream, fingerprint, "actpass"));
        const std::string theirs = peer.read();
        if (!weOffer) peer.write(description(stream, fingerprint, "active"));
        flow->setRemoteSDPFingerprint(find(theirs, "fingerprint:sha-256 (\\S+)"));
        // As answerer we have said "active", so the handshake is ours to begin. As offerer we
        // leave that to him.
        if (!weOffer) flow->createDtlsClient(kAddress, 0);
        follow(stream, theirs, weOffer);
        ASSERT_TRUE(stream.log.waitFor("dtls")) << weOffer;
        EXPECT_TRUE(peer.says("connected"));
        stream.talk();
        EXPECT_TRUE(peer.says("heard")) << weOffer;
        EXPECT_GT(stream.log.lines().size(), 20U);
    }

    // A third call, in which we are told our own fingerprint in place of his. The path is found as
    // before, but the certificate that he shows cannot match.
    AiortcPeer peer({"offer"});
    TestStream stream(manager, options);
    const std::string theirs = peer.read();
    stream.stream->setIcePassword("ours-password-of-22-characters");
    peer.write(description(stream, fingerprint, "active"));
    stream.stream->rtpFlow()->setRemoteSDPFingerprint(fingerprint);
    stream.stream->rtpFlow()->createDtlsClient(kAddress, 0);
    follow(stream, theirs, false);
    EXPECT_TRUE(stream.log.waitFor("dtls failed 1"));
    stream.talk();
    EXPECT_FALSE(stream.stream->rtpFlow()->sender()->isReadyToSend());
    // Covers "rtp" and "rtcp" alike: nothing he sends may be handed on after the handshake has
    // failed.
    for (const std::string& line : stream.log.lines()) EXPECT_FALSE(line.starts_with("rt")) << line;
}

TEST(Aiortc, MayAnswerFromHisOtherAddress) {
    if (const char* missing = AiortcPeer::prepare()) GTEST_SKIP() << missing;
    // Gives the machine an address besides the one in our description. This needs the right to
    // change the network, and without it the test ends here.
    ASSERT_EQ(std::system("ip address add 10.9.9.2/32 dev lo"), 0);
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    manager.initializeDtlsFactory("a@example.org", 1001, "", "");
    // He chooses each path that works, and talks on one of them: not always on ours.
    for (int i = 0; i < 8; ++i) {
        // Peer and stream are new in each round, so that his choice of a path is made afresh eight
        // times.
        AiortcPeer peer({"offer"});
        TestStream stream(manager, {.mode = MediaStream::Ice, .address = kAddress});
        const std::string theirs = peer.read();
        stream.stream->setIcePassword("ours-password-of-22-characters");
        peer.write(description(stream, manager.getMyCertFingerprint(), "active"));
        stream.stream->rtpFlow()->setRemoteSDPFingerprint(
            find(theirs, "fingerprint:sha-256 (\\S+)"));
        stream.stream->rtpFlow()->createDtlsClient(kAddress, 0);
        follow(stream, theirs, false);
        ASSERT_TRUE(stream.log.waitFor("dtls")) << i;
    }
}

}  // namespace
}  // namespace flowmanager
