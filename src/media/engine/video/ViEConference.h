#pragma once

namespace webrtc {
inline namespace engine {

class VideoEngine;

/// Who sees whom.
class ViEConference {
public:
    static ViEConference* GetInterface(VideoEngine* engine);

    /// A member sends its own picture composed with those that the others of its group receive.
    virtual int AddToConference(int channel, bool on, int group = 0) = 0;

    /// What `receive` receives leaves through `send` as it came, without decoding. H.264 alone.
    virtual int AddToPassthruConference(int receive, int send) = 0;
    virtual int RemoveFromPassthruConference(int receive, int send) = 0;

protected:
    ~ViEConference() = default;
};

}  // namespace engine
}  // namespace webrtc
