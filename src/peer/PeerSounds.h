#pragma once

#include "MediaTable.h"
#include "PeerEvents.h"
#include "media/engine/VoEFile.h"
#include "reactor/DeadlineTimer.h"

namespace webrtc_recon {
class MediaStackImpl;
}

namespace Orvane {
namespace PeerConnection {

/// What plays to the peer, on the connection's first audio stream. A sound waits until the peer can
/// hear it. Phone's worker.
class PeerSounds final : public std::enable_shared_from_this<PeerSounds>,
                         private webrtc::VoEFileEventObserver,
                         private resip::DeadlineTimerHandler {
public:
    PeerSounds(PeerEvents& events, PeerConnectionHandle connection, const MediaTable& media,
               std::shared_ptr<webrtc_recon::MediaStackImpl> stack);
    /// Stops what plays, without an event.
    ~PeerSounds() override;

    void play(PlaySoundHandle handle, const orv::string& resource, bool repeat);
    void stop(PlaySoundHandle handle) { complete(handle); }

    // ---- News of the streams

    void onUsable(MediaStreamHandle medium);
    void onFailed(MediaStreamHandle medium, const char* why);
    /// Some may have gone.
    void onStreams();

private:
    struct Sound {
        std::string resource;
        bool repeat = false;
        MediaStreamHandle medium = 0;
        std::weak_ptr<webrtc_recon::RtpStreamImpl> stream;
        bool isPlaying = false;
        int fileChannel = -1;  ///< that reports the file's end
        std::unique_ptr<resip::DeadlineTimer> end;
    };
    using Sounds = std::map<PlaySoundHandle, Sound>;

    void OnLocallyPlayingFileFinished(int channel) override;
    void onTimer(unsigned short timerId, void* userData) override;

    /// Each gives back why it cannot be, or null.
    const char* prepare(Sound& sound, const orv::string& resource, bool repeat) const;
    const char* start(PlaySoundHandle handle, Sound& sound);
    const char* startFile(Sound& sound, webrtc_recon::RtpStreamImpl& stream);

    void begin(PlaySoundHandle handle);
    void onEnd(PlaySoundHandle handle);  ///< by itself
    void silence(Sound& sound);
    void endAfter(int ms, PlaySoundHandle handle, Sound& sound);
    void complete(PlaySoundHandle handle);
    void fail(PlaySoundHandle handle, const char* why);
    void failAll(const char* why, const std::function<bool(const Sound&)>& matches);

    PeerEvents& mEvents;
    const PeerConnectionHandle mConnection;
    const MediaTable& mMedia;
    const std::shared_ptr<webrtc_recon::MediaStackImpl> mStack;
    Sounds mSounds;
};

}  // namespace PeerConnection
}  // namespace Orvane
