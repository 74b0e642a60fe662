// A far end talks to our engine and to a softphone of another make, which both send back what they
// hear. It does not know which is which.

#include <benchmark/benchmark.h>
#include <unistd.h>

#include <fstream>
#include <memory>

#include "Baresip.h"
#include "Hearing.h"
#include "Work.h"
#include "media/FarEnd.h"
#include "sip/CallLog.h"
#include "sip/UserAgent.h"

using hearing::kSecond;
using hearing::Sound;
using webrtc::FarEnd;

namespace {

// The length of each sound that is played. talk() divides processor time by it too, so the sounds
// must keep to it.
constexpr int kSeconds = 8;

// Takes the entry from the engine's own table, so that payload type and rate agree with what the
// far end sends. Without an opus entry the result is an empty CodecInst.
webrtc::CodecInst opus() {
    for (const auto& codec : webrtc::CodecTable::codecs()) {
        if (std::string(codec.plname) == "opus") return codec;
    }
    return {};
}

class Phone {
public:
    // Either phone runs in a process of its own, and its work is read from outside by process id.
    // The far end's own work therefore stays out of the figure.
    virtual ~Phone() = default;
    virtual pid_t process() const = 0;
};

class OurPhone final : public Phone {
public:
    // There is no signalling here: each side is told the other's port. The half second gives the
    // new process time to bind its socket and start its engine before the first sound.
    explicit OurPhone(FarEnd& farEnd) {
        const int port = resip::freePort();
        // The path comes from the running binary, not from the working directory, so voice_uas has
        // to lie beside this benchmark.
        const auto program = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        mProgram = std::make_unique<resip::Program>(std::vector<std::string>{
            program / "voice_uas", std::to_string(port), std::to_string(farEnd.port)});
        farEnd.connect(port);
        ::usleep(500'000);
    }
    pid_t process() const override { return mProgram->process(); }

private:
    std::unique_ptr<resip::Program> mProgram;
};

class OtherPhone final : public Phone {
public:
    // Unlike our phone, this one is reached by a real SIP call. The offer carries the far end's
    // port, and the port to send to is known only from the answer.
    explicit OtherPhone(FarEnd& farEnd) : mPhone("aubridge,x", ";audio_codecs=opus/48000/2") {
        mAgent.dum->setInviteSessionHandler(&mLog);
        // The same number goes into the m= line and the rtpmap line. If it were 120, they would
        // read "RTP/AVP 120" and "rtpmap:120 opus/48000/2".
        const std::string type = std::to_string(opus().pltype);
        const resip::SdpContents offer(
            "v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\nm=audio " +
            std::to_string(farEnd.port) + " RTP/AVP " + type + "\r\na=rtpmap:" + type +
            " opus/48000/2\r\n");
        mAgent.dum->send(mAgent.dum->makeInviteSession(resip::NameAddr(mPhone.uri()), &offer));
        resip::drive({&mAgent}, [this] { return mLog.has("connected"); });
        // Without a connected call there is no remote SDP from which to read the port, so the
        // benchmark stops here.
        if (!mLog.has("connected")) throw std::runtime_error("baresip does not answer");
        farEnd.connect(mLog.call->remoteSdp().session().media().front().port);
    }
    pid_t process() const override { return mPhone.process(); }

private:
    // Declared before the agent, so baresip is started first and goes last.
    resip::Baresip mPhone;
    resip::UserAgent mAgent;
    resip::CallLog mLog;
};

// A sine of 1000 Hz with a peak of 10,000, less than a third of the 16-bit range, which leaves
// headroom. At 48 samples a millisecond one period is 48 samples.
Sound tone() {
    Sound sound(kSeconds * kSecond);
    for (std::size_t i = 0; i < sound.size(); ++i) {
        sound[i] = static_cast<std::int16_t>(
            10'000 * std::sin(2 * std::numbers::pi * 1000 * static_cast<double>(i) / kSecond));
    }
    return sound;
}

// Puts 120 samples of the tone, 2.5 ms, into silence at 0.5 s, 1.5 s and so on, eight times in
// all. The last begins at 7.5 s, so its echo has half a second to return.
Sound clicksEverySecond() {
    const Sound whole = tone();
    Sound sound(whole.size());
    for (std::size_t begin = kSecond / 2; begin < sound.size(); begin += kSecond) {
        std::copy_n(whole.begin(), 120, sound.begin() + static_cast<std::ptrdiff_t>(begin));
    }
    return sound;
}

Sound speech() {
    Sound sound;
    for (const char* name : {"Front_Center", "Rear_Left", "Side_Right", "Front_Right"}) {
        std::ifstream file(std::string("/usr/share/sounds/alsa/") + name + ".wav",
                           std::ios::binary);
        // Skips the 44 bytes of a plain WAV header; the rest is read as 16-bit samples. A file
        // that cannot be opened adds nothing, and it is an error only if all four give nothing.
        file.seekg(44);
        for (std::int16_t sample; file.read(reinterpret_cast<char*>(&sample), 2);) {
            sound.push_back(sample);
        }
    }
    if (sound.empty()) throw std::runtime_error("there is no speech; install alsa-utils");
    // A vector must not insert a range of itself, since growing would invalidate the iterators;
    // hence the copy. It is not empty here, so the loop that repeats it comes to an end.
    const Sound once = sound;
    while (sound.size() < kSeconds * kSecond) sound.insert(sound.end(), once.begin(), once.end());
    sound.resize(kSeconds * kSecond);
    return sound;
}

/// From a click out to the same click back, in samples.
std::size_t delay(const Sound& said, const Sound& heard) {
    std::vector<std::size_t> delays;
    const auto back = hearing::clicks(heard);
    for (const std::size_t out : hearing::clicks(said)) {
        // Pairs a click with the first one heard at or after it. Clicks go out a second apart, so
        // a gap of a second or more means that this one was lost and the next was found: out at
        // 24,000 and back at 75,000 gives 51,000, which is left out.
        const auto next = std::lower_bound(back.begin(), back.end(), out);
        if (next != back.end() && *next - out < kSecond) delays.push_back(*next - out);
    }
    // Zero also stands for no click having come back.
    if (delays.empty()) return 0;
    std::sort(delays.begin(), delays.end());
    // The median, so that one wrong pair does not move the result. Of eight delays it is the fifth
    // smallest.
    return delays[delays.size() / 2];
}

// Plays clicks, speech and a tone in turn through one call. The clicks come first because the
// speech can be compared only once it is known how many samples late it returns.
template <class Subject>
void talk(benchmark::State& state, const FarEnd::Weather& weather) {
    for (auto _ : state) {
        FarEnd farEnd(opus());
        const Subject phone(farEnd);
        const Sound clicks = clicksEverySecond(), voice = speech();
        const std::size_t way = delay(clicks, farEnd.talk(clicks, weather));
        // Read just before and after the speech, so starting the phone and playing the clicks cost
        // nothing here. 0.4 s of work in the 8 s gives 5%.
        const double before = workOf(phone.process());
        const Sound heard = farEnd.talk(voice, weather);
        state.counters["cpu%"] = 100 * (workOf(phone.process()) - before) / kSeconds;
        // Samples to milliseconds: 960 samples are 20 ms.
        state.counters["click_ms"] = static_cast<double>(way) / 48;
        state.counters["speech_dB"] = hearing::spectrumDistance(voice, heard, way);
        // Its first second is left out below, so that the start of the tone does not count as
        // distortion.
        const Sound whistle = farEnd.talk(tone(), weather);
        state.counters["not_tone%"] =
            100 * hearing::besidesTone(std::span(whistle).subspan(kSecond), 1000);
    }
}

// Runs voice_uas with a number of calls and reads back what it prints. The five numbers are told
// apart by their order alone, which must match the output of confer() in voice_uas.cpp.
void confer(benchmark::State& state) {
    const auto program =
        std::filesystem::read_symlink("/proc/self/exe").parent_path() / "voice_uas";
    for (auto _ : state) {
        const std::string command = program.string() + ' ' + std::to_string(state.range(0));
        std::FILE* const output = ::popen(command.c_str(), "r");
        double cpu = 0, late = 0, lost = 0, allocations = 0, kilobytes = 0;
        // Fewer than five numbers mean that the program stopped before its report.
        if (std::fscanf(output, "%lf%lf%lf%lf%lf", &cpu, &late, &lost, &allocations, &kilobytes) !=
            5) {
            state.SkipWithError("the conference has ended");
        }
        ::pclose(output);
        state.counters["cpu%"] = cpu;
        state.counters["late_blocks"] = late;
        state.counters["lost_packets"] = lost;
        state.counters["allocations"] = allocations;
        state.counters["kB_a_call"] = kilobytes;
    }
}

// The storm loses one packet in twenty and delays by 40 ms; the clean one keeps the defaults of
// Weather.
constexpr FarEnd::Weather kClean{}, kStorm{.loss = 0.05, .delayMs = 40};

void baresip(benchmark::State& state, const FarEnd::Weather& weather) {
    talk<OtherPhone>(state, weather);
}
void orvane(benchmark::State& state, const FarEnd::Weather& weather) {
    talk<OurPhone>(state, weather);
}

// One iteration is enough, as the results are in the counters and not in the time taken.
BENCHMARK_CAPTURE(baresip, clean, kClean)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(orvane, clean, kClean)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(baresip, storm, kStorm)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(orvane, storm, kStorm)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(confer)->Arg(50)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
