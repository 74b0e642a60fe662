#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace Orvane {

enum class SoundDirection { Record, Playout };
enum class SoundEvent { DefaultChanged, DevicesChanged, Lost, Back };

struct SoundDevice {
    std::string name;
    std::string guid;  ///< the server's own name of the device
    std::string hid;   ///< serial number, else the place on the bus, else empty
    bool isDefault = false;
};

/// One open device: 48 kHz, one channel, 16 bits. Belongs to one thread.
class SoundStream {
public:
    virtual ~SoundStream() = default;

    /// Waits until the whole block has been heard or taken; false when the device has gone.
    virtual bool read(std::span<std::int16_t> block) = 0;
    virtual bool write(std::span<const std::int16_t> block) = 0;

    /// How long sound is under way in the device now.
    virtual int delayMs() = 0;
};

/// The one connection to the system's sound server, which refuses a 65th client. Any thread.
class SoundServer {
public:
    /// The running connection or a new one; it ends with its last user.
    static std::shared_ptr<SoundServer> shared();

    virtual ~SoundServer() = default;

    /// As last heard. Only the first question waits for the connection, for a second at most.
    virtual std::vector<SoundDevice> devices(SoundDirection) = 0;

    /// An empty guid opens the default device and follows it when it changes. Null when it fails.
    virtual std::unique_ptr<SoundStream> open(SoundDirection, const std::string& guid,
                                              int latencyMs) = 0;

    /// The device's own volume, 0 to 255; an empty guid is the default. False when it is not known.
    virtual bool volume(SoundDirection, const std::string& guid, unsigned& volume) = 0;
    virtual bool setVolume(SoundDirection, const std::string& guid, unsigned volume) = 0;

    /// Calls on the connection's thread; `unwatch` returns when no call is under way.
    virtual int watch(std::function<void(SoundEvent)>) = 0;
    virtual void unwatch(int id) = 0;
};

}  // namespace Orvane
