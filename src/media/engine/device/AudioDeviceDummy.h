#pragma once

#include "AudioDevice.h"
#include "BlockClock.h"

namespace webrtc {
inline namespace engine {

/// A sound card that hears silence and plays to nobody, so that a machine without one works.
class AudioDeviceDummy final : public AudioDevice {
public:
    ~AudioDeviceDummy() override;

    int start(Direction direction, Client& client) override;
    void stop(Direction direction) override;
    std::vector<Info> list(Direction) const override { return {{"AudioDummy", "", "", true}}; }
    int choose(Direction, int index) override { return index <= 0 ? 0 : -1; }

private:
    BlockClock mRecord, mPlayout;
};

}  // namespace engine
}  // namespace webrtc
