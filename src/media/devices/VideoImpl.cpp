/*
 * Runs a phone's video sources on top of the engine: it opens one main capture and one separate
 * share, hands their ids to the mixer, and shows the main one on the local surface. Choices made
 * while there is no engine are kept as wishes and carried out when the media start; a stop of the
 * media turns what was running into wishes again. Codec limits and camera format depend on each
 * other: the largest codec size sets the format, until the application fixes the format, which
 * then limits the codecs. Reports from other threads pass through the Observer, which posts them
 * to the worker, where the state is changed.
 */
#include "VideoImpl.h"

#include <orvane/AnalyticsManagerInternal.h>

#include <algorithm>
#include <future>

#include "AudioImpl.h"
#include "CustomVideoSource.h"
#include "MediaManagerInterface.h"
#include "ScreenShare.h"
#include "VideoSurface.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/codecs/OpenH264CodecImpl.h"
#include "media/codecs/RtxCodecImpl.h"
#include "media/engine/video/ViEBase.h"
#include "media/engine/video/ViERender.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MixerImpl.h"
#include "platform/Display.h"

namespace Orvane {
namespace Media {
namespace {

/// States of VideoCaptureStateChangedEvent.
constexpr int kStarted = 0, kStopped = 1, kNoPicture = 2, kPicturesAgain = 3, kNoCamera = 4;
// How long the engine's alarm must last before the application is told of it.
constexpr int kNoPictureMs = 3000;

// Gives 0 x 0 for a value that is not listed. Callers test the width for that: apply() then leaves
// the codec alone, and setPreviewResolution() falls back to 352 x 288.
webrtc::PictureSize sizeOf(VideoCaptureResolution resolution, webrtc::PictureSize largest) {
    switch (resolution) {
        case VideoCaptureResolution_176x144:
            return {176, 144};
        case VideoCaptureResolution_352x288:
            return {352, 288};
        case VideoCaptureResolution_640x480:
            return {640, 480};
        case VideoCaptureResolution_848x480:
            return {848, 480};
        case VideoCaptureResolution_1280x720:
            return {1280, 720};
        case VideoCaptureResolution_1920x1080:
            return {1920, 1080};
        case VideoCaptureResolution_Largest:
            return largest;
        default:
            return {};
    }
}

/// What a peer is told that we take, when this is what we want to send; our camera may have less.
int levelFor(webrtc::PictureSize size) {
    // The height is tested first, then the width: 1280 x 720 gives 31, 848 x 480 gives 30, 720 x
    // 480 gives 22 and 352 x 288 gives 12.
    if (size.height >= 1080) return 51;
    if (size.height >= 720) return 31;
    if (size.width >= 848) return 30;
    if (size.width >= 640) return 22;
    return size.width >= 352 ? 12 : 11;
}

/// Applications have stored it, of "vp8" and "H264".
unsigned codecId(const webrtc_recon::ZmsiVideoCodec& codec) {
    return audioId(codec.is("VP8") ? "vp8" : codec.name());
}

/// RTX is switched on and off by itself.
bool isListed(const webrtc_recon::ZmsiVideoCodec& codec) {
    return !codec.is(webrtc_recon::RtxCodecImpl::kName);
}

/// What the camera is to give, as the log shows it.
std::string describe(const webrtc::CaptureCapability& format) {
    return std::to_string(format.width) + "x" + std::to_string(format.height) + " @ " +
           std::to_string(format.maxFPS) + "fps";
}

}  // namespace

// Carries calls from the engine's and the share's threads to the worker. It is shared, not owned
// by VideoImpl alone, because work already posted may run after the VideoImpl has gone; forget()
// makes such work do nothing.
class VideoImpl::Observer final : public webrtc::ViECaptureObserver {
public:
    Observer(resip::Reactor& worker, VideoImpl& owner) : mWorker(worker), mOwner(&owner) {}

    /// On the worker: what is under way does not arrive any more.
    void forget() { mOwner = nullptr; }

    // Takes the shared pointer so that the posted work keeps the Observer alive. The owner is
    // tested when the work runs, not when it is posted, so mOwner is read and cleared on the
    // worker alone and needs no lock.
    template <typename Work>
    static void tell(const std::shared_ptr<Observer>& self, Work work) {
        self->mWorker.post(resip::makeStaticReadCallback([self, work] {
            if (self->mOwner) work(*self->mOwner);
        }));
    }
    // Weak, since a shared pointer to itself would keep the Observer alive for ever. The
    // constructor of VideoImpl sets it, as it can't be had before make_shared has returned.
    std::weak_ptr<Observer> self;

private:
    void CapturedFrameRate(int, unsigned char fps) override {
        LOG_AT(Debug, LogSubsystem::MEDIA, "Camera capture FPS: " << int{fps});
    }
    void NoPictureAlarm(int, bool raised) override {
        if (const auto me = self.lock()) {
            tell(me, [raised](VideoImpl& owner) { owner.onNoPicture(raised); });
        }
    }

    resip::Reactor& mWorker;
    VideoImpl* mOwner;  // of the worker
};

// A profile other than Desktop is applied at once, because it lowers the codecs' limits. With
// Desktop, which is the default of mProfile, the codecs keep the limits they came with until
// something is chosen.
VideoImpl::VideoImpl(MediaManagerInterface& media, VideoEvents& events)
    : mMedia(media),
      mEvents(events),
      mObserver(std::make_shared<Observer>(*media.phone()->getSdkReactor(), *this)),
      mNoPictureTimer(media.phone()->getSdkReactor()) {
    mObserver->self = mObserver;
    mMedia.addUser(this);
    const auto profile = media.performanceProfile();
    if (profile != DevicePerformanceProfile_Desktop) setProfile(profile);
}

// Captures are closed first, while the stack can still be reached, and only then is the Observer
// cut off, so that reports still queued on the worker find no owner.
VideoImpl::~VideoImpl() {
    onMediaStackStopping();
    mObserver->forget();
    mMedia.removeUser(this);
}

webrtc_recon::MediaStackImpl& VideoImpl::stack() const {
    return *mMedia.getMediaStack();
}
webrtc_recon::VideoInterfaces* VideoImpl::engine() const {
    return stack().engine() ? &stack().engine()->video() : nullptr;
}
webrtc_recon::VideoMixer& VideoImpl::mixer() const {
    return stack().mixer().video();
}

// The camera is chosen before the capture starts, so that the right one is opened at once. Each
// wish is cleared before it is acted on, because the start functions set it again if there is
// still no engine.
void VideoImpl::onMediaStackStarted() {
    if (mWantedCamera != 0) setCaptureDevice(mWantedCamera);
    if (std::exchange(mWantsCapture, false)) startCapture();
    if (std::exchange(mWantsShare, false)) startShare();
}

void VideoImpl::onMediaStackStopping() {
    // Read before anything is stopped: stopShare() and stopCapture() reset both the ids and the
    // wishes. The wishes are therefore written last, and the next start of the media brings back
    // what ran.
    const bool wasSharing = mShare.isRunning(), wasRunning = mCapture.isRunning();
    stopShare();
    stopCapture();
    mWantsShare = wasSharing;
    mWantsCapture = wasRunning;
}

// ---- The camera

VideoDeviceListUpdatedEvent VideoImpl::deviceList() {
    VideoDeviceListUpdatedEvent event;
    if (!engine()) return event;
    const int count = engine()->capture->NumberOfCaptureDevices();
    LOG_AT(Debug, LogSubsystem::MEDIA, "VideoImpl::queryDeviceList numCaptureDevs=" << count);
    for (int i = 0; i < count; ++i) {
        std::string name, id;
        if (engine()->capture->GetCaptureDevice(i, name, id) != 0) {
            LOG_AT(Err, LogSubsystem::MEDIA, "VideoImpl::queryDeviceList error");
            // One unreadable entry doesn't end the list. The index of the others stays that of the
            // engine, so it may have gaps.
            continue;
        }
        VideoDeviceInfo info;
        info.friendlyName = name;
        // The id is made from the engine's id of the camera, or from its name if that is empty.
        // setCaptureDevice() must use the same rule, or it would not find the ids listed here.
        info.id = audioId(id.empty() ? name : id);
        info.index = static_cast<unsigned>(i);
        event.deviceInfo.push_back(info);
    }
    return event;
}

// Ids are looked up among the cameras present now, so without an engine the id is only remembered,
// and onMediaStackStarted() calls this again. An id that matches no camera changes neither the
// kind nor the camera chosen before.
void VideoImpl::setCaptureDevice(unsigned int id) {
    // A later choice replaces one that still waits for the media.
    mWantedCamera = 0;
    if (id == Video::kScreenShareDevice ||
        id == Video::kCustomSourceDevice) {  // from the next start
        mKind = id == Video::kScreenShareDevice ? Kind::ScreenShare : Kind::Custom;
        return;
    }
    if (!engine()) {
        mWantedCamera = id;
        return;
    }
    const int count = engine()->capture->NumberOfCaptureDevices();
    for (int i = 0; i < count; ++i) {
        std::string name, camera;
        if (engine()->capture->GetCaptureDevice(i, name, camera) != 0) continue;
        if (audioId(camera.empty() ? name : camera) != id) continue;
        auto* const analytics = dynamic_cast<Analytics::AnalyticsManagerInt*>(
            mMedia.phone()->getInterfaceByName("AnalyticsManager"));
        if (analytics) analytics->videoCaptureDeviceFired({name, id, 0, static_cast<unsigned>(i)});
        // Compared before the members are overwritten. Choosing the camera already in use must not
        // interrupt it, but it does count as a choice from now on, so openCamera() won't replace
        // it by another.
        const bool isSame = mKind == Kind::Camera && mCameraId == camera;
        mKind = Kind::Camera;
        mCameraId = camera;
        mIsCameraChosen = true;
        if (isSame) return;
        LOG_AT(Debug, LogSubsystem::MEDIA,
               "VideoImpl::setCaptureDevice deviceId " << id << " maps to guid " << camera
                                                       << " friendlyName " << name);
        if (!mCapture.isRunning()) return;
        // The application sees this change as kStopped followed by kStarted, or by kNoCamera if
        // the new one fails.
        stopCapture();
        return startCapture();
    }
    LOG_AT(Warning, LogSubsystem::MEDIA, "there is no camera " << id);
}

// Both values are kept even when nothing runs; startCapture() passes them in again to put them on
// each newly opened device.
void VideoImpl::setTurns(int camera, int image) {
    mCameraTurns = camera;
    mImageTurns = image;
    if (!mCapture.isRunning()) return;
    engine()->capture->SetRotateCapturedFrames(mCapture.id, mCameraTurns);
    engine()->capture->SetImageOrientation(mCapture.id, mImageTurns);
}

// Gives a Capture that is not running if no camera can be opened or started. Nothing stays
// allocated in that case.
VideoImpl::Capture VideoImpl::openCamera() {
    webrtc::ViECapture& capture = *engine()->capture;
    Capture opened{Kind::Camera};
    // Reads mCameraId at each call, so the second attempt below takes the camera that was put
    // there in between.
    const auto allocate = [&] { return capture.AllocateCaptureDevice(mCameraId, opened.id) == 0; };
    if (!allocate()) {
        // The one that served last may have gone with its dock: another does, if nobody chose it.
        std::string name;
        // A camera that the application chose is not silently replaced by another; the start fails
        // instead.
        if (mIsCameraChosen || capture.NumberOfCaptureDevices() <= 0) return {};
        capture.GetCaptureDevice(0, name, mCameraId);
        LOG_AT(Debug, LogSubsystem::MEDIA,
               "VideoImpl::startLocalVideoCapture no capture device selected; defaulting to "
                   << name << " guid " << mCameraId);
        if (!allocate()) return {};
    }
    capture.RegisterObserver(opened.id, *mObserver);
    LOG_AT(Debug, LogSubsystem::MEDIA,
           "VideoImpl::startLocalVideoCapture: setup capture for " << describe(mFormat));
    if (capture.StartCapture(opened.id, mFormat) == 0) return opened;
    // Undoes the registration and the allocation, which have both succeeded by now.
    close(opened);
    return {};
}

// The engine allocates a device without a camera and hands back the input for its pictures. The
// source writes into that input, so it must not outlive the device; close() sees to the order.
VideoImpl::Capture VideoImpl::openCustom() {
    Capture opened{Kind::Custom};
    webrtc::PictureInput* input = nullptr;
    if (engine()->capture->AllocateExternalCaptureDevice(opened.id, input) != 0) return {};
    opened.source = std::make_unique<CustomVideoSource>(*input);
    return opened;
}

VideoImpl::Capture VideoImpl::openShare() {
    Capture opened{Kind::ScreenShare};
    webrtc::PictureInput* input = nullptr;
    if (engine()->capture->AllocateExternalCaptureDevice(opened.id, input) != 0) return {};
    // Called on the share's own thread, so it holds the Observer and the id by value and doesn't
    // touch the VideoImpl. The id lets onShareLost() tell which capture it was, since a share can
    // also run as the main capture.
    const auto onError = [observer = mObserver, id = opened.id] {
        Observer::tell(observer, [id](VideoImpl& owner) { owner.onShareLost(id); });
    };
    opened.source = std::make_unique<ScreenShare>(mShareSource, mShareFramerate, *input, onError);
    return opened;
}

// Does nothing for a capture that isn't running, and leaves the given one empty, so a second call
// is harmless. Callers must have detached the mixer and the surface before, as the id is gone
// afterwards.
void VideoImpl::close(Capture& capture) {
    Capture closed = std::exchange(capture, {});
    if (!closed.isRunning()) return;
    engine()->capture->DeregisterObserver(closed.id);
    // Before the device is released, because the source holds a reference to its input.
    closed.source.reset();
    engine()->capture->StopCapture(closed.id);
    engine()->capture->ReleaseCaptureDevice(closed.id);
    LOG_AT(Debug, LogSubsystem::MEDIA,
           "VideoImpl::stopLocalVideoCapture: stopped capturing (captureId " << closed.id << ")");
}

// Opens whatever kind was chosen last. Without an engine it only leaves a wish, and a capture that
// already runs is kept as it is, even if another kind has been chosen since.
void VideoImpl::startCapture() {
    if (!engine()) {
        mWantsCapture = true;
        return;
    }
    if (mCapture.isRunning()) {
        LOG_AT(Debug, LogSubsystem::MEDIA,
               "VideoImpl::startLocalVideoCapture: already capturing; captureId=" << mCapture.id);
        return;
    }
    mCapture = mKind == Kind::Custom        ? openCustom()
               : mKind == Kind::ScreenShare ? openShare()
                                            : openCamera();
    if (!mCapture.isRunning()) {
        LOG_AT(Err, LogSubsystem::MEDIA,
               "Failed to allocate capture device " << mCameraId
                                                    << " err: " << engine()->base->LastError());
        // Sent for every kind that fails to open, not only for cameras.
        return mEvents.fireVideoCaptureStateChanged(kNoCamera);
    }
    LOG_AT(Debug, LogSubsystem::MEDIA,
           "VideoImpl::startLocalVideoCapture: allocated capture device " << mCapture.id);
    // The new device knows nothing of the turns chosen earlier. This works only after mCapture has
    // been set, as setTurns() needs its id.
    setTurns(mCameraTurns, mImageTurns);
    mixer().setCameraCaptureDevice(mCapture.id);
    showLocal();
    mEvents.fireVideoCaptureStateChanged(kStarted);
}

// Takes down in the reverse order of startCapture(): the surface and the mixer let go of the id
// while it is still valid, then the device is closed. Also drops a wish to start, so a stop before
// the media start is respected.
void VideoImpl::stopCapture() {
    mWantsCapture = false;
    if (!mCapture.isRunning()) return;
    // Otherwise the timer could still report missing pictures from a capture that has ended.
    mNoPictureTimer.cancel();
    mIsPictureMissing = false;
    hideLocal();
    mixer().setCameraCaptureDevice(-1);
    close(mCapture);
    mEvents.fireVideoCaptureStateChanged(kStopped);
}

// Short gaps are kept from the application. If pictures return after 2 seconds, the timer is
// cancelled and nothing is sent; if they return after 5, kNoPicture goes out at 3 seconds and
// kPicturesAgain at 5. Reports that arrive after close() are dropped here, because the kind is
// None by then.
void VideoImpl::onNoPicture(bool raised) {
    if (mCapture.kind != Kind::Camera) return;
    if (raised) {
        mNoPictureTimer.expires_from_now(kNoPictureMs);
        mNoPictureTimer.async_wait(this, 0, nullptr);
        return;
    }
    mNoPictureTimer.cancel();
    if (std::exchange(mIsPictureMissing, false)) {
        LOG_AT(Info, LogSubsystem::MEDIA, "Camera capture no picture alarm cleared");
        mEvents.fireVideoCaptureStateChanged(kPicturesAgain);
    }
}

// Runs only if the alarm has lasted the whole time. The flag makes sure that kPicturesAgain is
// sent only after a kNoPicture.
void VideoImpl::onTimer(unsigned short, void*) {
    mIsPictureMissing = true;
    LOG_AT(Warning, LogSubsystem::MEDIA,
           "Camera capture no picture alarm active since " << kNoPictureMs / 1000 << " sec ago");
    mEvents.fireVideoCaptureStateChanged(kNoPicture);
}

// ---- Surfaces

void VideoImpl::setLocalTarget(void* surface, VideoSurfaceType type) {
    // The old renderer must go before the surface is replaced. With a null surface this is all
    // that happens, since showLocal() then returns at once.
    hideLocal();
    LOG_AT(Debug, LogSubsystem::MEDIA,
           "VideoImpl::startLocalVideoRender: set local render surface " << surface);
    mLocalSurface = surface;
    mLocalSurfaceType = type;
    showLocal();
}

// Needs both a surface and a running capture, which may come in either order: setLocalTarget() and
// startCapture() both call it, and the later one has the effect. After a failure mIsLocalShown
// stays false, so the next call tries again.
void VideoImpl::showLocal() {
    if (!mLocalSurface || !mCapture.isRunning() || mIsLocalShown) return;
    constexpr unsigned kOverPeers = 1;
    webrtc::ViERender& render = *engine()->render;
    mIsLocalShown = render.AddRenderer(mCapture.id, mLocalSurface,
                                       toSurfaceType(mLocalSurface, mLocalSurfaceType), kOverPeers,
                                       0, 0, 1, 1) == 0;
    if (!mIsLocalShown) {
        LOG_AT(Err, LogSubsystem::MEDIA,
               "VideoImpl::attachLocalVideoCaptureRender: failed to add renderer; last error: "
                   << engine()->base->LastError());
        return;
    }
    render.StartRender(mCapture.id);
    LOG_AT(Debug, LogSubsystem::MEDIA,
           "VideoImpl::attachLocalVideoCaptureRender: started render (captureId " << mCapture.id
                                                                                  << ")");
}

// Must run while mCapture still has the id under which the renderer was added.
void VideoImpl::hideLocal() {
    if (!std::exchange(mIsLocalShown, false)) return;
    engine()->render->RemoveRenderer(mCapture.id);
    LOG_AT(Debug, LogSubsystem::MEDIA,
           "VideoImpl::stopLocalVideoRender: stopped rendering (captureId " << mCapture.id << ")");
}

void VideoImpl::setIncomingTarget(int stream, void* surface, VideoSurfaceType type) {
    LOG_AT(Info, LogSubsystem::MEDIA,
           "setIncomingVideoRenderTarget2(" << stream << ", " << surface << ")");
    // The same surface can't show our own picture and a peer's, so ours gives way.
    if (surface && surface == mLocalSurface) hideLocal();
    // Stream numbers below kDefaultTarget are raised to it, so they all mean the same target.
    mixer().addVideoRenderer(std::max(stream, webrtc_recon::VideoMixer::kDefaultTarget), surface,
                             toSurfaceType(surface, type));
}

// ---- Codecs

VideoCodecListUpdatedEvent VideoImpl::codecList() const {
    VideoCodecListUpdatedEvent event;
    for (const auto& codec : stack().codecs().videoCodecs()) {
        if (!isListed(*codec)) continue;
        VideoCodecInfo info;
        info.codecName = codec->facts.displayName;
        info.id = codecId(*codec);
        info.enabled = codec->enabled;
        info.minBandwidth = static_cast<std::uint32_t>(codec->facts.minBitrate);
        info.maxBandwidth = static_cast<std::uint32_t>(codec->facts.maxBitrate);
        info.priority = codec->priority;
        // A codec may have several forms; the payload type listed is that of the first, so there
        // must be at least one.
        info.payloadType = static_cast<std::uint32_t>(codec->forms().front().codec.plType);
        event.codecInfo.push_back(info);
    }
    return event;
}

// The one way by which settings reach the codecs. It passes over RTX, even if its id is given, and
// an id that fits no codec changes nothing.
void VideoImpl::changeCodecs(std::optional<unsigned> id,
                             const std::function<void(webrtc_recon::ZmsiVideoCodec&)>& change) {
    for (const auto& codec : stack().codecs().videoCodecs()) {
        if (isListed(*codec) && (!id || codecId(*codec) == *id)) change(*codec);
    }
}

// Turns a wish into the limits of one codec. On Desktop with 1080p, Largest gives H264 level 51
// and 1920 x 1080. With another profile, Largest gives H264 level 11 and 720 x 480, while VP8
// still gets 1920 x 1080.
void VideoImpl::apply(webrtc_recon::ZmsiVideoCodec& codec,
                      VideoCaptureResolution resolution) const {
    webrtc::PictureSize largest =
        mHas1080p ? webrtc::PictureSize{1920, 1080} : webrtc::PictureSize{1280, 720};
    if (!codec.is("VP8") && mProfile != DevicePerformanceProfile_Desktop) largest = {720, 480};
    webrtc::PictureSize size = sizeOf(resolution, largest);
    if (size.width == 0) return;
    if (auto* const h264 = dynamic_cast<webrtc_recon::OpenH264CodecImpl*>(&codec)) {
        constexpr int kMobile = 11;
        const bool isTooMuch = mProfile != DevicePerformanceProfile_Desktop &&
                               (size.height > 480 || resolution == VideoCaptureResolution_Largest);
        // Set from the size before the format cuts it down below, so the level follows the wish
        // and not what the camera gives.
        h264->setLevel(isTooMuch ? kMobile : levelFor(size));
    }
    // Only a format fixed by the application limits the codecs; one worked out by updateFormat()
    // comes from the codecs themselves and would hold them down. Each side is cut separately: 1280
    // x 720 with a format of 640 x 480 becomes 640 x 480.
    if (mIsFormatFixed && mFormat.width > 0) {
        size.width = std::min(size.width, mFormat.width);
        size.height = std::min(size.height, mFormat.height);
    }
    LOG_AT(Info, LogSubsystem::MEDIA,
           "VideoImpl::setPreferredResolution(..) - set to " << size.width << " x " << size.height);
    codec.maxWidth = size.width;
    codec.maxHeight = size.height;
}

void VideoImpl::setPreferredResolution(unsigned int codecId, VideoCaptureResolution resolution) {
    LOG_AT(Info, LogSubsystem::MEDIA,
           "VideoImpl::setPreferredResolution(resolution=" << resolution << ")");
    const auto wanted = codecId == 0 ? std::nullopt : std::optional(codecId);
    changeCodecs(wanted, [&](webrtc_recon::ZmsiVideoCodec& codec) {
        // Kept per codec so that setProfile() can work out the limits anew from the same wish.
        mResolutions[&codec] = resolution;
        apply(codec, resolution);
    });
    updateFormat();
}

void VideoImpl::setProfile(DevicePerformanceProfile profile) {
    mProfile = profile;
    changeCodecs({}, [&](webrtc_recon::ZmsiVideoCodec& codec) {
        // Inserts Largest only for a codec without a wish; an earlier choice is found and stays as
        // it is.
        apply(codec,
              mResolutions.try_emplace(&codec, VideoCaptureResolution_Largest).first->second);
    });
    updateFormat();
}

// Takes the greatest width and the greatest height separately, so they may come from different
// codecs. One limited to 1280 x 720 and one to 720 x 480 give 1280 x 720, at 30 frames per second.
webrtc::CaptureCapability VideoImpl::largest() const {
    webrtc::CaptureCapability largest{0, 0, 30};
    for (const auto& codec : stack().codecs().videoCodecs()) {
        if (!isListed(*codec)) continue;
        largest.width = std::max(largest.width, codec->maxWidth);
        largest.height = std::max(largest.height, codec->maxHeight);
    }
    return largest;
}

/// The camera gives what codecs can use, unless the application has said it.
void VideoImpl::updateFormat() {
    if (mIsFormatFixed) return;
    const webrtc::CaptureCapability format = largest();
    // An unchanged size must not interrupt the picture.
    if (format.width == mFormat.width && format.height == mFormat.height) return;
    mFormat = format;
    // A capture that has been closed has the kind None, so this also means that a camera is
    // running and that there is an engine.
    if (mCapture.kind != Kind::Camera) return;
    LOG_AT(Debug, LogSubsystem::MEDIA,
           "VideoImpl::setPreferredResolution: restart capture: " << describe(mFormat));
    // The device is stopped and started but not released. Its id stays the same, so the mixer and
    // the local renderer keep working and the application gets no events.
    engine()->capture->StopCapture(mCapture.id);
    engine()->capture->StartCapture(mCapture.id, mFormat);
}

void VideoImpl::setPreviewResolution(VideoCaptureResolution resolution) {
    const webrtc::PictureSize most =
        mHas1080p ? webrtc::PictureSize{1920, 1080} : webrtc::PictureSize{1280, 720};
    const auto size = sizeOf(resolution, most);
    mFormat = size.width > 0 ? webrtc::CaptureCapability{size.width, size.height, 30}
                             : webrtc::CaptureCapability{352, 288, 30};
    // From here on updateFormat() does nothing, and apply() cuts codec sizes to this format.
    // Codecs set earlier keep their limits until they are applied again.
    mIsFormatFixed = true;
    if (mCapture.kind != Kind::Camera) return;
    LOG_AT(Debug, LogSubsystem::MEDIA,
           "VideoImpl::setLocalVideoPreviewResolution: setup capture: " << describe(mFormat));
    engine()->capture->StopCapture(mCapture.id);
    engine()->capture->StartCapture(mCapture.id, mFormat);
}

// The order matters. The capture is stopped first, so that the new format doesn't restart it on
// the way. The format comes before the codecs because apply() cuts them to it: going from 720p to
// 1080p, the other order would hold them at 1280 x 720. Sizes chosen earlier for single codecs are
// replaced by Largest.
void VideoImpl::set1080pEnabled(bool enabled) {
    const bool wasRunning = mCapture.isRunning();
    stopCapture();
    mHas1080p = enabled;
    setPreviewResolution(VideoCaptureResolution_Largest);
    setPreferredResolution(0, VideoCaptureResolution_Largest);
    if (wasRunning) startCapture();
}

// ---- Shared screens

ScreenshareDeviceListEvent VideoImpl::screenList(bool screens, bool windows) const {
    return askDisplay([=](Display& display) {
        ScreenshareDeviceListEvent event;
        const auto add = [&](const std::vector<Display::Source>& sources, bool isWindow) {
            for (const auto& source : sources) {
                event.devices.push_back({static_cast<unsigned>(source.id), source.title, isWindow});
            }
        };
        // Both at once, if there is a thread left: over a slow line each wait counts.
        constexpr auto kIfPossible = std::launch::async | std::launch::deferred;
        // The references stay valid, because get() below waits for the result before this lambda
        // returns. If the work was deferred, it runs inside get(). Screens come before windows in
        // the list either way.
        auto found = std::async(kIfPossible, [&] {
            return windows ? display.windows() : std::vector<Display::Source>();
        });
        if (screens) add(display.screens(), false);
        add(found.get(), true);
        return event;
    });
}

void VideoImpl::setShareFramerate(unsigned framesPerSecond) {
    if (framesPerSecond == 0) return;
    mShareFramerate = framesPerSecond;
    // Both, because the main capture can be a shared screen too. A camera has no source and is
    // passed over.
    for (Capture* const capture : {&mCapture, &mShare}) {
        if (capture->source) capture->source->setMaxFramerate(framesPerSecond);
    }
}

// Always begins anew, so a source chosen since the last start takes effect. A failure is told by
// fireScreenShareError(), not as a capture state.
void VideoImpl::startShare() {
    stopShare();
    if (!engine()) {
        mWantsShare = true;
        return;
    }
    mShare = openShare();
    if (!mShare.isRunning()) return mEvents.fireScreenShareError();
    mixer().setScreenShareCaptureDevice(mShare.id);
}

// The mixer lets go of the device before it is closed. Unlike stopCapture(), this sends no event.
void VideoImpl::stopShare() {
    mWantsShare = false;
    if (!mShare.isRunning()) return;
    mixer().setScreenShareCaptureDevice(-1);
    close(mShare);
    LOG_AT(Debug, LogSubsystem::MEDIA, "VideoImpl::stopScreenshare: released capture device");
}

/// Nothing else is shared in its place.
void VideoImpl::onShareLost(int capture) {
    // The report was posted from another thread, so the capture may have been stopped meanwhile;
    // an id that fits neither is ignored. If the main capture was the share, the application gets
    // kStopped before the error.
    if (mShare.id == capture) {
        stopShare();
    } else if (mCapture.id == capture) {
        stopCapture();
    } else {
        return;
    }
    mEvents.fireScreenShareError();
}

}  // namespace Media
}  // namespace Orvane
