/*
 * Runs video, screen sharing and the X display code against substitutes: cameras from a static
 * list, a Viewer that keeps the pictures it is shown, and X servers that the tests start
 * themselves. VideoPerson joins a TestMedia phone to handlers that add words to heard, and tests
 * wait for these words or for a picture. The Display tests go below the phone and compare pixels.
 * The definition of Cameras::system at the end puts the substitute cameras into the whole program.
 */
#include <orvane/Video.h>
#include <orvane/VideoExt.h>

#include <cstdlib>
#include <cstring>
#include <random>

#include "Screen.h"
#include "TestMedia.h"
#include "media/TestCamera.h"
#include "media/TestPicture.h"
#include "media/Viewer.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/devices/AudioImpl.h"
#include "media/devices/ScreenShare.h"
#include "media/engine/video/ViECapture.h"
#include "media/engine/video/ViERender.h"
#include "media/stack/EngineInterfaces.h"
#include "platform/Display.h"

namespace Orvane::Media {
namespace {

using webrtc::Viewer;

/// What is plugged in while a test runs.
class PluggedCameras final : public Cameras {
public:
    std::vector<Device> devices() override { return all; }
    std::vector<CameraMode> modes(const std::string& id) override { return mCamera.modes(id); }
    // Whatever the id, the same test camera is opened, so a test learns whether a camera could be
    // opened, but not which one.
    std::unique_ptr<CameraStream> open(const std::string&, const CameraMode& mode) override {
        return mCamera.open("bars@test", mode);
    }

    // Tests change this list directly, which works because the objects that Cameras::system makes
    // share it. The test that fills it empties it again, since another counts on there being no
    // camera.
    static inline std::vector<Device> all;

private:
    webrtc::TestCamera mCamera{CameraFormat::I420};
};

/// Somebody who shows something, and writes down what he hears of it.
class VideoPerson : public VideoHandler,
                    public ScreenShareHandler,
                    public ScreenshareDeviceListHandler {
public:
    VideoPerson() { video->setHandler(this); }
    // Members go from the last to the first, so heard and screens would be gone before the phone.
    // Releasing it here ends the events while the handlers still have somewhere to write.
    ~VideoPerson() override { phone.release(); }

    bool hears(const std::string& text) {
        return phone.drive([&] { return heard.find(text) != heard.npos; });
    }
    unsigned find(const std::string& title) const {
        for (const auto& device : screens) {
            if (device.title == title.c_str()) return device.id;
        }
        return 0;
    }

    TestMedia phone{AudioLayers_Dummy};
    Video* const video = Video::getInterface(phone.media);
    VideoExt* const ext = VideoExt::getInterface(phone.media);
    std::string heard;
    orv::vector<ScreenshareDeviceInfo> screens;

private:
    int onVideoDeviceListUpdated(const VideoDeviceListUpdatedEvent&) override {
        heard += "devices ";
        return 0;
    }
    int onVideoCodecListUpdated(const VideoCodecListUpdatedEvent& event) override {
        for (const auto& codec : event.codecInfo) {
            if (!codec.enabled) continue;
            heard += std::string(codec.codecName) + '=' + std::to_string(codec.id) + ' ';
        }
        return 0;
    }
    int onVideoCaptureStateChanged(const VideoCaptureStateChangedEvent& event) override {
        // In these tests 0 follows a capture that starts, 1 one that ends and 4 one that finds no
        // camera.
        heard += "state" + std::to_string(event.state) + ' ';
        return 0;
    }
    void onScreenShareError() override { heard += "lost "; }
    void onScreenshareDeviceListUpdated(const ScreenshareDeviceListEvent& event) override {
        screens = event.devices;
        heard += "screens ";
    }
};

TEST(Video, ShowsABlackPictureWhereThereIsNoCamera) {
    const std::string codecs = "H.264=784321128 VP8=982204734 ";  // as applications know them
    Viewer viewer;
    VideoPerson person;
    person.video->setCodecEnabled(0, false);  // none has this number
    person.video->queryCodecList();
    person.video->setLocalVideoRenderTarget(viewer.surface(), VideoSurfaceType_Detect);
    person.video->startCapture();
    EXPECT_TRUE(person.hears(codecs + "state4")) << person.heard;

    person.video->setCaptureDevice(Video::kCustomSourceDevice);
    person.video->startCapture();
    EXPECT_TRUE(person.hears("state0")) << person.heard;
    const auto picture = viewer.wait([](const auto&) { return true; });
    EXPECT_EQ(picture.width, 1920);
    EXPECT_EQ(picture.colour(.5, .5), "black");

    // What stops always works.
    person.video->setVideoApiEnabled(false);
    EXPECT_NE(person.video->startCapture(), 0);
    EXPECT_EQ(person.video->stopCapture(), 0);
    EXPECT_TRUE(person.hears("state1")) << person.heard;
    EXPECT_EQ(person.heard, codecs + "state4 state0 state1 ");
}

TEST(Video, TakesAnotherCameraWhenOneHasGoneThatNobodyChose) {
    PluggedCameras::all = {{"Monitor", "dock"}, {"Lid", "laptop"}};
    VideoPerson person;
    // Asks for the device list last, as its answer marks the end: what start and stop had to tell
    // stands before it. heard is emptied, so each call gives its own round.
    const auto show = [&] {
        person.video->startCapture();
        person.video->stopCapture();
        person.video->queryDeviceList();
        EXPECT_TRUE(person.hears("devices")) << person.heard;
        return std::exchange(person.heard, "");
    };
    EXPECT_EQ(show(), "state0 state1 devices ");
    PluggedCameras::all.erase(PluggedCameras::all.begin());
    // Nobody chose a camera, so Lid takes over when Monitor has gone.
    EXPECT_EQ(show(), "state0 state1 devices ");
    person.video->setCaptureDevice(audioId("laptop"));
    EXPECT_EQ(show(), "state0 state1 devices ");
    PluggedCameras::all = {{"Monitor", "dock"}};
    // The laptop's camera was chosen by now, and the dock's is no substitute for it. The capture
    // did not start, so stopping it tells nothing.
    EXPECT_EQ(show(), "state4 devices ");
    PluggedCameras::all.clear();
}

TEST(Video, StopsWhenAPictureIsDrawn) {
    Viewer viewer;
    VideoPerson person;
    // Stopping from within the picture's own callback must not wait for that callback to end.
    viewer.onPicture = [&](const auto&) { person.video->stopCapture(); };
    person.video->setLocalVideoRenderTarget(viewer.surface(), VideoSurfaceType_Detect);
    person.video->setCaptureDevice(Video::kCustomSourceDevice);
    person.video->startCapture();
    EXPECT_TRUE(person.hears("state0 state1")) << person.heard;
}

TEST(Video, LetsTheApplicationExitWhileSomebodyIsShown) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the sanitizer wants every thread to have ended";
#endif
    // In this style the child starts the test program afresh, instead of going on from a fork of a
    // process that has threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto leave = [] {
        VideoPerson person;
        person.video->setCaptureDevice(Video::kCustomSourceDevice);
        person.video->startCapture();
        // exit does not destroy locals, so the person is still capturing while static objects are
        // torn down.
        std::exit(person.hears("state0") ? 0 : 1);
    };
    EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
}

TEST(Video, SharesWhatWasChosenAndNothingInItsPlace) {
    if (!Screen::isInstalled()) GTEST_SKIP() << "needs Xvfb";
    const Screen screen;
    screen.addMonitors();
    auto green = std::make_unique<Window>("green", 0, 0, 320, 240, 0x00ff00);
    const Window red("red", 0, 0, 400, 300, 0xff0000);  // covers it

    Viewer viewer;
    VideoPerson person;
    person.ext->queryScreenshareDeviceList(&person, true, true);
    ASSERT_TRUE(person.hears("screens"));
    // A monitor may have number 0, which find also gives for an unknown title, so the sum is
    // checked: 0 and 1 give 1.
    EXPECT_NE(person.find("left (primary) - (640x720)") + person.find("right - (640x720)"), 0u);
    ASSERT_NE(person.find("green"), 0u);

    person.video->setLocalVideoRenderTarget(viewer.surface(), VideoSurfaceType_Control);
    person.ext->setScreenshareCaptureDevice(person.find("green"));
    person.video->setCaptureDevice(Video::kScreenShareDevice);
    person.video->startCapture();
    const auto picture = viewer.wait([](const auto& seen) { return seen.width == 320; });
    EXPECT_EQ(picture.bars(), "green green green");
    person.ext->queryScreenshareDeviceList(&person, false, true);
    ASSERT_TRUE(person.hears("screens state0 screens"));
    EXPECT_EQ(person.screens.size(), 2u) << "the border is among them";

    GrabbedImage whole;
    const auto eye = Display::shared()->grab(0);
    ASSERT_EQ(eye->grab(whole), Grabber::Result::Ok);
    // Red lay on top at this point, x 100 and y 100, so sharing has raised the green window.
    // Pixels are four bytes, blue first, and + 1 picks green.
    EXPECT_EQ(whole.pixels[100 * whole.stride + 400 + 1], 255) << "it is not before the others";
    const Window blue("blue", 0, 0, 400, 300, 0x0000ff);  // covers it again
    // Pictures from before blue came may still be on their way, so it takes four new ones before
    // the latest is judged.
    const int seen = viewer.count();
    EXPECT_TRUE(person.phone.drive([&] { return viewer.count() > seen + 3; }));
    EXPECT_EQ(viewer.latest().bars(), "green green green");

    green.reset();
    EXPECT_TRUE(person.hears("state1"));
    person.ext->setScreenshareCaptureDevice(12345678);  // nothing has this number
    person.ext->startScreenshare(&person);
    EXPECT_TRUE(person.hears("lost")) << person.heard;
    EXPECT_EQ(person.heard, "screens state0 screens state1 lost ");

    // A monitor that is pulled out takes its number with it: the next one has it now.
    person.heard.clear();
    person.ext->setScreenshareCaptureDevice(0);
    person.video->startCapture();
    EXPECT_TRUE(viewer.wait([](const auto& seen) { return seen.width == 640; }).width);
    (void)!std::system("xrandr --delmonitor left > /dev/null");
    // The monitor that is left is as large as the one that went, so a capture that carried on
    // would have the right size but show the wrong one.
    EXPECT_TRUE(person.hears("state1")) << person.heard;
}

TEST(Video, DrawsIntoTheWindowUntilItIsClosed) {
    if (!Screen::isInstalled()) GTEST_SKIP() << "needs Xvfb";
    const Screen screen;
    const Window red("red", 0, 0, 320, 240, 0xff0000);
    auto own = std::make_unique<Window>("own", 400, 0, 640, 480, 0x0000ff);

    VideoPerson person;
    person.ext->setScreenshareCaptureDevice(red.id);
    person.video->setCaptureDevice(Video::kScreenShareDevice);
    person.video->setLocalVideoRenderTarget(own->surface(), VideoSurfaceType_Detect);
    person.video->startCapture();

    const auto grabber = Display::shared()->grab(own->id);
    // Gives the colour as 0xRRGGBB. A failed grab, or one from before the window grew, gives 0,
    // which is not red, so drive tries again.
    const auto colourAt = [&](int x, int y) {
        GrabbedImage image;
        if (grabber->grab(image) != Grabber::Result::Ok || x >= image.width) return 0U;
        const std::uint8_t* const pixel = image.pixels + y * image.stride + 4 * x;
        return pixel[2] * 65536U + pixel[1] * 256U + pixel[0];
    };
    // Compares the upper four bits of each channel, since conversion can shift the colours a
    // little: 0xfe0203 still counts as red.
    const auto isRed = [](unsigned colour) { return (colour & 0xf0f0f0) == 0xf00000; };
    EXPECT_TRUE(person.phone.drive([&] { return isRed(colourAt(320, 240)); }));
    own->resize(800, 480);
    // The picture of 320x240 fills 640x480 of the 800x480 window, which leaves 80 columns on each
    // side: x 20 is in the left one.
    const auto hasShape = [&] {  // black beside it
        return isRed(colourAt(400, 240)) && (colourAt(20, 240) & 0xf0f0f0) == 0;
    };
    EXPECT_TRUE(person.phone.drive(hasShape)) << "the picture has lost its shape";

    own.reset();  // the process lives on
    // Goes on with the closed window as its target for 39 rounds; the 40th call of the condition
    // ends it.
    person.phone.drive([n = 0]() mutable { return ++n == 40; });
    person.video->stopCapture();
    EXPECT_TRUE(person.hears("state1"));
}

TEST(Video, LeavesNobodyInTheWindow) {
    if (!Screen::isInstalled()) GTEST_SKIP() << "needs Xvfb";
    const Screen screen;
    const Window own("own", 0, 0, 1280, 720, 0x0000ff);
    VideoPerson person;
    webrtc::VideoFramePool pool;
    const auto red = webrtc::TestPicture::plain(pool, 1280, 720, 0);
    const auto grabber = Display::shared()->grab(own.id);
    // The window's own colour is blue, so black has to be painted, and a last red picture must not
    // stay.
    const auto isBlack = [&] {
        GrabbedImage image;
        return grabber->grab(image) == Grabber::Result::Ok &&
               (image.pixels[0] | image.pixels[1] | image.pixels[2]) == 0;
    };
    for (int i = 0; i < 10; ++i) {
        person.phone.onWorker([&](webrtc_recon::MediaStackImpl& stack) {
            const auto& video = stack.engine()->video();
            int camera = -1;
            webrtc::PictureInput* input = nullptr;
            video.capture->AllocateExternalCaptureDevice(camera, input);
            video.render->AddRenderer(camera, own.surface(), webrtc::SurfaceType::Window, 0, 0, 0,
                                      1, 1);
            video.render->StartRender(camera);
            input->push(red);
            // The wait grows from 0 to 9 ms, so the release meets the drawing at different
            // moments.
            std::this_thread::sleep_for(std::chrono::milliseconds(i % 10));  // it is being drawn
            video.capture->ReleaseCaptureDevice(camera);
        });
        ASSERT_TRUE(person.phone.drive(isBlack)) << i;
    }
}

TEST(Video, DrawsIntoAWindowThatTheServerHearsOfLate) {
    if (!Screen::isInstalled()) GTEST_SKIP() << "needs Xvfb";
    const Screen screen;
    const Window red("red", 0, 0, 320, 240, 0xff0000);
    Window own("own", 400, 0, 640, 480, 0x0000ff, true);
    VideoPerson person;
    person.ext->setScreenshareCaptureDevice(red.id);
    person.video->setCaptureDevice(Video::kScreenShareDevice);
    person.video->startCapture();
    ASSERT_TRUE(person.hears("state0"));
    person.video->setLocalVideoRenderTarget(own.surface(), VideoSurfaceType_Window);
    // The target is a window that the server has not heard of yet, and stays so for 19 rounds
    // before touch makes it known.
    person.phone.drive([n = 0]() mutable { return ++n == 20; });
    own.touch(0, 0);
    const auto isDrawn = [&] {
        // Made anew in each round, as there may be nothing to grab until the server knows the
        // window. Its own blue has 255 in the first byte; the red picture does not.
        const auto grabber = Display::shared()->grab(own.id);
        GrabbedImage image;
        return grabber && grabber->grab(image) == Grabber::Result::Ok && image.pixels[0] != 0xff;
    };
    EXPECT_TRUE(person.phone.drive(isDrawn));
}

TEST(Video, WaitsForNoScreenThatHangs) {
    if (!Screen::isInstalled()) GTEST_SKIP() << "needs Xvfb";
    const Screen screen;
    const Window red("red", 0, 0, 320, 240, 0xff0000), own("own", 400, 0, 640, 480, 0x0000ff);
    VideoPerson person;
    person.ext->setScreenshareCaptureDevice(red.id);
    person.video->setCaptureDevice(Video::kScreenShareDevice);
    person.video->setLocalVideoRenderTarget(own.surface(), VideoSurfaceType_Window);
    person.video->startCapture();
    ASSERT_TRUE(person.hears("state0"));
    person.phone.drive([n = 0]() mutable { return ++n == 40; });

    screen.hang(true);
    const auto secondsFor = [&](auto action) {
        const auto begin = std::chrono::steady_clock::now();
        action();
        // Empty work waits its turn behind what the action left to the worker, so the time covers
        // that too.
        person.phone.onWorker([](auto&) {});
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
    };
    const auto list = [&] { person.ext->queryScreenshareDeviceList(&person, true, true); };
    const auto show = [&] {
        person.video->setIncomingVideoRenderTarget(own.surface(), VideoSurfaceType_Window);
    };
    EXPECT_LT(secondsFor([&] { person.video->stopCapture(); }), 0.9);
    EXPECT_LT(secondsFor([&] { person.video->setLocalVideoRenderTarget(nullptr, {}); }), 0.9);
    EXPECT_LT(secondsFor(list), 1.9);
    EXPECT_LT(secondsFor(list), 0.9) << "it is known to hang";
    EXPECT_LT(secondsFor(show), 0.9);

    screen.hang(false);
    // Asks again in each round, since an answer made while the screen hung may lack the windows.
    // The word may also be in heard from before, so the title decides.
    EXPECT_TRUE(person.phone.drive([&] {
        list();
        return person.hears("screens") && person.find("own") != 0;
    }));
}

TEST(Video, FitsPicturesToTheDevice) {
    TestMedia phone{AudioLayers_Dummy};
    const auto heightAndLevel = [&] {
        std::pair<int, int> found;
        phone.onWorker([&](webrtc_recon::MediaStackImpl& stack) {
            const auto codec = stack.codecs().getVideoCodecByName("H264");
            found = {codec->maxHeight, codec->forms().front().codec.level};
        });
        return found;
    };
    phone.media->setDevicePerformanceProfile(DevicePerformanceProfile_Mobile);
    Video* const video = Video::getInterface(phone.media);  // later than that
    EXPECT_EQ(heightAndLevel(), std::pair(480, 11));
    phone.media->setDevicePerformanceProfile(DevicePerformanceProfile_Desktop);
    EXPECT_EQ(heightAndLevel(), std::pair(1080, 51));
    // A small camera does not make the peers' pictures small.
    video->setLocalVideoPreviewResolution(VideoCaptureResolution_640x480);
    video->setPreferredResolution(0, VideoCaptureResolution_1920x1080);
    // The small preview pulls the height to 480 although 1080 is preferred, but leaves the level
    // at 51.
    EXPECT_EQ(heightAndLevel(), std::pair(480, 51));
}

TEST(Display, MissesNoChange) {
    if (!Screen::isInstalled()) GTEST_SKIP() << "needs Xvfb";
    const Screen screen("320x240");
    Window window("drawn on", 20, 30, 200, 150, 0x0000ff);
    const auto display = Display::shared();
    // Drops the top byte of each pixel, which holds no colour and could differ between grabs that
    // look the same.
    const auto pixelsOf = [](Grabber& grabber) {
        GrabbedImage image;
        std::vector<std::uint32_t> pixels;
        if (grabber.grab(image) != Grabber::Result::Ok) return pixels;
        pixels.resize(std::size_t(image.stride * image.height / 4));
        std::memcpy(pixels.data(), image.pixels, 4 * pixels.size());
        for (auto& pixel : pixels) pixel &= 0xffffff;
        return pixels;
    };

    // A second client of the server, so the display code has to learn of the painting from the
    // server and not from its own calls.
    auto* const painter = xcb_connect(nullptr, nullptr);
    const auto brush = xcb_generate_id(painter);
    xcb_create_gc(painter, brush, window.id, 0, nullptr);
    // These two live through the whole loop and may carry pixels over from one grab to the next.
    // The new grabbers in the loop have nothing to carry over, so a difference points to a change
    // that was missed.
    const auto onScreen = display->grab(0), onWindow = display->grab(window.id);
    std::mt19937 random(1);
    const auto below = [&](unsigned end) { return static_cast<std::int16_t>(random() % end); };
    for (int i = 0; i < 60; ++i) {
        if (random() % 2) {  // the cursor moves, also away from the window
            xcb_warp_pointer(painter, XCB_NONE, window.id, 0, 0, 0, 0, below(280), below(180));
        }
        if (random() % 4 == 0) window.resize(100 + random() % 100, 50 + random() % 100);
        if (random() % 2) {
            const std::uint32_t colour = random() & 0xffffff;
            const xcb_rectangle_t spot{below(200), below(150), 15, 10};
            xcb_change_gc(painter, brush, XCB_GC_FOREGROUND, &colour);
            xcb_poly_fill_rectangle(painter, window.id, brush, 1, &spot);
        }
        // Waits for an answer: the server handles a client's requests in order, so the painting is
        // done before the grabs. The reply is allocated by xcb and has to be freed.
        std::free(xcb_get_input_focus_reply(painter, xcb_get_input_focus(painter), nullptr));
        ASSERT_EQ(pixelsOf(*onScreen), pixelsOf(*display->grab(0))) << i;
        ASSERT_EQ(pixelsOf(*onWindow), pixelsOf(*display->grab(window.id))) << i;
    }
    xcb_disconnect(painter);
}

TEST(Display, KnowsColoursOfOtherDepths) {
    if (!Screen::isInstalled()) GTEST_SKIP() << "needs Xvfb";
    // The expected colours come from widening and narrowing the channels. At depth 16 red 0x10 has
    // five bits and becomes 0x10 << 3 | 0x10 >> 2 = 0x84, while green 0x10 has six and becomes
    // 0x41. A drawn 0x70 keeps its upper bits and comes back as 0x73 or 0x71.
    const struct {
        int depth;
        // At depth 30 a channel has ten bits, of which the upper eight are seen: 0x080 << 22 puts
        // 0x200 into red, which reads as 0x80.
        std::uint32_t colour, grabbed, drawn;
    } cases[] = {{30, 0x080 << 22 | 0x040 << 12 | 0x0c0 << 2, 0x8040c0, 0x707070},
                 {16, 0x10 << 11 | 0x10 << 5 | 0x18, 0x8441c6, 0x737173}};
    for (const auto& c : cases) {
        const Screen screen("320x240", c.depth);
        // The odd width is on purpose: with rows padded to four bytes, 201 pixels of two bytes
        // take 404 and not 402, so a wrong row length would miss the last pixel.
        const Window window("other", 20, 30, 201, 150, c.colour);
        const auto display = Display::shared();
        // At the end of the last row, where it is known how long rows are.
        const auto pixel = [&] {
            GrabbedImage image;
            std::uint32_t last = 0;
            const auto grabber = display->grab(window.id);
            if (grabber->grab(image) == Grabber::Result::Ok) {
                std::memcpy(&last, image.pixels + image.height * image.stride - 4, sizeof last);
            }
            return last & 0xffffff;
        };
        EXPECT_EQ(pixel(), c.grabbed) << c.depth;
        const auto canvas = display->draw(window.id);
        ASSERT_TRUE(canvas) << c.depth;
        const auto image = canvas->image();
        std::memset(image.pixels, 0x70, std::size_t(image.stride * image.height));
        EXPECT_TRUE(canvas->show());
        EXPECT_EQ(pixel(), c.drawn) << c.depth;
    }
}

// Servers refuse so what lies outside, and everything to those whom they do not trust.
TEST(Display, SaysThatAScreenCannotBeRead) {
    if (!Screen::isInstalled()) GTEST_SKIP() << "needs Xvfb";
    const Screen screen("320x240");
    // The monitors do not fit this screen of 320x240, and the second one lies outside it.
    screen.addMonitors();
    const auto display = Display::shared();
    const auto grabber = display->grab(1);
    ASSERT_TRUE(grabber);
    GrabbedImage image;
    auto result = Grabber::Result::Later;
    // The refusal may arrive after the first grabs, which then say Later; another result ends the
    // loop.
    for (int i = 0; i < 20 && result == Grabber::Result::Later; ++i) result = grabber->grab(image);
    EXPECT_EQ(result, Grabber::Result::Gone);
}

TEST(Display, DoesWithoutWhatServersLack) {
    if (!Screen::isInstalled()) GTEST_SKIP() << "needs Xvfb";
    for (const std::string lacks : {"MIT-SHM", "RANDR", "COMPOSITE", "DAMAGE", "SHAPE"}) {
        const Screen screen("320x240", 24, lacks);
        // Covers the whole screen, so the grab of the screen must show what was drawn into the
        // window.
        const Window window("plain", 0, 0, 320, 240, 0);
        const auto display = Display::shared();
        const auto canvas = display->draw(window.id);
        ASSERT_TRUE(canvas) << lacks;
        const auto drawn = canvas->image();
        std::memset(drawn.pixels, 0x70, std::size_t(drawn.stride * drawn.height));
        EXPECT_TRUE(canvas->show()) << lacks;
        const auto grabber = display->grab(0);
        ASSERT_TRUE(grabber) << lacks;
        GrabbedImage seen;
        ASSERT_EQ(grabber->grab(seen), Grabber::Result::Ok) << lacks;
        EXPECT_EQ(seen.width, 320) << lacks;
        EXPECT_EQ(seen.pixels[0], 0x70) << lacks;
    }
}

TEST(ScreenShare, SendsSizesThatCodersTake) {
    // Most sides go to a multiple of 16, as 1366 to 1360 and 1080 to 1088. A width of 5120 is cut
    // to 4096, and the height by the same 0.8, from 1440 to 1152. 3840x3072 shrinks too, though
    // neither side is above 4096; it has more pixels than 4096x2304. A width of 7 ends at 2x2.
    const struct {
        int width, height, sentWidth, sentHeight;
    } cases[] = {{1366, 768, 1360, 768},
                 {1920, 1080, 1920, 1088},
                 {800, 600, 800, 608},
                 {5120, 1440, 4096, 1152},
                 {7680, 4320, 4096, 2304},
                 {3840, 3072, 3424, 2736},
                 {7, 500, 2, 2}};
    for (const auto& c : cases) {
        const auto size = ScreenShare::sizeFor(c.width, c.height);
        EXPECT_EQ(size.width, c.sentWidth) << c.width;
        EXPECT_EQ(size.height, c.sentHeight) << c.width;
    }
}

}  // namespace
}  // namespace Orvane::Media

/// In place of this machine's own.
std::shared_ptr<Orvane::Cameras> Orvane::Cameras::system() {
    // Each call makes a new object, but the list is static, so changes also reach objects made
    // earlier.
    return std::make_shared<Media::PluggedCameras>();
}
