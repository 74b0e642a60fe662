// Pictures from one engine to another over a wire that loses, mixes and doubles packets.

#include <gtest/gtest.h>

#include <map>
#include <numeric>
#include <random>
#include <thread>

#include "base/ByteWriter.h"
#include "media/TestCamera.h"
#include "media/Viewer.h"
#include "media/engine/EngineClock.h"
#include "media/engine/Transport.h"
#include "media/engine/VoiceEngine.h"
#include "media/engine/rtp/RtpPacket.h"
#include "media/engine/rtp/rtcp/Feedback.h"
#include "media/engine/rtp/rtcp/Report.h"
#include "media/engine/video/ViEBase.h"
#include "media/engine/video/ViECapture.h"
#include "media/engine/video/ViECodec.h"
#include "media/engine/video/ViEConference.h"
#include "media/engine/video/ViENetwork.h"
#include "media/engine/video/ViERTP_RTCP.h"
#include "media/engine/video/ViERender.h"
#include "media/engine/video/VideoConference.h"
#include "media/engine/video/VideoEngine.h"
#include "media/engine/video/coding/VideoEncoder.h"

namespace webrtc {
namespace {

using namespace std::chrono_literals;

constexpr int kRtxType = 97;

// What a wire does to its packets, 0 meaning nothing. Loss and jitter touch RTP only, while the
// delay holds back RTCP as well.
struct Weather {
    int lostEach = 0;  ///< every so many packets
    int delayMs = 0;
    int jitterMs = 0;
};

/// Takes packets to a channel, on a thread of its own.
class Wire final : public Transport {
public:
    Wire(ViENetwork& to, int channel, const Weather& weather)
        : mTo(to), mChannel(channel), mWeather(weather), mThread([this] { run(); }) {}
    ~Wire() override {
        // The engine must stop calling send() before the members go. The sending phone therefore
        // has to outlive the wire, which the tests ensure by declaring phones first.
        if (mFrom) mFrom->DeregisterSendTransport(mSender);
        end();
    }

    /// Until the wire ends.
    void connectTo(ViENetwork& from, int channel) {
        mFrom = &from;
        mSender = channel;
        from.RegisterSendTransport(channel, *this);
    }
    void end() {
        // May be called early and again by the destructor. Packets sent afterwards are still
        // accepted, but nobody delivers them, as if the line had gone dead.
        mIsEnding = true;
        if (mThread.joinable()) mThread.join();
    }

    std::atomic<int> repeated{0};
    std::atomic<std::uint16_t> latest{0};  ///< number of a packet

private:
    struct Packet {
        std::vector<std::uint8_t> bytes;
        bool isRtcp;
    };

    int send(const void* data, std::size_t length, bool isRtcp) {
        const auto* first = static_cast<const std::uint8_t*>(data);
        const std::lock_guard lock(mMutex);
        // Bytes 2 and 3 of an RTP header are the sequence number, high byte first: 0x12 and 0x34
        // give 0x1234. It is noted before the loss below, so it may belong to a packet that does
        // not arrive.
        if (!isRtcp) latest = static_cast<std::uint16_t>(first[2] << 8 | first[3]);
        // The mask takes off the marker bit: 0xe1 & 127 is 97. Repeats are counted before the loss
        // as well.
        if (!isRtcp && (first[1] & 127) == kRtxType) ++repeated;
        // With lostEach at 20, the 20th, 40th and 60th RTP packets vanish. RTCP is ruled out first
        // and so does not advance the count. The sender is told 1 as for a packet that arrives,
        // since a real network reports no loss either.
        if (!isRtcp && mWeather.lostEach > 0 && ++mCount % mWeather.lostEach == 0) return 1;
        const int jitter =
            mWeather.jitterMs > 0 && !isRtcp ? static_cast<int>(mRandom() % mWeather.jitterMs) : 0;
        // The key is the time of arrival, which is how packets overtake each other: with 20 ms of
        // delay, one sent at 0 with 7 ms of jitter arrives at 27, after one sent at 2 with 1 ms,
        // at 23. Equal keys keep the order in which they were sent.
        mUnderWay.emplace(EngineClock::ms() + mWeather.delayMs + jitter,
                          Packet{{first, first + length}, isRtcp});
        return 1;
    }
    int SendPacket(int, const void* data, std::size_t length) override {
        return send(data, length, false);
    }
    int SendRTCPPacket(int, const void* data, std::size_t length) override {
        return send(data, length, true);
    }

    void run() {
        while (!mIsEnding) {
            // Packets that are due are moved out under the lock and delivered without it. The
            // receiving engine may take its time, and senders must be able to go on meanwhile.
            std::vector<Packet> arrived;
            {
                const std::lock_guard lock(mMutex);
                const auto end = mUnderWay.upper_bound(EngineClock::ms());
                for (auto packet = mUnderWay.begin(); packet != end; ++packet) {
                    arrived.push_back(std::move(packet->second));
                }
                mUnderWay.erase(mUnderWay.begin(), end);
            }
            for (const auto& [bytes, isRtcp] : arrived) {
                isRtcp ? mTo.ReceivedRTCPPacket(mChannel, bytes.data(), bytes.size())
                       : mTo.ReceivedRTPPacket(mChannel, bytes.data(), bytes.size());
            }
            std::this_thread::sleep_for(1ms);
        }
    }

    ViENetwork* mFrom = nullptr;
    int mSender = -1;
    ViENetwork& mTo;
    const int mChannel;
    const Weather mWeather;
    std::mutex mMutex;
    std::mt19937 mRandom{1};
    int mCount = 0;
    std::multimap<std::int64_t, Packet> mUnderWay;
    std::atomic<bool> mIsEnding{false};
    // Declared last, so all that run() uses has been built when the thread starts.
    std::thread mThread;
};

/// A phone of the test: an engine with a source that is no camera.
struct Phone {
    // The capture device has no hardware behind it: film() and the tests push pictures through
    // input. It captures from the start, so a channel needs only to be connected to it.
    Phone() {
        capture->AllocateExternalCaptureDevice(camera, input);
        capture->StartCapture(camera, {});
    }

    // For a phone whose channel needs no number beforehand. A wire has to know the channel it
    // leads to when it is built, so where two phones are joined both ways, one channel can be
    // created first and set up with connect().
    int call(Wire& wire, const VideoCodec& codec) {
        int channel = -1;
        base->CreateChannel(channel);
        connect(channel, wire, codec);
        return channel;
    }
    void connect(int channel, Wire& wire, const VideoCodec& codec) {
        // Lets the channel accept repeats of the codec's packets under a type of their own. This
        // is about receiving: sending repeats that way takes SetRtxSendPayloadType as well, which
        // only some tests call.
        VideoCodec rtx;
        rtx.codecType = VideoCodecType::Rtx;
        rtx.plType = kRtxType;
        rtx.repairs = codec.plType;
        wire.connectTo(*network, channel);
        capture->ConnectCaptureDevice(camera, channel);
        EXPECT_EQ(codecs->SetSendCodec(channel, codec), 0);
        EXPECT_EQ(codecs->SetReceiveCodecs(channel, std::vector{codec, rtx}), 0);
        EXPECT_EQ(network->SetMTU(channel, 1400), 0);
    }
    void start(int channel) {
        EXPECT_EQ(base->StartReceive(channel), 0);
        EXPECT_EQ(base->StartSend(channel), 0);
    }
    void show(int id, const Viewer& viewer) {
        EXPECT_EQ(render->AddRenderer(id, viewer.surface(), SurfaceType::Control, 0, 0, 0, 1, 1),
                  0);
        EXPECT_EQ(render->StartRender(id), 0);
    }

    const std::unique_ptr<VideoEngine> engine = VideoEngine::Create();
    ViEBase* const base = ViEBase::GetInterface(engine.get());
    ViECodec* const codecs = ViECodec::GetInterface(engine.get());
    ViENetwork* const network = ViENetwork::GetInterface(engine.get());
    ViERTP_RTCP* const rtp = ViERTP_RTCP::GetInterface(engine.get());
    ViECapture* const capture = ViECapture::GetInterface(engine.get());
    ViERender* const render = ViERender::GetInterface(engine.get());
    ViEConference* const conference = ViEConference::GetInterface(engine.get());
    int camera = -1;
    PictureInput* input = nullptr;
};

VideoCodec codec(const char* name, int packetizationMode = 0) {
    // Each entry is copied, so the size and mode set here leave the engine's list alone. The first
    // entry of that name wins, and an unknown name yields a default codec.
    for (VideoCodec known : ViECodec::codecs()) {
        if (std::string(known.plName) != name) continue;
        known.width = 640;
        known.height = 360;
        known.packetizationMode = packetizationMode;
        return known;
    }
    return {};
}

/// 30 numbered pictures a second.
void film(Phone& phone, int count, int width = 640, int height = 360, int first = 0) {
    VideoFramePool pool(20);
    auto due = std::chrono::steady_clock::now();
    for (int i = 0; i < count; ++i) {
        if (const auto picture = TestPicture::make(pool, width, height, first + i)) {
            phone.input->push(picture);
        }
        // The due time moves on by a fixed step, so time spent on drawing a picture does not add
        // up: 60 pictures take 60 * 33 = 1980 ms. A picture the pool could not give leaves out its
        // number but not its time.
        std::this_thread::sleep_until(due += 33ms);
    }
}

TEST(VideoEngine, ShowsEachPictureThroughEachCodec) {
    for (const auto& [name, mode] :
         std::initializer_list<std::pair<const char*, int>>{{"VP8", 0}, {"H264", 0}, {"H264", 1}}) {
        SCOPED_TRACE(std::string(name) + ' ' + std::to_string(mode));
        Viewer viewer;
        Phone alice, bob;
        int channel = -1;
        bob.base->CreateChannel(channel);
        // Alice has no channel yet. The 0 counts on her first one getting that number when call()
        // creates it.
        Wire toBob(*bob.network, channel, {}), toAlice(*alice.network, 0, {});
        const int call = alice.call(toBob, codec(name, mode));
        bob.connect(channel, toAlice, codec(name, mode));
        bob.show(channel, viewer);
        bob.start(channel);
        alice.start(call);
        film(alice, 60);
        const auto last = viewer.wait([](const auto& picture) { return picture.number() == 59; });
        EXPECT_EQ(last.width, 640);
        EXPECT_EQ(last.height, 360);
        EXPECT_EQ(last.bars(), "red green blue");
#ifndef __SANITIZE_THREAD__  // coding a picture takes longer than it lasts then
        EXPECT_GE(viewer.count(), 57);
#endif

        // A larger one keeps its shape, an upright one turns the limits.
        film(alice, 10, 1280, 960, 100);
        EXPECT_EQ(viewer.wait([](const auto& picture) { return picture.number() == 109; }).width,
                  480);
        // Upright, the limits become 360 by 640, and 720 by 1280 is halved to fit them exactly.
        film(alice, 10, 720, 1280, 200);
        const auto upright =
            viewer.wait([](const auto& picture) { return picture.number() == 209; });
        EXPECT_EQ(upright.width, 360);
        EXPECT_EQ(upright.height, 640);
    }
}

TEST(VideoEngine, ShowsWhatACameraSeesAlsoAfterItWasPulledOut) {
    struct Observer final : ViECaptureObserver {
        void CapturedFrameRate(int, unsigned char) override {}
        void NoPictureAlarm(int, bool raised) override { isAlarmed = raised; }
        std::atomic<bool> isAlarmed{false};
    };
    for (const auto format :
         {Orvane::CameraFormat::I420, Orvane::CameraFormat::NV12, Orvane::CameraFormat::YUYV}) {
        SCOPED_TRACE(static_cast<int>(format));
        Viewer viewer;
        Observer observer;
        const auto cameras = std::make_shared<TestCamera>(format, 20);
        // Viewer, observer and cameras are declared before the engine, so they are still there
        // while it shuts down.
        const auto engine = VideoEngine::Create(cameras);
        auto* const capture = ViECapture::GetInterface(engine.get());
        auto* const render = ViERender::GetInterface(engine.get());
        std::string name, id;
        int camera = -1;
        ASSERT_EQ(capture->NumberOfCaptureDevices(), 1);
        ASSERT_EQ(capture->GetCaptureDevice(0, name, id), 0);
        ASSERT_EQ(capture->AllocateCaptureDevice(id, camera), 0);
        capture->RegisterObserver(camera, observer);
        render->AddRenderer(camera, viewer.surface(), SurfaceType::Control, 0, 0, 0, 1, 1);
        render->StartRender(camera);
        ASSERT_EQ(capture->StartCapture(camera, {}), 0);
        const auto last = viewer.wait([](const auto& picture) { return picture.number() == 19; });
        EXPECT_EQ(last.bars(), "red green blue");
        EXPECT_EQ(last.bars(0, 1, .95), "red green blue");
        for (int i = 0; i < 200 && !observer.isAlarmed; ++i) std::this_thread::sleep_for(10ms);
        EXPECT_TRUE(observer.isAlarmed);
        cameras->isPluggedIn = false;
        capture->StopCapture(camera);
        // Starting without a camera has to succeed. No second start follows when it is plugged in
        // again, so the engine itself must take up the pictures.
        EXPECT_EQ(capture->StartCapture(camera, {320, 240, 30}), 0) << "it may come back";
        cameras->isPluggedIn = true;
        EXPECT_EQ(viewer.wait([](const auto& picture) { return picture.number() == 5; }).width,
                  640);
        capture->ReleaseCaptureDevice(camera);
        std::this_thread::sleep_for(50ms);  // its observer would be called
    }
}

TEST(VideoEngine, ShowsTheGreysOfAJpegCameraAsTheyAre) {
    Viewer viewer;
    const auto engine =
        VideoEngine::Create(std::make_shared<TestCamera>(Orvane::CameraFormat::MJPEG));
    auto* const capture = ViECapture::GetInterface(engine.get());
    auto* const render = ViERender::GetInterface(engine.get());
    int camera = -1;
    ASSERT_EQ(capture->AllocateCaptureDevice("bars@test", camera), 0);
    render->AddRenderer(camera, viewer.surface(), SurfaceType::Control, 0, 0, 0, 1, 1);
    render->StartRender(camera);
    ASSERT_EQ(capture->StartCapture(camera, {}), 0);
    const auto picture = viewer.wait([](const auto&) { return true; });
    ASSERT_EQ(picture.width, 32);
    // Four bytes make a pixel, so these are pixels 4 and 28 of the first row. JPEG uses the full
    // range of 0 to 255: read as 16 to 235, a grey of 42 would come out near 30 and 214 near 231,
    // well beyond the tolerance of 2.
    EXPECT_NEAR(picture.pixels[4 * 4], 42, 2);
    EXPECT_NEAR(picture.pixels[4 * 28], 214, 2);
    capture->ReleaseCaptureDevice(camera);
}

/// Of the peer whose pictures come, and sooner than they do.
struct Voice final : VoiceEngine {
    std::optional<std::int64_t> soundDelay(const std::string&) const override {
        // Both phones share a clock, so the difference between local and NTP time is what a peer
        // without any delay would show. Taking 300 off lets the sound run 300 ms ahead, and the
        // pictures should then make it wait.
        return EngineClock::ms() - EngineClock::ntpMs() - 300;
    }
    void setLeastSoundDelay(const std::string&, int ms) override { waitMs = ms; }

    std::atomic<int> waitMs{0};
};

TEST(VideoEngine, LetsTheSoundWaitForNoPicturesThatHaveEnded) {
    for (const bool isDeleted : {true, false}) {
        SCOPED_TRACE(isDeleted ? "the user ends them" : "the peer ends them");
        Voice voice;
        Phone alice, bob;
        Wire toBob(*bob.network, 0, {});
        const int call = alice.call(toBob, codec("VP8"));
        Wire toAlice(*alice.network, call, {});
        const int channel = bob.call(toAlice, codec("VP8"));
        alice.rtp->SetRTCPCName(call, "alice");
        bob.base->SetVoiceEngine(&voice);
        bob.start(channel);
        alice.start(call);
        film(alice, 90);
        EXPECT_GT(voice.waitMs, 100);
        if (isDeleted) {
            bob.base->DeleteChannel(channel);
        } else {
            alice.base->StopSend(call);
            // Lets packets that are under way arrive first, as a picture after the goodbye could
            // pass for a new start.
            std::this_thread::sleep_for(100ms);
            unsigned ssrc = 0;
            alice.rtp->GetLocalSSRC(call, ssrc);
            std::vector<std::uint8_t> goodbye(8);
            resip::ByteWriter out(goodbye);
            // An RTCP goodbye by hand: 0x81 is version 2 with one source, 0xcb is type 203, and a
            // length of 1 means one word after this one, which makes the 8 bytes.
            out.u32(0x81cb0001);
            out.u32(ssrc);
            bob.network->ReceivedRTCPPacket(channel, goodbye.data(), goodbye.size());
            for (int i = 0; i < 30 && voice.waitMs != 0; ++i) std::this_thread::sleep_for(100ms);
        }
        EXPECT_EQ(voice.waitMs, 0);
        bob.base->SetVoiceEngine(nullptr);
    }
}

// A noisy picture has room for any number of bytes, and the line would be busy with one for long.
TEST(VideoEngine, SpendsNoSecondOnThePictureAfterAHiccupOfTheCamera) {
    constexpr int kKbps = 300, kInterval = 3000;
    // The share of one picture: 300 * 1000 / 8 / 30 = 1250 bytes, so the limit below is 5000.
    constexpr std::size_t kUsual = kKbps * 1000 / 8 / 30;
    VideoCodec settings;
    settings.codecType = VideoCodecType::VP8;
    settings.maxFramerate = 30;
    settings.startBitrate = kKbps;
    const auto encoder = VideoEncoder::create(settings.codecType);
    ASSERT_EQ(encoder->InitEncode(settings, 1400), 0);
    VideoFramePool pool(1);
    std::mt19937 noise(1);
    std::uint32_t timestamp = 0;
    for (int i = 0; i < 150; ++i) {
        const auto picture = pool.take(320, 240);
        // Random brightness from 100 to 115 hardly compresses, so the size of a picture depends on
        // the rate control more than on its content.
        for (auto& value : picture->planes[0]) {
            value = static_cast<std::uint8_t>(100 + noise() % 16);
        }
        for (const std::size_t plane : {1, 2}) std::ranges::fill(picture->planes[plane], 128);
        // Pictures 49, 99 and 149 come four intervals after the one before, 12000 ticks or 133 ms
        // at 90 kHz. A rate control that hands out bits by elapsed time alone could spend the
        // whole gap on one picture.
        picture->timestamp = timestamp += (i % 50 == 49 ? 4 : 1) * kInterval;
        EncodedImage image;
        ASSERT_EQ(encoder->Encode(*picture, i == 0, image), 0);
        if (i <= 30) continue;  // the first picture was a large one
        EXPECT_LT(image.bytes.size(), 4 * kUsual) << i;
    }
}

TEST(VideoEngine, CodesPicturesOfAnotherSizeWhateverTheirFrameRate) {
    VideoFramePool pool(1);
    for (const VideoCodecType type : {VideoCodecType::VP8, VideoCodecType::H264}) {
        VideoCodec settings;
        settings.codecType = type;
        settings.maxFramerate = 30;
        const auto encoder = VideoEncoder::create(type);
        ASSERT_EQ(encoder->InitEncode(settings, 1400), 0);
        for (int frames = 1; frames <= 30; ++frames) {
            // Frame rate and size change at each step: 160 wide when frames is odd, 320 when even.
            // Since a picture of another size cannot build on the one before, each must be a key
            // frame although none is asked for.
            encoder->SetRates(300, frames);
            const auto picture = pool.take(frames % 2 == 0 ? 320 : 160, 120);
            picture->ntpMs = 1'000'000 + 1000 * frames;
            picture->timestamp = static_cast<std::uint32_t>(90'000 * frames);
            EncodedImage image;
            EXPECT_EQ(encoder->Encode(*picture, false, image), 0) << frames;
            EXPECT_TRUE(image.keyFrame) << frames;
        }
    }
}

TEST(VideoEngine, ShowsNoDamagedPictureWhenPacketsAreLost) {
    struct Case {
        const char* name;
        bool repairs, rtx;
        // How many of the 150 pictures have to be shown; without repair a loss spoils those that
        // follow, hence the lower 40.
        int least;
    };
    for (const auto& [name, repairs, rtx, least] :
         std::initializer_list<Case>{{"VP8", true, false, 120},
                                     {"VP8", true, true, 120},
                                     {"H264", true, true, 120},
                                     {"VP8", false, false, 40}}) {
        SCOPED_TRACE(std::string(name) + (repairs ? " repaired" : "") + (rtx ? " by RTX" : ""));
        Viewer viewer;
        std::atomic<int> damaged{0}, backwards{0};
        int latest = -1;
        viewer.onPicture = [&](const Viewer::Picture& picture) {
            // A number below 0 or wrong bars count as damage. The same number twice is no step
            // backwards.
            const int number = picture.number();
            damaged += number < 0 || picture.bars() != "red green blue";
            backwards += number < latest;
            latest = number;
        };
        Phone alice, bob;
        int channel = -1;
        bob.base->CreateChannel(channel);
        Wire toBob(*bob.network, channel, {.lostEach = 20, .delayMs = 20, .jitterMs = 8});
        Wire toAlice(*alice.network, 0, {.delayMs = 20});
        const int call = alice.call(toBob, codec(name, 1));
        bob.connect(channel, toAlice, codec(name, 1));
        // Without this, repeats go out under the type of the codec and the wire does not count
        // them; the check on repeated at the end relies on that.
        if (rtx) alice.rtp->SetRtxSendPayloadType(call, kRtxType, codec(name).plType);
        bob.rtp->SetNACKStatus(channel, repairs);
        bob.show(channel, viewer);
        bob.start(channel);
        alice.start(call);
        film(alice, 150);
        std::this_thread::sleep_for(200ms);
        EXPECT_EQ(damaged, 0);
        EXPECT_EQ(backwards, 0);
        EXPECT_GE(viewer.count(), least);
        EXPECT_EQ(toBob.repeated > 0, rtx);
    }
}

/// Browsers go on telling of the last packet that came while none reach their new address.
TEST(VideoEngine, SendsPicturesAsSoonAsThePeerHearsAgain) {
    Phone alice, bob;
    // Bob creates no channel: the wire is there to note the numbers alice sends, and the reports
    // she gets are made by hand below.
    Wire toBob(*bob.network, 0, {});
    const int call = alice.call(toBob, codec("VP8"));
    Report report;
    report.blocks.resize(1);
    const auto tell = [&](std::uint32_t latest) {
        alice.rtp->GetLocalSSRC(call, report.blocks[0].source);
        report.blocks[0].extendedMax = latest;
        std::vector<std::uint8_t> buffer(100);
        resip::ByteWriter out(buffer);
        report.write(out);
        alice.network->ReceivedRTCPPacket(call, buffer.data(), out.size());
    };
    alice.start(call);
    // Two reports that lag by 10 packets but move on show alice a peer that hears her.
    for (int i = 0; i < 2; ++i) {
        film(alice, 40);
        tell(toBob.latest - 10u);
    }
    const unsigned lastHeard = toBob.latest;
    // Two seconds later the report still names the same packet, so to alice nothing has arrived
    // since. The next film meets that silence; then a report names a newer packet, and within a
    // second more than 10 further packets must follow.
    film(alice, 60);
    tell(lastHeard);
    film(alice, 10);
    const unsigned before = toBob.latest;
    tell(before);
    film(alice, 30);
    // The cast keeps the difference right when the 16-bit numbers wrap: from 65530 to 20 it is 26.
    EXPECT_GT(static_cast<std::uint16_t>(toBob.latest - before), 10);
}

/// A server on the way may keep back what the peer asks for.
TEST(VideoEngine, SendsKeyFramesUnaskedToWhoCannotAskForThem) {
    for (const bool canAsk : {false, true}) {
        SCOPED_TRACE(canAsk);
        Viewer viewer;
        Phone alice, bob;
        int channel = -1;
        bob.base->CreateChannel(channel);
        Wire toBob(*bob.network, channel, {});
        // Channel -1 does not exist, so whatever bob asks for is lost on the way while alice's
        // pictures still reach him.
        Wire toAlice(*alice.network, canAsk ? 0 : -1, {});
        const int call = alice.call(toBob, codec("VP8"));
        bob.connect(channel, toAlice, codec("VP8"));
        bob.rtp->SetNACKStatus(channel, true);
        bob.show(channel, viewer);
        alice.start(call);
        // Bob does not receive yet and so misses the first key frame; what he gets later cannot be
        // decoded without another.
        film(alice, 10);
        bob.base->StartReceive(channel);
        film(alice, 90, 640, 360, 10);
        const auto isLast = [](const auto& picture) { return picture.number() == 99; };
        EXPECT_EQ(viewer.wait(isLast).bars(), "red green blue");
        VideoReceiveStatistics seen;
        bob.codecs->GetReceiveStatistics(channel, seen);
        // Who can ask gets the one key frame he needs and no more. Who cannot must be sent them
        // repeatedly, so more than one arrives in the 3 s.
        EXPECT_EQ(seen.keyFrames > 1, !canAsk) << seen.keyFrames;
    }
}

/// Browsers find what a picture builds on by its number.
TEST(VideoEngine, CountsPicturesOnWhenItsSourceChanges) {
    struct Log final : Transport {
        int SendPacket(int, const void* data, std::size_t length) override {
            const auto packet = RtpPacket::parse({static_cast<const std::uint8_t*>(data), length});
            const std::lock_guard lock(mutex);
            // The marker is on the last packet of a picture, so each picture is noted once. The
            // 15-bit number stands in bytes 2 and 3 of the VP8 payload without its top bit: 0x81
            // and 0x05 give 0x0105, or 261.
            if (packet && packet->marker) {
                numbers.push_back((packet->payload[2] & 0x7f) << 8 | packet->payload[3]);
                times.push_back(packet->timestamp);
            }
            return 1;
        }
        int SendRTCPPacket(int, const void*, std::size_t) override { return 1; }
        std::mutex mutex;
        std::vector<int> numbers;
        std::vector<std::uint32_t> times;
    } log;
    Phone alice;
    int call = -1;
    alice.base->CreateChannel(call);
    alice.network->RegisterSendTransport(call, log);
    alice.capture->ConnectCaptureDevice(alice.camera, call);
    VideoCodec shown = codec("VP8");
    alice.codecs->SetSendCodec(call, shown);
    alice.base->StartSend(call);
    film(alice, 15, 160, 90);
    shown.screenSharing = true;
    alice.codecs->SetSendCodec(call, shown);
    film(alice, 15, 160, 90);
    alice.base->StopSend(call);
    alice.base->StartSend(call);  // begins with the latest picture
    std::this_thread::sleep_for(200ms);
    alice.base->StopSend(call);
    // Once deregistered, the log is called no more, and its lists are read below without the lock.
    alice.network->DeregisterSendTransport(call);
    ASSERT_GT(log.numbers.size(), 5U);
    for (std::size_t i = 1; i < log.numbers.size(); ++i) {
        EXPECT_EQ(log.numbers[i], log.numbers[i - 1] + 1) << i;
        // A signed difference survives the wrap of the 32-bit timestamp: from 0xffffff00 to 0x100
        // it is 512.
        EXPECT_GT(static_cast<std::int32_t>(log.times[i] - log.times[i - 1]), 0) << i;
    }
}

TEST(VideoEngine, RepeatsNoMoreThanItSends) {
    Phone alice, bob;
    Wire toBob(*bob.network, 0, {});
    const int call = alice.call(toBob, codec("VP8"));
    alice.rtp->SetRtxSendPayloadType(call, kRtxType, codec("VP8").plType);
    alice.start(call);
    film(alice, 60);

    unsigned ssrc = 0;
    alice.rtp->GetLocalSSRC(call, ssrc);
    Feedback all;
    all.kind = Feedback::Kind::MissingPackets;
    all.source = ssrc;
    // Asks for all 65536 numbers at once. An RTCP entry of 4 bytes can name 17 packets, so the
    // list takes about 15.4 kB and fits the buffer.
    all.packets.resize(0x10000);
    std::iota(all.packets.begin(), all.packets.end(), std::uint16_t{0});
    std::vector<std::uint8_t> buffer(20'000);
    resip::ByteWriter out(buffer);
    all.write(out);
    // The same request comes 200 times in about 2.2 s. Some of it must be answered, but the total
    // has to stay bounded.
    for (int i = 0; i < 200; ++i) {
        alice.network->ReceivedRTCPPacket(call, buffer.data(), out.size());
        std::this_thread::sleep_for(11ms);
    }
    EXPECT_GT(toBob.repeated, 10);
    EXPECT_LT(toBob.repeated, 5000) << "of twice as many";
}

/// Each line that is slow is busy with another picture for seconds.
TEST(VideoEngine, FilmsOnForTheOthersWhileSomeLinesAreSlow) {
    constexpr int kSlow = 8;
    struct Counter final : Transport {
        int SendPacket(int, const void* data, std::size_t length) override {
            const auto packet = RtpPacket::parse({static_cast<const std::uint8_t*>(data), length});
            pictures += packet && packet->marker;
            return 1;
        }
        int SendRTCPPacket(int, const void*, std::size_t) override { return 1; }
        std::atomic<int> pictures{0};
    } log, slow;
    Phone alice;
    for (int i = 0; i <= kSlow; ++i) {
        int call = -1;
        alice.base->CreateChannel(call);
        // Channels are numbered from 0 in the order of creation, which the later calls by index
        // count on. The first is the quick one; the eight others go to a counter that is not
        // checked.
        alice.network->RegisterSendTransport(call, i == 0 ? log : slow);
        alice.capture->ConnectCaptureDevice(alice.camera, call);
        VideoCodec sent = codec("VP8");
        if (i == 0) sent.width = sent.height = 32;  // or it would be slow as well
        alice.codecs->SetSendCodec(call, sent);
        if (i > 0) alice.network->SetBitrateConfig(call, 5000, 5000, 5000);
    }
    // If each slow line held on to the picture it is sending, four of them would empty this pool,
    // take() would give null and the quick line would get nothing.
    VideoFramePool pool(4);  // as that of a shared screen
    std::mt19937 noise(1);
    for (int i = 0; i < 90; ++i) {
        // One line starts with each picture, so the slow ones begin with different pictures and
        // not all with one.
        if (i <= kSlow) alice.base->StartSend(i);
        if (const auto picture = pool.take(320, 240)) {
            for (const auto& plane : picture->planes) {
                for (auto& value : plane) value = static_cast<std::uint8_t>(noise());
            }
            alice.input->push(picture);
        }
        std::this_thread::sleep_for(33ms);
    }
    EXPECT_GT(log.pictures, 45);
    for (int i = 0; i <= kSlow; ++i) alice.base->DeleteChannel(i);
}

// Several people in one control, which draws longer than there is between their pictures.
TEST(VideoEngine, TakesCallsWhileAControlDraws) {
    Viewer viewer;
    // One drawing takes 20 ms, yet four sources offer a picture every 5 ms each: about 800 a
    // second where 50 can be drawn.
    viewer.onPicture = [](const Viewer::Picture&) { std::this_thread::sleep_for(20ms); };
    Phone phone;
    std::atomic<bool> hasEnded{false};
    std::vector<std::thread> people;
    for (int i = 0; i < 4; ++i) {
        int source = -1;
        PictureInput* input = nullptr;
        phone.capture->AllocateExternalCaptureDevice(source, input);
        phone.capture->StartCapture(source, {});
        phone.show(source, viewer);
        people.emplace_back([&hasEnded, input] {
            VideoFramePool pool(20);
            // The limit of 3 s ends the load even if the calls below were blocked by it, so the
            // test would fail at its time check and not hang.
            const auto end = std::chrono::steady_clock::now() + 3s;
            while (!hasEnded && std::chrono::steady_clock::now() < end) {
                if (const auto picture = TestPicture::make(pool, 64, 32, 1)) input->push(picture);
                std::this_thread::sleep_for(5ms);
            }
        });
    }
    std::this_thread::sleep_for(200ms);
    const auto begin = std::chrono::steady_clock::now();
    phone.show(phone.camera, viewer);
    EXPECT_EQ(phone.render->RemoveRenderer(phone.camera), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 1s);
    hasEnded = true;
    for (std::thread& person : people) person.join();
}

TEST(VideoEngine, ShowsEvenMotionWherePacketsComeUnevenly) {
    std::mutex mutex;
    std::vector<double> late;  // behind the time at which each was filmed, give or take
    Viewer viewer;
    const auto begin = std::chrono::steady_clock::now();
    viewer.onPicture = [&](const Viewer::Picture& picture) {
        const std::chrono::duration<double, std::milli> at =
            std::chrono::steady_clock::now() - begin;
        const std::lock_guard lock(mutex);
        // The first 60 pictures, about 2 s, are left out so that the receiver can adapt to the
        // jitter. Filming starts a little after begin, but that adds the same to each value and
        // cancels out in the spread.
        if (picture.number() >= 60) late.push_back(at.count() - 33 * picture.number());
    };
    Phone alice, bob;
    int channel = -1;
    bob.base->CreateChannel(channel);
    Wire toBob(*bob.network, channel, {.delayMs = 20, .jitterMs = 100}),
        toAlice(*alice.network, 0, {});
    const int call = alice.call(toBob, codec("VP8"));
    bob.connect(channel, toAlice, codec("VP8"));
    bob.show(channel, viewer);
    bob.start(channel);
    alice.start(call);
    film(alice, 180);
    std::this_thread::sleep_for(200ms);
    const std::lock_guard lock(mutex);
    ASSERT_GE(late.size(), 110U);
    std::sort(late.begin(), late.end());
    // Of 120 values this is late[108] - late[12], so a tenth at either end is ignored.
    const double spread = late[late.size() * 9 / 10] - late[late.size() / 10];
    RecordProperty("spread", std::to_string(spread));
    EXPECT_LT(spread, 25) << "eight of ten pictures";
}

TEST(VideoEngine, ShowsTheMembersOfAConferenceToEachOther) {
    // Three callers, a colour each, the first with a poor camera; who brings them together has
    // none.
    Phone host, callers[3];
    std::unique_ptr<Viewer> viewers[3];
    std::vector<std::unique_ptr<Wire>> wires;
    const VideoCodec vp8 = codec("VP8");
    for (int i = 0; i < 3; ++i) {
        int line = -1;
        host.base->CreateChannel(line);
        // Each caller gets two wires, the one from the host first. The last in the list is thus
        // the one from the third caller to the host, which is cut further down.
        wires.push_back(std::make_unique<Wire>(*callers[i].network, 0, Weather{}));
        host.connect(line, *wires.back(), vp8);
        host.start(line);
        EXPECT_EQ(host.conference->AddToConference(line, true, 7), 0);
        wires.push_back(std::make_unique<Wire>(*host.network, line, Weather{}));
        const int call = callers[i].call(*wires.back(), vp8);
        viewers[i] = std::make_unique<Viewer>();
        callers[i].show(call, *viewers[i]);
        callers[i].start(call);
    }
    VideoFramePool pool(20);
    for (int n = 0; n < 45; ++n) {
        for (int i = 0; i < 3; ++i) {
            // The first caller sends 160 by 90, the others 640 by 360; all the same each viewer
            // must get a picture 640 wide.
            const int part = i == 0 ? 4 : 1;
            callers[i].input->push(TestPicture::plain(pool, 640 / part, 360 / part, i));
        }
        std::this_thread::sleep_for(33ms);
    }
    // What each caller should see of the two others, side by side in the upper half, and not
    // himself.
    const char* const others[] = {"green blue", "red blue", "red green"};
    for (int i = 0; i < 3; ++i) {
        const auto seen = viewers[i]->latest();
        EXPECT_EQ(seen.width, 640);
        EXPECT_EQ(seen.colour(.25, .25) + ' ' + seen.colour(.75, .25), others[i]);
        EXPECT_EQ(seen.colour(.25, .75), "black");
    }
    // The first one turns the camera off.
    EXPECT_EQ(host.base->StopReceive(0), 0);
    // With red gone, the third is the only other one left, and blue reaches the lower right, which
    // was outside its place before.
    const auto left =
        viewers[1]->wait([](const auto& seen) { return seen.colour(.2, .2) != "red"; });
    EXPECT_EQ(left.colour(.75, .75), "blue");
    // The last one's phone has no power any more.
    wires.back()->end();
    // No goodbye is sent when a line goes dead, so the host can tell only by the silence; hence
    // the longer wait of 13 s.
    const auto alone =
        viewers[0]->wait([](const auto& seen) { return seen.colour(.75, .75) == "green"; }, 13'000);
    EXPECT_EQ(alone.colour(.25, .25), "green");
    // The second one goes to another conference.
    host.conference->AddToConference(1, true, 8);
    const auto deserted =
        viewers[0]->wait([](const auto& seen) { return seen.colour(.25, .25) == "black"; });
    EXPECT_EQ(deserted.colour(.25, .25), "black");
    host.conference->AddToConference(0, false);
    for (auto& wire : wires) wire->end();
    for (auto& caller : callers) caller.base->DeleteChannel(0);
}

TEST(VideoConference, ShowsNobodyToAnybodyOnceAllHaveLeftTogether) {
    struct Nowhere final : ModuleRtpRtcpImpl::Client {
        bool sendRtp(std::span<const std::uint8_t>) override { return true; }
        bool sendRtcp(std::span<const std::uint8_t>) override { return true; }
    } nowhere;
    ModuleRtpRtcpImpl rtp(nowhere);
    VideoSender sender(rtp, [](const VideoFramePtr& own) { return own; });
    VideoConference conference;
    VideoFramePool pool;
    constexpr int kMembers = 6;
    for (int i = 0; i < kMembers; ++i) {
        conference.join(i, 1, sender);
        conference.received(i, TestPicture::make(pool, 64, 32, i));
    }
    for (int i = 0; i < kMembers; ++i) EXPECT_TRUE(conference.compose(i, nullptr));
    for (int i = 0; i < kMembers; ++i) conference.leave(i);
    // Held together, these keep their frames in use, so six must be available at once; a
    // conference without a frame to spare would return null.
    std::vector<VideoFramePtr> coded;  // at the same time
    for (int i = 0; i < kMembers; ++i) {
        coded.push_back(conference.compose(i, nullptr));
        ASSERT_TRUE(coded.back()) << i;
        // Brightness 16 is black in video range.
        EXPECT_EQ(coded.back()->planes[0][0], 16);
    }
}

/// Alice films, and bob looks on by way of a host.
struct VideoRelay : testing::Test {
    static int channelOf(Phone& phone) {
        int channel = -1;
        phone.base->CreateChannel(channel);
        return channel;
    }

    Viewer viewer;
    Phone alice, host, bob;
    // The order of these members matters: the channels exist before the wires that lead to them,
    // and call needs toHost. The host's first channel, receive, takes alice's pictures; the
    // second, send, goes to bob.
    const int receive = channelOf(host), send = channelOf(host), last = channelOf(bob);
    Wire toHost{*host.network, receive, {}}, toAlice{*alice.network, 0, {}};
    Wire toBob{*bob.network, last, {}}, fromBob{*host.network, send, {}};
    const int call = alice.call(toHost, codec("H264", 1));

    VideoRelay() {
        host.connect(receive, toAlice, codec("H264", 1));
        host.connect(send, toBob, codec("H264", 1));
        bob.connect(last, fromBob, codec("H264", 1));
        bob.show(last, viewer);
    }
};

TEST_F(VideoRelay, PassesPicturesOnWithoutDecodingThem) {
    EXPECT_EQ(host.conference->AddToPassthruConference(receive, send), 0);
    host.start(receive);
    host.start(send);
    alice.start(call);
    // The host films himself at the same time, with numbers 200 to 309 so they can be told from
    // alice's 0 to 89. His 110 pictures last 3.6 s and hers 3 s, which leaves about 20 to be seen
    // after she has gone.
    std::thread hostFilms([&] { film(host, 110, 640, 360, 200); });  // what bob is not to see
    film(alice, 30);
    bob.start(last);  // who comes late gets a key frame from where the pictures are made
    film(alice, 60, 640, 360, 30);
    EXPECT_EQ(viewer.wait([](const auto& picture) { return picture.number() == 89; }).bars(),
              "red green blue");
    EXPECT_GE(viewer.count(), 30);
    host.base->DeleteChannel(receive);  // alice has gone: the host himself is seen
    EXPECT_EQ(viewer.wait([](const auto& picture) { return picture.number() == 309; }).number(),
              309);
    hostFilms.join();
}

/// On a slow line that one takes half a minute, and whoever passes pictures on keeps all others
/// waiting.
TEST_F(VideoRelay, PassesPicturesOnWhileALargeOneOfItsOwnIsLeaving) {
    bob.start(last);
    host.network->SetBitrateConfig(send, 5000, 5000, 5000);
    host.start(send);
    VideoFramePool pool(1);
    std::mt19937 noise(1);
    const auto own = pool.take(640, 360);
    for (auto& value : own->planes[0]) value = static_cast<std::uint8_t>(noise());
    host.input->push(own);
    // Gives the encoder time to put the large picture on the line before alice's are passed
    // through the same channel.
    std::this_thread::sleep_for(300ms);
    host.conference->AddToPassthruConference(receive, send);
    host.start(receive);
    alice.start(call);
    film(alice, 60);
    EXPECT_EQ(viewer.wait([](const auto& picture) { return picture.number() == 59; }).bars(),
              "red green blue");
}

}  // namespace
}  // namespace webrtc
