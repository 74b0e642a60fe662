/*
 * Lets a test check that video gets through a call. A Camera pushes made pictures into its owner's
 * media stack, and a Watcher at the other end draws what arrives on its viewer, where sees()
 * counts the pictures and looks for the coloured bars. Both reach the stack through withMedia.
 * acceptWithVideo only leaves a handler behind, so it has to come before the peer calls.
 */
#pragma once

#include <orvane/Video.h>

#include <random>
#include <thread>

#include "CallingPerson.h"
#include "media/TestPicture.h"
#include "media/Viewer.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/engine/video/ViECapture.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MixerImpl.h"

namespace Orvane::SipConversation {

/// A person who looks at the peer.
class Watcher : public CallingPerson {
public:
    using CallingPerson::CallingPerson;

    /// On the phone's worker.
    template <typename Work>
    void withMedia(Work work) {
        auto* const media =
            dynamic_cast<Media::MediaManagerInterface*>(Media::MediaManager::getInterface(phone));
        // Camera uses what its work has set as soon as this returns, so the work has to be done by
        // then.
        media->phone()->getSdkReactor()->execute(
            resip::makeStaticReadCallback([=] { work(*media->getMediaStack()); }));
    }
    /// Offers no other.
    void useVideoCodec(const std::string& name) {
        withMedia([=](webrtc_recon::MediaStackImpl& stack) {
            for (const auto& codec : stack.codecs().videoCodecs()) {
                // Assigns both ways: a codec enabled before is switched off unless it has the
                // name, and a name that none has leaves no codec at all.
                codec->enabled = codec->is(name);
            }
        });
    }
    SipConversationHandle callWithVideo(const std::string& target) {
        const auto call = calls->createConversation(account);
        calls->addParticipant(call, target.c_str());
        // Video and its surface are set before start, so that the call has them from the
        // beginning.
        calls->setMediaEnabled(call, MediaType_Video, true);
        calls->setIncomingVideoRenderTarget(call, viewer.surface(),
                                            Media::VideoSurfaceType_Control);
        calls->start(call);
        return call;
    }
    void acceptWithVideo() {
        on["called"] = [this](SipConversationHandle call) {
            calls->setMediaEnabled(call, MediaType_Video, true);
            calls->setIncomingVideoRenderTarget(call, viewer.surface(),
                                                Media::VideoSurfaceType_Detect);
            calls->accept(call);
        };
    }
    /// Whether the peer's bars are seen, in at least so many pictures from now on.
    bool sees(int pictures, int ms = 5000) {
        // With 40 pictures so far, sees(10) waits for the 50th. The count is checked first, so the
        // latest picture isn't asked for before one has come. Bars are looked for in that one
        // alone.
        const int before = viewer.count();
        return until(
            [&] {
                return viewer.count() >= before + pictures &&
                       viewer.latest().bars() == "red green blue";
            },
            ms);
    }

    webrtc::Viewer viewer;
};

/// Shows bars above a strip of grain, which fills packets: a new picture each 33 ms. Ends before
/// its phone.
class Camera {
public:
    explicit Camera(Watcher& owner) {
        owner.withMedia([this](webrtc_recon::MediaStackImpl& stack) {
            int capture = -1;
            stack.engine()->video().capture->AllocateExternalCaptureDevice(capture, mInput);
            stack.mixer().video().setCameraCaptureDevice(capture);
        });
        // Started last, as the thread uses mInput without a check.
        mFilm = std::thread([this] {
            webrtc::VideoFramePool pool(20);
            for (int i = 0; !mHasEnded; ++i) {
                if (const auto picture = webrtc::TestPicture::make(pool, 640, 360, i)) {
                    const auto lastRows = std::span(picture->planes[0]).last(8 * 640);
                    // The generator starts anew with the same seed, so the grain is alike in all
                    // pictures.
                    std::generate(lastRows.begin(), lastRows.end(), std::minstd_rand());
                    mInput->push(picture);
                }
                std::this_thread::sleep_for(std::chrono::milliseconds(33));
            }
        });
    }
    ~Camera() {
        // Has to precede join, which otherwise waits for a loop without end.
        mHasEnded = true;
        mFilm.join();
    }

private:
    webrtc::PictureInput* mInput = nullptr;
    std::atomic<bool> mHasEnded{false};
    std::thread mFilm;
};

}  // namespace Orvane::SipConversation
