#pragma once

#include <memory>
#include <vector>

#include "RtpStream.h"

namespace recon {

/// Who hears whom, and who hears the microphone, among the streams of one phone. Phone's worker.
class Mixer {
public:
    virtual ~Mixer() = default;

    /// 0 audio, 1 video; none for other types.
    virtual const std::vector<std::shared_ptr<RtpStream>>& rtpStreams(int mediaType) const = 0;

    /// From now on the stream counts among the phone's calls. With a contribution of 0 it stays out
    /// of their conference; any other value lets it in. A second time changes the contribution.
    virtual void addRtpStream(std::shared_ptr<RtpStream> stream, int contribution) = 0;
    virtual void removeRtpStream(std::shared_ptr<RtpStream> stream) = 0;

    /// As long as somebody has acquired it, the sound device stays open between two calls.
    virtual void acquireLocalDevice() = 0;
    virtual void releaseLocalDevice() = 0;
};

/// Hears of the phone's audio streams. Phone's worker.
struct MixerObserver {
    virtual ~MixerObserver() = default;
    virtual void onRtpStreamAdded(std::shared_ptr<RtpStream> stream) = 0;
    virtual void onRtpStreamRemoved(std::shared_ptr<RtpStream> stream) = 0;
};

}  // namespace recon
