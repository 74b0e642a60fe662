#include "media/stack/MoHSequenceCtl.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/Clock.h"
#include "media/engine/VoEDtmf.h"
#include "media/engine/VoEFile.h"

namespace webrtc_recon {
namespace {

/// Writes down what is played, in tenths of a second.
struct Ear final : webrtc::VoEDtmf, webrtc::VoEFile {
    std::string heard;
    const std::uint64_t begin = resip::Clock::monoMs();

    void note(const std::string& what) {
        heard += std::to_string((resip::Clock::monoMs() - begin + 50) / 100) + what + ' ';
    }
    int SendDtmfTone(int, int tone1, int tone2, int) override {
        note('+' + std::to_string(tone1) + '/' + std::to_string(tone2));
        return 0;
    }
    int StopSendingDtmfTone(int) override {
        note("-");
        return 0;
    }
    using VoEFile::StartPlayingFileAsMicrophone;
    int StartPlayingFileAsMicrophone(int, const std::string& wav, bool, bool, float) override {
        note('+' + wav);
        return 0;
    }
    int StopPlayingFileAsMicrophone(int) override {
        note("-file");
        return 0;
    }
};

TEST(MoHSequence, PlaysAsWritten) {
    const struct {
        const char* sequence;
        bool repeat;
        const char* heard;
    } cases[] = {
        {";;anno=a=b.wav,length=200;silence=100;;unknown=3;tone=440,480,200;", false,
         "0+a=b.wav 2-file 2+0/0 3- 3+440/480 5- "},
        {"tone=350,440,400", true, "0+350/440 4- 4+350/440 7- "},
        {"silence=0;tone=1,2,-5", true, "0+0/0 0- 0+1/2 0- "},
        {"", true, ""},
    };
    auto* const worker = new resip::Reactor("test");
    worker->start();
    for (const auto& c : cases) {
        Ear ear;
        std::unique_ptr<MoHSequenceCtl> sequence;
        worker->execute(resip::makeStaticReadCallback([&] {
            sequence = std::make_unique<MoHSequenceCtl>(ear, ear, 0, *worker);
            sequence->start(MoHSequenceCtl::parse(c.sequence), c.repeat);
        }));
        std::this_thread::sleep_for(std::chrono::milliseconds(700));
        worker->execute(resip::makeStaticReadCallback([&] { sequence.reset(); }));
        EXPECT_EQ(ear.heard, c.heard) << c.sequence;
    }
    worker->release();
}

}  // namespace
}  // namespace webrtc_recon
