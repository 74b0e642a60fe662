#pragma once

#include "Forward.h"

namespace webrtc {
inline namespace engine {

/// Who hears whom.
class VoEConference {
public:
    static VoEConference* GetInterface(VoiceEngine* engine);

    /// A member sends the microphone and all that the others of its group receive.
    virtual int AddToConference(int channel, bool on, int group = 0) = 0;

    /// What `receive` receives leaves through `send` as it came, without decoding.
    virtual int AddToPassthruConference(int receive, int send) = 0;
    virtual int RemoveFromPassthruConference(int receive, int send) = 0;

protected:
    ~VoEConference() = default;
};

}  // namespace engine
}  // namespace webrtc
