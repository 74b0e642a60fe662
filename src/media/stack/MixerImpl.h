#pragma once

#include <map>

#include "Mixer.h"
#include "VideoMixer.h"

namespace webrtc_recon {

class EngineInterfaces;
class MediaStackImpl;
class RtpStreamImpl;

/// The streams that take part in a phone's calls, and the conferences that they make.
///
/// Streams that send, are not paused, let others in and have one mix id hear each other: that is
/// how two calls of a phone become a conference.
class MixerImpl final : public recon::Mixer {
public:
    explicit MixerImpl(MediaStackImpl& stack) : mStack(stack), mVideo(stack) {}

    const std::vector<std::shared_ptr<recon::RtpStream>>& rtpStreams(int mediaType) const override;
    void addRtpStream(std::shared_ptr<recon::RtpStream> stream, int contribution) override;
    void removeRtpStream(std::shared_ptr<recon::RtpStream> stream) override;
    void acquireLocalDevice() override;
    void releaseLocalDevice() override;

    /// Not owned; each leaves before it ends.
    void addObserver(recon::MixerObserver* observer);
    void removeObserver(recon::MixerObserver* observer);

    VideoMixer& video() { return mVideo; }
    /// See RtpStreamImpl. Null does nothing.
    void setTwins(const std::shared_ptr<RtpStreamImpl>& stream, int number);

    /// A stream has started, stopped, paused or gone on.
    void updateConferences();
    /// Whether the sound device stays open without a stream.
    bool keepsDeviceOpen() const { return mDeviceUsers > 0; }
    /// The engine ends, and its conferences with it.
    void forgetEngine();

private:
    struct Member {
        int contribution = 0;
        int group = 0;  ///< the engine's; 0: in no conference
    };
    int groupNumber(int mixId);

    MediaStackImpl& mStack;
    std::vector<std::shared_ptr<recon::RtpStream>> mAudio;
    std::map<const recon::RtpStream*, Member> mMembers;
    std::map<int, int> mGroupNumbers;  ///< of the engine, by mix id
    std::vector<recon::MixerObserver*> mObservers;
    int mDeviceUsers = 0;
    VideoMixer mVideo;
};

}  // namespace webrtc_recon
