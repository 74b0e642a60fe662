// What each side of a stream hears through holds, new descriptions and restarts.

#include "Friend.h"
#include "base/Clock.h"
#include "base/trace/Trace.h"
#include "media/engine/VoEVolumeControl.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/VQmonHelper.h"

namespace webrtc_recon {
namespace {

// Pitches in hertz, far enough apart for hasPitch to tell who is heard in a recording. A voice of
// 0 is used where a side has to be silent.
constexpr double kOurVoice = 1000;
constexpr double kTheirVoice = 440;
constexpr double kMusic = 700;

/// What the engine complains of.
class Errors final : public webrtc::TraceCallback {
public:
    // Registers itself for error traces and never unregisters, so an instance must outlive
    // whatever may still trace; the test therefore keeps it static.
    Errors() {
        webrtc::Trace::setCallback(*this);
        webrtc::Trace::setMask(static_cast<std::uint32_t>(webrtc::TraceKind::Error));
    }
    std::string text() const {
        // Print may run on another thread than the test, so both take the lock, and the text is
        // returned as a copy.
        const std::lock_guard lock(mMutex);
        return mText;
    }

private:
    void Print(int, const char* text, int) override {
        const std::lock_guard lock(mMutex);
        mText += std::string(text) + '\n';
    }
    mutable std::mutex mMutex;
    std::string mText;
};

// Runs all steps in one call without a break and judges the recordings only afterwards, by the
// time at which each step took place.
TEST(AudioRtpStream, EachDirectionGoesItsWay) {
    static const Errors errors;
    TestWorker worker;
    TestStack phone(worker, kOurVoice);
    Friend silent(phone, 0);  // keeps the speaker open, so that its file goes on
    Friend peer(phone, kTheirVoice);
    worker.run([&] { phone.stack->mixer().removeRtpStream(silent.stream.stream); });
    AudioRtpStream& stream = *peer.stream.stream;
    // Turns a member function into a step that runs on the worker. The pointer is captured by
    // value because the parameter is gone by the time the step runs.
    const auto onWorker = [&](void (AudioRtpStream::*call)()) {
        return [&, call] { worker.run([&] { (stream.*call)(); }); };
    };
    // Sets the peer's engine to the codec in both directions before the phone starts again with
    // it, so that both ends already agree when packets flow.
    const auto speak = [&](const char* codec) {
        return [&, codec] {
            auto& engine = peer.end.face<webrtc::VoECodec>();
            engine.SetRecPayloadType(0, webrtc::TestEngine::codec(codec));
            engine.SetSendCodec(0, webrtc::TestEngine::codec(codec));
            phone.start(peer.stream, peer.flow->port, {codec});
        };
    };

    // Each row builds on the state the last one left, so the order matters. "stop both" only stops
    // sending, since "stop listening" has already ended reception.
    const struct {
        const char* what;
        std::function<void()> step;
        bool theyHear, weHear;
    } steps[] = {
        {"begin", [] {}, true, true},
        {"hold", onWorker(&AudioRtpStream::pauseRtpSend), false, true},
        {"resume", onWorker(&AudioRtpStream::resumeRtpSend), true, true},
        {"held", onWorker(&AudioRtpStream::pauseRtpReceive), true, false},
        {"go on", onWorker(&AudioRtpStream::resumeRtpReceive), true, true},
        {"another codec", speak("PCMA"), true, true},
        {"stop speaking", onWorker(&AudioRtpStream::stopRtpSend), false, true},
        {"speak again", speak("PCMU"), true, true},
        {"stop listening", onWorker(&AudioRtpStream::stopRtpReceive), true, false},
        {"stop both", onWorker(&AudioRtpStream::stopRtpSend), false, false},
        {"start both", speak("PCMU"), true, true},
    };
    constexpr int kStepMs = 800;
    for (const auto& step : steps) {
        step.step();
        wait(kStepMs);
    }
    // Both ends are finished before their recordings are examined.
    const auto heard = phone.end();
    peer.hangUp();
    int begin = 0;
    for (const auto& step : steps) {
        // Skips the first half of a step, while the change takes effect, and its last 100 ms,
        // where the next may show. "hold" begins at 800, so it is judged from 1200 to 1500.
        const int from = begin + kStepMs / 2, to = begin + kStepMs - 100;
        EXPECT_EQ(hasPitch(peer.heard, from, to, kOurVoice), step.theyHear) << step.what;
        EXPECT_EQ(hasPitch(heard, from, to, kTheirVoice), step.weHear) << step.what;
        begin += kStepMs;
    }
    EXPECT_EQ(errors.text(), "");
}

// Phases of 800 ms: voice, hold, music from 1600, resumed but muted from 2400, voice again from
// 3200. Enabling music on hold alone doesn't start any here; playSeq does.
TEST(AudioRtpStream, WhoIsOnHoldHearsMusicOrNothing) {
    TestWorker worker;
    TestStack phone(worker, kOurVoice);
    worker.run([&] { phone.stack->setMoHEnabled(true); });
    Friend peer(phone, kTheirVoice);
    wait(800);
    worker.run([&] { peer.stream.stream->pauseRtpSend(); });
    wait(800);
    worker.run([&] { peer.stream.stream->playSeq("tone=700,700,100", true); });
    wait(800);
    // A user who has muted himself stays so after the hold.
    worker.run([&] {
        // Muting comes before resuming, in the same task, so that no voice slips out between the
        // two.
        phone.stack->setMicMute(true);
        peer.stream.stream->stopSeq();
        peer.stream.stream->resumeRtpSend();
    });
    wait(800);
    worker.run([&] { phone.stack->setMicMute(false); });
    wait(800);
    phone.end();

    // Each window starts 400 ms into its phase and ends 100 ms before the next.
    EXPECT_TRUE(peer.hears(kOurVoice, 400, 700));
    EXPECT_FALSE(peer.hears(kOurVoice, 1200, 1500));
    EXPECT_TRUE(peer.hears(kMusic, 2000, 2300));
    EXPECT_FALSE(peer.hears(kOurVoice, 2800, 3100));
    EXPECT_TRUE(peer.hears(kOurVoice, 3600, 3900));
}

// Both voices are silent, so any pitch found comes from the digit. The second case is the subtle
// one: in-band tones are not allowed, yet they are heard, because events were asked for but not
// negotiated. The hold silences the digit whatever is allowed.
TEST(AudioRtpStream, DigitsAreHeardWhereEventsAreNotTaken) {
    constexpr double kLow = 770, kHigh = 1336;  // of the digit 5
    TestWorker worker;
    TestStack phone(worker, 0);
    Friend peer(phone, 0);
    const struct {
        const char* what;
        bool allowInband, useRfc2833, isPaused, isHeard;
    } cases[] = {
        {"neither way is allowed", false, false, false, false},
        {"no event was negotiated", false, true, false, true},
        {"in band", true, false, false, true},
        {"on hold", true, true, true, false},
    };
    for (const auto& c : cases) {
        worker.run([&] {
            AudioRtpStream& stream = *peer.stream.stream;
            c.isPaused ? stream.pauseRtpSend() : stream.resumeRtpSend();
            stream.playTelephoneEvent(5, false, c.allowInband, c.useRfc2833, 400, 10);
        });
        wait(800);
    }
    phone.end();
    int begin = 0;
    for (const auto& c : cases) {
        // A digit is two tones at once, so both must be present, or both absent.
        for (const double hertz : {kLow, kHigh}) {
            EXPECT_EQ(peer.hears(hertz, begin + 100, begin + 500), c.isHeard) << c.what;
        }
        begin += 800;
    }
}

// One stream serves four calls, each with its own report. Losing every second packet for 400 of
// 2000 ms gives 10 percent, as does every tenth throughout. In the fourth, all packets stop after
// 1000 ms, and that silence must not count as loss, or the figure would be near 55.
TEST(AudioRtpStream, ReportsEachTimeHowItSounded) {
    TestWorker worker;
    TestStack phone(worker, kOurVoice);
    Friend peer(phone, kTheirVoice);
    AudioRtpStream& stream = *peer.stream.stream;
    const struct {
        const char* call;
        int lostEvery, lossyMs;
        bool isSilentThen;
        double lost, opinion;
    } calls[] = {
        {"first@call", 10, 2000, false, 10, 3.4},
        {"second@call", 0, 0, false, 0, 4.4},
        {"third@call", 2, 400, false, 10, 3.4},
        {"fourth@call", 10, 1000, true, 10, 3.4},
    };
    for (const auto& call : calls) {
        worker.run([&] { stream.setCallId(call.call); });
        peer.flow->lostEvery = call.lostEvery;
        wait(call.lossyMs);
        peer.flow->lostEvery = call.isSilentThen ? 1 : 0;
        wait(2000 - call.lossyMs);
        resip::Data report;
        // The report is read once reception has stopped, in the same task and before the next
        // start.
        worker.run([&] {
            stream.stopRtpReceive();
            report = stream.getVQmonSessionReport();
        });
        const std::string text = report.toString();
        EXPECT_NE(text.find(std::string("CallID: ") + call.call), text.npos);
        EXPECT_NE(text.find("PD=PCMU SR=8000 FD=20"), text.npos) << text;
        float lost = -1, opinion = 0;
        std::sscanf(text.c_str() + text.find("NLR="), "NLR=%f", &lost);
        std::sscanf(text.c_str() + text.find("MOSLQ="), "MOSLQ=%f", &opinion);
        EXPECT_NEAR(lost, call.lost, 2) << text;
        EXPECT_NEAR(opinion, call.opinion, 0.3) << text;
        phone.start(peer.stream, peer.flow->port, {"PCMU"});
    }
}

TEST(VQmonHelper, TellsOfEachIntervalByItself) {
    TestWorker worker;
    TestStack phone(worker, 0);
    Friend peer(phone, kTheirVoice);
    wait(300);
    // Dropping every packet keeps the real stream from adding to the figures fed in by hand; the
    // wait lets those under way arrive.
    peer.flow->lostEvery = 1;  // nothing else comes meanwhile
    wait(100);
    std::string intervals, call;
    worker.run([&] {
        VQmonHelper quality(*phone.stack->engine(), peer.stream.stream->channel(), 0,
                            [](QualityReport&) {});
        const auto lost = [](const resip::Data& report) {
            const std::string text = report.toString();
            const auto at = text.find("NLR=");
            return text.substr(at, text.find(' ', at) - at) + ' ';
        };
        quality.onFirstPacketReceived();
        quality.onPacketsLost(200, 100);
        // The clock is moved instead of waiting. The output count keeps rising over both
        // intervals: 800, 900, 1800, 1900.
        for (const int outputs : {800, 1800}) {
            resip::Clock::skip(10'000);
            quality.onTick(outputs);
            quality.onTick(outputs + 100);
            intervals += lost(quality.reports().interval);
        }
        quality.vqmonCallEnd();
        call = lost(quality.reports().session);
    });
    // The loss was reported before the first interval ended, so the second starts again from zero,
    // while the report for the whole call still contains it.
    EXPECT_EQ(intervals, "NLR=99.6 NLR=0.0 ");
    EXPECT_EQ(call, "NLR=99.6 ");
}

// Without options the packets carry 46; starting the same stream again with other options changes
// the mark on its flow.
TEST(AudioRtpStream, MarksItsPackets) {
    TestWorker worker;
    TestStack phone(worker, 0);
    Friend peer(phone, 0);
    EXPECT_EQ(peer.stream.flow->dscp, 46);
    recon::RtpSendOptions options;
    options.dscp = 34;
    phone.start(peer.stream, peer.flow->port, {"PCMU"}, options);
    EXPECT_EQ(peer.stream.flow->dscp, 34);
}

TEST(AudioRtpStream, LeavesTheDevicesOpenForTheNext) {
    TestWorker worker;
    TestStack phone(worker, kOurVoice);
    for (const bool isLast : {false, true}) {
        Friend peer(phone, kTheirVoice);
        wait(300);
        // True keeps the devices open for a following stream, false closes them. The input level
        // tells which: it is 0 only once the microphone is closed.
        worker.run([&] { peer.stream.stream->shutdown(!isLast); });
        wait(500);
        worker.run([&] {
            unsigned level = 0;
            phone.stack->engine()->volume->GetSpeechInputLevelFullRange(level);
            EXPECT_EQ(level == 0, isLast) << "the microphone";
            peer.stream.stream.reset();
        });
    }
    // At 48 samples per millisecond this is 900 ms. The speaker should run through the first 800
    // ms and 300 more, about 1100; closed between the streams, it would reach only about 600.
    EXPECT_GT(phone.end().size(), 48u * 900) << "the speaker had a pause";
}

}  // namespace
}  // namespace webrtc_recon
