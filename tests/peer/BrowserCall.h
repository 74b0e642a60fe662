/*
 * Takes a phone and a browser page through offers and answers and reports which ways sound and
 * pictures really flow. A test sets the directions with configure(), makes one exchange with
 * phoneOffers() or pageOffers(), and then calls waitFor() for the outcome. These return text
 * instead of failing, so a plain comparison in the test also shows what went wrong. The page is
 * steered by script expressions through ask(). "In" and "out" are as the phone sees them.
 */
#pragma once

#include "Browser.h"
#include "TestPeer.h"
#include "media/TestPicture.h"
#include "media/Viewer.h"
#include "media/devices/MediaManagerInterface.h"
#include "media/engine/video/ViECapture.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MixerImpl.h"

namespace Orvane::PeerConnection {
using resip::Browser;

/// A phone that whistles and has a camera, in a call with the page of a browser. After each step
/// each side is asked for a new tone and a new colour, so that nothing old can pass for it.
class Call {
public:
    explicit Call(Browser& page) : mPage(page), mPhone(Browser::kTestAddress, kOurTone) {
        auto* const media = dynamic_cast<Media::MediaManagerInterface*>(
            Media::MediaManager::getInterface(mPhone.phone));
        // The media stack is set up on its own reactor. The lambda refers to a local variable and
        // provides mCamera, so the constructor relies on execute() returning only after it has
        // run.
        media->phone()->getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
            auto& stack = *media->getMediaStack();
            int camera = -1;
            stack.engine()->video().capture->AllocateExternalCaptureDevice(camera, mCamera);
            auto& mixer = stack.mixer().video();
            mixer.setCameraCaptureDevice(camera);
            mixer.addVideoRenderer(-1, mViewer.surface(), webrtc::SurfaceType::Control);
        }));
        mPhone.peers->addAudioCallback(mPhone.pc, mListener.config);
    }

    void configure(MediaDirection sound, MediaDirection pictures) {
        PeerConnectionMediaInfo medium = mPhone.audio;
        medium.mediaDirection = sound;
        mPhone.peers->configureMedia(mPhone.pc, mSound, medium);
        // A call that has never had pictures leaves them out altogether. Once it has had them,
        // even None must be passed on, or the stream would keep its old direction.
        if (pictures == MediaDirection_None && !mHasPictures) return;
        mHasPictures = true;
        medium.mediaType = MediaType_Video;
        medium.mediaDirection = pictures;
        mPhone.peers->configureMedia(mPhone.pc, mPictures, medium);
    }

    /// One exchange. "" or what has gone wrong.
    std::string phoneOffers(bool later = false) {
        // Otherwise the "offer" of an earlier exchange could be taken for this one.
        mPhone.heard.clear();
        mPhone.peers->createOffer(mPhone.pc);
        if (!mPhone.hears("offer")) return "no offer: " + mPhone.heard;
        const std::string offer(mPhone.created.sdpString);
        mPhone.peers->setLocalDescription(mPhone.pc, mPhone.created);
        // Backquotes make a script literal that may span lines, as a session description does.
        const std::string taken = ask("take('offer', `" + offer + "`)");
        if (taken != "taken") return "the page refuses the offer: " + taken + "\n" + offer;
        const std::string answer = describe(later);
        mPhone.peers->setRemoteDescription(mPhone.pc, {answer, 0, SessionDescriptionType_Answer});
        return mPhone.hears("remote:") ? "" : "we refuse the answer: " + mPhone.heard + answer;
    }
    std::string pageOffers(bool later = false) {
        mPhone.heard.clear();
        const std::string offer = describe(later);
        mPhone.peers->setRemoteDescription(mPhone.pc, {offer, 0, SessionDescriptionType_Offer});
        // Nothing waits for the remote description first. If it is refused, no answer is heard,
        // and the text returned holds what was reported instead.
        mPhone.peers->createAnswer(mPhone.pc);
        if (!mPhone.hears("answer")) return "no answer: " + mPhone.heard + offer;
        const std::string answer(mPhone.created.sdpString);
        mPhone.peers->setLocalDescription(mPhone.pc, mPhone.created);
        const std::string taken = ask("take('answer', `" + answer + "`)");
        return taken == "taken"
                   ? ""
                   : "the page refuses the answer: " + taken + "\n" + offer + "\n" + answer;
    }

    /// What gets through, once it is as wanted, or after ten seconds: "sound both, pictures in".
    /// The first half second does not count, since what has just been stopped is still on its way.
    std::string waitFor(const std::string& wanted) {
        // The step goes 0, 1, 2, 0, so the first wait has step 1, where the page whistles at 1500
        // Hz and shows lime. Neighbouring steps differ in both, so leftovers of the last one do
        // not match.
        mStep = (mStep + 1) % 3;
        ask("change(" + std::to_string(pageTone()) + ", '" + std::string(kColours[mStep]) + "')");
        // The condition never holds, so this lasts the full 500 ms while the camera goes on
        // filming.
        mPhone.until([] { return false; }, 500, [&] { film(); });
        std::string now;
        // The last state is kept on a timeout too, and tells the caller what did get through.
        mPhone.until([&] { return (now = state()) == wanted; }, 10'000, [&] { film(); });
        return now;
    }

    std::string ask(const std::string& expression) { return mPage.ask(expression); }
    std::string heard() const { return mPhone.heard; }

private:
    std::string describe(bool later) { return ask(later ? "describe(true)" : "describe()"); }
    int pageTone() const { return 1000 + 500 * mStep; }

    void film() {
        const auto now = resip::Clock::monoMs();
        // At most one picture in 40 ms, or 25 a second, however often until() calls this.
        if (now - mLastPicture < 40) return;
        mLastPicture = now;
        mCamera->push(webrtc::TestPicture::plain(mPool, 320, 240, mStep));
    }
    std::string state() {
        const auto ways = [](bool in, bool out) {
            return in && out ? "both" : in ? "in" : out ? "out" : "none";
        };
        const auto picture = mViewer.latest();
        // The page is given CSS names, where lime is the full green that the viewer calls green,
        // so the two lists differ in the middle.
        constexpr const char* seen[] = {"red", "green", "blue"};
        return std::string("sound ") +
               ways(mListener.pitch(pageTone()) > 0.9, ask("hears()") == "440 Hz") + ", pictures " +
               ways(picture.colour(.5, .5) == seen[mStep], ask("sees()") == seen[mStep]);
    }

    static constexpr int kOurTone = 440;
    static constexpr const char* kColours[] = {"red", "lime", "blue"};
    Browser& mPage;
    // The viewer and the listener come before the phone and so outlive it, as it delivers to them.
    // The two streams must come after it, since it creates them.
    webrtc::Viewer mViewer;
    Listener mListener;
    TestPeer mPhone;
    webrtc::VideoFramePool mPool{20};
    webrtc::PictureInput* mCamera = nullptr;
    std::uint64_t mLastPicture = 0;
    const MediaStreamHandle mSound = mPhone.peers->createMediaStream();
    const MediaStreamHandle mPictures = mPhone.peers->createMediaStream();
    bool mHasPictures = false;
    int mStep = 0;
};

}  // namespace Orvane::PeerConnection
