// Calls with pictures: between two phones, and with a softphone of another make.

#include <orvane/Video.h>

#include <thread>

#include "Baresip.h"
#include "CallingPerson.h"
#include "media/TestPicture.h"
#include "media/Viewer.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/engine/video/ViECapture.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MixerImpl.h"

namespace Orvane::SipConversation {
namespace {

using webrtc::TestPicture;
using webrtc::Viewer;

/// A person who looks at the peer.
class Watcher : public CallingPerson {
public:
    using CallingPerson::CallingPerson;

    /// On the phone's worker.
    template <typename Work>
    void withMedia(Work work) {
        auto* const media =
            dynamic_cast<Media::MediaManagerInterface*>(Media::MediaManager::getInterface(phone));
        media->phone()->getSdkReactor()->execute(
            resip::makeStaticReadCallback([=] { work(*media->getMediaStack()); }));
    }
    /// Offers no other.
    void useVideoCodec(const std::string& name) {
        withMedia([=](webrtc_recon::MediaStackImpl& stack) {
            for (const auto& codec : stack.codecs().videoCodecs()) {
                codec->enabled = codec->is(name);
            }
        });
    }
    SipConversationHandle callWithVideo(const std::string& target) {
        const auto call = calls->createConversation(account);
        calls->addParticipant(call, target.c_str());
        calls->setMediaEnabled(call, MediaType_Video, true);
        calls->setIncomingVideoRenderTarget(call, viewer.surface(),
                                            Media::VideoSurfaceType_Control);
        calls->start(call);
        return call;
    }
    void acceptWithVideo() {
        on["called"] = [this](SipConversationHandle call) {
            calls->setMediaEnabled(call, MediaType_Video, true);
            calls->setIncomingVideoRenderTarget(call, viewer.surface(),
                                                Media::VideoSurfaceType_Detect);
            calls->accept(call);
        };
    }
    /// Whether the peer's bars are seen, in at least so many pictures from now on.
    bool sees(int pictures, int ms = 5000) {
        const int before = viewer.count();
        return until(
            [&] {
                return viewer.count() >= before + pictures &&
                       viewer.latest().bars() == "red green blue";
            },
            ms);
    }

    Viewer viewer;
};

/// Shows bars, a new picture each 33 ms. Ends before its phone.
class Camera {
public:
    explicit Camera(Watcher& owner) {
        owner.withMedia([this](webrtc_recon::MediaStackImpl& stack) {
            int capture = -1;
            stack.engine()->video().capture->AllocateExternalCaptureDevice(capture, mInput);
            stack.mixer().video().setCameraCaptureDevice(capture);
        });
        mFilm = std::thread([this] {
            webrtc::VideoFramePool pool(20);
            for (int i = 0; !mHasEnded; ++i) {
                if (const auto picture = TestPicture::make(pool, 640, 360, i)) {
                    mInput->push(picture);
                }
                std::this_thread::sleep_for(std::chrono::milliseconds(33));
            }
        });
    }
    ~Camera() {
        mHasEnded = true;
        mFilm.join();
    }

private:
    webrtc::PictureInput* mInput = nullptr;
    std::atomic<bool> mHasEnded{false};
    std::thread mFilm;
};

class VideoCall : public OnNetwork {
protected:
    /// Runs both phones until that has come.
    static bool both(Watcher& one, Watcher& other, const std::function<bool()>& done,
                     int ms = 5000) {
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
    alice->calls->refreshConversationStatistics(call, true, true, true);
    EXPECT_TRUE(both(*alice, *bob, [&] {
        const auto& channels = alice->statistics.conversationStatistics.videoChannels;
        return !channels.empty() && channels[0].streamDataCounters.packetsReceived > 30 &&
               channels[0].encoder.width == 640 && channels[0].videoBitrateSent > 10'000;
    }));
    alice->calls->end(call);
    EXPECT_TRUE(both(*alice, *bob, [&] { return bob->count("ended") > 0; }));
}

TEST_F(VideoCall, PicturesComeAndGoBesideTheSound) {
    Using<Watcher> alice("alice"), bob("bob");
    const Camera ofAlice(*alice), ofBob(*bob);
    bob->on["called"] = [&](auto call) { bob->calls->accept(call); };
    alice->on["offer"] = [&](auto call) { alice->calls->accept(call); };
    bool takesVideo = false;
    bob->on["offer"] = [&](auto call) {
        bob->calls->setMediaEnabled(call, MediaType_Video, takesVideo);
        bob->calls->accept(call);
    };
    alice->enable();
    bob->enable();
    const auto call = alice->call(bob->uri);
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
    EXPECT_EQ(alice->media.localMediaInfo.size(), 1u);
    takesVideo = true;
    alice->calls->sendMediaChangeRequest(call);
    ASSERT_TRUE(hears(*alice, "media", before + 2)) << alice->heard;
    EXPECT_EQ(alice->media.localMediaInfo.size(), 2u);
    EXPECT_TRUE(alice->sees(15));

    // On hold nobody sees anything new.
    bob->calls->hold(bob->latest);
    ASSERT_TRUE(hears(*alice, "held", 1)) << alice->heard;
    alice->pass(300);
    const int seen = alice->viewer.count();
    alice->pass(500);
    EXPECT_LE(alice->viewer.count(), seen + 1);
    bob->calls->unhold(bob->latest);
    ASSERT_TRUE(hears(*alice, "media", before + 3)) << alice->heard;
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
    alice->calls->hold(held);
    ASSERT_TRUE(both(*alice, *bob, [&] { return bob->count("held") == 1; })) << bob->heard;
    alice->callWithVideo(bob->uri);
    ASSERT_TRUE(both(*alice, *bob, [&] { return alice->count("connected") == 2; }));
    video->setLocalVideoRenderTarget(alice->viewer.surface(), Media::VideoSurfaceType_Control);
    for (int i = 0; i < 100; ++i) {
        video->setCaptureDevice(i % 2 ? Media::Video::kCustomSourceDevice
                                      : Media::Video::kScreenShareDevice);  // there is no screen
        video->startCapture();
        both(*alice, *bob, [n = 0]() mutable { return ++n > 2; });
        if (i % 10 != 9) video->stopCapture();
    }
    video->setCaptureDevice(Media::Video::kCustomSourceDevice);
    video->startCapture();
    EXPECT_TRUE(both(*alice, *bob, [&] { return bob->viewer.latest().width == 1920; }));
    // Both phones end with all that runs.
}

TEST_F(VideoCall, BaresipSendsThePictureBack) {
    if (!resip::Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    // It takes the rate in kbit/s for one and in bit/s for the other.
    for (const auto& [codec, rate] : std::initializer_list<std::pair<std::string, std::string>>{
             {"VP8", "500"}, {"H264", "500000"}}) {
        SCOPED_TRACE(codec);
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

}  // namespace
}  // namespace Orvane::SipConversation
