/*
 * Declares the class that implements the VoEConference interface by passing its calls to an
 * EngineCore, which it refers to but does not own.
 */
#pragma once

#include "../EngineCore.h"
#include "../VoEConference.h"

namespace webrtc {
inline namespace engine {

class VoEConferenceImpl final : public VoEConference {
public:
    explicit VoEConferenceImpl(EngineCore& core) : mCore(core) {}

    int AddToConference(int channel, bool on, int group) override;
    int AddToPassthruConference(int receive, int send) override;
    int RemoveFromPassthruConference(int receive, int send) override;

private:
    EngineCore& mCore;
};

}  // namespace engine
}  // namespace webrtc
