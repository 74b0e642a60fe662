#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "RtpStream.h"
#include "media/engine/video/ViERender.h"

namespace webrtc_recon {

class MediaStackImpl;
class VideoInterfaces;
class VideoRtpStream;

/// The pictures of one phone: what each stream sends, who is drawn where, and who sees whom.
///
/// Keeps what was wished, works out what follows for the streams that there are, and tells the
/// engine what has changed, again and again until it takes it. Phone's worker.
class VideoMixer {
public:
    /// The source of a stream that sends what is shared; every other one sends the camera.
    static constexpr int kScreenShareSource = 32769;
    static constexpr int kDefaultTarget = -1;

    explicit VideoMixer(MediaStackImpl& stack) : mStack(stack) {}

    const std::vector<std::shared_ptr<recon::RtpStream>>& rtpStreams() const { return mStreams; }
    void addRtpStream(const std::shared_ptr<recon::RtpStream>& stream, int contribution);
    void removeRtpStream(const recon::RtpStream& stream);

    // ---- Sources: capture devices of the engine that run. -1: none

    void setCameraCaptureDevice(int capture);
    void setScreenShareCaptureDevice(int capture);
    /// Peers keep the last picture of the camera, and back.
    void disconnectCaptureDevice();
    void reconnectCaptureDevice();

    // ---- Surfaces, for the stream of a channel or, with `kDefaultTarget`, for all that have none

    void addVideoRenderer(int channel, void* surface, webrtc::SurfaceType type);
    void removeVideoRenderer(int channel);

    /// Whether the streams of one conference see each other.
    void setEngineConferenceEnabled(bool enabled);

    /// A stream has started, stopped, paused or gone on.
    void update();
    /// The engine ends, and what runs in it.
    void forgetEngine();

private:
    struct Target {
        void* surface = nullptr;
        webrtc::SurfaceType type = webrtc::SurfaceType::None;
        friend bool operator==(const Target&, const Target&) = default;
        friend auto operator<=>(const Target&, const Target&) = default;
    };
    struct Place {  ///< one of `count` on the surface
        Target target;
        int index = 0, count = 0;
        friend bool operator==(const Place&, const Place&) = default;
    };
    struct Member {
        VideoRtpStream* stream = nullptr;
        int contribution = 0;
        // As the engine has it
        int capture = -1;
        int group = 0;
        std::optional<Place> place = Place();  ///< null: it may be another surface by now
    };

    void tellStarted(bool isShare);
    int sourceOf(const VideoRtpStream& stream) const;
    std::map<const VideoRtpStream*, int> groups();
    std::map<const VideoRtpStream*, Place> places() const;
    bool show(VideoInterfaces& video, int channel, const Place& place) const;
    int groupNumber(int mixId);

    MediaStackImpl& mStack;
    std::vector<std::shared_ptr<recon::RtpStream>> mStreams;
    std::vector<Member> mMembers;  ///< beside `mStreams`
    int mCamera = -1, mScreenShare = -1;
    bool mIsMuted = false, mIsConferenceEnabled = true;
    std::map<int, Target> mTargets;
    std::map<int, int> mGroupNumbers;  ///< of the engine, by mix id
};

}  // namespace webrtc_recon
