/*
 * Provides the peer, the exchange and the listener from which the connection tests are built. A
 * TestPeer owns a phone whose audio devices are files, turns each event into a word in heard, and
 * keeps the latest description it made. Events arrive only while the test calls until or hears on
 * that peer, so a test with two peers has to drive both. Received sound takes another way, through
 * the callback of a Listener, which therefore has a lock.
 */
#pragma once

#include <gtest/gtest.h>
#include <orvane/Audio.h>
#include <orvane/AudioExt.h>
#include <orvane/MediaManager.h>
#include <orvane/PeerConnectionManager.h>
#include <orvane/Phone.h>

#include <atomic>
#include <functional>
#include <mutex>

#include "Pitch.h"
#include "base/Clock.h"
#include "media/engine/TestFolder.h"

namespace Orvane::PeerConnection {

/// A phone with one connection, whose microphone whistles. The test drives it.
class TestPeer : public PeerConnectionHandler {
public:
    // With 0 hertz the microphone gets no file and the peer is silent. An empty address leaves the
    // choice of the interface to the library.
    explicit TestPeer(const char* address, double hertz = 0, bool startsMedia = true) {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        Media::MediaStackSettings stack;
        stack.audioLayer = Media::AudioLayers_File;
        auto* const media = Media::MediaManager::getInterface(phone);
        // Both names are given before the media stack starts. The temporary string from tone lives
        // until the end of this statement, so its pointer is valid during the call.
        dynamic_cast<Media::AudioExt*>(Media::Audio::getInterface(media))
            ->setAudioDeviceFile(hertz == 0 ? "" : folder.tone(hertz).c_str(),
                                 (folder / "heard.wav").c_str());
        if (startsMedia) media->initializeMediaStack(stack);
        settings.localInterface = address;
        settings.rtcpMux = true;
        audio.mediaEncryptionOptions.mediaEncryptionMode = MediaEncryptionMode_SRTP_DTLS_Encrypted;
        audio.mediaEncryptionOptions.secureMediaRequired = true;
        pc = peers->createPeerConnection();
        peers->setHandler(pc, this);
        peers->setDefaultSettings(pc, settings);
    }
    ~TestPeer() override { release(); }
    void release() {
        // The member becomes null before the phone is released, so a second call, such as the
        // destructor's, does nothing. The peers pointer is not reset and must not be used
        // afterwards.
        if (phone) Phone::release(std::exchange(phone, nullptr));
    }

    /// Runs handlers, and `meanwhile`, until that is so. False after `ms`.
    bool until(
        const std::function<bool()>& isSo, int ms = 8000,
        const std::function<void()>& meanwhile = [] {}) {
        const auto end = resip::Clock::monoMs() + static_cast<std::uint64_t>(ms);
        // The condition is tested first: if it already holds, no event is processed at all, and
        // words still pending remain so.
        while (!isSo()) {
            if (resip::Clock::monoMs() > end) return false;
            peers->process(PeerConnectionManager::kBlockingModeNonBlocking);
            // Processing does not block, so this pause keeps the loop from spinning. It also sets
            // the pace at which meanwhile is called.
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            meanwhile();
        }
        return true;
    }
    bool hears(const std::string& word) {
        // Searches all that was heard since the last clear, so an old word counts as well. It
        // matches parts of words too: "error:1" would also be found in "error:12".
        return until([&] { return heard.find(word) != heard.npos; });
    }

    const webrtc::TestFolder folder;
    // The order of these members matters: peers is obtained from phone and so must be declared
    // after it.
    Phone* phone = Phone::create();
    PeerConnectionManager* const peers = PeerConnectionManager::getInterface(phone);
    PeerConnectionHandle pc = 0;  ///< made once the media are chosen
    PeerConnectionSettings settings;
    PeerConnectionMediaInfo audio;
    SessionDescription created;  ///< the latest offer or answer of ours
    std::string heard;           ///< a word for each event

private:
    int note(const std::string& word) {
        // The space ends each word, which lets a test match a number exactly or compare the whole
        // sequence.
        heard += word + ' ';
        return 0;
    }
    int onSignalingStateChange(PeerConnectionHandle, const SignalingStateChangeEvent&) override {
        return note("signaling");
    }
    int onCreateOfferResult(PeerConnectionHandle, const CreateOfferResult& offer) override {
        // Overwrites the description before it, so a test that needs an older one has to copy it
        // first.
        created = offer;
        return note("offer");
    }
    int onCreateAnswerResult(PeerConnectionHandle, const CreateAnswerResult& answer) override {
        created = answer;
        return note("answer");
    }
    int onSetLocalSessionDescriptionResult(
        PeerConnectionHandle, const SetLocalSessionDescriptionResult& result) override {
        // The number after the colon is how many media the result lists, not a status.
        return note("local:" + std::to_string(result.mediaInfo.size()));
    }
    int onSetRemoteSessionDescriptionResult(
        PeerConnectionHandle, const SetRemoteSessionDescriptionResult& result) override {
        return note("remote:" + std::to_string(result.mediaInfo.size()));
    }
    int onMediaInactivity(PeerConnectionHandle, const MediaInactivityEvent&) override {
        return note("inactive");
    }
    int onPlaySoundStarted(PeerConnectionHandle, PlaySoundHandle sound) override {
        return note("started:" + std::to_string(sound));
    }
    int onPlaySoundComplete(PeerConnectionHandle, PlaySoundHandle sound) override {
        return note("complete:" + std::to_string(sound));
    }
    int onPlaySoundFailure(PeerConnectionHandle, const PlaySoundFailureEvent& event) override {
        return note("failure:" + std::to_string(event.playSoundHandle) + ":" +
                    std::string(event.errorText.view()));
    }
    int onError(PeerConnectionHandle, const ErrorEvent& event) override {
        return note("error:" + std::to_string(event.reason));
    }
};

/// One exchange between two of ours. The answer can be set provisionally before.
inline void agree(TestPeer& offerer, TestPeer& answerer, bool isFirstProvisional = false) {
    // Words from an earlier exchange would satisfy the waits below at once.
    offerer.heard.clear();
    answerer.heard.clear();
    offerer.peers->createOffer(offerer.pc);
    // A failed assertion leaves only this function; the calling test goes on.
    ASSERT_TRUE(offerer.hears("offer")) << offerer.heard;
    offerer.peers->setLocalDescription(offerer.pc, offerer.created);
    answerer.peers->setRemoteDescription(answerer.pc, offerer.created);
    answerer.peers->createAnswer(answerer.pc);
    ASSERT_TRUE(answerer.hears("answer")) << answerer.heard;
    if (isFirstProvisional) {
        // Works on a copy, so that created keeps its own type and can be set as the final answer
        // below.
        SessionDescription answer = answerer.created;
        answer.sdpType = SessionDescriptionType_Pranswer;
        answerer.peers->setLocalDescription(answerer.pc, answer);
        offerer.peers->setRemoteDescription(offerer.pc, answer);
    }
    answerer.peers->setLocalDescription(answerer.pc, answerer.created);
    offerer.peers->setRemoteDescription(offerer.pc, answerer.created);
    // Only the offerer is waited for. The answerer's last events stay pending until its own until
    // or hears is called.
    ASSERT_TRUE(offerer.hears("remote:")) << offerer.heard;
}

/// An audio callback that keeps what comes.
struct Listener {
    // The config carries a pointer to this object, so the listener has to outlive the connection's
    // use of it.
    explicit Listener(unsigned rate = 48000, unsigned frameMs = 20)
        : config{rate, &Listener::onAudio, this, frameMs} {}
    /// How much of the latest half second is this tone.
    double pitch(double hertz) {
        const std::lock_guard lock(mutex);
        // Half a second is 24000 samples at 48000 Hz and 4000 at 8000 Hz. Until that many have
        // come the result is 0, so tests can simply poll for a high value.
        const std::size_t size = config.sampleRate / 2;
        if (sound.size() < size) return 0;
        return resip::pitch(std::span(sound).last(size), static_cast<int>(config.sampleRate),
                            hertz);
    }

    AudioCallbackConfig config;
    std::mutex mutex;  ///< guards the rest
    std::vector<std::int16_t> sound;
    // The size in bytes of each frame, in the order of arrival.
    std::vector<unsigned> lengths;
    int finals = 0;

private:
    static void onAudio(const AudioCallbackFrameInfo* info, unsigned bytes, const void* audio) {
        auto* const self = static_cast<Listener*>(info->userData);
        const std::lock_guard lock(self->mutex);
        // The final call brings no samples. It is counted, and the check below it makes sure that
        // no sound follows.
        if (info->isFinal) {
            EXPECT_EQ(audio, nullptr);
            ++self->finals;
            return;
        }
        EXPECT_EQ(self->finals, 0);
        const auto* const samples = static_cast<const std::int16_t*>(audio);
        // The size is in bytes and a sample has two: 1920 bytes add 960 samples, or 20 ms at 48000
        // Hz.
        self->sound.insert(self->sound.end(), samples, samples + bytes / 2);
        self->lengths.push_back(bytes);
    }
};

}  // namespace Orvane::PeerConnection
