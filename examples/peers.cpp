// Talk with a web page, or with any other WebRTC peer, without SIP.
//
//     peers
//         two connections in this process: one whistles, and the other hears it
//     peers --browser 8080
//         serves a page on this machine that calls; it hears a tone of 440 Hz and sees a black
//         picture, and we see its camera
//
// A typed line acts: "hold", "resume" and "end" do what they say.

#include <netinet/in.h>
#include <orvane/MediaManager.h>
#include <orvane/PeerConnectionManager.h>
#include <orvane/Phone.h>
#include <orvane/Video.h>

#include <atomic>
#include <functional>
#include <limits>
#include <vector>

#include "CommandLine.h"
#include "Eye.h"
#include "Pitch.h"

using namespace Orvane;
using namespace Orvane::PeerConnection;

namespace {

// What heardHertz() gives besides a pitch: 0 when the latest sound was silent, -1 while no sound
// has been judged on this connection.
constexpr int kSilence = 0, kNothingYet = -1;
// The page counts to 25 with a number of its own in watch(), so a change here does not reach it.
constexpr int kSteady = 25;  ///< pictures that make a film

/// One end of a connection. Its descriptions go to the other end by `carry`.
class Peer final : public PeerConnectionHandler {
public:
    using Carry = std::function<void(const SessionDescription&)>;
    /// With a `surface` there are pictures too, and those of the other end are seen there.
    explicit Peer(Carry carry, void* surface = nullptr)
        : mCarry(std::move(carry)), mHasVideo(surface != nullptr) {
        // No PhoneHandler is given, so a Peer learns of errors through the onError() of its
        // connection.
        mPhone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        Media::MediaStackSettings media;
        media.audioLayer = Media::AudioLayers_Dummy;  // needs no sound card
        Media::MediaManager* const devices = Media::MediaManager::getInterface(mPhone);
        devices->initializeMediaStack(media);
        if (mHasVideo) {
            Media::Video* const video = Media::Video::getInterface(devices);
            video->setIncomingVideoRenderTarget(surface, Media::VideoSurfaceType_Control);
            video->setCaptureDevice(Media::Video::kCustomSourceDevice);  // needs no camera
            video->startCapture();
        }
        mPeers = PeerConnectionManager::getInterface(mPhone);
        // WebRTC media is SRTP with keys agreed over DTLS; a browser does not take it unencrypted.
        mAudio.mediaEncryptionOptions.mediaEncryptionMode = MediaEncryptionMode_SRTP_DTLS_Encrypted;
        mAudio.mediaEncryptionOptions.secureMediaRequired = true;
        // Copied after the encryption is set, so that the pictures get the same. What is changed
        // in mAudio later does not reach mVideo.
        mVideo = mAudio;
        mVideo.mediaType = MediaType_Video;
        // Comes last, because it needs mPeers and configures the streams from mAudio and mVideo.
        connect();
    }
    ~Peer() { Phone::release(mPhone); }

    void process(int ms) { mPhone->process(ms); }
    int heardHertz() const { return mHertz; }
    const std::string& problem() const { return mProblem; }  ///< "" when there is none
    bool hasLeft() const { return mHasLeft; }                ///< the other end

    // Only asks for an offer. The result arrives in onCreateOfferResult(), and carry() passes it
    // on.
    void call() { mPeers->createOffer(mConnection); }
    // The remote description is set first, because an answer can be made only to an offer that the
    // connection knows. When an answer is taken, the exchange is complete and nothing more is
    // sent.
    void take(const std::string& sdp, SessionDescriptionType type) {
        mPeers->setRemoteDescription(mConnection, {sdp, 0, type});
        if (type == SessionDescriptionType_Offer) mPeers->createAnswer(mConnection);
    }
    /// A tone that the other end hears as soon as it can hear anything.
    void whistle(int hertz) { mTone = "seq:tone=" + std::to_string(hertz) + ",0,1000"; }
    // The other end learns of a new direction only by another exchange of descriptions, hence the
    // new offer. The connection stays the same, so mPlays remains true and the tone is not started
    // a second time.
    void hold(bool on) {
        setDirection(on ? MediaDirection_Inactive : MediaDirection_SendRecv);
        call();
    }
    /// Ends the connection, and is ready for the next.
    void renew() {
        // What was learned from the old connection is forgotten before the next one is made. mTone
        // is kept, so the next caller hears the tone as well, and clearing mPlays lets carry()
        // start it again.
        mPeers->close(mConnection);
        mHasLeft = mPlays = false;
        mHertz = kNothingYet;
        connect();
    }

private:
    void connect() {
        mConnection = mPeers->createPeerConnection();
        mPeers->setHandler(mConnection, this);
        PeerConnectionSettings settings;
        settings.rtcpMux = true;  // a browser takes nothing else
        mPeers->setDefaultSettings(mConnection, settings);
        // Both streams are made in any case, but setDirection() configures the one for pictures
        // only when there is a surface.
        mSound = mPeers->createMediaStream();
        mPicture = mPeers->createMediaStream();
        setDirection(MediaDirection_SendRecv);
        // onAudio() is static and has no object of its own, so this Peer goes along and comes back
        // as userData.
        mPeers->addAudioCallback(mConnection, {kRate, &Peer::onAudio, this, 200});
    }

    void setDirection(MediaDirection direction) {
        mAudio.mediaDirection = mVideo.mediaDirection = direction;
        mPeers->configureMedia(mConnection, mSound, mAudio);
        if (mHasVideo) mPeers->configureMedia(mConnection, mPicture, mVideo);
    }

    int carry(const SessionDescription& ours) {
        // Our description is set here before the other end sees it, because the answer to an offer
        // can be taken only once that offer is in place locally.
        mPeers->setLocalDescription(mConnection, ours);
        // exchange() gives the old mPlays and sets it to true, so the tone starts with the first
        // description of a connection and not again at each hold or resume. While there is no
        // tone, the && leaves mPlays alone, and a later whistle() takes effect with the next
        // description.
        if (!mTone.empty() && !std::exchange(mPlays, true)) {
            mPeers->playSound(mConnection, mTone, true);
        }
        mCarry(ours);
        return 0;
    }
    int onCreateOfferResult(PeerConnectionHandle, const CreateOfferResult& offer) override {
        return carry(offer);
    }
    int onCreateAnswerResult(PeerConnectionHandle, const CreateAnswerResult& answer) override {
        return carry(answer);
    }
    int onSignalingStateChange(PeerConnectionHandle, const SignalingStateChangeEvent&) override {
        return 0;
    }
    int onSetLocalSessionDescriptionResult(PeerConnectionHandle,
                                           const SetLocalSessionDescriptionResult&) override {
        return 0;
    }
    int onSetRemoteSessionDescriptionResult(PeerConnectionHandle,
                                            const SetRemoteSessionDescriptionResult&) override {
        return 0;
    }
    int onError(PeerConnectionHandle connection, const ErrorEvent& event) override {
        // An event of a connection that renew() has closed carries the old handle. It must not
        // mark the new connection as left or faulty.
        if (connection != mConnection) return 0;
        // That the other end leaves is no problem: it sets mHasLeft, and the browser loop then
        // calls renew(). Other errors fill mProblem, which ends the loops.
        mHasLeft = event.reason == ErrorEvent::Reason_PeerLeft;
        if (!mHasLeft) mProblem = std::string(event.errorText);
        return 0;
    }

    /// On a thread that only serves such callbacks.
    static void onAudio(const AudioCallbackFrameInfo* info, unsigned bytes, const void* audio) {
        if (info->isFinal) return;
        const auto* const samples = static_cast<const std::int16_t*>(audio);
        // A sample takes two bytes, so 9600 bytes are 4800 samples.
        const std::vector<std::int16_t> sound(samples, samples + bytes / 2);
        // Faint noise counts as silence: all samples have to stay below 300, where the largest
        // possible is 32767. A single one of 300 is enough to have the pitch measured. A block
        // without samples is silent too, since all_of() is true for an empty range.
        const bool isSilent = std::all_of(sound.begin(), sound.end(),
                                          [](int sample) { return std::abs(sample) < 300; });
        static_cast<Peer*>(info->userData)->mHertz =
            isSilent ? kSilence : measurePitch(sound, kRate);
    }

    static constexpr int kRate = 48000;
    const Carry mCarry;
    const bool mHasVideo;
    Phone* const mPhone = Phone::create();
    PeerConnectionManager* mPeers;
    PeerConnectionHandle mConnection = 0;
    MediaStreamHandle mSound = 0, mPicture = 0;
    PeerConnectionMediaInfo mAudio, mVideo;
    std::string mTone, mProblem;
    bool mPlays = false, mHasLeft = false;
    // Atomic because the audio thread writes it while the loop reads it. onAudio() touches no
    // other member, so the rest needs no such care.
    std::atomic<int> mHertz{kNothingYet};
};

/// Two ends on this machine, which hand each other their texts.
int showTalk() {
    // Each Peer needs a way to the other, but one of them has to be made first. So their lambdas
    // refer to these two functions, which are filled in once both exist. call() has to come after
    // that, as an empty std::function throws when it is called.
    std::function<void(const SessionDescription&)> toAlice, toBob;
    Peer alice([&](const auto&sdp) { toBob(sdp); }), bob([&](const auto&sdp) { toAlice(sdp); });
    toBob = [&](const auto& offer) {
        std::cout << "alice: offers to talk" << std::endl;
        bob.take(std::string(offer.sdpString), offer.sdpType);
    };
    toAlice = [&](const auto& answer) {
        std::cout << "bob:   answers" << std::endl;
        alice.take(std::string(answer.sdpString), answer.sdpType);
    };
    constexpr int kTone = 440;
    // Set before call(), because carry() looks for a tone when the offer goes out.
    alice.whistle(kTone);
    alice.call();
    const auto start = std::chrono::steady_clock::now();
    // Only the exact pitch counts as heard. The two ends take turns on this thread, since neither
    // gets on without what the other sends.
    while (bob.heardHertz() != kTone && !isLater(start, 4) && alice.problem().empty() &&
           bob.problem().empty()) {
        alice.process(5);
        bob.process(5);
    }
    if (bob.heardHertz() == kTone) {
        std::cout << "bob:   hears a tone of 440 Hz, encrypted on its way" << std::endl;
        return 0;
    }
    std::cerr << "bob does not hear alice. " << alice.problem() << bob.problem() << std::endl;
    return 1;
}

// ---- The browser

constexpr const char* kPage = R"(<!doctype html>
<meta charset="utf-8"><title>Peers</title>
<button id="call">Call</button> <button id="end">Hang up</button>
<ul id="heard"></ul>
<video id="picture" autoplay muted></video>
<script>
let pc;
const post = (path, body) => fetch(path, {method: 'POST', body});

async function open() {
    const audio = {noiseSuppression: false};
    const devices = await navigator.mediaDevices.getUserMedia({audio, video: true})
        .catch(() => navigator.mediaDevices.getUserMedia({audio}));  // there is no camera
    pc = new RTCPeerConnection();
    devices.getTracks().forEach(track => pc.addTrack(track, devices));
    pc.ontrack = event =>  // also when a held call goes on
        event.track.kind == 'audio' ? listen(event.track) : watch(event.track);
}

async function describe() {  // with all candidates, since none can follow
    await pc.setLocalDescription();
    while (pc.iceGatheringState != 'complete' || !pc.localDescription.sdp.includes('a=candidate'))
        await new Promise(done => pc.onicegatheringstatechange = done);
    return pc.localDescription.sdp;
}

async function call() {
    await open();
    if (pc.getTransceivers().length == 1) pc.addTransceiver('video', {direction: 'recvonly'});
    const answer = await post('/call', await describe());
    await pc.setRemoteDescription({type: 'answer', sdp: await answer.text()});
    await takeOffers();
}

async function takeOffers() {
    for (;;) {
        const offer = await (await fetch('/offer')).text();
        if (!offer) break;  // the phone hangs up
        if (!pc) await open();
        await pc.setRemoteDescription({type: 'offer', sdp: offer});
        await post('/answer', await describe());
    }
    pc.close();
    pc = null;
}

function watch(track) {
    picture.srcObject = new MediaStream([track]);
    let pictures = 0;
    picture.requestVideoFrameCallback(function count(now, frame) {
        if (++pictures == 25) post('/sees', frame.width + ' x ' + frame.height);
        picture.requestVideoFrameCallback(count);
    });
}

let listening, told = 0;
function listen(track) {
    const stream = new MediaStream([track]);
    const audio = new Audio();  // without one the analyser gets silence
    audio.srcObject = stream;
    audio.play();
    const context = new AudioContext(), analyser = context.createAnalyser();
    analyser.fftSize = 8192;
    context.createMediaStreamSource(stream).connect(analyser);
    const levels = new Float32Array(analyser.frequencyBinCount);
    let last = 0;
    clearInterval(listening);
    listening = setInterval(() => {
        analyser.getFloatFrequencyData(levels);
        const peak = levels.indexOf(Math.max(...levels));
        const hertz = track.muted || levels[peak] < -60 ? 0
            : Math.round(peak * context.sampleRate / analyser.fftSize / 10) * 10;
        if (hertz == last && hertz != told) {
            told = hertz;
            heard.append(Object.assign(document.createElement('li'),
                                       {textContent: hertz ? hertz + ' Hz' : 'nothing'}));
            post('/hears', hertz);
        }
        last = hertz;
    }, 200);
}

document.getElementById('call').onclick = call;
document.getElementById('end').onclick = () => pc.close();
if (location.search == '?call') call();
if (location.search == '?wait') post('/ring').then(takeOffers);
</script>
)";

/// Serves the page, to this machine alone.
class Web {
public:
    // While a request is coming in, body holds all its bytes, the head included, and line is
    // empty. split() then moves method and path into line and leaves only the real body.
    struct Request {
        int client;
        std::string line, body;  ///< "POST /call"
    };

    // Closes the connections that are still being read. Those that take() has given out are no
    // longer in mOpen; answer() closes them.
    ~Web() {
        for (const Request& open : mOpen) ::close(open.client);
        if (mListener >= 0) ::close(mListener);
    }
    bool listen(int port) {
        // The listener must not block: take() accepts until accept4() returns -1, and a blocking
        // call would hold up the phone that runs in the same loop.
        mListener = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
        // Lets the port be bound again right after a restart, while old connections on it are
        // still winding down.
        const int on = 1;
        ::setsockopt(mListener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        address.sin_port = htons(static_cast<std::uint16_t>(port));
        return ::bind(mListener, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
               ::listen(mListener, 8) == 0;
    }

    /// Gives the requests that are complete by now. Each needs an answer.
    std::vector<Request> take() {
        for (int client; (client = ::accept4(mListener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
            mOpen.push_back({client, "", ""});
        }
        std::vector<Request> complete;
        for (auto open = mOpen.begin(); open != mOpen.end();) {
            char bytes[4096];
            // Reads up to 4096 bytes from each connection in a round and does not wait for more,
            // so a longer request grows over several rounds. Below 0 nothing is added, and 0 means
            // that the other side has closed.
            const auto count = ::recv(open->client, bytes, sizeof bytes, MSG_DONTWAIT);
            if (count > 0) open->body.append(bytes, static_cast<std::size_t>(count));
            const bool isLost = count == 0 || open->body.size() > kLargest;
            if (isLost) ::close(open->client);
            const bool isComplete = !isLost && split(*open);
            // Copied before erase() destroys the original. From here on the socket belongs to the
            // receiver, who gets rid of it by answer().
            if (isComplete) complete.push_back(*open);
            // erase() returns the element that follows, so the loop steps on by itself only when a
            // request stays.
            open = isLost || isComplete ? mOpen.erase(open) : open + 1;
        }
        return complete;
    }
    // Sends one reply and closes the socket, so each request comes on a connection of its own and
    // a client must not be used again afterwards. MSG_NOSIGNAL matters when the page has gone
    // meanwhile: without it the write would raise SIGPIPE and end the process.
    static void answer(int client, const std::string& text, const char* type = "text/plain") {
        const std::string reply =
            "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Type: " + std::string(type) +
            "\r\nContent-Length: " + std::to_string(text.size()) + "\r\n\r\n" + text;
        ::send(client, reply.data(), reply.size(), MSG_NOSIGNAL);
        ::close(client);
    }

private:
    /// Head and body, once all is there.
    static bool split(Request& request) {
        const auto end = request.body.find("\r\n\r\n");
        if (end == std::string::npos) return false;
        // Without the field, as in a GET, find() gives npos, which is not less than end, and the
        // length is 0. The same comparison passes over a match inside the body. 16 is the length
        // of the field's name with colon and space.
        const auto field = request.body.find("Content-Length: ");
        const std::size_t length =
            field < end ? std::strtoul(request.body.c_str() + field + 16, nullptr, 10) : 0;
        // The 4 stands for the empty line after the head. If the head ends at 200 and the length
        // is 50, the request is complete from 254 bytes on.
        if (request.body.size() < end + 4 + length) return false;
        // The search starts at 5, right behind "GET /", so "GET /?call HTTP/1.1" becomes "GET /"
        // without its query, and "POST /call HTTP/1.1" becomes "POST /call".
        request.line = request.body.substr(0, request.body.find_first_of("? ", 5));
        request.body.erase(0, end + 4);
        return true;
    }

    static constexpr std::size_t kLargest = 100'000;
    int mListener = -1;
    std::vector<Request> mOpen;
};

int talkWithBrowser(int port) {
    Web web;
    // atoi() in main() gives 0 for text that is no number. It is turned away here, since binding
    // to port 0 would open a port of the system's choice.
    if (port <= 0 || !web.listen(port)) {
        std::cerr << "port " << port << " cannot be used" << std::endl;
        return 1;
    }
    // Sockets that are kept open without an answer; -1 means that no page is waiting.
    int caller = -1, waiting = -1;  // a page that waits for our answer, and for an offer
    std::string offer;              // that no page has taken yet
    // Declared before the phone and so destroyed after it, because the phone holds its surface for
    // as long as it lives.
    Eye eye;
    // Sets the variable to -1 while answering, so that no socket is answered or closed twice.
    const auto reply = [](int& client, const std::string& text) {
        Web::answer(std::exchange(client, -1), text);
    };
    Peer phone(
        [&](const SessionDescription& sdp) {
            // An answer goes to the page whose POST /call is still open. An offer goes to the page
            // that waits at GET /offer, or is kept until one asks.
            if (sdp.sdpType == SessionDescriptionType_Answer && caller >= 0) {
                reply(caller, std::string(sdp.sdpString));
            } else if (waiting >= 0) {
                reply(waiting, std::string(sdp.sdpString));
            } else {
                offer = std::string(sdp.sdpString);
            }
        },
        eye.surface());
    phone.whistle(440);
    std::cout << "Open http://localhost:" << port << " and press \"Call\"." << std::endl;

    const auto serve = [&](const Web::Request& request) {
        if (request.line == "GET /offer") {
            // With no offer at hand the request stays open, and the page gets its reply when one
            // is made. That is how a hold, a resume or our hanging up reaches a page that can only
            // ask.
            waiting = request.client;
            if (!offer.empty()) reply(waiting, std::exchange(offer, ""));
            return;
        }
        if (request.line == "POST /call") {
            std::cout << "browser: calls, and is answered" << std::endl;
            // Has to be set before take(), whose answer is sent to this socket by the lambda
            // above. So there is no reply here, and none at the end of serve.
            caller = request.client;
            return phone.take(request.body, SessionDescriptionType_Offer);
        }
        // The page asks for /offer only after this post is answered. The new offer then meets a
        // waiting page or lies ready in `offer`.
        if (request.line == "POST /ring") phone.call();
        if (request.line == "POST /answer") phone.take(request.body, SessionDescriptionType_Answer);
        if (request.line == "POST /hears") {
            const int hertz = std::atoi(request.body.c_str());
            std::cout << "browser: hears " << (hertz ? std::to_string(hertz) + " Hz" : "nothing")
                      << std::endl;
        }
        if (request.line == "POST /sees") {
            std::cout << "browser: sees " << request.body << std::endl;
        }
        // Whatever gets this far is answered at once, and all but the page itself with an empty
        // text.
        Web::answer(request.client, request.line == "GET /" ? kPage : "", "text/html");
    };
    bool hearsVoice = false;
    int seen = 0;  // pictures, by now
    std::string line;
    while (!interrupted && phone.problem().empty()) {
        phone.process(10);
        for (const Web::Request& request : web.take()) serve(request);
        const int hertz = phone.heardHertz();
        // Only a change is printed. kNothingYet differs from kSilence and would pass for a voice,
        // so it is ruled out first. Silence at the start goes unmentioned, as hearsVoice begins as
        // false.
        if (hertz != kNothingYet && hearsVoice != (hertz != kSilence)) {
            hearsVoice = !hearsVoice;
            std::cout << "phone:   hears " << (hearsVoice ? "a voice" : "nothing") << std::endl;
        }
        if (eye.pictures() >= seen + kSteady) {
            std::cout << "phone:   sees " << eye.width() << " x " << eye.height() << std::endl;
            // Puts the mark out of reach, so that the film is told once per connection. Taking
            // kSteady off first keeps seen + kSteady at the largest int instead of overflowing.
            seen = std::numeric_limits<int>::max() - kSteady;
        }
        // Either word makes a new offer, which goes out by way of GET /offer.
        if (readLine(line) && (line == "hold" || line == "resume")) phone.hold(line == "hold");
        if (phone.hasLeft()) std::cout << "browser: hangs up" << std::endl;
        if (phone.hasLeft() || line == "end") {
            // An empty text in place of an offer ends takeOffers() in the page, which then closes
            // its side. This is needed also when the page has hung up itself, since its request is
            // still open.
            if (waiting >= 0) reply(waiting, "");
            phone.renew();
            hearsVoice = false;
            // The eye counts on across connections, so the next film is measured from here: with
            // 300 pictures by now, it is told at 325.
            seen = eye.pictures();
        }
    }
    if (phone.problem().empty()) return 0;
    std::cerr << phone.problem() << std::endl;
    return 1;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc == 1) return showTalk();
    if (argc != 3 || std::string(argv[1]) != "--browser") {
        std::cerr << "usage: peers [--browser PORT]\n";
        return 2;
    }
    endOnInterrupt();
    return talkWithBrowser(std::atoi(argv[2]));
}
