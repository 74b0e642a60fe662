/*
 * Checks music on hold sequences twice: as text that the parser turns into elements, and as sound
 * that a Friend hears from a stream. The second test plays three sequences by the clock and
 * afterwards compares the recording with a table of half seconds, so the waits and the table must
 * be changed together.
 */
#include "Friend.h"
#include "media/stack/MoHSequenceCtl.h"

namespace webrtc_recon {
namespace {

TEST(MoHSequence, IsReadAsWritten) {
    // Empty pieces and unknown keys yield no element, a file name may hold '=' and ',', and a
    // length that is negative or no number becomes 0.
    const struct {
        const char* sequence;
        const char* elements;
    } cases[] = {
        {";;anno=a=b,c.wav,length=4000;silence=500;;unknown=3;tone=440,480,2000;",
         "a=b,c.wav:4000 0/0:500 440/480:2000 "},
        {"tone=350;tone=1,2,-5;silence=x;anno=a.wav", "350/0:0 1/2:0 0/0:0 a.wav:0 "},
        {"", ""},
    };
    for (const auto& c : cases) {
        std::string elements;
        for (const auto& element : MoHSequenceCtl::parse(c.sequence)) {
            const std::string tones =
                std::to_string(element.tone1) + '/' + std::to_string(element.tone2);
            elements += (element.file.empty() ? tones : element.file.toString()) + ':' +
                        std::to_string(element.ms) + ' ';
        }
        EXPECT_EQ(elements, c.elements) << c.sequence;
    }
}

TEST(MoHSequence, LastsAsLongAsWritten) {
    constexpr double kMicrophone = 1000, kFile = 700, kTone = 1500;
    TestWorker worker;
    TestStack phone(worker, kMicrophone);
    Friend peer(phone, 0);
    const std::string file = phone.folder.tone(kFile);
    const auto play = [&](const std::string& sequence, bool repeat) {
        worker.run([&] { peer.stream.stream->playSeq(sequence, repeat); });
    };
    wait(500);
    play("anno=" + file + ",length=500;silence=500;tone=1500,1500,500", true);
    wait(2000);
    play("silence=0;tone=1,2,-5", true);  // ends at once, and holds up nobody
    wait(500);
    play("silence=500", false);
    wait(1000);
    phone.end();

    // One entry for 500 ms: 500 of microphone, 2000 of the repeated sequence (its fourth piece is
    // the file again), 500 after the empty one, then 500 of silence and the microphone's return. 0
    // matches none of the tones, so all three must be absent.
    const double pieces[] = {kMicrophone, kFile, 0, kTone, kFile, kMicrophone, 0, kMicrophone};
    int begin = 0;
    for (const double sound : pieces) {
        for (const double hertz : {kMicrophone, kFile, kTone}) {
            EXPECT_EQ(peer.hears(hertz, begin + 200, begin + 450), hertz == sound)
                << hertz << " at " << begin;
        }
        begin += 500;
    }
}

}  // namespace
}  // namespace webrtc_recon
