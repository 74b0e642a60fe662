// A screen grabbed beside ffmpeg; coding beside ffmpeg with the same libraries' usual settings; and
// a far end that sends numbered pictures to our engine and to a softphone of another make, which
// both send back what they see.

#include <benchmark/benchmark.h>

#include <array>
#include <cmath>
#include <ctime>
#include <fstream>
#include <future>

#include "Baresip.h"
#include "Screen.h"
#include "VideoCall.h"
#include "Work.h"
#include "media/TestPicture.h"
#include "media/Viewer.h"
#include "media/devices/ScreenShare.h"
#include "media/engine/video/coding/VideoDecoder.h"
#include "media/engine/video/coding/VideoEncoder.h"
#include "sip/CallLog.h"
#include "sip/UserAgent.h"

using namespace webrtc;

namespace {

using Clock = std::chrono::steady_clock;

// ---- Coding

constexpr int kWidth = 1280, kHeight = 720, kPictures = 150, kRate = 2000;

// Gives back all that the command prints once it has ended. The error stream is joined in because
// ffmpeg writes its log and figures there.
std::string run(const std::string& command) {
    std::string output;
    std::FILE* const program = ::popen((command + " 2>&1").c_str(), "r");
    for (char part[4096]; std::fgets(part, sizeof part, program);) output += part;
    ::pclose(program);
    return output;
}

// Takes the last occurrence, since ffmpeg repeats its progress: behind the last "frame=" in
// "frame=  150 fps=90" stands 150. atof() skips the blanks and stops at the first character that
// does not belong to the number. A word that is missing gives 0.
double numberBehind(const std::string& text, const std::string& word) {
    const auto at = text.rfind(word);
    return at == text.npos ? 0 : std::atof(text.c_str() + at + word.size());
}

/// A film with much to code: 30 pictures a second.
class Film {
public:
    // ffmpeg writes the film as raw pictures, which are then read back until one is incomplete.
    // The file stays until the destructor because codeWithFfmpeg() hands it to ffmpeg again.
    Film() {
        run("ffmpeg -y -f lavfi -i testsrc2=size=1280x720:rate=30,noise=alls=6:allf=t "
            "-frames:v " +
            std::to_string(kPictures) + " -pix_fmt yuv420p " + path.string());
        std::ifstream file(path, std::ios::binary);
        while (const auto picture = read(file)) pictures.push_back(picture);
    }
    ~Film() { std::filesystem::remove(path); }

    // The process number keeps two runs at the same time from overwriting each other's film.
    const std::filesystem::path path =
        std::filesystem::temp_directory_path() / ("film-" + std::to_string(::getpid()) + ".yuv");
    std::vector<VideoFramePtr> pictures;

private:
    // Reads one picture row by row, because a plane's stride may be larger than its width. The
    // planes are 1280x720 for luma and 640x360 for each of the two chroma parts, 1,382,400 bytes
    // together. Gives null at the end of the file or when the pool has no frame left.
    VideoFramePtr read(std::ifstream& file) {
        const auto picture = mPool.take(kWidth, kHeight);
        for (std::size_t i = 0; picture && i < 3; ++i) {
            const int part = i == 0 ? 1 : 2;
            for (int y = 0; y < kHeight / part; ++y) {
                file.read(
                    reinterpret_cast<char*>(picture->planes[i].data()) + y * picture->strides[i],
                    kWidth / part);
            }
        }
        return file ? picture : nullptr;
    }

    // All pictures stay in use at once, and one more is taken for the read that finds the end of
    // the file.
    VideoFramePool mPool{kPictures + 1};
};

// The mean over the 921,600 luma pixels, not the sum; chroma is left out. Each picture uses its
// own stride, as the film and the decoder may lay out their rows differently.
double squaredError(const VideoFrame& one, const VideoFrame& other) {
    double sum = 0;
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            const int difference = one.planes[0][std::size_t(y * one.strides[0] + x)] -
                                   other.planes[0][std::size_t(y * other.strides[0] + x)];
            sum += difference * difference;
        }
    }
    return sum / (kWidth * kHeight);
}

void codeWithOrvane(benchmark::State& state, VideoCodecType type) {
    const Film film;
    VideoFramePool pool;
    for (auto _ : state) {
        VideoCodec codec;
        // Starts from the engine's own settings for this type and then changes only size,
        // packetization and rate.
        for (const VideoCodec& known : ViECodec::codecs()) {
            if (known.codecType == type) codec = known;
        }
        codec.width = kWidth;
        codec.height = kHeight;
        codec.packetizationMode = 1;
        codec.startBitrate = codec.targetBitrate = codec.maxBitrate = kRate;
        const auto encoder = VideoEncoder::create(type);
        const auto decoder = VideoDecoder::create(type);
        encoder->InitEncode(codec, 1300);
        encoder->SetRates(kRate, 30);
        decoder->InitDecode();
        double seconds = 0, error = 0, bytes = 0;
        int seen = 0;
        std::uint32_t timestamp = 0;
        for (const VideoFramePtr& picture : film.pictures) {
            VideoFrame filmed = *picture;
            // Video timestamps run at 90 kHz, so 3000 is a thirtieth of a second; divided by 90 it
            // gives milliseconds, 33 for the first picture.
            filmed.timestamp = timestamp += 3000;
            filmed.ntpMs = timestamp / 90;
            EncodedImage image;
            const auto begin = Clock::now();
            // The second argument is true for the first picture only, whose timestamp is 3000.
            // Just this call is timed, not the copy before it or the decoding after it.
            encoder->Encode(filmed, timestamp == 3000, image);
            seconds += std::chrono::duration<double>(Clock::now() - begin).count();
            bytes += static_cast<double>(image.bytes.size());
            VideoFramePtr decoded;
            // A picture for which the encoder gave nothing still counts in the time, but not in
            // the error or in the number seen.
            if (image.bytes.empty()) continue;
            decoder->Decode(image, pool, decoded);
            if (!decoded) continue;
            error += squaredError(*picture, *decoded);
            ++seen;
        }
        state.counters["ms"] = 1000 * seconds / kPictures;
        // The peak signal-to-noise ratio of the mean error over all decoded pictures: with a mean
        // of 6.5 it is 10 * log10(65025 / 6.5), about 40 dB.
        state.counters["luma_dB"] = 10 * std::log10(255 * 255 * seen / error);
        // 150 pictures at 30 a second last 5 seconds, so 1,250,000 bytes give 2000 kbit/s.
        state.counters["kbit/s"] = 8 * bytes / 1000 / (kPictures / 30.0);
        state.counters["pictures"] = seen;
    }
}

void codeWithFfmpeg(benchmark::State& state, const std::string& options) {
    const Film film;
    const std::string raw =
        " -f rawvideo -pix_fmt yuv420p -s 1280x720 -r 30 -i " + film.path.string();
    const std::string coded = film.path.string() + ".mkv";
    for (auto _ : state) {
        // One thread and 2 Mbit/s, the rate that codeWithOrvane() gets from kRate. A key frame
        // interval of 9999 is longer than the film, so none falls due after the first.
        const std::string work = run("ffmpeg -y -benchmark" + raw + " -threads 1 " + options +
                                     " -b:v 2M -maxrate 2M "
                                     "-bufsize 2M -g 9999 " +
                                     coded);
        // Compares the coded film with the raw one. Both are timed anew by picture number, so that
        // the n-th is held against the n-th whatever timestamps the container stored.
        const std::string seen = run(
            "ffmpeg" + raw + " -i " + coded +
            " -lavfi '[0]settb=1/30,setpts=N[a];[1]settb=1/30,setpts=N[b];[a][b]psnr' -f null -");
        // This is the user time of the whole ffmpeg process, so it includes reading the raw film
        // and writing the file.
        state.counters["ms"] = 1000 * numberBehind(work, "utime=") / kPictures;
        state.counters["luma_dB"] = numberBehind(seen, "PSNR y:");
        state.counters["kbit/s"] =
            8 * static_cast<double>(std::filesystem::file_size(coded)) / 1000 / (kPictures / 30.0);
        state.counters["pictures"] = numberBehind(seen, "frame=");
    }
    std::filesystem::remove(coded);
}

BENCHMARK_CAPTURE(codeWithFfmpeg, VP8, "-c:v libvpx -deadline realtime -cpu-used 6")
    ->Iterations(1)
    ->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(codeWithOrvane, VP8, VideoCodecType::VP8)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(codeWithFfmpeg, H264, "-c:v libx264 -preset ultrafast -tune zerolatency")
    ->Iterations(1)
    ->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(codeWithOrvane, H264, VideoCodecType::H264)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);

// ---- Screens

constexpr const char* kScreen = "1920x1080";
// Divides the totals of both grabbers, so both must stop at this same number.
constexpr int kGrabbed = 300;

void grabWithFfmpeg(benchmark::State& state) {
    const Orvane::Screen screen(kScreen);
    for (auto _ : state) {
        // The frame rate is set far beyond reach so that ffmpeg grabs as fast as it can. The shell
        // started by run() fills in $DISPLAY from the environment of this process.
        const std::string work = run(
            std::string("ffmpeg -benchmark -f x11grab -framerate 100000 -video_size ") + kScreen +
            " -i $DISPLAY -frames:v " + std::to_string(kGrabbed) + " -pix_fmt yuv420p -f null -");
        state.counters["ms"] = 1000 * numberBehind(work, "rtime=") / kGrabbed;
        state.counters["cpu_ms"] =
            1000 * (numberBehind(work, "utime=") + numberBehind(work, "stime=")) / kGrabbed;
    }
}

/// Each picture differs from the last one near the top and near the bottom, so that all of it is
/// read; or not at all.
void grabWithOrvane(benchmark::State& state, bool isStill) {
    struct Counter final : PictureInput {
        void push(VideoFramePtr) override {
            // Pictures may keep coming until the share is destroyed; testing for equality sets the
            // promise once, as a second set_value() would throw.
            if (++count == kGrabbed) isDone.set_value();
            if (isStill) return;
            // Changing the window from within push() gives the next grab something new to find, so
            // the film keeps itself going.
            window.touch(8, 4);  // within the frame around what is shared
            window.touch(8, 1075);
        }
        int count = 0;
        std::promise<void> isDone;
        bool isStill = true;
        Orvane::Window window{"film", 0, 0, 1920, 1080, 0};
    };
    const Orvane::Screen screen(kScreen);
    for (auto _ : state) {
        Counter counter;
        counter.isStill = isStill;
        const auto begin = Clock::now();
        const std::clock_t worked = std::clock();
        // Declared after the counter and so destroyed before it, which matters because the share
        // pushes into the counter. The rate is the same unreachable one that ffmpeg gets.
        const Orvane::Media::ScreenShare share(0, 100'000, counter, [] {});
        counter.isDone.get_future().wait_for(std::chrono::seconds(20));
        const std::chrono::duration<double, std::milli> passed = Clock::now() - begin;
        state.counters["ms"] = passed.count() / kGrabbed;
        // std::clock() adds up the processor time of all threads of this process, so work on the
        // share's own threads is included.
        state.counters["cpu_ms"] =
            1000.0 * static_cast<double>(std::clock() - worked) / CLOCKS_PER_SEC / kGrabbed;
    }
}

BENCHMARK(grabWithFfmpeg)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(grabWithOrvane, film, false)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(grabWithOrvane, still, true)->Iterations(1)->Unit(benchmark::kSecond);

// ---- Calls

/// The next one is free as well.
int portForRtp() {
    // Asks for two ports and begins again with a new pair unless the second directly follows the
    // first. RTCP by custom uses the port after RTP.
    const int port = resip::freePort();
    return resip::freePort() == port + 1 ? port : portForRtp();
}

// Runs our engine as a process of its own, from the program video_uas beside this one, so that its
// processor time can be measured apart from the far end's.
class OurPhone {
public:
    explicit OurPhone(int farPort)
        : mProgram({std::filesystem::read_symlink("/proc/self/exe").parent_path() / "video_uas",
                    std::to_string(port), std::to_string(farPort)}) {}
    pid_t process() const { return mProgram.process(); }

    // Declared before mProgram, whose initialiser already passes it on the command line.
    const int port = portForRtp();

private:
    resip::Program mProgram;
};

class OtherPhone {
public:
    // Sets up baresip with its video output bridged to its video source, so that it sends back
    // what it shows. Then calls it and returns when the call stands; the log is attached before
    // the invitation goes out, so that it sees the answer.
    explicit OtherPhone(int farPort)
        : mPhone("aubridge,x", "",
                 "module vp8.so\nmodule vidbridge.so\nvideo_source vidbridge,y\n"
                 "video_display vidbridge,y\nvideo_size 640x360\nvideo_bitrate 500\n"
                 "video_fps 30\n") {
        mAgent.dum->setInviteSessionHandler(&mLog);
        const std::string type = std::to_string(VideoCall::codec().plType);
        // Names the far end's port for video, so baresip sends its pictures straight to the
        // VideoCall that show() creates afterwards.
        const resip::SdpContents offer(resip::Data(
            "v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\nm=audio " +
            std::to_string(mSoundPort) + " RTP/AVP 0\r\nm=video " + std::to_string(farPort) +
            " RTP/AVP " + type + "\r\na=rtpmap:" + type + " VP8/90000\r\na=rtcp-fb:" + type +
            " nack pli\r\n"));
        mAgent.dum->send(mAgent.dum->makeInviteSession(resip::NameAddr(mPhone.uri()), &offer));
        resip::drive({&mAgent}, [this] { return mLog.has("connected"); });
        if (!mLog.has("connected")) throw std::runtime_error("baresip does not answer");
        // An answer keeps the order of the offer's media lines, so the last one is video.
        port = mLog.call->remoteSdp().session().media().back().port;
    }
    pid_t process() const { return mPhone.process(); }

    int port = 0;

private:
    resip::Baresip mPhone;
    const int mSoundPort = portForRtp();
    resip::UserAgent mAgent;
    resip::CallLog mLog;
};

/// `lostEach`: every so many packets on the way to the phone.
template <class Phone>
void show(benchmark::State& state, int lostEach) {
    // 12 seconds make 360 pictures. The first 60, two seconds, let the call settle; the remaining
    // 300 are measured.
    constexpr int kSeconds = 12, kWarmUp = 60, kCount = 30 * kSeconds;
    constexpr double kUnnoticed = 0.1;
    for (auto _ : state) {
        std::array<Clock::time_point, kCount> out, back{};
        // Guards `out` and `back`, since pictures may come back on another thread than the one
        // that sends them.
        std::mutex mutex;
        Viewer viewer;
        viewer.onPicture = [&](const Viewer::Picture& picture) {
            const int number = picture.number();
            const std::lock_guard lock(mutex);
            if (number < 0 || number >= kCount) return;
            auto& time = back[static_cast<std::size_t>(number)];
            // Only the first return counts; a picture shown again keeps its earlier time.
            if (time == Clock::time_point()) time = Clock::now();
        };
        const int farPort = portForRtp();
        // The phone comes first because the far end needs its port, which OtherPhone knows only
        // after its call is answered.
        const Phone phone(farPort);
        VideoCall farEnd(farPort, phone.port, viewer.surface());
        VideoFramePool pool(20);
        double before = 0;
        auto due = Clock::now();
        for (int i = 0; i < kCount; ++i) {
            // Loss and the measurement of work begin together, after the call has been set up
            // without loss.
            if (i == kWarmUp) {
                before = workOf(phone.process());
                farEnd.loseEach(lostEach);
            }
            const auto picture = TestPicture::make(pool, 640, 360, i);
            {
                const std::lock_guard lock(mutex);
                // Noted before the push, so that encoding at the far end is part of the way.
                out[static_cast<std::size_t>(i)] = Clock::now();
            }
            if (picture) farEnd.push(picture);
            // Waits for a point in time that advances evenly, so a late picture does not delay all
            // that follow.
            std::this_thread::sleep_until(due += std::chrono::microseconds(33'333));
        }
        // Read before the pause below, so that the phone's idling there is not counted.
        const double work = workOf(phone.process()) - before;
        // Gives the last pictures time to come back.
        std::this_thread::sleep_for(std::chrono::milliseconds(300));

        const std::lock_guard lock(mutex);
        std::vector<double> ways;
        double frozen = 0;
        Clock::time_point latest = out[kWarmUp];
        for (std::size_t i = kWarmUp; i < kCount; ++i) {
            // A picture that never came back adds no way of its own, but it widens the gap to the
            // next one that did.
            if (back[i] == Clock::time_point()) continue;
            ways.push_back(std::chrono::duration<double, std::milli>(back[i] - out[i]).count());
            const double gap = std::chrono::duration<double>(back[i] - latest).count();
            // Only the part beyond a tenth of a second counts: a gap of 0.25 s adds 0.15 s. A
            // picture that came back before an earlier-numbered one gives a negative gap and adds
            // nothing.
            if (gap > kUnnoticed) frozen += gap - kUnnoticed;
            // Keeps the latest time even when pictures return out of order, so that no stretch is
            // counted twice.
            latest = std::max(latest, back[i]);
        }
        // Must come before the figures, which take the middle element and divide by the number of
        // pictures.
        if (ways.empty()) {
            state.SkipWithError("no picture came back");
            continue;
        }
        std::sort(ways.begin(), ways.end());
        const auto count = static_cast<double>(ways.size());
        // The median, which a few very late pictures hardly move.
        state.counters["there_and_back_ms"] = ways[ways.size() / 2];
        state.counters["pictures%"] = 100 * count / (kCount - kWarmUp);
        state.counters["frozen_s"] = frozen;
        // Work is shared out over the pictures that came back, not over those sent.
        state.counters["cpu_ms"] = 1000 * work / count;
    }
}

void baresip(benchmark::State& state, int lostEach) {
    show<OtherPhone>(state, lostEach);
}
void orvane(benchmark::State& state, int lostEach) {
    show<OurPhone>(state, lostEach);
}

BENCHMARK_CAPTURE(baresip, clean, 0)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(orvane, clean, 0)->Iterations(1)->Unit(benchmark::kSecond);
// Every 33rd packet is about 3% loss.
BENCHMARK_CAPTURE(baresip, loss, 33)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(orvane, loss, 33)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
