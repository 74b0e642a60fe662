#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace webrtc {
inline namespace engine {

/// Hears and plays 48 kHz, one channel, in blocks of 10 ms. The engine owns it and calls it on its
/// owner's thread.
class AudioDevice {
public:
    enum Direction { Record, Playout };

    struct Info {
        std::string name, guid, hid;
        bool isDefault = false;
    };

    /// Called every 10 ms, each operation on a thread of its own. `delayMs` is the sound's way
    /// between the device's buffer and the air.
    class Client {
    public:
        virtual void recorded(std::span<const std::int16_t, 480> block, int delayMs) = 0;
        virtual void playout(std::span<std::int16_t, 480> block, int delayMs) = 0;

    protected:
        ~Client() = default;
    };

    virtual ~AudioDevice() = default;

    virtual int start(Direction, Client&) = 0;

    /// No call comes afterwards.
    virtual void stop(Direction) = 0;

    virtual std::vector<Info> list(Direction) const { return {}; }

    /// By its place in the list, or -1 or -2 for the default. Also while the direction runs.
    virtual int choose(Direction, int /*index*/) { return -1; }

    virtual int setVolume(Direction, unsigned /*volume*/) { return -1; }
    virtual int volume(Direction, unsigned& /*volume*/) const { return -1; }

    /// True: echo, noise and gain control have work.
    virtual bool hasMicrophone() const { return false; }
};

}  // namespace engine
}  // namespace webrtc
