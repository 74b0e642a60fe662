// Files and streams as microphone, here, and as records of a call.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <fstream>
#include <thread>

#include "Pitch.h"
#include "TestEngine.h"
#include "media/engine/VoEFile.h"
#include "media/engine/VoEVolumeControl.h"
#include "media/engine/file/FilePlayer.h"
#include "media/engine/file/InStreamSource.h"
#include "media/engine/file/RecordingWriter.h"

namespace webrtc {
namespace {

using resip::pitch;
using namespace std::chrono_literals;

// Puts a WAV file together in memory, with `before` as a place for chunks ahead of "fmt ". The
// RIFF size is left at 0, so the rows that are read also show that the reader does not depend on
// it.
std::string wav(int format, int channels, int rate, int bits, const std::string& sound,
                const std::string& before = "") {
    const auto number = [](int value, int bytes) {
        std::string text;
        // Lowest byte first, as WAV wants it: 8000 is 0x1F40 and becomes 40 1F 00 00.
        for (int i = 0; i < bytes; ++i) text += static_cast<char>(value >> (8 * i));
        return text;
    };
    const int frame = channels * bits / 8;
    return "RIFF" + number(0, 4) + "WAVE" + before + "fmt " + number(16, 4) + number(format, 2) +
           number(channels, 2) + number(rate, 4) + number(rate * frame, 4) + number(frame, 2) +
           number(bits, 2) + "data" + number(static_cast<int>(sound.size()), 4) + sound;
}

TEST(WavReader, ReadsWhatItKnowsAndRefusesTheRest) {
    const TestFolder folder;
    const std::string file = folder / "file.wav";
    using Samples = std::vector<std::int16_t>;
    // Four bytes of name, four of size, three of content and one that pads the odd size to an even
    // one, 12 in all. A reader that skipped only the stated 3 bytes would look for "fmt " one byte
    // too early. The length is given because the text contains zeros.
    const std::string list = std::string("LIST\3\0\0\0odd\0", 12);
    struct Row {
        const char* what;
        std::string bytes;
        Samples samples;
    };
    using namespace std::string_literals;
    // Samples become 16 bits and one channel. 8 bits are centred on 128, so 0xff gives 127 * 256 =
    // 32512. Of 24 and 32 bits the upper 16 count. The floats are -0.5, which gives -16383, and
    // 2.0, which is clipped to 32767. Six channels give the mean of the first two, (2 + 4) / 2 =
    // 3, without the sevens. The row that is cut off ends at byte 30, within "fmt ". The suffix s
    // keeps the zeros inside the literals.
    for (const Row& row : std::initializer_list<Row>{
             {"16 bits", wav(1, 1, 8000, 16, "\1\0\xff\x7f"s), {1, 32767}},
             {"two channels", wav(1, 2, 44100, 16, "\2\0\4\0"s), {3}},
             {"8 bits", wav(1, 1, 11025, 8, "\x80\x00\xff"s), {0, -32768, 32512}},
             {"24 bits", wav(1, 1, 48000, 24, "\7\5\0\7\xff\xff"s), {5, -1}},
             {"32 bits", wav(1, 1, 192000, 32, "\7\7\5\0"s), {5}},
             {"floating point", wav(3, 1, 96000, 32, "\0\0\0\xbf\0\0\0\x40"s), {-16383, 32767}},
             {"six channels", wav(1, 6, 48000, 16, "\2\0\4\0\7\0\7\0\7\0\7\0"s), {3}},
             {"mu-law", wav(7, 1, 8000, 8, "\xff\x80\x00"s), {0, 32124, -32124}},
             {"A-law", wav(6, 1, 8000, 8, "\xd5\xaa\x2a"s), {8, 32256, -32256}},
             {"another chunk first", wav(1, 1, 8000, 16, "\5\0"s, list), {5}},
             {"half a sample too many", wav(1, 1, 8000, 16, "\5\0\5"s), {5}},
             {"nothing", "", {}},
             {"no sound", wav(1, 1, 8000, 16, ""), {}},
             {"ADPCM", wav(2, 1, 8000, 4, "\5\0"s), {}},
             {"no channel", wav(1, 0, 8000, 16, "\5\0"s), {}},
             {"cut off", wav(1, 1, 8000, 16, "\5\0"s).substr(0, 30), {}},
         }) {
        // The temporary stream closes at the end of the statement, so the bytes are in the file
        // before it is read.
        std::ofstream(file, std::ios::binary) << row.bytes;
        EXPECT_EQ(TestFolder::read(file), row.samples) << row.what;
    }
    EXPECT_EQ(WavReader::open(folder.path), nullptr);
}

TEST(WavReader, RepeatsAnAnnouncementWhoseFileIsWrittenAnew) {
    const TestFolder folder;
    const std::string file = folder.tone(440);
    const std::vector<std::int16_t> sound = TestFolder::read(file);
    const auto wav = WavReader::open(file);
    ASSERT_NE(wav, nullptr);
    // Truncates the same file in place while `wav` is open. A reader that went back to it would
    // find four bytes, so the sound has to be in memory since open().
    std::ofstream(file, std::ios::trunc) << "RIFF";
    for (int time = 0; time < 2; ++time) {
        // One sample more than the sound has, so that a read that gives too much would show.
        std::vector<std::int16_t> heard(sound.size() + 1);
        heard.resize(wav->read(heard));
        EXPECT_EQ(heard, sound);
        EXPECT_TRUE(wav->rewind());
    }
}

struct Ends final : VoEFileEventObserver, VoEFileRecorderObserver {
    void OnLocallyPlayingFileFinished(int channel) override { files.push_back(channel); }
    void OnRecorderFileEnded(int recorder) override { recorders.push_back(recorder); }
    std::vector<int> files, recorders;
};

TEST(File, PlaysHereAndTellsOfItsEndOnce) {
    TestEngine engine;
    auto& files = engine.face<VoEFile>();
    const int channel = engine.base().CreateChannel();
    Ends ends;
    EXPECT_EQ(engine.base().StartPlayout(channel), 0);
    EXPECT_EQ(files.IsPlayingFileLocally(channel), 0);
    EXPECT_EQ(files.RegisterFileEventObserver(channel, ends), 0);
    EXPECT_EQ(files.StartPlayingFileLocally(channel, engine.folder / "none", false), -1);
    EXPECT_EQ(engine.base().LastError(), 10016);

    const std::string file = engine.folder.tone(600, 22050, 1000);
    // Plays only the part from 500 to 900 ms, which is over well before the 600 ms of waiting are.
    EXPECT_EQ(files.StartPlayingFileLocally(channel, file, false, 1, 500, 900), 0);
    EXPECT_EQ(files.IsPlayingFileLocally(channel), 1);
    std::this_thread::sleep_for(600ms);
    EXPECT_EQ(files.IsPlayingFileLocally(channel), 0);
    // Repeated and then stopped by the application. This is no end to tell of, so `ends.files`
    // keeps its single entry from the first file.
    EXPECT_EQ(files.StartPlayingFileLocally(channel, file, true), 0);
    EXPECT_EQ(files.StopPlayingFileLocally(channel), 0);
    EXPECT_EQ(files.DeRegisterFileEventObserver(channel), 0);
    EXPECT_EQ(ends.files, std::vector{channel});

    const auto heard = engine.end();
    const auto isLoud = [](std::int16_t sample) { return std::abs(sample) > 500; };
    const auto begin = std::find_if(heard.begin(), heard.end(), isLoud);
    // base() of a reverse iterator points one past the element found, so [begin, end) includes the
    // last loud sample. 400 ms at 48,000 Hz are 19,200 samples.
    const auto end = std::find_if(heard.rbegin(), heard.rend(), isLoud).base();
    EXPECT_NEAR(static_cast<double>(end - begin), 19'200, 1'000);
    EXPECT_GT(pitch(std::span(begin, end), 48'000, 600), .98);
}

/// An application that is late with each of its pieces.
struct SlowStream final : InStream {
    int Read(void* buffer, int length) override {
        // Longer than the 10 ms in which audio threads work, so a thread that waited for this call
        // would fall behind.
        std::this_thread::sleep_for(15ms);
        std::memset(buffer, 0, static_cast<std::size_t>(length));
        ++reads;
        return length;
    }
    std::atomic<int> reads{0};
};

TEST(File, ASlowApplicationDisturbsNobody) {
    TestEngine alice(400), bob;
    TestCall call(alice, bob), other(alice, bob);
    const auto stream = std::make_shared<SlowStream>();
    auto& files = alice.face<VoEFile>();
    // The stream is mixed with the microphone here, while the file below replaces it. So Bob gets
    // 400 Hz from one call and 1000 Hz from the other, in equal parts; a disturbed call would
    // shift the shares.
    EXPECT_EQ(files.StartPlayingFileAsMicrophone(call.channelOfA, stream, true), 0);
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(
        files.StartPlayingFileAsMicrophone(other.channelOfA, alice.folder.tone(1000), true, false),
        0);
    std::this_thread::sleep_for(500ms);
    EXPECT_EQ(files.StopPlayingFileAsMicrophone(call.channelOfA), 0);
    // Taken after the stop has returned. The same count 50 ms later shows that the stream is not
    // read any more.
    const int reads = stream->reads;
    EXPECT_GT(reads, 10);
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(stream->reads, reads);
    const auto heard = bob.end();
    const auto middle = std::span(heard).subspan(12'000, 16'000);
    EXPECT_NEAR(pitch(middle, 48'000, 400), .5, .05);
    EXPECT_NEAR(pitch(middle, 48'000, 1000), .5, .05);
}

/// An application that passes on what a network gives: pieces that end within a sample.
struct PiecewiseTone final : InStream {
    int Read(void* buffer, int length) override {
        // `at` counts bytes, not samples, and a piece has 1 to 101 of them. The first has one
        // byte, the low half of sample 0; the second has two, the high half of sample 0 and the
        // low half of sample 1. A reader that dropped or doubled a half would swap low and high
        // bytes from there on and make noise of the tone.
        const int size = std::min(length, 1 + at % 101);
        for (int i = 0; i < size; ++i, ++at) {
            const auto sample =
                static_cast<std::int16_t>(8000 * std::sin(2 * M_PI * 600 * (at / 2) / 16'000));
            static_cast<std::uint8_t*>(buffer)[i] =
                static_cast<std::uint8_t>(at % 2 == 0 ? sample : sample >> 8);
        }
        return size;
    }
    int at = 0;
};

TEST(File, AStreamMayGiveHalfASample) {
    TestEngine alice(0), bob;
    TestCall call(alice, bob);
    EXPECT_EQ(alice.face<VoEFile>().StartPlayingFileAsMicrophone(
                  call.channelOfA, std::make_shared<PiecewiseTone>(), false),
              0);
    std::this_thread::sleep_for(500ms);
    const auto heard = bob.end();
    // Leaves out the first 250 ms, in which the call gets going, and judges the 200 ms after them.
    EXPECT_GT(pitch(std::span(heard).subspan(12'000, 9'600), 48'000, 600), .98);
}

TEST(File, AStreamHasNoHoleWhenTheAudioThreadMakesUpForAPause) {
    constexpr std::size_t kAhead = 10;
    bool isWhole = false;
    for (int attempt = 0; attempt < 20 && !isWhole; ++attempt) {  // the machine may be busy
        // The 50 ms below give the player time to read ahead before the first block is taken.
        FilePlayer player(std::make_unique<InStreamSource>(std::make_shared<PiecewiseTone>()),
                          false, 1, kAhead);
        std::this_thread::sleep_for(50ms);
        isWhole = true;
        // Takes 40 blocks, four times kAhead, with only about 0.3 ms between them, so what was
        // read ahead is not enough and the player has to fill up while it is emptied. A block
        // without a sample above 0 counts as a hole; the tone of 600 Hz rises above 0 every 1.7
        // ms.
        for (std::size_t i = 0; i < 4 * kAhead; ++i) {
            Block block;
            player.next(block);
            isWhole &= std::ranges::max(block) > 0;
            std::this_thread::sleep_for(300us);
        }
    }
    EXPECT_TRUE(isWhole);
}

TEST(Recorder, WritesBothSides) {
    TestEngine alice(400), bob(700);
    TestCall call(alice, bob);
    auto& files = alice.face<VoEFile>();
    Ends ends;
    const std::string announcement = alice.folder.tone(1000);
    const std::string both = alice.folder / "both.wav";
    const std::string apart = alice.folder / "apart.x.wav";
    EXPECT_EQ(files.CreateFileRecorder(1, both, ends, false), 0);
    // The number is already taken, so this is refused, and recorder 1 goes on with its own file.
    EXPECT_EQ(files.CreateFileRecorder(1, apart, ends, true), -1);
    EXPECT_EQ(files.CreateFileRecorder(2, apart, ends, true), 0);
    EXPECT_EQ(files.CreateFileRecorder(3, "/proc/none/file", ends, false), -1);
    EXPECT_EQ(alice.base().LastError(), 10016);
    for (const int id : {1, 2}) {
        EXPECT_EQ(files.AddChannelToFileRecorder(id, call.channelOfA), 0);
        EXPECT_EQ(files.StartFileRecorder(id), 0);
    }
    std::this_thread::sleep_for(500ms);
    for (const int id : {1, 2}) EXPECT_EQ(files.StopFileRecorder(id), 0);
    // Nothing is recorded in this pause, and it leaves no gap in the file either: four times 500
    // ms at 16,000 Hz are the 32,000 samples expected below.
    std::this_thread::sleep_for(200ms);
    for (const int id : {1, 2}) EXPECT_EQ(files.StartFileRecorder(id), 0);
    std::this_thread::sleep_for(500ms);
    EXPECT_EQ(alice.face<VoEVolumeControl>().SetInputMute(call.channelOfA, true), 0);
    std::this_thread::sleep_for(500ms);
    EXPECT_EQ(alice.face<VoEVolumeControl>().SetInputMute(call.channelOfA, false), 0);
    EXPECT_EQ(files.StartPlayingFileAsMicrophone(call.channelOfA, announcement, true, false, 1), 0);
    std::this_thread::sleep_for(500ms);
    for (const int id : {1, 2}) EXPECT_EQ(files.DestroyFileRecorder(id), 0);

    // The names can still be asked for after the recorders are destroyed. The side goes before the
    // last dot only, so "apart.x" stays whole.
    EXPECT_THAT(files.GetFileRecorderFileNames(1), testing::ElementsAre(both));
    const auto names = files.GetFileRecorderFileNames(2);
    EXPECT_THAT(names, testing::ElementsAre(alice.folder / "apart.x_local.wav",
                                            alice.folder / "apart.x_remote.wav"));
    struct Row {
        std::string file;
        double ours, theirs;
    };
    // The pieces lie well inside their 500 ms: `spoken` from 550 to 950 ms, after the pause,
    // `mute` from 1100 to 1400 and `announced` from 1600 to 1900. Two voices of the same loudness
    // have half of the sound each in the common file. The announcement replaces the microphone, so
    // no 400 Hz may be left beside it.
    for (const Row& row :
         std::initializer_list<Row>{{both, .5, .5}, {names[0], 1, 0}, {names[1], 0, 1}}) {
        const auto sound = TestFolder::read(row.file);
        EXPECT_NEAR(static_cast<double>(sound.size()), 32'000, 1'000) << row.file;
        const auto spoken = std::span(sound).subspan(8'800, 6'400);
        EXPECT_NEAR(pitch(spoken, 16'000, 400), row.ours, .05) << row.file;
        EXPECT_NEAR(pitch(spoken, 16'000, 700), row.theirs, .05) << row.file;
        const auto mute = std::span(sound).subspan(17'600, 4'800);
        EXPECT_NEAR(pitch(mute, 16'000, 400), 0, .05) << row.file;
        const auto announced = std::span(sound).subspan(25'600, 4'800);
        EXPECT_NEAR(pitch(announced, 16'000, 1000), row.ours, .05) << row.file;
        EXPECT_NEAR(pitch(announced, 16'000, 400), 0, .05) << row.file;
    }
    // The application ended these recorders itself, so it is not told of it.
    EXPECT_TRUE(ends.recorders.empty());
}

TEST(Recorder, HearsAnAnnouncementForAllAsLoudAsForOne) {
    Wire nowhere;
    TestEngine host;
    auto& files = host.face<VoEFile>();
    Ends ends;
    const std::string announcement = host.folder.tone(1000), record = host.folder / "record.wav";
    EXPECT_EQ(files.CreateFileRecorder(1, record, ends, false), 0);
    for (int i = 0; i < 4; ++i) {
        const int channel = host.call(nowhere);
        EXPECT_EQ(files.AddChannelToFileRecorder(1, channel), 0);
        EXPECT_EQ(files.StartPlayingFileAsMicrophone(channel, announcement, true, false, 1), 0);
    }
    // All four channels play before the recorder starts.
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(files.StartFileRecorder(1), 0);
    std::this_thread::sleep_for(500ms);
    EXPECT_EQ(files.DestroyFileRecorder(1), 0);
    const int played = std::ranges::max(TestFolder::read(announcement));
    // Four copies simply added up would be far louder than one, so a tenth is enough to tell the
    // two apart.
    EXPECT_NEAR(std::ranges::max(TestFolder::read(record)), played, played / 10);
}

TEST(Recorder, HasNoHoleWhereABusyMachineWasLate) {
    const TestFolder folder;
    const auto tone = TestFolder::read(folder.tone(400, 48'000, 1500));
    RecordingWriter writer({folder / "record.wav"});
    ASSERT_EQ(writer.open(), 0);
    // run() works on this thread until close(), which therefore has to come before join().
    std::thread writing([&] { writer.run(); });
    writer.start();
    const auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < 150; ++i) {
        constexpr int kLate = 50, kInTime = 75;
        // Pieces 50 to 75 all wait until 750 ms and then come at once, so piece 50 is 250 ms late;
        // those before and after come every 10 ms. The writer has to put them one after another,
        // without silence for the wait and without losing any of them.
        std::this_thread::sleep_until(begin + (i < kLate || i > kInTime ? i : kInTime) * 10ms);
        writer.heard(std::span(tone).subspan(static_cast<std::size_t>(480 * i)).first<480>());
    }
    writer.close();
    writing.join();
    const auto sound = TestFolder::read(folder / "record.wav");
    EXPECT_NEAR(static_cast<double>(sound.size()), 24'000, 500);
    // Looks at each 10 ms, in which 400 Hz has four periods, so that even a short hole shows. The
    // first and the last 100 ms are left out.
    for (std::size_t at = 1'600; at + 1'600 < sound.size(); at += 160) {
        EXPECT_GT(pitch(std::span(sound).subspan(at, 160), 16'000, 400), .95) << at / 16 << " ms";
    }
}

TEST(Recorder, EndsOnceWhenTheDiskIsFull) {
    Wire nowhere;
    TestEngine alice(400);
    const int channel = alice.call(nowhere);
    auto& files = alice.face<VoEFile>();
    Ends ends;
    const std::string file = alice.folder / "full.wav";
    // Without this, the signal for a file beyond its limit would end the whole process. Ignored,
    // it leaves the write to fail with an error, much as on a full disk.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit limit{};
    ::getrlimit(RLIMIT_FSIZE, &limit);
    // Only the soft limit is lowered, since a hard one could not be raised again without
    // privileges. 8000 bytes hold about 250 ms at 16,000 Hz and 16 bits, so both waiting times go
    // beyond it.
    const rlimit small{8'000, limit.rlim_max};
    // Whoever closes it before the recorder could tell hears it then.
    for (const auto& [time, isToldBefore] : {std::pair(400ms, false), {1300ms, true}}) {
        ends.recorders.clear();
        EXPECT_EQ(files.CreateFileRecorder(1, file, ends, false), 0);
        EXPECT_EQ(files.AddChannelToFileRecorder(1, channel), 0);
        ::setrlimit(RLIMIT_FSIZE, &small);
        EXPECT_EQ(files.StartFileRecorder(1), 0);
        std::this_thread::sleep_for(time);
        // The failure is told once: by the observer if there was time for it, and then this
        // returns 0, or else by the -1 here.
        EXPECT_EQ(files.DestroyFileRecorder(1), isToldBefore ? 0 : -1);
        ::setrlimit(RLIMIT_FSIZE, &limit);
        // Parentheses make this a count and a value: one entry with the number 1, or none.
        EXPECT_EQ(ends.recorders, std::vector<int>(isToldBefore ? 1 : 0, 1));
        EXPECT_GT(TestFolder::read(file).size(), 3'000u);  // what fitted still plays
    }
}

TEST(Recorder, WaitsOnceForADiskThatHangs) {
    TestEngine alice(400);
    auto& files = alice.face<VoEFile>();
    Ends ends;
    const std::string pipe = alice.folder / "pipe";
    // Opening a pipe to write waits until somebody opens it to read, which makes it a disk that
    // does not answer.
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    const auto begin = std::chrono::steady_clock::now();
    for (const int id : {1, 2, 3, 4, 5}) {
        EXPECT_EQ(files.CreateFileRecorder(id, pipe, ends, false), 0);
        EXPECT_EQ(files.StartFileRecorder(id), 0);
    }
    // Each of these still hangs, so it is given up with -1. The time is measured over all of them,
    // because waits that add up would pass the 3 s.
    for (const int id : {2, 3, 4, 5}) EXPECT_EQ(files.DestroyFileRecorder(id), -1);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 3s);

    ::close(::open(pipe.c_str(), O_RDONLY));  // now it answers, for whoever still waits
    // Time for recorder 1 to go on, find that it cannot record here, and tell the observer. The
    // four that were given up must not tell anything any more.
    std::this_thread::sleep_for(500ms);
    EXPECT_EQ(files.DestroyFileRecorder(1), 0);
    EXPECT_EQ(ends.recorders, std::vector{1});  // a pipe is no place for a recording
}

}  // namespace
}  // namespace webrtc
