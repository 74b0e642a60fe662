/*
 * Implements all interfaces of the engine in one object, which owns the channels and the capture
 * devices. A call finds its channel or device by id, runs a short piece of work on it and turns
 * the outcome into 0 or -1, with the reason kept for `LastError`. Channels are found under a mutex
 * because packets come on any thread; devices have no such lock, so calls that touch them belong
 * on the owner's thread. Channels share the renders, the conference, the passthrough, the voice
 * engine and the module thread, and must be detached from them in order before they end.
 */
#include "VideoEngine.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <set>

#include "../ModuleThread.h"
#include "CaptureDevice.h"
#include "ViEBase.h"
#include "ViECapture.h"
#include "ViECodec.h"
#include "ViEConference.h"
#include "ViENetwork.h"
#include "ViERTP_RTCP.h"
#include "ViERender.h"
#include "VideoChannel.h"
#include "VideoConference.h"
#include "VideoPassthrough.h"
#include "base/trace/Trace.h"
#include "render/VideoRenders.h"

namespace webrtc {
inline namespace engine {
namespace {

// `withRtp` reports a missing channel as kNoRtpChannel, the other calls as kNoChannel. The two
// packet calls and `LastReceived` set no error at all.
constexpr int kInvalidArgument = 12004, kNoChannel = 12104, kNoDevice = 12301,
              kCaptureFailed = 12310, kNoRtpChannel = 12600, kRtpFailed = 12606;

std::span<const std::uint8_t> bytes(const void* data, std::size_t length) {
    return {static_cast<const std::uint8_t*>(data), length};
}

/// All faces of one engine: each finds its channel or device and lets it do the work.
class VideoEngineImpl final : public VideoEngine,

                              public ViEBase,
                              public ViECodec,
                              public ViENetwork,
                              public ViERTP_RTCP,
                              public ViECapture,
                              public ViERender,
                              public ViEConference {
public:
    explicit VideoEngineImpl(std::shared_ptr<Orvane::Cameras> cameras)
        : mCameras(cameras ? std::move(cameras) : Orvane::Cameras::system()) {}
    ~VideoEngineImpl() override;

    // ---- ViEBase
    int Init() override { return 0; }
    int SetVoiceEngine(VoiceEngine* engine) override;
    int CreateChannel(int& channel) override;
    int DeleteChannel(int channel) override;
    int StartSend(int channel) override;
    int StopSend(int channel) override;
    int StartReceive(int channel) override;
    int StopReceive(int channel) override;
    int LastError() override { return mLastError; }

    // ---- ViECodec
    int SetSendCodec(int channel, const VideoCodec& codec) override;
    int GetSendCodec(int channel, VideoCodec& codec) override;
    int GetRecCodec(int channel, VideoCodec& codec) override;
    int SetReceiveCodecs(int channel, std::span<const VideoCodec> codecs) override;
    int SendKeyFrame(int channel) override;
    int SetAllowBrokenKeyFrames(int channel, bool allow) override;
    int SetKeyFrameRequestCallbackStatus(int channel, bool on) override;
    int RegisterDecoderObserver(int channel, ViEDecoderObserver& observer) override;
    int DeregisterDecoderObserver(int channel) override;
    int GetTargetBitrate(int channel, unsigned& kbps) override;
    int GetReceiveStatistics(int channel, VideoReceiveStatistics& statistics) override;

    // ---- ViENetwork
    int RegisterSendTransport(int channel, Transport& transport) override;
    int DeregisterSendTransport(int channel) override;
    int SetMTU(int channel, int size) override;
    int ReceivedRTPPacket(int channel, const void* data, std::size_t length) override;
    int ReceivedRTCPPacket(int channel, const void* data, std::size_t length) override;
    int SetBitrateConfig(int channel, int min, int start, int max) override;

    // ---- ViERTP_RTCP
    int GetLocalSSRC(int channel, unsigned& ssrc) override;
    int GetRtxSSRC(int channel, unsigned& ssrc) override;
    int SetRTCPCName(int channel, const std::string& name) override;
    int SetRTCPStatus(int channel, bool on) override;
    int SetNACKStatus(int channel, bool on) override;
    int SetNACKSettings(int channel, const NackSettings& settings) override;
    int SetObeyTMMBR(int channel, bool on) override;
    int SetTransportNumbers(int channel, int extension) override;
    int SetKeyFrameRequestMethod(int channel, int method) override;
    int RequestKeyFrame(int channel) override;
    int SetRtxSendPayloadType(int channel, int rtx, int repairs) override;
    int SetReservedTransmitBitrate(int channel, int bitsPerSecond) override;
    int RegisterSendChannelRtcpStatisticsCallback(int channel,
                                                  RtcpStatisticsCallback& callback) override;
    int DeregisterSendChannelRtcpStatisticsCallback(int channel) override;
    int SetRTPKeepAliveStatus(int channel, bool on, int unknownPayloadType, int seconds) override;
    int GetRTPKeepAliveStatus(int channel, bool& on, int& unknownPayloadType,
                              int& seconds) override;
    int GetRTPStatistics(int channel, CallStatistics& statistics) override;
    int GetSentRTCPStatistics(int channel, ReportBlock& block) override;
    int GetSentRates(int channel, SentRates& rates) override;
    std::int64_t LastReceived(int channel) override;

    // ---- ViECapture
    int NumberOfCaptureDevices() override;
    int GetCaptureDevice(int index, std::string& name, std::string& uniqueId) override;
    int NumberOfCapabilities(const std::string& uniqueId) override;
    int GetCaptureCapability(const std::string& uniqueId, int index,
                             CaptureCapability& capability) override;
    int AllocateCaptureDevice(const std::string& uniqueId, int& capture) override;
    int AllocateExternalCaptureDevice(int& capture, PictureInput*& input) override;
    int ReleaseCaptureDevice(int capture) override;
    int StartCapture(int capture, const CaptureCapability& capability) override;
    int StopCapture(int capture) override;
    int ConnectCaptureDevice(int capture, int channel) override;
    int DisconnectCaptureDevice(int channel) override;
    int SetRotateCapturedFrames(int capture, int quarterTurns) override;
    int SetImageOrientation(int capture, int quarterTurns) override;
    int RegisterObserver(int capture, ViECaptureObserver& observer) override;
    int DeregisterObserver(int capture) override;

    // ---- ViERender
    int AddRenderer(int id, void* surface, SurfaceType type, unsigned zOrder, float left, float top,
                    float right, float bottom) override;
    int ConfigureRender(int id, unsigned zOrder, float left, float top, float right,
                        float bottom) override;
    int StartRender(int id) override;
    int StopRender(int id) override;
    int RemoveRenderer(int id) override;

    // ---- ViEConference
    int AddToConference(int channel, bool on, int group) override;
    int AddToPassthruConference(int receive, int send) override;
    int RemoveFromPassthruConference(int receive, int send) override;

private:
    // The two turns are set by separate calls but the capture takes only their sum, so both are
    // kept here to form it again when either changes.
    struct Device {
        std::unique_ptr<CaptureDevice> capture;
        int heldTurns = 0, imageTurns = 0;
    };

    // Returns -1 so that a caller can record, trace and leave in one statement.
    int fail(int error, const char* why) {
        mLastError = error;
        Trace::write(TraceKind::Error, "VideoEngine", -1, "%s (error code is set to %d)", why,
                     error);
        return -1;
    }
    /// Any thread; null when there is none.
    std::shared_ptr<VideoChannel> find(int channel) const;

    /// Lets the channel do it. What returns nothing succeeds.
    template <class Work>
    int with(int id, const Work& work, int error = kNoChannel, const char* problem = "refused") {
        // The shared pointer keeps the channel alive until the work is done, even if another
        // thread deletes it meanwhile. The mutex is already free again, so slow work on one
        // channel does not hold up packets for the others.
        const auto channel = find(id);
        if (!channel) return fail(error, "no such channel");
        // Work that returns nothing gives 0. Work that returns a value is judged by it: when
        // `setCodec` says false, the caller gets -1 and `LastError` kRtpFailed. The `error`
        // argument stands for a missing channel only.
        if constexpr (std::is_void_v<decltype(work(*channel))>) {
            work(*channel);
            return 0;
        } else {
            return work(*channel) ? 0 : fail(kRtpFailed, problem);
        }
    }
    // As `with`, except for the error that a missing channel sets.
    template <class Work>
    int withRtp(int id, const Work& work, const char* problem = "refused") {
        return with(id, work, kNoRtpChannel, problem);
    }
    /// Lets the channel answer. That it cannot yet is no error in the trace.
    template <class Work>
    int ask(int id, const Work& work) {
        const auto channel = find(id);
        if (!channel) return fail(kNoChannel, "no such channel");
        if (work(*channel)) return 0;
        // Set directly, because `fail` would also write to the trace.
        mLastError = kRtpFailed;
        return -1;
    }
    template <class Work>
    int withDevice(int id, const Work& work) {
        // Looks in the map without a lock, so it must not run beside a call that adds or releases
        // a device. The work has no way to report failure; `StartCapture` therefore does its own
        // search.
        const auto device = mDevices.find(id);
        if (device == mDevices.end()) return fail(kNoDevice, "no such capture device");
        work(device->second);
        return 0;
    }
    int addDevice(std::shared_ptr<Orvane::Cameras> cameras, const std::string& camera);

    // The last failure stays: a call that succeeds does not set it back to 0. So it means
    // something only right after a -1.
    std::atomic<int> mLastError{0};

    // Those that come later use those before them, and end first.
    VideoRenders mRenders;
    VideoConference mConference;
    VideoPassthrough mPassthrough;
    VideoChannel::Sound mSound;
    ModuleThread mModules{"VideoModules", std::chrono::milliseconds(10)};

    // Held just to search, insert or erase, never while a channel works. Only the creating and
    // deleting of channels changes the map, so the owner's thread may also walk it without the
    // lock.
    mutable std::mutex mMutex;  // around the map: packets come on any thread
    std::map<int, std::shared_ptr<VideoChannel>> mChannels;
    // Counts up and is not taken back, so an id is not used again and a late packet for a deleted
    // channel finds none.
    int mNextChannel = 0;

    const std::shared_ptr<Orvane::Cameras> mCameras;
    std::vector<Orvane::Cameras::Device> mKnownCameras;  // as last read
    std::map<int, Device> mDevices;
    // Devices and channels are both known to `mRenders` by id. Starting at 1000 keeps devices
    // apart from the first 1000 channels.
    int mNextDevice = 1000;
};

// Devices go first, since they feed the senders of the channels. Each call erases the entry it is
// given, which is what ends the loops.
VideoEngineImpl::~VideoEngineImpl() {
    while (!mDevices.empty()) ReleaseCaptureDevice(mDevices.begin()->first);
    while (!mChannels.empty()) DeleteChannel(mChannels.begin()->first);
}

// Gives shared ownership instead of a reference, because the entry may be erased as soon as the
// lock is released.
std::shared_ptr<VideoChannel> VideoEngineImpl::find(int id) const {
    const std::lock_guard lock(mMutex);
    const auto channel = mChannels.find(id);
    return channel == mChannels.end() ? nullptr : channel->second;
}

// ---- ViEBase

int VideoEngineImpl::CreateChannel(int& id) {
    id = mNextChannel++;
    const auto channel = std::make_shared<VideoChannel>(
        id, VideoChannel::Neighbours{mConference, mPassthrough, mRenders, mSound});
    {
        const std::lock_guard lock(mMutex);
        mChannels.emplace(id, channel);
    }
    // Last, when the channel can already be found: from here on the module thread may call its
    // `process`.
    mModules.add(*channel);
    return 0;
}

int VideoEngineImpl::DeleteChannel(int id) {
    // Holds the channel to the end of this method, after the map has let go of it. The steps below
    // take away one after another those who could still call it.
    const auto channel = find(id);
    if (!channel) return fail(kNoChannel, "no such channel");
    {
        const std::lock_guard lock(mMutex);
        // First, so that new packets no longer find the channel. A packet already being handled
        // has its own shared pointer.
        mChannels.erase(id);
    }
    // Before the sender stops, so that no camera hands it pictures any more. This works although
    // the channel has left the map, as the devices are asked by id alone.
    DisconnectCaptureDevice(id);
    // Must come before `letSoundGo`, or `process` could make the peer's sound wait again.
    mModules.remove(*channel);
    channel->letSoundGo();
    // The conference holds a bare pointer to this channel's sender and would wake it later.
    // Leaving also takes the channel's picture out of what the others send.
    mConference.leave(id);
    mPassthrough.remove(*channel);
    channel->stopReceive();
    channel->stopSend();
    // Only after `stopSend`, so that whatever is still sent while stopping has a way out.
    channel->transport().set(nullptr);
    // After `stopReceive`, as the receiver hands its pictures to the renders. The result does not
    // matter: a channel need not have been shown.
    mRenders.remove(id);
    return 0;
}

int VideoEngineImpl::StartSend(int id) {
    return with(id, [](VideoChannel& channel) { channel.startSend(); });
}
int VideoEngineImpl::StopSend(int id) {
    return with(id, [](VideoChannel& channel) { channel.stopSend(); });
}
int VideoEngineImpl::StartReceive(int id) {
    return with(id, [](VideoChannel& channel) { channel.startReceive(); });
}
int VideoEngineImpl::StopReceive(int id) {
    return with(id, [&](VideoChannel& channel) {
        channel.stopReceive();
        // Otherwise the last picture would stand still in what the other members send. It comes
        // after the stop, so that no later picture puts it back.
        mConference.received(id, nullptr);
    });
}

int VideoEngineImpl::SetVoiceEngine(VoiceEngine* engine) {
    // Waits for a lip sync step that is using the old engine. Once null has been set, no channel
    // asks that engine again, and it may be destroyed.
    const std::lock_guard lock(mSound.mutex);
    mSound.engine = engine;
    return 0;
}

// ---- ViECodec

int VideoEngineImpl::SetSendCodec(int id, const VideoCodec& codec) {
    return with(id, [&](VideoChannel& channel) { return channel.sender().setCodec(codec); });
}
int VideoEngineImpl::GetSendCodec(int id, VideoCodec& codec) {
    return ask(id, [&](VideoChannel& channel) {
        // Written even when the call then gives -1: without a codec the caller's struct holds type
        // Unknown, not its former contents.
        codec = channel.sender().codec();
        return codec.codecType != VideoCodecType::Unknown;
    });
}
int VideoEngineImpl::GetRecCodec(int id, VideoCodec& codec) {
    return ask(id, [&](VideoChannel& channel) { return channel.receiver().currentCodec(codec); });
}
int VideoEngineImpl::SetReceiveCodecs(int id, std::span<const VideoCodec> codecs) {
    return with(id, [&](VideoChannel& channel) { channel.receiver().setCodecs(codecs); });
}
int VideoEngineImpl::SendKeyFrame(int id) {
    return with(id, [](VideoChannel& channel) { channel.sender().requestKeyFrame(); });
}
int VideoEngineImpl::SetAllowBrokenKeyFrames(int id, bool allow) {
    Trace::write(TraceKind::ApiCall, "VideoEngine", id,
                 "SetAllowBrokenKeyFrames for channel %d; enabled: %d", id, allow);
    return with(id, [&](VideoChannel& channel) { channel.receiver().setAllowDamaged(allow); });
}
int VideoEngineImpl::SetKeyFrameRequestCallbackStatus(int id, bool on) {
    return with(id, [&](VideoChannel& channel) { channel.setObserverEnabled(on); });
}
int VideoEngineImpl::RegisterDecoderObserver(int id, ViEDecoderObserver& observer) {
    // Only the address is stored, so the observer must live until it is deregistered or the
    // channel is deleted.
    return with(id, [&](VideoChannel& channel) { channel.setObserver(&observer); });
}
int VideoEngineImpl::DeregisterDecoderObserver(int id) {
    // Typed, because `setObserver` takes either of two pointer types and a bare nullptr would be
    // ambiguous.
    constexpr ViEDecoderObserver* none = nullptr;
    return with(id, [&](VideoChannel& channel) { channel.setObserver(none); });
}
int VideoEngineImpl::GetTargetBitrate(int id, unsigned& kbps) {
    return with(id, [&](VideoChannel& channel) {
        // The sender counts in bit/s. The division cuts off, so 299,999 bit/s is given as 299.
        kbps = static_cast<unsigned>(channel.sender().targetRate()) / 1000;
    });
}
int VideoEngineImpl::GetReceiveStatistics(int id, VideoReceiveStatistics& statistics) {
    return with(id, [&](VideoChannel& channel) { statistics = channel.receiver().statistics(); });
}

// ---- ViENetwork

int VideoEngineImpl::RegisterSendTransport(int id, Transport& transport) {
    return with(id, [&](VideoChannel& channel) {
        channel.transport().set(&transport);
        // After the transport is set, so that the key frame has somewhere to go. Whoever is behind
        // a new transport may have none of the pictures that later ones build on.
        channel.sender().requestKeyFrame();
    });
}
int VideoEngineImpl::DeregisterSendTransport(int id) {
    return with(id, [](VideoChannel& channel) { channel.transport().set(nullptr); });
}
int VideoEngineImpl::SetMTU(int id, int size) {
    constexpr int kLeast = 576, kMost = 1500;
    // Both ends are allowed: 576 and 1500 pass, 575 and 1501 do not.
    if (size < kLeast || size > kMost) return fail(kInvalidArgument, "no network has such packets");
    return with(id, [&](VideoChannel& channel) { channel.sender().setMtu(size); });
}
int VideoEngineImpl::ReceivedRTPPacket(int id, const void* data, std::size_t length) {
    // Runs on whatever thread the packet comes on. A missing channel or a refused packet gives a
    // plain -1, without `fail`, so stray packets neither fill the trace nor overwrite `LastError`.
    const auto channel = find(id);
    return channel && channel->received(bytes(data, length)) ? 0 : -1;
}
int VideoEngineImpl::ReceivedRTCPPacket(int id, const void* data, std::size_t length) {
    const auto channel = find(id);
    return channel && channel->receivedRtcp(bytes(data, length)) ? 0 : -1;
}
int VideoEngineImpl::SetBitrateConfig(int id, int min, int start, int max) {
    // Equal rates are in order, so 0, 0, 0 passes, while 100, 50, 200 is refused. As `min` is not
    // negative, neither are the others.
    if (min < 0 || min > start || start > max) return fail(kInvalidArgument, "rates out of order");
    return with(id, [&](VideoChannel& channel) {
        channel.sender().setRateLimits({min, start, max});
    });
}

// ---- ViERTP_RTCP

int VideoEngineImpl::GetLocalSSRC(int id, unsigned& ssrc) {
    return withRtp(id, [&](VideoChannel& channel) { ssrc = channel.rtp().localSsrc(); });
}
int VideoEngineImpl::GetRtxSSRC(int id, unsigned& ssrc) {
    return withRtp(id, [&](VideoChannel& channel) { ssrc = channel.rtp().rtxSsrc(); });
}
int VideoEngineImpl::SetRTCPCName(int id, const std::string& name) {
    return withRtp(id, [&](VideoChannel& channel) { channel.rtp().setCname(name); });
}
int VideoEngineImpl::SetRTCPStatus(int id, bool on) {
    return withRtp(id, [&](VideoChannel& channel) { channel.rtp().setRtcpEnabled(on); });
}
int VideoEngineImpl::SetNACKStatus(int id, bool on) {
    return withRtp(id, [&](VideoChannel& channel) { channel.receiver().setRepairs(on); });
}
int VideoEngineImpl::SetNACKSettings(int id, const NackSettings& settings) {
    return withRtp(id, [&](VideoChannel& channel) {
        channel.receiver().setRepairs(settings);
        // With 0 or less the present number stays, which is 1000 from the channel's constructor
        // unless changed. The test also keeps a negative number from the cast, where it would
        // become a huge size.
        if (settings.nackHistorySizeSender > 0) {
            channel.rtp().keepPackets(static_cast<std::size_t>(settings.nackHistorySizeSender));
        }
    });
}
int VideoEngineImpl::SetObeyTMMBR(int id, bool on) {
    // Switching off does not forget the peer's limit; switching on again puts the last one in
    // force.
    return withRtp(id, [&](VideoChannel& channel) { channel.setObeysPeerLimit(on); });
}
int VideoEngineImpl::SetTransportNumbers(int id, int extension) {
    return withRtp(id,
                   [&](VideoChannel& channel) { channel.rtp().setTransportNumbers(extension); });
}
int VideoEngineImpl::SetKeyFrameRequestMethod(int id, int method) {
    // The channel sends a picture loss message for 1 and a key frame command for 3. With 0 it
    // sends neither and only tells its decoder observer.
    if (method != 0 && method != 1 && method != 3) {
        return fail(kInvalidArgument, "no such way to ask for key frames");
    }
    return withRtp(id, [&](VideoChannel& channel) { channel.setKeyFrameMethod(method); });
}
int VideoEngineImpl::RequestKeyFrame(int id) {
    // Gives 0 even when the channel drops the request because the one before was too recent.
    return withRtp(id, [](VideoChannel& channel) { channel.requestKeyFrame(); });
}
int VideoEngineImpl::SetRtxSendPayloadType(int id, int rtx, int /*repairs*/) {
    // One codec is sent at a time: it is the one that is repaired.
    return withRtp(id, [&](VideoChannel& channel) { channel.rtp().setRtx(rtx); });
}
int VideoEngineImpl::SetReservedTransmitBitrate(int id, int bitsPerSecond) {
    return withRtp(id,
                   [&](VideoChannel& channel) { channel.sender().setReservedRate(bitsPerSecond); });
}
int VideoEngineImpl::RegisterSendChannelRtcpStatisticsCallback(int id,
                                                               RtcpStatisticsCallback& callback) {
    return withRtp(id, [&](VideoChannel& channel) { channel.setObserver(&callback); });
}
int VideoEngineImpl::DeregisterSendChannelRtcpStatisticsCallback(int id) {
    // Typed for the same reason as in `DeregisterDecoderObserver`: it picks the overload for the
    // report observer.
    constexpr RtcpStatisticsCallback* none = nullptr;
    return withRtp(id, [&](VideoChannel& channel) { channel.setObserver(none); });
}
int VideoEngineImpl::SetRTPKeepAliveStatus(int id, bool on, int unknownPayloadType, int seconds) {
    return withRtp(
        id,
        [&](VideoChannel& channel) {
            // Callers count in seconds, the RTP module in milliseconds: 15 becomes 15000. The
            // module answers 0 for success, and the comparison turns that into the true that
            // `with` expects.
            return channel.rtp().SetRTPKeepaliveStatus(on, unknownPayloadType, seconds * 1000) == 0;
        },
        "Could not set RTP keepalive status");
}
int VideoEngineImpl::GetRTPKeepAliveStatus(int id, bool& on, int& unknownPayloadType,
                                           int& seconds) {
    return withRtp(id, [&](VideoChannel& channel) {
        channel.rtp().RTPKeepaliveStatus(&on, &unknownPayloadType, &seconds);
        // The module has just written milliseconds here. Whole seconds are left, so 15000 is given
        // as 15.
        seconds /= 1000;
    });
}
int VideoEngineImpl::GetRTPStatistics(int id, CallStatistics& statistics) {
    return withRtp(id, [&](VideoChannel& channel) { statistics = channel.rtp().statistics(); });
}
int VideoEngineImpl::GetSentRTCPStatistics(int id, ReportBlock& block) {
    return ask(id, [&](VideoChannel& channel) {
        const auto blocks = channel.rtp().reportBlocks();
        // Only the first block is given, however many the peer reported. Without one, `block`
        // stays as it was and the call gives -1, untraced.
        if (!blocks.empty()) block = blocks.front();
        return !blocks.empty();
    });
}
int VideoEngineImpl::GetSentRates(int id, SentRates& rates) {
    return withRtp(id, [&](VideoChannel& channel) { rates = channel.sender().sentRates(); });
}
std::int64_t VideoEngineImpl::LastReceived(int id) {
    const auto channel = find(id);
    // The later of the last RTP and the last RTCP packet, the same measure by which
    // `VideoChannel::process` decides that a peer is gone. A missing channel gives 0 and sets no
    // error.
    return channel ? std::max(channel->rtp().lastRtpMs(), channel->rtp().lastRtcpMs()) : 0;
}

// ---- ViECapture

int VideoEngineImpl::NumberOfCaptureDevices() {
    // This list is what the indexes of `GetCaptureDevice` refer to. It stays the same until the
    // next call here, so names and ids do not shift while a caller goes through them.
    mKnownCameras = mCameras->devices();
    return static_cast<int>(mKnownCameras.size());
}
int VideoEngineImpl::GetCaptureDevice(int index, std::string& name, std::string& uniqueId) {
    // Before the first `NumberOfCaptureDevices` the list is empty and no index is accepted.
    if (index < 0 || index >= static_cast<int>(mKnownCameras.size())) {
        return fail(kNoDevice, "no such camera");
    }
    const auto& camera = mKnownCameras[static_cast<std::size_t>(index)];
    name = camera.name;
    uniqueId = camera.id;
    return 0;
}
int VideoEngineImpl::NumberOfCapabilities(const std::string& uniqueId) {
    return static_cast<int>(mCameras->modes(uniqueId).size());
}
int VideoEngineImpl::GetCaptureCapability(const std::string& uniqueId, int index,
                                          CaptureCapability& capability) {
    // Read anew on each call, unlike the list of cameras. An index below an earlier count can
    // therefore be out of range by now.
    const auto modes = mCameras->modes(uniqueId);
    if (index < 0 || index >= static_cast<int>(modes.size())) {
        return fail(kInvalidArgument, "the camera has no such mode");
    }
    const auto& mode = modes[static_cast<std::size_t>(index)];
    capability = {mode.width, mode.height, mode.framesPerSecond};
    return 0;
}

int VideoEngineImpl::addDevice(std::shared_ptr<Orvane::Cameras> cameras,
                               const std::string& camera) {
    const int id = mNextDevice++;
    // The index operator makes the entry, with both turns 0, and the capture is put in at once;
    // the other methods rely on its not being null. The device keeps a reference to `mRenders` or
    // uses it while being built, so the renders are declared before the map.
    mDevices[id].capture =
        std::make_unique<CaptureDevice>(id, mRenders, std::move(cameras), camera);
    return id;
}

int VideoEngineImpl::AllocateCaptureDevice(const std::string& uniqueId, int& capture) {
    const auto cameras = mCameras->devices();
    // Asks the system now and does not use `mKnownCameras`, so a caller need not have listed the
    // cameras, and one unplugged since the listing is refused.
    const bool isThere = std::any_of(cameras.begin(), cameras.end(),
                                     [&](const auto& camera) { return camera.id == uniqueId; });
    if (!isThere) return fail(kNoDevice, "no such camera");
    capture = addDevice(mCameras, uniqueId);
    return 0;
}
int VideoEngineImpl::AllocateExternalCaptureDevice(int& capture, PictureInput*& input) {
    // No cameras and no name: the pictures are put in by the application through `input`.
    capture = addDevice(nullptr, "");
    // The engine keeps ownership. The pointer is good until `ReleaseCaptureDevice` or the end of
    // the engine, and the caller must not delete it.
    input = mDevices[capture].capture.get();
    return 0;
}
int VideoEngineImpl::ReleaseCaptureDevice(int id) {
    const auto device = mDevices.find(id);
    if (device == mDevices.end()) return fail(kNoDevice, "no such capture device");
    // Refers into the map entry, so it must not be used after the erasing below.
    CaptureDevice& capture = *device->second.capture;
    StopCapture(id);
    // Before the device is destroyed, or the module thread could still call it. It may not be
    // there at all, since only devices with an observer are added.
    mModules.remove(capture);
    // Every channel is tried, as the engine keeps no record of which ones the device feeds.
    for (const auto& [channel, object] : mChannels) capture.disconnect(channel);
    mRenders.remove(id);
    mDevices.erase(device);
    return 0;
}
int VideoEngineImpl::StartCapture(int id, const CaptureCapability& capability) {
    const auto device = mDevices.find(id);
    if (device == mDevices.end()) return fail(kNoDevice, "no such capture device");
    // A false from `start` becomes kCaptureFailed, so a caller can tell a camera that does not
    // start from an id that does not exist.
    if (!device->second.capture->start(capability)) {
        return fail(kCaptureFailed, "the camera is gone, or another program has it");
    }
    return 0;
}
int VideoEngineImpl::StopCapture(int id) {
    return withDevice(id, [](Device& device) { device.capture->stop(); });
}
int VideoEngineImpl::ConnectCaptureDevice(int capture, int id) {
    const auto channel = find(id);
    if (!channel) return fail(kNoChannel, "no such channel");
    // Tested before the index operator below, which would otherwise make an entry without a
    // capture for an unknown id.
    if (!mDevices.count(capture)) return fail(kNoDevice, "no such capture device");
    for (auto& [other, device] : mDevices) {
        // A channel takes its pictures from one device at a time. The others let go first, so that
        // two cameras do not feed the same sender.
        if (other != capture) device.capture->disconnect(id);
    }
    mDevices[capture].capture->connect(id, channel->sender());
    return 0;
}
int VideoEngineImpl::DisconnectCaptureDevice(int id) {
    // Asks every device and gives 0 even if none fed the channel or there is no such channel.
    // `DeleteChannel` needs that, because it has already erased the channel.
    for (auto& [capture, device] : mDevices) device.capture->disconnect(id);
    return 0;
}
int VideoEngineImpl::SetRotateCapturedFrames(int id, int quarterTurns) {
    return withDevice(id, [&](Device& device) {
        device.heldTurns = quarterTurns;
        // Held 1 and image 2 give 3 quarter turns. The sum is passed as it is, so 3 and 2 give 5.
        device.capture->setTurns(device.heldTurns + device.imageTurns);
    });
}
int VideoEngineImpl::SetImageOrientation(int id, int quarterTurns) {
    return withDevice(id, [&](Device& device) {
        device.imageTurns = quarterTurns;
        device.capture->setTurns(device.heldTurns + device.imageTurns);
    });
}
int VideoEngineImpl::RegisterObserver(int id, ViECaptureObserver& observer) {
    return withDevice(id, [&](Device& device) {
        device.capture->setObserver(&observer);
        // Taken out before it is put in, so that a second registration does not leave the device
        // on the module thread twice. The observer is already set when the thread first comes
        // round.
        mModules.remove(*device.capture);
        mModules.add(*device.capture);
    });
}
int VideoEngineImpl::DeregisterObserver(int id) {
    return withDevice(id, [&](Device& device) {
        // The reverse of registering: off the module thread first, then the observer is taken
        // away. After that the application may destroy it.
        mModules.remove(*device.capture);
        device.capture->setObserver(nullptr);
    });
}

// ---- ViERender

int VideoEngineImpl::AddRenderer(int id, void* surface, SurfaceType type, unsigned zOrder,
                                 float left, float top, float right, float bottom) {
    // An id may be that of a channel or of a device, whose own picture can be shown as well. One
    // that is neither is reported as a missing channel.
    if (!find(id) && !mDevices.count(id)) return fail(kNoChannel, "nothing to show");
    return mRenders.add(id, surface, type, {zOrder, left, top, right, bottom})
               ? 0
               : fail(kInvalidArgument, "no such surface");
}
int VideoEngineImpl::ConfigureRender(int id, unsigned zOrder, float left, float top, float right,
                                     float bottom) {
    // False means that the id has no renderer, which is the caller's mistake here; so it is in the
    // three methods below.
    return mRenders.configure(id, {zOrder, left, top, right, bottom})
               ? 0
               : fail(kInvalidArgument, "not shown");
}
int VideoEngineImpl::StartRender(int id) {
    return mRenders.setStarted(id, true) ? 0 : fail(kInvalidArgument, "not shown");
}
int VideoEngineImpl::StopRender(int id) {
    return mRenders.setStarted(id, false) ? 0 : fail(kInvalidArgument, "not shown");
}
int VideoEngineImpl::RemoveRenderer(int id) {
    return mRenders.remove(id) ? 0 : fail(kInvalidArgument, "not shown");
}

// ---- ViEConference

int VideoEngineImpl::AddToConference(int id, bool on, int group) {
    Trace::write(TraceKind::ApiCall, "VideoEngine", id,
                 "ViEConference::AddToConference(channel=%d, enable=%d)", id, on);
    return with(id, [&](VideoChannel& channel) {
        // Joining again moves the channel to the other group, and leaving without being a member
        // does nothing, so both give 0. The conference keeps the sender's address, which is why
        // `DeleteChannel` makes the channel leave.
        on ? mConference.join(id, group, channel.sender()) : mConference.leave(id);
    });
}
int VideoEngineImpl::AddToPassthruConference(int receive, int send) {
    Trace::write(TraceKind::ApiCall, "VideoEngine", receive,
                 "ViEConference::AddToPassthruConference(receive_channel=%d, send_channel=%d)",
                 receive, send);
    const auto source = find(receive);
    const auto sink = find(send);
    // Both ends must exist before anything is connected, and either one missing gives the same
    // error.
    if (!source || !sink) {
        return fail(kNoChannel, "Channel not found in ViEConference::AddChannelToPassthruMix");
    }
    // What the first channel receives is handed on still encoded, from its receiver's `encoded`
    // callback. `DeleteChannel` takes a channel out of the passthrough, so a pair need not be
    // parted by hand first.
    mPassthrough.connect(*source, *sink);
    return 0;
}
int VideoEngineImpl::RemoveFromPassthruConference(int receive, int send) {
    Trace::write(TraceKind::ApiCall, "VideoEngine", receive,
                 "ViEConference::RemoveFromPassthruConference(receive_channel=%d, send_channel=%d)",
                 receive, send);
    const auto source = find(receive);
    const auto sink = find(send);
    if (!source || !sink) {
        return fail(kNoChannel, "Channel not found in ViEConference::RemoveChannelFromPassthruMix");
    }
    mPassthrough.disconnect(*source, *sink);
    return 0;
}

VideoEngineImpl* implOf(VideoEngine* engine) {
    // Valid because `Create` makes engines of this class; a pointer to another kind of VideoEngine
    // must not come here. Null stays null, here and in the conversion to an interface, so
    // `GetInterface` gives null for it.
    return static_cast<VideoEngineImpl*>(engine);
}

VideoCodec makeCodec(VideoCodecType type, const char* name, int payloadType) {
    VideoCodec codec;
    codec.codecType = type;
    // Copies at most 31 characters. The array starts out all zero, so the name is always
    // terminated.
    std::strncpy(codec.plName, name, sizeof codec.plName - 1);
    codec.plType = payloadType;
    codec.width = 352;
    codec.height = 288;
    // In kbit/s, as in the struct. `maxBitrate` is not set here and stays 0.
    codec.startBitrate = 300;
    codec.minBitrate = 50;
    return codec;
}

}  // namespace

std::unique_ptr<VideoEngine> VideoEngine::Create(std::shared_ptr<Orvane::Cameras> cameras) {
    return std::make_unique<VideoEngineImpl>(std::move(cameras));
}

ViEBase* ViEBase::GetInterface(VideoEngine* engine) {
    // The interface is a base of the engine object itself, not an object of its own. There is
    // nothing to release, and the pointer is good as long as the engine; the same holds for the
    // interfaces below.
    return implOf(engine);
}
ViECodec* ViECodec::GetInterface(VideoEngine* engine) {
    return implOf(engine);
}
ViENetwork* ViENetwork::GetInterface(VideoEngine* engine) {
    return implOf(engine);
}
ViERTP_RTCP* ViERTP_RTCP::GetInterface(VideoEngine* engine) {
    return implOf(engine);
}
ViECapture* ViECapture::GetInterface(VideoEngine* engine) {
    return implOf(engine);
}
ViERender* ViERender::GetInterface(VideoEngine* engine) {
    return implOf(engine);
}
ViEConference* ViEConference::GetInterface(VideoEngine* engine) {
    return implOf(engine);
}

std::span<const VideoCodec> ViECodec::codecs() {
    // Static, because the span that is returned only points at the array. It is built on the first
    // call, which the language makes safe between threads. Both payload types lie in the range
    // that RTP leaves to be agreed on, 96 to 127.
    static const VideoCodec all[] = {makeCodec(VideoCodecType::VP8, "VP8", 100),
                                     makeCodec(VideoCodecType::H264, "H264", 126)};
    return all;
}

}  // namespace engine
}  // namespace webrtc
