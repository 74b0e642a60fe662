// People call each other.
//
//     caller
//         three phones in this process, no server: one whistles, and another hears it; a third one
//         joins them; then two see each other
//     caller --window
//         the same call in two windows, what alice shows and what bob sees, until one is closed
//     caller --user alice --domain example.org [--password P] [--proxy HOST:PORT]
//            [--transport udp|tcp|tls] [--port N] [--play FILE.wav] [--record FILE.wav]
//            [--show camera|screen]
//         registers, and answers whoever calls; who calls during a call joins it
//     caller ... --to bob
//         calls bob
//
// During a call a typed line acts: digits are dialled; "hold", "resume", "to carol" (transfers the
// latest caller), "stats" and "end" do what they say.
//
// The password can also come from the environment, as SIP_PASSWORD.

#include <orvane/MediaManager.h>
#include <orvane/PhoneInternal.h>
#include <orvane/RecordingManager.h>
#include <orvane/SipAccountManager.h>
#include <orvane/SipConversationManager.h>
#include <orvane/Video.h>

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <iterator>
#include <vector>

#include "CommandLine.h"
#include "Eye.h"
#include "PhoneSignal.h"
#include "Pitch.h"
#include "Window.h"

using namespace Orvane;
using namespace Orvane::SipAccount;
using namespace Orvane::SipConversation;

namespace {

/// "bob" for sip:bob@example.org.
std::string nameIn(const std::string& address) {
    // An address without a colon is kept from its start, because npos + 1 is 0, and one without an
    // @ is kept to its end: "bob" stays "bob".
    const std::string name = address.substr(address.find(':') + 1);
    return name.substr(0, name.find('@'));
}

/// Somebody with a phone and one account. All calls of a phone hear each other, so who calls during
/// a call joins it.
class Person final : public PhoneHandler,
                     public SipAccountHandler,
                     public SipConversationHandlerAdaptor,
                     public Recording::RecordingHandler {
public:
    // The phone exists by now, made by the initializer of mPhone. The media stack comes before the
    // managers that work on it, and both handlers are set before the account is enabled, so that
    // its first status event already finds them.
    Person(const std::string& name, const SipAccountSettings& settings, bool hasSoundCard)
        : mName(name) {
        mPhone->initialize(this, true);
        // The hook keeps the address of mSignal, so a Person has to stay where it was built.
        // PhoneSignal cannot be copied, which sees to that.
        mSignal.watch(mPhone);
        Media::MediaStackSettings media;
        // Without a sound card the dummy audio layer takes its place; several people in one
        // process then need no device to share.
        if (!hasSoundCard) media.audioLayer = Media::AudioLayers_Dummy;
        Media::MediaManager::getInterface(mPhone)->initializeMediaStack(media);
        mAccounts = SipAccountManager::getInterface(mPhone);
        mCalls = SipConversationManager::getInterface(mPhone);
        mRecordings = Recording::RecordingManager::getInterface(mPhone);
        mVideo = Media::Video::getInterface(Media::MediaManager::getInterface(mPhone));
        mAccount = mAccounts->create(settings);
        mAccounts->setHandler(mAccount, this);
        mCalls->setHandler(mAccount, this);
        mAccounts->enable(mAccount);
    }
    // This runs before any member is destroyed, so the phone goes while mSignal, which its hook
    // writes to, is still there.
    ~Person() { Phone::release(mPhone); }

    // The handlers below run in here, on the thread of whoever calls this. That is why mOpen and
    // the strings have no lock: all use of a Person has to stay on that one thread.
    void process(int ms) { mPhone->process(ms); }
    /// Waits for an event or, if `typing`, a typed line, and runs the events.
    void wait(bool typing) {
        mSignal.wait(typing);
        // mSignal has done the waiting. To block here as well would leave typed lines unread until
        // the next event.
        mPhone->process(Phone::kBlockingModeNonBlocking);
    }
    bool isReady() const { return mIsReady; }
    /// Whether so many others are in the call.
    bool isTalking(int others = 1) const {
        // Only connected calls count, not those that still ring. Bob's isTalking(2) is true when
        // both alice and carol are through to him.
        return std::count_if(mOpen.begin(), mOpen.end(),
                             [](const auto& call) { return call.second.isTalking; }) >= others;
    }
    // Goes by the first call in mOpen. hasCall() is asked first because an empty map has no first
    // element.
    bool isOnHold() const { return hasCall() && mOpen.begin()->second.isOnHold; }
    bool hasCall() const { return !mOpen.empty(); }
    const std::string& name() const { return mName; }
    // Once set it is never cleared, and the loops of showCall, showWindows and talk give up as
    // soon as they see it.
    const std::string& problem() const { return mProblem; }  ///< "" when there is none
    const std::string& recorded() const { return mRecorded; }

    void call(const std::string& whom) {
        say("calls " + nameIn(whom) + (mHasVideo ? ", with sound and picture" : ""));
        const auto call = mCalls->createConversation(mAccount);
        // The entry is made here and not left to onNewConversation, so hasCall() is true as soon
        // as this method returns. The loop in talk relies on it: a caller without a call is done.
        mOpen[call].peer = nameIn(whom);
        mCalls->setMediaEnabled(call, MediaType_Video, mHasVideo);
        mCalls->addParticipant(call, whom);
        mCalls->start(call);
    }
    /// Calls have pictures from now on: "camera", "screen" or, where there is neither, "nothing".
    void show(const std::string& what) {
        // The flag is read when a call is made or accepted, so this has to come before the call.
        // Any word but "screen" and "nothing" leaves the capture device as it is.
        mHasVideo = true;
        if (what == "screen") mVideo->setCaptureDevice(Media::Video::kScreenShareDevice);
        if (what == "nothing") mVideo->setCaptureDevice(Media::Video::kCustomSourceDevice);
        mVideo->startCapture();
    }
    /// Calls have pictures from now on, and peers are seen there.
    void watch(void* surface, Media::VideoSurfaceType type) {
        mHasVideo = true;
        mVideo->setIncomingVideoRenderTarget(surface, type);
    }
    /// What this person shows is seen there.
    void mirror(void* window) {
        mVideo->setLocalVideoRenderTarget(window, Media::VideoSurfaceType_Window);
    }
    /// "tone:" or "file:hello.wav", in every call from now on.
    void play(const std::string& sound) {
        // Kept for calls that connect later: onConversationStateChanged starts it there. Calls
        // that still ring are skipped below, or they would get the sound twice.
        mSound = sound;
        for (const auto& [call, state] : mOpen) {
            if (state.isTalking) mCalls->playSound(call, mSound, true);
        }
    }
    /// What both sides of the next call say, each into a file of its own.
    void record(const std::string& file) {
        // Nothing is recorded yet. Each call is added when it connects, and the recorder is
        // destroyed with the last open call, so a later call needs a new record().
        mRecorder = mRecordings->createRecorder(file, true);
        mRecordings->setHandler(mRecorder, this);
    }
    void hold() {
        // This only asks. isOnHold changes when onConversationMediaChanged reports it, so whoever
        // needs the result has to go on processing events.
        for (const auto& call : mOpen) mCalls->hold(call.first);
    }
    void resume() {
        for (const auto& call : mOpen) mCalls->unhold(call.first);
    }
    void hangUp() {
        say("hangs up");
        // The entries stay in mOpen until onConversationEnded takes them out during a later
        // process; hasCall() is still true right after this.
        for (const auto& call : mOpen) mCalls->end(call.first);
    }

    /// Does what was typed during a call.
    void act(const std::string& line) {
        // The place of a character is the number of its tone, as DTMF events are numbered: "5" is
        // 5, "*" is 10, "#" is 11 and "D" is 15. The order must not change.
        constexpr std::string_view kDigits = "0123456789*#ABCD";
        if (line == "hold") {
            hold();
        } else if (line == "resume") {
            resume();
        } else if (line == "end") {
            hangUp();
        } else if (line == "stats") {
            for (const auto& call : mOpen) {
                mCalls->refreshConversationStatistics(call.first, true, true, true);
            }
        } else if (line.rfind("to ", 0) == 0) {
            // "to carol" leaves "carol". There has to be an open call, as rbegin() of an empty map
            // must not be read; talk checks hasCall() before it passes a line on.
            mCalls->transfer(mOpen.rbegin()->first, line.substr(3));
        } else if (line.find_first_not_of(kDigits) == line.npos) {
            // Every digit goes to all open calls before the next one: "1#" sends tone 1 and then
            // tone 11 to each.
            for (const char digit : line) {
                const auto tone = static_cast<unsigned>(kDigits.find(digit));
                for (const auto& call : mOpen) mCalls->startDtmfTone(call.first, tone, true);
            }
        } else {
            say("knows digits, hold, resume, to SOMEBODY, stats and end");
        }
    }

private:
    struct Call {
        std::string peer;
        std::string codec;  ///< "" until one is agreed on
        bool isTalking = false;
        bool isOnHold = false;
    };

    void say(const std::string& what) const {
        // The name and its colon fill seven columns, so "bob:" gets three blanks and "alice:" one,
        // in line with what showCall prints itself. The flush shows each line at once, even
        // through a pipe.
        std::cout << std::left << std::setw(7) << mName + ":" << what << std::endl;
    }
    // Returns 0 so that a handler can end with it. A later problem replaces an earlier one.
    int fail(const std::string& text) {
        mProblem = text;
        return 0;
    }

    int onNewConversation(SipConversationHandle call, const NewConversationEvent& event) override {
        const std::string peer = nameIn(std::string(event.remoteAddress));
        if (event.conversationType != ConversationType_Outgoing) {
            // This has to come before the entry is made: after mOpen[call], hasCall() would be
            // true for the first caller too.
            say("is called by " + peer + (hasCall() ? ", who joins the call" : ", and answers"));
        }
        mOpen[call].peer = peer;
        // call() has already chosen the media of an outgoing call, and accepting is for the side
        // that is called.
        if (event.conversationType == ConversationType_Outgoing) return 0;
        mCalls->setMediaEnabled(call, MediaType_Video, mHasVideo);
        return mCalls->accept(call);
    }
    int onConversationStateChanged(SipConversationHandle call,
                                   const ConversationStateChangedEvent& event) override {
        // A further event for a connected call stops at this flag; otherwise the sound would start
        // again and the call would be added to the recorder twice.
        bool& isTalking = mOpen[call].isTalking;
        if (event.conversationState != ConversationState_Connected || isTalking) return 0;
        isTalking = true;
        if (!mSound.empty()) mCalls->playSound(call, mSound, true);
        // All calls of a person go into the same recorder: bob's takes alice first and then carol.
        if (mRecorder) {
            mRecordings->addConversationToRecorder(mRecorder, call);
            mRecordings->startRecorder(mRecorder);
        }
        return 0;
    }
    int onConversationMediaChangeRequest(SipConversationHandle call,
                                         const ConversationMediaChangeRequestEvent&) override {
        return mCalls->accept(call);  // the peer holds the call, or takes it back
    }
    int onConversationMediaChanged(SipConversationHandle call,
                                   const ConversationMediaChangedEvent& event) override {
        Call& changed = mOpen[call];
        changed.isOnHold = event.localHold;
        if (event.localMediaInfo.empty()) {
            say("hears nothing: " + changed.peer + " may want an encrypted call");
        }
        // The codec is told once, at the first change that brings media. Later changes, such as a
        // hold, find it filled in. "PCMU" with 8000 becomes "PCMU, 8000 Hz".
        if (changed.codec.empty() && !event.localMediaInfo.empty()) {
            const AudioCodec& codec = event.localMediaInfo.front().audioCodec;
            changed.codec = std::string(codec.plname) + ", " + std::to_string(codec.plfreq) + " Hz";
            say("talks with " + changed.peer + " (" + changed.codec + ")");
        }
        return 0;
    }
    int onConversationStatisticsUpdated(SipConversationHandle,
                                        const ConversationStatisticsUpdatedEvent& event) override {
        // callQuality is the index, so the words have to follow the order of its values.
        const char* const kQuality[] = {"unknown", "good", "fair", "poor"};
        const auto& statistics = event.conversationStatistics;
        const auto& heard = statistics.audioChannels.front();
        say("quality " + std::string(kQuality[statistics.callQuality]) + ", " +
            std::to_string(heard.streamDataCounters.packetsReceived) + " packets received, " +
            std::to_string(heard.streamStatistics.cumulativeLost) + " lost, round trip " +
            std::to_string(heard.streamStatistics.rttMs) + " ms");
        return 0;
    }
    int onConversationEnded(SipConversationHandle call,
                            const ConversationEndedEvent& event) override {
        // A reference into mOpen, good only until the erase below; the message has to be put
        // together before that.
        const Call& ended = mOpen[call];
        // Only a call that never connected and that this side did not end is a problem. The end of
        // a conversation that took place is not.
        if (!ended.isTalking && event.endReason != ConversationEndReason_UserTerminatedLocally) {
            fail(ended.peer + " does not answer: " + std::to_string(event.sipResponseCode) + " " +
                 std::string(event.signallingEndEvent));
        }
        mOpen.erase(call);
        // Comes after the erase, so that the last call no longer counts. The exchange leaves 0
        // behind, and a later call does not touch the destroyed recorder.
        if (mRecorder && !hasCall()) mRecordings->destroyRecorder(std::exchange(mRecorder, 0));
        return 0;
    }
    int onRecorderFilenames(Recording::RecorderHandle,
                            const Recording::RecorderFilenamesEvent& event) override {
        for (const auto& file : event.files) {
            // Of the two files only the one with the voices of the others is kept, as it shows
            // what this person heard.
            if (file.includedStreams == Recording::RecordingStreams_Remote) {
                mRecorded = file.filename;
            }
        }
        return 0;
    }

    int onAccountStatusChanged(SipAccountHandle,
                               const SipAccountStatusChangedEvent& event) override {
        using Status = SipAccountStatusChangedEvent;
        // Stays true from then on. showCall and showWindows wait for this status too, though their
        // accounts have no registrar.
        if (event.accountStatus == Status::Status_Registered) mIsReady = true;
        // Waiting to register counts as failure: the program gives up and does not sit through
        // another attempt. A code of 200 passes, 403 does not.
        const bool hasFailed = event.accountStatus == Status::Status_Failure ||
                               event.accountStatus == Status::Status_WaitingToRegister ||
                               event.signalingStatusCode >= 300;
        if (!hasFailed) return 0;
        return fail(mName + " cannot register (" + std::to_string(event.signalingStatusCode) + " " +
                    std::string(event.signalingResponseText) + ")");
    }
    int onError(SipAccountHandle, const SipAccount::ErrorEvent& event) override {
        // The three onError methods differ in what they are told about, an account, a call or the
        // phone; all end in mProblem.
        return fail(std::string(event.errorText));
    }
    int onError(SipConversationHandle, const SipConversation::ErrorEvent& event) override {
        return fail(std::string(event.errorText));
    }
    int onError(const orv::string&, const PhoneErrorEvent& event) override {
        return fail(std::string(event.errorText));
    }

    const std::string mName;
    PhoneSignal mSignal;
    Phone* const mPhone = Phone::create();
    SipAccountManager* mAccounts;
    SipConversationManager* mCalls;
    Recording::RecordingManager* mRecordings;
    Media::Video* mVideo;
    bool mHasVideo = false;
    SipAccountHandle mAccount;
    bool mIsReady = false;

    // Entries come with call() or onNewConversation and go with onConversationEnded. The map sorts
    // by handle, so the order holds as long as newer calls get higher handles. Mind that [] adds
    // an entry for an unknown handle.
    std::map<SipConversationHandle, Call> mOpen;  ///< the latest last
    std::string mSound;
    Recording::RecorderHandle mRecorder = 0;
    std::string mRecorded;
    std::string mProblem;
};

/// How high the tone in a WAV file is; 0 when there is none.
int pitchInFile(const std::string& path) {
    // A file that cannot be opened gives no bytes, and so 0 below.
    std::ifstream file(path, std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    // Expects the plain WAV layout: 44 bytes of header, then 16-bit samples of one channel up to
    // the end of the file.
    constexpr std::size_t kHeader = 44;
    if (bytes.size() <= kHeader) return 0;
    const auto number = [&](std::size_t at) { return static_cast<std::uint8_t>(bytes[at]); };
    // The rate is stored from byte 24 on, lowest byte first: 64, 31, 0 is 64 + 31 * 256 = 8000.
    // Three bytes are plenty for a rate of sound.
    const int rate = number(24) | number(25) << 8 | number(26) << 16;
    std::vector<std::int16_t> sound;
    for (std::size_t at = kHeader; at + 1 < bytes.size(); at += 2) {
        // number() gives bytes without a sign, so a low byte cannot spoil the high one; the cast
        // brings the sign back: 255, 255 is 65535 and becomes -1.
        sound.push_back(static_cast<std::int16_t>(number(at) | number(at + 1) << 8));
    }
    return measurePitch(sound, rate);
}

/// Three people on this machine, without any server.
int showCall(const std::filesystem::path& folder) {
    const int bobPort = freePort();
    const std::string bobsAddress = "sip:bob@127.0.0.1:" + std::to_string(bobPort);
    // Declared before the people, so it is destroyed after them: bob's phone may use this surface
    // until it is released.
    Eye eye;
    Person alice("alice", localAccount("alice", freePort()), false);
    Person bob("bob", localAccount("bob", bobPort), false);
    Person carol("carol", localAccount("carol", freePort()), false);
    // Recorders have to be there before the calls, which join them at the moment they connect.
    bob.record(folder / "heard.wav");
    carol.record(folder / "joined.wav");

    // One start for everything: the 20 seconds cover the whole show, pictures included, not each
    // step.
    const auto start = std::chrono::steady_clock::now();
    const auto problems = [&] { return alice.problem() + bob.problem() + carol.problem(); };
    // Runs all three phones in turn until `done` holds. They share this thread, so if one were
    // left out, the others would wait for its answers in vain. False when time is up or anybody
    // has a problem.
    const auto until = [&](const auto& done) {
        while (!done()) {
            if (isLater(start, 20) || !problems().empty()) return false;
            for (Person* person : {&alice, &bob, &carol}) person->process(5);
        }
        return true;
    };
    // Lets time pass with the phones running; a plain sleep would hold up their events.
    const auto pass = [&](int ms) {
        const auto begin = std::chrono::steady_clock::now();
        return until([&] {
            return std::chrono::steady_clock::now() - begin > std::chrono::milliseconds(ms);
        });
    };
    // Each step acts, then waits, joined by a comma; && starts the next only if the last one
    // worked. Alice goes on whistling while carol joins, so the tone in carol's file has come
    // through bob's phone.
    const bool talked =
        until([&] { return alice.isReady() && bob.isReady() && carol.isReady(); }) &&
        (alice.call(bobsAddress), until([&] { return alice.isTalking() && bob.isTalking(); })) &&
        pass(300) &&
        (std::cout << "alice: whistles" << std::endl, alice.play("tone:"), pass(1000)) &&
        (carol.call(bobsAddress), until([&] { return carol.isTalking() && bob.isTalking(2); })) &&
        pass(1500) &&
        (std::cout << "bob:   holds the calls, and takes them back" << std::endl, bob.hold(),
         until([&] { return bob.isOnHold(); })) &&
        (bob.resume(), until([&] { return !bob.isOnHold(); })) &&
        (bob.hangUp(), until([&] {
             // The names of the files arrive as events, so the phones have to run until both are
             // known.
             return !alice.hasCall() && !bob.recorded().empty() && !carol.recorded().empty();
         }));
    if (!talked) {
        std::cerr << "they did not get through to each other. " << problems() << std::endl;
        return 1;
    }
    for (const Person* listener : {&bob, &carol}) {
        const int hertz = pitchInFile(listener->recorded());
        std::cout << listener->name() << " heard a tone of " << hertz
                  << " Hz. Listen: " << listener->recorded() << std::endl;
        // measurePitch rounds to steps of 10 Hz, which makes an exact comparison possible. At a
        // rate of 16000, ten waves of this tone take 160 samples: 16000 / 160 = 100, times 10 is
        // 1000.
        if (hertz != 1000) return 1;
    }

    // Both sides turn on video before the call, since call() and the accepting side read the flag
    // then. The recorders are used up, so this call is not recorded.
    alice.show("nothing");
    bob.watch(eye.surface(), Media::VideoSurfaceType_Control);
    alice.call(bobsAddress);
    if (!until([&] { return eye.pictures() >= 50; })) {
        std::cerr << "bob sees nothing. " << problems() << std::endl;
        return 1;
    }
    // The first five pictures are left out of the rate: 50 pictures, the last 45 of them within
    // 1.5 seconds, make 30 a second.
    std::cout << "bob:   sees " << eye.width() << " x " << eye.height() << ", "
              << eye.picturesPerSecond() << " pictures a second" << std::endl;
    return 0;
}

/// The screen of this machine, from one window to another.
int showWindows() {
    // Side by side, as the second starts at x = 640, where the first one ends. They are declared
    // before the people and so outlive the phones that draw into them.
    const Window own("alice shows", 0, 640, 360), seen("bob sees", 640, 640, 360);
    if (!own.isThere() || !seen.isThere()) {
        std::cerr << "no X server: DISPLAY names none\n";
        return 1;
    }
    const int bobPort = freePort();
    Person alice("alice", localAccount("alice", freePort()), false);
    Person bob("bob", localAccount("bob", bobPort), false);
    alice.mirror(own.surface());
    alice.show("screen");
    bob.watch(seen.surface(), Media::VideoSurfaceType_Window);
    bool isCalled = false;
    // isThere() also reads an event from the X server, so asking in every turn is what lets the
    // loop notice a closed window.
    while (!interrupted && own.isThere() && seen.isThere()) {
        alice.process(10);
        bob.process(10);
        const std::string problem = alice.problem() + bob.problem();
        if (!problem.empty()) {
            std::cerr << problem << "\n";
            return 1;
        }
        // Alice calls once, when both are ready. Without isCalled she would call again in every
        // turn.
        if (isCalled || !alice.isReady() || !bob.isReady()) continue;
        alice.call("sip:bob@127.0.0.1:" + std::to_string(bobPort));
        isCalled = true;
    }
    return 0;
}

int talk(const Options& options, const SipAccountSettings& settings) {
    Person person(options.at("user"), settings, true);
    // Sound, recorder and picture are set up before the account is ready, so that even the first
    // call to come in finds them.
    if (options.count("play")) person.play("file:" + options.at("play"));
    if (options.count("record")) person.record(options.at("record"));
    if (options.count("show")) person.show(options.at("show"));
    const auto start = std::chrono::steady_clock::now();
    // Short turns instead of wait(), which has no time limit: this loop has to notice when 40
    // seconds are over.
    while (!person.isReady() && person.problem().empty() && !interrupted && !isLater(start, 40)) {
        person.process(50);
    }
    if (!person.isReady()) {
        std::cerr << (person.problem().empty() ? "no answer from the server" : person.problem())
                  << "\n";
        return 1;
    }
    const bool isCaller = options.count("to");
    if (isCaller) person.call(options.at("to"));
    std::string line;
    bool isTyping = true;
    // A caller leaves when the call is over. Who waits for calls stays for the next one, until an
    // interrupt or a problem.
    while (!interrupted && person.problem().empty() && (!isCaller || person.hasCall())) {
        person.wait(isTyping);
        // At the end of input this turns false for good. Otherwise poll would find the terminal
        // readable each time, and the loop would spin without rest.
        isTyping = isTyping && readLine(line);
        // readLine also succeeds with an empty line when only the phone had something to say.
        if (isTyping && !line.empty() && person.hasCall()) person.act(line);
    }
    if (person.problem().empty()) return 0;
    std::cerr << person.problem() << "\n";
    return 1;
}

}  // namespace

int main(int argc, char** argv) {
    // The files go two levels above the program: "build/examples/caller" gives "build", and
    // "./caller" gives an empty path, which is the current directory.
    if (argc == 1) return showCall(std::filesystem::path(argv[0]).parent_path().parent_path());
    // Set after showCall has had its turn, which does not look at `interrupted` and so still ends
    // at once on Ctrl+C. The other two leave their loops and release their phones.
    endOnInterrupt();
    if (argc == 2 && std::string(argv[1]) == "--window") return showWindows();
    Options options;
    SipAccountSettings settings;
    // The names in braces are those that readOptions lets pass without acting on them; talk looks
    // them up. A new option has to be added here, or it counts as a mistake.
    if (!readOptions(argc, argv, {"to", "play", "record", "show"}, options, settings)) {
        std::cerr
            << "usage: caller [--window | --user U --domain D [--password P] [--proxy HOST:PORT] "
               "[--transport udp|tcp|tls] [--port N] [--to WHOM] [--play FILE.wav] "
               "[--record FILE.wav] [--show camera|screen]]\n";
        // 2 stands for a wrong command line, 1 for a call that failed.
        return 2;
    }
    return talk(options, settings);
}
