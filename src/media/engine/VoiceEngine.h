#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace webrtc {
inline namespace engine {

struct Config {
    int encoderThreads = 0;  ///< 0: the microphone's thread encodes for all channels
    /// False for an engine that plays sounds to this side's user: it begins when the speaker is
    /// open.
    bool isForCalls = true;
};

/// Turns voices into packets and packets into voices, and mixes, plays and records them.
///
/// Its faces (`VoEBase::GetInterface(engine)` and so on) live as long as the engine. One owner's
/// thread makes all calls, one at a time; what may be called on any thread says so. Several engines
/// run side by side.
///
/// Operations return 0, or -1, which leaves everything as it was and sets `VoEBase::LastError`:
///
///     8002  no such channel              9004   microphone cannot be opened
///     8005  invalid argument             9005   speaker cannot be opened
///     8018  channel is sending already   9033   value cannot be had
///     8026  engine not initialised       10016  file cannot be opened, or is no WAV
///     8027  channel is not sending       10018  file: no permission, or a read-only place
///     8061  microphone status or volume  10026  RTP module refused
///     8088  observer already set         10028  audio device refused
///     8090  sound card refused
///     8112  engine already initialised
///
/// Every call that takes an object away (`DeRegister...`, `Stop...`, `Destroy...`, `DeleteChannel`)
/// returns when no call into the object is under way, and none comes afterwards. Hold no lock
/// meanwhile that the object takes. Observers are called on one thread, one after the other.
class VoiceEngine {
public:
    /// Null when it fails.
    static std::unique_ptr<VoiceEngine> Create(const Config& config = {});

    // ---- For pictures of the same peer, which are to be in step. Any thread.

    /// From the clock of the peer with this canonical name until its sound is heard, in ms. Null
    /// while nobody of that name is heard.
    virtual std::optional<std::int64_t> soundDelay(const std::string& cname) const = 0;
    /// Lets that sound wait for at least so many ms.
    virtual void setLeastSoundDelay(const std::string& cname, int ms) = 0;

    /// Ends every channel, finishes recordings and joins every thread.
    virtual ~VoiceEngine() = default;
};

}  // namespace engine
}  // namespace webrtc
