// Calls with pictures: between two phones, and with a softphone of another make.

#include "Baresip.h"
#include "Watcher.h"
#include "media/engine/rtp/RtpPacket.h"
#include "media/engine/rtp/payload/VideoDepacketizer.h"
#include "media/engine/video/ViECodec.h"
#include "sip/Sipp.h"

namespace Orvane::SipConversation {
namespace {

// Checks that pictures get through a call, stop on hold or when video is taken out, and come back
// afterwards. Two or three phones run in one loop, or a single phone meets baresip or a sipp
// script, and the viewer's size, count and colour bars tell what has arrived. For the scripted
// peer, `videoAnswer` names the port of a `BarePicturePort`, a plain UDP socket that counts key
// frames and sends pictures back. Its `keyFrames` must have received a packet before the sending
// methods know where to send.
class VideoCall : public OnNetwork {
protected:
    /// Runs both phones until that has come.
    static bool both(Watcher& one, Watcher& other, const std::function<bool()>& done,
                     int ms = 5000) {
        // Only `one` waits; the other has to be served at each turn, or it would leave what it
        // gets unanswered.
        return one.until(done, ms, [&] { other.phone->process(-1); });
    }
};

TEST_F(VideoCall, ShowsEachTheOther) {
    Using<Watcher> alice("alice"), bob("bob");
    const Camera ofAlice(*alice), ofBob(*bob);
    bob->acceptWithVideo();
    alice->enable();
    bob->enable();
    const auto call = alice->callWithVideo(bob->uri);
    ASSERT_TRUE(
        both(*alice, *bob, [&] { return alice->count("connected") && bob->count("media"); }))
        << alice->heard << " / " << bob->heard;
    EXPECT_TRUE(alice->sees(30));
    EXPECT_TRUE(bob->sees(30));
    EXPECT_EQ(alice->viewer.latest().width, 640);
    // Asked for once; the figures are then looked at again at each turn until they are there.
    alice->calls->refreshConversationStatistics(call, true, true, true);
    EXPECT_TRUE(both(*alice, *bob, [&] {
        const auto& channels = alice->statistics.conversationStatistics.videoChannels;
        // The list may still be empty, so that is tested before `channels[0]` is touched.
        return !channels.empty() && channels[0].streamDataCounters.packetsReceived > 30 &&
               channels[0].encoder.width == 640 && channels[0].decoder.width == 640 &&
               channels[0].videoBitrateSent > 10'000;
    }));
    alice->calls->end(call);
    EXPECT_TRUE(both(*alice, *bob, [&] { return bob->count("ended") > 0; }));
}

TEST_F(VideoCall, PicturesComeAndGoBesideTheSound) {
    Using<Watcher> alice("alice"), bob("bob");
    const Camera ofAlice(*alice), ofBob(*bob);
    bob->on["called"] = [&](auto call) { bob->calls->accept(call); };
    alice->on["offer"] = [&](auto call) { alice->calls->accept(call); };
    // Bob's handler holds this by reference, so changing it later changes his answer to the next
    // offer.
    bool takesVideo = false;
    bob->on["offer"] = [&](auto call) {
        bob->calls->setMediaEnabled(call, MediaType_Video, takesVideo);
        bob->calls->accept(call);
    };
    alice->enable();
    bob->enable();
    const auto call = alice->call(bob->uri);
    // Serves whichever of the two is not waiting, so that either side can be asked.
    const auto hears = [&](Watcher& who, const std::string& word, std::size_t count) {
        return both(who, &who == &*alice ? *bob : *alice, [&] { return who.count(word) >= count; });
    };
    ASSERT_TRUE(hears(*alice, "connected", 1));
    alice->calls->setIncomingVideoRenderTarget(call, alice->viewer.surface(),
                                               Media::VideoSurfaceType_Detect);

    // Refused alone, then taken.
    const std::size_t before = alice->count("media");
    alice->calls->setMediaEnabled(call, MediaType_Video, true);
    alice->calls->sendMediaChangeRequest(call);
    ASSERT_TRUE(hears(*alice, "media", before + 1)) << alice->heard;
    // Bob's refusal costs the pictures alone: one medium is left, the sound.
    EXPECT_EQ(alice->media.localMediaInfo.size(), 1u);
    takesVideo = true;
    // Video is still enabled from the first attempt, so it is enough to send the request again.
    alice->calls->sendMediaChangeRequest(call);
    ASSERT_TRUE(hears(*alice, "media", before + 2)) << alice->heard;
    EXPECT_EQ(alice->media.localMediaInfo.size(), 2u);
    EXPECT_TRUE(alice->sees(15));

    // On hold nobody sees anything new.
    bob->calls->hold(bob->latest);
    ASSERT_TRUE(hears(*alice, "held", 1)) << alice->heard;
    // Lets pictures that were already on their way arrive before they are counted; the check below
    // still allows for one more.
    alice->pass(300);
    const int seen = alice->viewer.count();
    alice->pass(500);
    EXPECT_LE(alice->viewer.count(), seen + 1);
    bob->calls->unhold(bob->latest);
    ASSERT_TRUE(hears(*alice, "media", before + 3)) << alice->heard;
    EXPECT_TRUE(alice->sees(15));

    alice->viewer.reopen();
    // After `reopen` the surface is fetched anew and handed to the running call, where pictures
    // must go on without a new offer.
    alice->calls->setIncomingVideoRenderTarget(call, alice->viewer.surface(),
                                               Media::VideoSurfaceType_Detect);
    EXPECT_TRUE(alice->sees(15));

    alice->calls->setMediaEnabled(call, MediaType_Video, false);
    alice->calls->sendMediaChangeRequest(call);
    ASSERT_TRUE(hears(*alice, "media", before + 4)) << alice->heard;
    alice->pass(300);
    EXPECT_GT(alice->sound().size(), 48'000u);
    alice->calls->end(call);
    EXPECT_TRUE(hears(*bob, "ended", 1));
}

TEST_F(VideoCall, SourcesChangePlacesDuringCallsAndTheEnd) {
    Using<Watcher> alice("alice"), bob("bob");
    bob->acceptWithVideo();
    alice->enable();
    bob->enable();
    auto* const video = Media::Video::getInterface(Media::MediaManager::getInterface(alice->phone));
    const auto held = alice->callWithVideo(bob->uri);
    ASSERT_TRUE(both(*alice, *bob, [&] { return alice->count("connected") == 1; }));
    bob->on["offer"] = [&](auto call) { bob->calls->accept(call); };
    // One call stays on hold while a second runs, so the changes of source below happen with both
    // of them there.
    alice->calls->hold(held);
    ASSERT_TRUE(both(*alice, *bob, [&] { return bob->count("held") == 1; })) << bob->heard;
    alice->callWithVideo(bob->uri);
    ASSERT_TRUE(both(*alice, *bob, [&] { return alice->count("connected") == 2; }));
    video->setLocalVideoRenderTarget(alice->viewer.surface(), Media::VideoSurfaceType_Control);
    // Even rounds choose the screen, odd ones the custom source. Rounds 9, 19 and so on up to 99
    // leave out the stop, so the change that follows finds capture still started.
    for (int i = 0; i < 100; ++i) {
        video->setCaptureDevice(i % 2 ? Media::Video::kCustomSourceDevice
                                      : Media::Video::kScreenShareDevice);  // there is no screen
        video->startCapture();
        // The condition counts how often it is asked and holds at the third time, which gives both
        // phones a few turns between two changes.
        both(*alice, *bob, [n = 0]() mutable { return ++n > 2; });
        if (i % 10 != 9) video->stopCapture();
    }
    video->setCaptureDevice(Media::Video::kCustomSourceDevice);
    video->startCapture();
    // After a hundred changes the source chosen last has to reach Bob, who knows it by the width
    // of 1920.
    EXPECT_TRUE(both(*alice, *bob, [&] { return bob->viewer.latest().width == 1920; }));
    // Both phones end with all that runs.
}

TEST_F(VideoCall, WhoHasLeftIsSeenNoMoreWhereTheHostHasNoCamera) {
    Using<Watcher> host("host"), bob("bob"), carol("carol");
    // Carol alone gets a camera, so the bars that Bob sees through the host are hers.
    const Camera camera(*carol);
    host->acceptWithVideo();
    for (Watcher* person : {&*host, &*bob, &*carol}) person->enable();
    const auto bobSees = [&](const std::string& bars) {
        return bob->until([&] { return bob->viewer.latest().bars() == bars; }, 8000,
                          [&] {
                              host->phone->process(-1);
                              carol->phone->process(-1);
                          });
    };
    bob->callWithVideo(host->uri);
    const auto call = carol->callWithVideo(host->uri);
    ASSERT_TRUE(bobSees("red green blue")) << bob->heard;
    carol->calls->end(call);
    // Bob's own call to the host goes on, so his view has to turn black and must not keep Carol's
    // last picture.
    EXPECT_TRUE(bobSees("black black black"));
}

TEST_F(VideoCall, BaresipSendsThePictureBack) {
    if (!resip::Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    // It takes the rate in kbit/s for one and in bit/s for the other.
    for (const auto& [codec, rate] : std::initializer_list<std::pair<std::string, std::string>>{
             {"VP8", "500"}, {"H264", "500000"}}) {
        SCOPED_TRACE(codec);
        // `vidbridge` is source and display under the same name, so what baresip would show it
        // sends out again. Alice gets her own picture back, decoded and encoded once more on the
        // way.
        resip::Baresip baresip("ausine,440", "",
                               "module vidbridge.so\nmodule vp8.so\nmodule avcodec.so\n"
                               "video_source vidbridge,y\nvideo_display vidbridge,y\n"
                               "video_size 640x360\nvideo_fps 30\nvideo_bitrate " +
                                   rate + "\n");
        Using<Watcher> alice("alice");
        const Camera camera(*alice);
        alice->enable();
        alice->useVideoCodec(codec);
        alice->callWithVideo(baresip.uri());
        ASSERT_TRUE(alice->hears("connected")) << alice->heard;
        EXPECT_TRUE(alice->sees(20, 8000)) << alice->viewer.count();
        baresip.command("hangup");
        EXPECT_TRUE(alice->hears("ended"));
    }
}

/// Where a peer without RTCP gets its pictures.
class BarePicturePort {
public:
    BarePicturePort() {
        // `port` and `mSocket` are initialised where they are declared, so both are ready when
        // this body runs.
        const sockaddr_in address = resip::loopback(port);
        (void)::bind(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    }
    ~BarePicturePort() { ::close(mSocket); }

    /// All that have come.
    int keyFrames() {
        // A longer datagram would be cut to 1500 bytes, which is still above the 1200 that a test
        // allows, so it would be noticed.
        std::uint8_t bytes[1500];
        socklen_t length = sizeof mPeer;
        for (;;) {
            // `MSG_DONTWAIT` makes this return at once when nothing is waiting, and that ends the
            // loop. Each packet also leaves its sender's address in `mPeer`.
            const auto size = ::recvfrom(mSocket, bytes, sizeof bytes, MSG_DONTWAIT,
                                         reinterpret_cast<sockaddr*>(&mPeer), &length);
            if (size <= 0) return mKeyFrames;
            largest = std::max(largest, size);
            const auto packet =
                webrtc::RtpPacket::parse(std::span(bytes, static_cast<std::size_t>(size)));
            webrtc::VideoPayload payload;
            // Looks just at the packet that begins a picture, so a key frame spread over five
            // packets counts once. What can't be read as RTP with VP8 is passed over.
            if (packet && mReader->parse(packet->payload, payload) && payload.begins) {
                mKeyFrames += payload.keyFrame;
            }
        }
    }
    /// What nobody can show who has not seen the picture before.
    void sendDifference(int payloadType) {
        // Values in braces are worked out from left to right, so `++mNumber` takes effect before
        // `mNumber` is read further on: the first packet has 1 both as its sequence number and as
        // its timestamp. RTP's marker takes the top bit beside the payload type, which must
        // therefore stay below 128.
        const std::uint8_t packet[] = {0x80, static_cast<std::uint8_t>(0x80 | payloadType),
                                       0,    ++mNumber,
                                       0,    0,
                                       0,    mNumber,
                                       1,    2,
                                       3,    4,
                                       0x10, 0x31,
                                       0,    0};  // a whole picture, of VP8
        (void)::sendto(mSocket, packet, sizeof packet, 0, reinterpret_cast<sockaddr*>(&mPeer),
                       sizeof mPeer);
    }

    /// That some comes through: without, key frames come unasked now and then.
    void sendFeedback() {
        const std::uint8_t report[] = {0x80, 201, 0, 1, 1, 2, 3, 4, 0x81, 206,
                                       0,    2,   1, 2, 3, 4, 0, 0, 0,    0};
        // A copy, because `mPeer` has to go on naming the port that the pictures come from.
        sockaddr_in to = mPeer;
        // RTCP has its customary place one port above RTP. The port is stored in network order, so
        // it is converted for the sum and back again: 5000 becomes 5001.
        to.sin_port = htons(static_cast<std::uint16_t>(ntohs(to.sin_port) + 1));
        (void)::sendto(mSocket, report, sizeof report, 0, reinterpret_cast<sockaddr*>(&to),
                       sizeof to);
    }

    const int port = resip::freePort();
    ssize_t largest = 0;  ///< of the packets, in bytes

private:
    const int mSocket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    // Reads VP8 alone, so a test that counts key frames has to make Alice send that codec.
    const std::unique_ptr<webrtc::VideoDepacketizer> mReader =
        webrtc::VideoDepacketizer::create(webrtc::VideoCodecType::VP8);
    // All zeros until `keyFrames` has received a first packet.
    sockaddr_in mPeer{};
    // Counts on from the start and is not reset, so a test that waits for a new key frame compares
    // it with an earlier value.
    int mKeyFrames = 0;
    std::uint8_t mNumber = 0;
};

// Looks the number up in the engine's own list, so that the scripted answer and the packets sent
// back agree with what Alice offers. It is 0 if the list has no VP8.
int vp8Type() {
    const auto codecs = webrtc::ViECodec::codecs();
    const auto vp8 = std::find_if(codecs.begin(), codecs.end(), [](const auto& codec) {
        return codec.codecType == webrtc::VideoCodecType::VP8;
    });
    return vp8 == codecs.end() ? 0 : vp8->plType;
}

/// Of a peer who wants his pictures at that port.
std::string videoAnswer(int port) {
    // The video section comes last and has no rtcp-fb line, which tells Alice that this peer takes
    // no feedback. A line appended by the caller then belongs to the video.
    const std::string type = std::to_string(vp8Type());
    return "> 200|Content-Type: application/sdp||v=0|o=- 1 1 IN IP4 127.0.0.1|s=-|"
           "c=IN IP4 127.0.0.1|t=0 0|m=audio 5000 RTP/AVP 0|m=video " +
           std::to_string(port) + " RTP/AVP " + type + "|a=rtpmap:" + type + " VP8/90000";
}

TEST_F(VideoCall, KeyFramesAreAskedForByInfoWhereThereIsNoFeedback) {
    if (!resip::Sipp::isInstalled()) GTEST_SKIP() << "needs sipp";
    BarePicturePort pictures;
    // sipp asks for a key frame by INFO after three seconds and then waits until Alice asks in the
    // same way. Its BYE comes after that, so a phone that never asks leaves the script unfinished.
    resip::Sipp bob({"< INVITE", videoAnswer(pictures.port), "< ACK", "pause 3000",
                     "> INFO|Content-Type: application/media_control+xml||<media_control>"
                     "<vc_primitive><to_encoder><picture_fast_update/></to_encoder>"
                     "</vc_primitive></media_control>",
                     "< 200", "< INFO", "> 200", "> BYE", "< 200"});
    Using<Watcher> alice("alice");
    const Camera camera(*alice);
    alice->enable();
    alice->useVideoCodec("VP8");
    alice->callWithVideo("sip:bob@127.0.0.1:" + std::to_string(bob.port));
    ASSERT_TRUE(alice->hears("connected")) << alice->heard;
    // This first packet also teaches the port Alice's address, which `sendFeedback` needs on the
    // next line.
    EXPECT_TRUE(alice->until([&] { return pictures.keyFrames() > 0; }));
    pictures.sendFeedback();
    // Lets the key frames of the beginning go by before they are counted, so that the next one can
    // be put down to sipp's INFO.
    alice->pass(1500);
    const int before = pictures.keyFrames();
    ASSERT_TRUE(alice->until([&] { return pictures.keyFrames() > before; }));
    EXPECT_LE(pictures.largest, 1200);  // many a VPN drops longer packets
    // Each turn brings Alice a picture that builds on one she has never had, until she asks for a
    // key frame and the script can run to its end.
    EXPECT_TRUE(alice->until([&] { return !bob.isRunning(); }, 8000,
                             [&] { pictures.sendDifference(vp8Type()); }));
    EXPECT_EQ(bob.wait(), 0) << alice->heard;
}

// His router lets none of our RTCP in yet.
TEST_F(VideoCall, KeyFramesAreAskedForByInfoUntilThePeerHasSentAReport) {
    if (!resip::Sipp::isInstalled()) GTEST_SKIP() << "needs sipp";
    BarePicturePort pictures;
    // The answer now promises feedback for the video, yet the test sends no report, so Alice still
    // has to ask by INFO.
    const std::string feedback = "|a=rtcp-fb:" + std::to_string(vp8Type()) + " nack pli";
    resip::Sipp bob({"< INVITE", videoAnswer(pictures.port) + feedback, "< ACK", "< INFO", "> 200",
                     "> BYE", "< 200"});
    Using<Watcher> alice("alice");
    const Camera camera(*alice);
    alice->enable();
    alice->useVideoCodec("VP8");
    alice->callWithVideo("sip:bob@127.0.0.1:" + std::to_string(bob.port));
    // Has to come before the next wait, because `sendDifference` sends to the address learnt here.
    EXPECT_TRUE(alice->until([&] { return pictures.keyFrames() > 0; }));
    EXPECT_TRUE(alice->until([&] { return !bob.isRunning(); }, 5000,
                             [&] { pictures.sendDifference(vp8Type()); }));
    EXPECT_EQ(bob.wait(), 0) << alice->heard;
}

}  // namespace
}  // namespace Orvane::SipConversation
