/*
 * Turns calls of the application into work on the SDK reactor and brings the results back to its
 * handlers. Most methods pack their arguments by value into a lambda and give it to post(), which
 * refuses it while the API is off, or to execute(), which takes it regardless and normally waits.
 * On the reactor the lambda acts on mImpl or on the config, mixer, codecs and engine of the media
 * stack. Answers and errors go back through fire() or postCallback(). The 0 of a posted call means
 * that the work is queued, not that it has succeeded.
 */
#include "VideoInterface.h"

#include <orvane/Result.h>

#include "media/codecs/CodecFactoryImpl.h"
#include "media/codecs/OpenH264CodecImpl.h"
#include "media/codecs/RtxCodecImpl.h"
#include "media/engine/video/ViEConference.h"
#include "media/engine/video/ViERTP_RTCP.h"
#include "media/engine/video/render/ControlCall.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MixerImpl.h"

namespace Orvane {
namespace Media {
namespace {

// DSCP is a six-bit field, so 0 to 63 fit.
constexpr unsigned kHighestDscp = 63;
// An RTP payload type has seven bits, so 0 to 127 fit.
constexpr unsigned kHighestPayloadType = 127;
// The one PacketLossConfig mode that turns the RTX codec on; any other turns it off.
constexpr int kRtxMode = 2;

/// Of the process; 0: each phone has its own.
std::atomic<unsigned> sShareFramerate{0};

// Both public faces ask for the same module type under the same name, so Video and VideoExt of one
// phone share one object and its state. The cast gives null for a null manager and for one that is
// not a MediaManagerInterface.
template <typename Face>
Face* videoInterface(MediaManager* manager) {
    auto* const media = dynamic_cast<MediaManagerInterface*>(manager);
    if (!media) return nullptr;
    return PhoneInterface::getOrCreateModule<VideoInterface>(media->phone(), "VideoInterface",
                                                             media);
}

webrtc_recon::OpenH264CodecImpl* findH264(const webrtc_recon::MediaStackImpl& stack) {
    return dynamic_cast<webrtc_recon::OpenH264CodecImpl*>(
        stack.codecs().getVideoCodecByName("H264").get());
}

}  // namespace

Video* Video::getInterface(MediaManager* manager) {
    return videoInterface<Video>(manager);
}
VideoExt* VideoExt::getInterface(MediaManager* manager) {
    return videoInterface<VideoExt>(manager);
}

// Members are built in the order of their declaration, so the handlers exist before mImpl receives
// *this as the place to report its events.
VideoInterface::VideoInterface(PhoneInterface* phone, MediaManagerInterface* media)
    : mMedia(media),
      mHandlers(phone->getSdkReactor(), media->callbackFifo(), false, LogSubsystem::MEDIA),
      mImpl(*media, *this) {}

// Writes the arguments behind the name of the call: setCodecPriority with codec 3 and priority 1
// ends in "setCodecPriority 3,1".
template <typename... Args>
void VideoInterface::log(const char* call, const Args&... args) const {
    // Leaves before a line is built, so that no argument is formatted while debug logging is off.
    if (!resip::Log::isOn(resip::Log::Debug, LogSubsystem::MEDIA)) return;
    resip::LogLine line(resip::Log::Debug, LogSubsystem::MEDIA, __FILE__, __LINE__);
    line.stream() << "Orvane::Media::VideoInterface::" << call;
    // The exchange hands out the space once and commas from then on. Without arguments the fold is
    // empty and the variable goes unused, hence the attribute.
    [[maybe_unused]] const char* gap = " ";
    ((line.stream() << std::exchange(gap, ",") << args), ...);
}

// The arguments are there for the log alone; the work must carry its own copies, because it runs
// after the caller has returned. Logging comes before the check, so a call refused here still
// shows up in the log.
template <typename Work, typename... Args>
int VideoInterface::post(const char* call, Work work, const Args&... args) {
    log(call, args...);
    if (!mIsEnabled) return kFailed;
    mMedia->phone()->getSdkReactor()->post(resip::makeStaticReadCallback(std::move(work)));
    return 0;
}

// Does not look at mIsEnabled, so that an application can still stop and detach things after it
// has switched the API off.
template <typename Work, typename... Args>
int VideoInterface::execute(const char* call, Work work, const Args&... args) {
    log(call, args...);
    resip::Reactor& worker = *mMedia->phone()->getSdkReactor();
    auto* const callback = resip::makeStaticReadCallback(std::move(work));
    // While a ControlCall is under way the work is only queued, so a return then does not mean
    // that it has run. Work given to this method must therefore not refer to locals of its caller.
    webrtc::ControlCall::isUnderWay() ? worker.post(callback) : worker.execute(callback);
    return 0;
}

// Neither posted nor held back by mIsEnabled: the profile reaches mImpl on the calling thread
// before this returns.
void VideoInterface::updatePerformanceProfile(DevicePerformanceProfile profile) {
    log("updatePerformanceProfile", profile);
    mImpl.setProfile(profile);
}

// ---- Events

int VideoInterface::setHandler(VideoHandler* handler) {
    // A null handler passes even while the API is off, so that the application can still take its
    // handler away.
    if (handler && !mIsEnabled) return kFailed;
    return mHandler.set(handler);
}

// The name must begin with "on": the log line skips these two letters, so
// "onVideoCaptureStateChanged" is logged as "fireVideoCaptureStateChanged". The handlers get the
// full name.
template <typename Member, typename Event>
void VideoInterface::fire(const char* name, Member member, const Event& event) {
    const char* const what = name + std::strlen("on");
    LOG_AT(Debug, LogSubsystem::MEDIA, "fire" << what << ' ' << event);
    mHandlers.fireEvent({}, name, member, event);
}

void VideoInterface::fireVideoCaptureStateChanged(int state) {
    fire("onVideoCaptureStateChanged", &VideoHandler::onVideoCaptureStateChanged,
         VideoCaptureStateChangedEvent{state});
}

void VideoInterface::fireScreenShareError() {
    LOG_AT(Debug, LogSubsystem::MEDIA, "fireScreenShareError");
    if (!isCallableHandler(mShareHandler)) return;
    // The call is tagged with this module and the handler, the same pair that retire() names when
    // it drops what still waits.
    postCallback(
        new TypedHandlerCall(this, mShareHandler, &ScreenShareHandler::onScreenShareError));
}

// ---- The camera

int VideoInterface::queryDeviceList() {
    // The list is put together on the reactor and arrives as an event; the return value tells
    // nothing about the devices.
    return post("queryDeviceList", [this] {
        fire("onVideoDeviceListUpdated", &VideoHandler::onVideoDeviceListUpdated,
             mImpl.deviceList());
    });
}
int VideoInterface::setCaptureDevice(unsigned int deviceId) {
    return post(
        "setCaptureDevice", [=, this] { mImpl.setCaptureDevice(deviceId); }, deviceId);
}
int VideoInterface::setCaptureDeviceOrientation(VideoOrientation orientation) {
    // setTurns takes both turns at once, so the other one is read back and passed unchanged.
    // Reading it inside the work, not before, means that an image orientation queued earlier is
    // already in effect.
    return post(
        "setCaptureDeviceOrientation",
        [=, this] { mImpl.setTurns(orientation, mImpl.imageTurns()); }, orientation);
}
int VideoInterface::setCaptureImageOrientation(VideoImageOrientation orientation) {
    return post(
        "setCaptureImageOrientation",
        [=, this] { mImpl.setTurns(mImpl.cameraTurns(), orientation); }, orientation);
}
int VideoInterface::startCapture() {
    return post("startCapture", [this] { mImpl.startCapture(); });
}
int VideoInterface::stopCapture() {
    // Waits where startCapture does not, and works with the API off, so a running capture can be
    // ended at any time.
    return execute("stopCapture", [this] { mImpl.stopCapture(); });
}
int VideoInterface::setLocalVideoPreviewResolution(VideoCaptureResolution resolution) {
    return post(
        "setLocalVideoPreviewResolution", [=, this] { mImpl.setPreviewResolution(resolution); },
        resolution);
}
int VideoInterface::showPropertyPage(void* parentWindow) {
    log("showPropertyPage", parentWindow);
    return kFailed;
}
int VideoInterface::setVideoMute(bool enabled) {
    return post(
        "setVideoMute",
        [=, this] {
            auto& mixer = getMediaStack()->mixer().video();
            enabled ? mixer.disconnectCaptureDevice() : mixer.reconnectCaptureDevice();
        },
        enabled);
}

// ---- Surfaces. The application may destroy the old one when these return.

int VideoInterface::setIncomingVideoRenderTarget(int streamId, void* surface,
                                                 VideoSurfaceType type) {
    // Only setting a surface needs the API; null, which detaches one, passes. This check comes
    // before execute(), so a call refused here is not logged.
    if (surface && !mIsEnabled) return kFailed;
    return execute(
        "setIncomingVideoRenderTarget",
        [=, this] { mImpl.setIncomingTarget(streamId, surface, type); }, streamId, surface, type);
}
int VideoInterface::setIncomingVideoRenderTarget(void* surface, VideoSurfaceType type) {
    // Has no checks of its own: the refusal and the waiting are those of the overload above, which
    // gets -1 for the stream.
    return setIncomingVideoRenderTarget(-1, surface, type);
}
int VideoInterface::setLocalVideoRenderTarget(void* surface, VideoSurfaceType type) {
    if (surface && !mIsEnabled) return kFailed;
    return execute(
        "setLocalVideoRenderTarget", [=, this] { mImpl.setLocalTarget(surface, type); }, surface,
        type);
}

// ---- Codecs

int VideoInterface::queryCodecList() {
    return post("queryCodecList", [this] {
        fire("onVideoCodecListUpdated", &VideoHandler::onVideoCodecListUpdated, mImpl.codecList());
    });
}
int VideoInterface::setPreferredResolution(unsigned int codecId,
                                           VideoCaptureResolution resolution) {
    return post(
        "setPreferredResolution", [=, this] { mImpl.setPreferredResolution(codecId, resolution); },
        codecId, resolution);
}
int VideoInterface::setCodecEnabled(unsigned int codecId, bool enabled) {
    // changeCodecs gets the change as a generic lambda that takes the codec by reference. The
    // inner lambda copies the flag, since the outer one runs after this call has returned.
    return post(
        "setCodecEnabled",
        [=, this] { mImpl.changeCodecs(codecId, [=](auto& codec) { codec.enabled = enabled; }); },
        codecId, enabled);
}
int VideoInterface::setCodecPriority(unsigned int codecId, unsigned int priority) {
    return post(
        "setCodecPriority",
        [=, this] { mImpl.changeCodecs(codecId, [=](auto& codec) { codec.priority = priority; }); },
        codecId, priority);
}
int VideoInterface::setCodecPayloadType(unsigned int codecId, unsigned int payloadType) {
    // Checked on the unsigned value before the cast to int: 127 passes, 128 fails at once and is
    // neither logged nor queued.
    if (payloadType > kHighestPayloadType) return kFailed;
    return post(
        "setCodecPayloadType",
        [=, this] {
            mImpl.changeCodecs(
                codecId, [=](auto& codec) { codec.setPayloadType(static_cast<int>(payloadType)); });
        },
        codecId, payloadType);
}
int VideoInterface::setCodecEncodingHardwareAccelerationEnabled(unsigned int codecId,
                                                                bool enabled) {
    // The work is empty: the call is logged and answers like other posted calls, 0 or kFailed, but
    // no codec changes.
    return post(
        "setCodecEncodingHardwareAccelerationEnabled", [] {}, codecId, enabled);
}
int VideoInterface::setCodecDecodingHardwareAccelerationEnabled(unsigned int codecId,
                                                                bool enabled) {
    return post(
        "setCodecDecodingHardwareAccelerationEnabled", [] {}, codecId, enabled);
}
int VideoInterface::setPacketLossConfig(unsigned int codecId, const PacketLossConfig& config) {
    // Copies the mode alone, because the reference to the config may be gone when the work runs.
    // The codec id goes to the log and selects nothing: the switch is the enabled flag of the one
    // RTX codec, so mode 2 sets it and mode 0 or 1 clears it.
    return post(
        "setPacketLossConfig",
        [this, mode = config.mode] {
            using webrtc_recon::RtxCodecImpl;
            getMediaStack()->codecs().getVideoCodecByName(RtxCodecImpl::kName)->enabled =
                mode == kRtxMode;
        },
        codecId, config.mode);
}
int VideoInterface::setCodecConfig(const H264Config& config) {
    // Goes through execute(), so it takes effect with the API off too. The config is copied whole,
    // as execute() may only queue the work. In H.264 over RTP, packetization mode 1 is the
    // non-interleaved mode and mode 0 sends single NAL units, which is how the two fields map to
    // the two setters.
    return execute(
        "setCodecConfig",
        [this, config] {
            auto* const h264 = findH264(*getMediaStack());
            h264->setNonInterleavedModeEnabled(config.packetizationMode1Offered);
            h264->setPreferSingleNalUnitMode(config.packetizationMode0First);
        },
        config.packetizationMode0First, config.packetizationMode1Offered);
}
int VideoInterface::setInterleavedModeEnabled(bool enabled) {
    return post(
        "setInterleavedModeEnabled",
        [=, this] { findH264(*getMediaStack())->setSingleNalUnitModeEnabled(enabled); }, enabled);
}
int VideoInterface::set1080pEnabled(bool enabled) {
    return post(
        "set1080pEnabled", [=, this] { mImpl.set1080pEnabled(enabled); }, enabled);
}

// ---- Streams

int VideoInterface::setVideoMixMode(VideoMixMode mode) {
    return post(
        "setVideoMixMode",
        [=, this] {
            // Conference is the only mode that turns the engine's conference on; each other mode
            // turns it off.
            getMediaStack()->mixer().video().setEngineConferenceEnabled(mode ==
                                                                        VideoMixMode_Conference);
        },
        mode);
}
int VideoInterface::setVideoApiEnabled(bool enabled) {
    // Does not go through post(), which would refuse the call that switches the API on again. Work
    // queued before the API went off still runs, as the flag is looked at when a call comes in.
    log("setVideoApiEnabled", enabled);
    mIsEnabled = enabled;
    return 0;
}
int VideoInterface::setVideoDscp(unsigned int mediaDscp) {
    if (mediaDscp > kHighestDscp) return kFailed;
    return post(
        "setVideoDscp",
        [=, this] { getMediaStack()->config().mediaDscp = static_cast<int>(mediaDscp); },
        mediaDscp);
}
int VideoInterface::setVideoUseQosFastlane(bool useQosFastlane, bool useMarking) {
    return post(
        "setVideoUseQosFastlane",
        [=, this] {
            // Marking counts only together with fastlane: false and true are stored as false and
            // false.
            getMediaStack()->config().videoQosFastlane = useQosFastlane;
            getMediaStack()->config().videoQosFastlaneMarking = useQosFastlane && useMarking;
        },
        useQosFastlane, useMarking);
}
int VideoInterface::connectVideoStreams(int recvStreamId, int sendStreamId) {
    return post(
        "connectVideoStreams",
        [=, this] {
            // Without an engine the work ends here, although the caller has already been given 0.
            if (!getMediaStack()->engine()) return;
            const auto& engine = getMediaStack()->engine()->video();
            engine.conference->AddToPassthruConference(recvStreamId, sendStreamId);
            // Asked for after the streams are joined, so that the key frame can pass to the new
            // receiver, which cannot start decoding in the middle of a group of pictures.
            engine.rtpRtcp->RequestKeyFrame(recvStreamId);
        },
        recvStreamId, sendStreamId);
}
int VideoInterface::disconnectVideoStreams(int recvStreamId, int sendStreamId) {
    return post(
        "disconnectVideoStreams",
        [=, this] {
            if (!getMediaStack()->engine()) return;
            getMediaStack()->engine()->video().conference->RemoveFromPassthruConference(
                recvStreamId, sendStreamId);
        },
        recvStreamId, sendStreamId);
}
int VideoInterface::requestKeyFrame(int streamId) {
    return post(
        "requestKeyFrame",
        [=, this] {
            if (!getMediaStack()->engine()) return;
            getMediaStack()->engine()->video().rtpRtcp->RequestKeyFrame(streamId);
        },
        streamId);
}
int VideoInterface::setBrokenKeyFrameSupportEnabled(bool enabled) {
    return post(
        "setBrokenKeyFrameSupportEnabled",
        [=, this] { getMediaStack()->config().brokenKeyFrameSupport = enabled; }, enabled);
}
int VideoInterface::setKeyFramePeriod(int period) {
    return post(
        "setKeyFramePeriod", [=, this] { getMediaStack()->config().keyFramePeriod = period; },
        period);
}

// ---- Shared screens

int VideoInterface::startScreenshare(ScreenShareHandler* handler) {
    return post("startScreenshare", [=, this] {
        // Starting again with the same handler keeps its waiting callbacks; another handler
        // replaces the old one, whose callbacks are dropped. The new one is in place before
        // startShare, so an error on starting goes to it.
        if (handler != mShareHandler) retire(std::exchange(mShareHandler, handler));
        mImpl.startShare();
    });
}
int VideoInterface::stopScreenshare() {
    log("stopScreenshare");
    ScreenShareHandler* former = nullptr;
    // Capturing the local by reference is sound because the reactor's execute is used directly: it
    // waits for the work, whereas the execute() of this class may only queue it. The handler is
    // cleared after the share has stopped.
    mMedia->phone()->getSdkReactor()->execute(resip::makeStaticReadCallback([&, this] {
        mImpl.stopShare();
        former = std::exchange(mShareHandler, nullptr);
    }));
    // Outside the work, so that the dropping is done on the caller's thread and not on the worker.
    retire(former);
    return 0;
}
void VideoInterface::retire(ScreenShareHandler* former) {
    // The way of dropping depends on who calls: startScreenshare comes here on the worker,
    // stopScreenshare on the thread of its caller, which can be either.
    const bool isOnWorker = mMedia->phone()->getSdkReactor()->isCurrentThread();
    CallbackFifoHolder::retire(mMedia->callbackFifo(), this, objectOf(former),
                               isOnWorker ? Waiting::DropOnWorker : Waiting::Drop);
}
int VideoInterface::queryScreenshareDeviceList(ScreenshareDeviceListHandler* handler,
                                               bool includeScreens, bool includeWindows) {
    // The handler is kept as a plain pointer until the list has been delivered, so it must live
    // until then.
    return post(
        "queryScreenshareDeviceList",
        [=, this] {
            if (!isCallableHandler(handler)) return;
            const auto list = mImpl.screenList(includeScreens, includeWindows);
            LOG_AT(Debug, LogSubsystem::MEDIA, "fireScreenshareDeviceListUpdated");
            // A handler that is also a VideoSyncHandler is called right here on the reactor;
            // others get the list through the callback queue.
            if (dynamic_cast<VideoSyncHandler*>(handler)) {
                return handler->onScreenshareDeviceListUpdated(list);
            }
            postCallback(new TypedHandlerCall(
                this, handler, &ScreenshareDeviceListHandler::onScreenshareDeviceListUpdated,
                list));
        },
        includeScreens, includeWindows);
}
int VideoInterface::setScreenshareCaptureDevice(unsigned int deviceId) {
    return post(
        "setScreenshareCaptureDevice", [=, this] { mImpl.setShareSource(deviceId); }, deviceId);
}
int VideoInterface::setScreenshareCaptureMaxFramerate(unsigned int maxFramerate, bool keep) {
    // Stored before post(), so a kept limit holds for the whole process even if this call is then
    // refused.
    if (keep) sShareFramerate = maxFramerate;
    // A kept limit beats the argument: after 15 with keep, a call with 30 without keep applies 15.
    // Passing 0 with keep clears it, and the next 30 applies as 30.
    const unsigned limit = sShareFramerate != 0 ? sShareFramerate.load() : maxFramerate;
    return post(
        "setScreenshareCaptureMaxFramerate", [=, this] { mImpl.setShareFramerate(limit); },
        maxFramerate, keep);
}

// ---- What there is not

int VideoInterface::startWebsocketServer(VideoWebsocketServerHandler*) {
    // Nothing is started and the handler is not kept, so it will not be called; the same empty
    // work stands behind the calls below.
    return post("startWebsocketServer", [] {});
}
int VideoInterface::startWebsocketServerForReceiveStream(int streamId) {
    return post(
        "startWebsocketServerForReceiveStream", [] {}, streamId);
}
int VideoInterface::stopWebsocketServer() {
    return post("stopWebsocketServer", [] {});
}
int VideoInterface::createSnapshotForReceiveStream(int streamId, const orv::string& fileName,
                                                   VideoSnapshotHandler*) {
    return post(
        "createSnapshotForReceiveStream", [] {}, streamId, fileName);
}

}  // namespace Media
}  // namespace Orvane
