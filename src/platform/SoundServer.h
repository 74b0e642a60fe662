#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace Orvane {

enum class SoundDirection { Record, Playout };
/// The system may do more for calls: pause music, or switch a wireless headset's microphone on.
enum class SoundUse { Call, Other };
enum class SoundEvent { DevicesChanged, Lost, Back };  ///< another default is a change, too

struct SoundDevice {
    std::string name;
    std::string guid;  ///< the server's own name of the device; a wireless one keeps it in calls
    std::string hid;   ///< serial number, else the place on the bus, else empty
    bool isDefault = false;
};

/// One device on its way to be open, or open: 48 kHz, one channel, 16 bits. Belongs to one thread.
class SoundStream {
public:
    enum class State { Opening, Open, Gone };
    struct Options {
        SoundUse use = SoundUse::Other;
        int latencyMs = 20;
    };

    virtual ~SoundStream() = default;
    virtual State state() const = 0;

    /// Waits until so many samples can be read, or written. False when that takes longer than
    /// `patience`: the server may hang.
    virtual bool wait(std::size_t samples, std::chrono::milliseconds patience) = 0;

    // After a successful `wait`, the one that fits the stream's direction.
    virtual void read(std::span<std::int16_t> samples) = 0;
    virtual void write(std::span<const std::int16_t> samples) = 0;

    /// How long what is written now takes until it is heard: with a wireless headset, much longer
    /// than was asked for. 0 until the server has said so.
    virtual int delayMs() const = 0;
};

/// The one connection to the system's sound server, which refuses a 65th client. Any thread.
class SoundServer {
public:
    /// The running connection or a new one; it ends with its last user.
    static std::shared_ptr<SoundServer> shared();

    virtual ~SoundServer() = default;

    /// As last heard. Only the first question waits for the connection, for a second at most.
    virtual std::vector<SoundDevice> devices(SoundDirection) = 0;

    /// Returns at once. An empty guid is the default device, also when that changes later. Null
    /// while there is no connection.
    virtual std::unique_ptr<SoundStream> open(SoundDirection, const std::string& guid,
                                              const SoundStream::Options&) = 0;

    /// Whether it has told its devices, and this is none of them; with an empty guid, whether there
    /// is none at all. Returns at once.
    virtual bool isMissing(SoundDirection, const std::string& guid) = 0;

    /// The device's own volume, 0 to 255, as last heard; an empty guid is the default. False
    /// without such a device.
    virtual bool volume(SoundDirection, const std::string& guid, unsigned& volume) = 0;
    virtual bool setVolume(SoundDirection, const std::string& guid, unsigned volume) = 0;

    /// Calls on the connection's thread, where the last `SoundServer` must not be dropped. Who
    /// comes while there is no server hears `Lost` at once, before this returns. `unwatch` returns
    /// when no call is under way.
    virtual int watch(std::function<void(SoundEvent)>) = 0;
    virtual void unwatch(int id) = 0;
};

}  // namespace Orvane
