#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "Channel.h"
#include "Conference.h"
#include "EncoderPool.h"
#include "ModuleThread.h"
#include "OutputMixer.h"
#include "PassthroughLinks.h"
#include "TransmitMixer.h"
#include "VoEHardware.h"
#include "VoiceEngine.h"
#include "device/DeviceControl.h"
#include "processing/AudioProcessor.h"

namespace webrtc {
inline namespace engine {

/// What the faces of one engine share. The owner's thread calls, but for what says otherwise.
class EngineCore final : public AudioDevice::Client {
public:
    explicit EngineCore(const Config& config);
    ~EngineCore();

    /// Remembers why a call fails, and writes it to the trace. Returns -1.
    int fail(int error, const char* why) const;
    /// The same for a question that has no answer yet, which is no error in the trace.
    int hasNoAnswer(int error, const char* why) const;
    int lastError() const { return mLastError; }

    /// The channel, or null with the error of the failed `operation`. `role` is for the trace.
    std::shared_ptr<Channel> channel(int id, const char* operation,
                                     const char* role = "channel") const;

    /// Any thread; null when there is none.
    std::shared_ptr<Channel> findChannel(int id) const;

    /// Any thread; null when nobody with this canonical name is heard.
    std::shared_ptr<Channel> findPeer(const std::string& cname) const;

    int createChannel();

    /// Calls the channel's module while it is started or has a transport.
    void updateModules(Channel& channel);
    void deleteChannel(int id);
    const std::map<int, std::shared_ptr<Channel>>& channels() const { return mChannels; }

    void initialise(std::unique_ptr<AudioDevice> device) { devices.use(std::move(device)); }
    bool isInitialised() const { return devices.device() != nullptr; }

    // What `Init` makes the device of.
    AudioLayer audioLayer = AudioLayer::PlatformDefault;
    std::string inputFile, outputFile;
    std::atomic<bool> isPlayoutFast{false};
    const bool isForCalls;

    bool isMuteAtFirst = false;  ///< the microphone, for later channels

    AudioProcessor processor;
    std::atomic<bool> isMicrophoneProcessed{false};

    /// Until what is mixed now is heard. Any thread.
    int playoutDelayMs() const { return mPlayoutDelayMs; }

    // Those that come later use those before them, and end first.
    ModuleThread modules{"VoiceModules", std::chrono::milliseconds(20)};
    ModuleThread files{"VoiceFiles", std::chrono::milliseconds(40)};
    Recorders recorders;
    Conference conference;
    PassthroughLinks passthrough;
    std::unique_ptr<EncoderPool> encoders;
    TransmitMixer transmit;
    OutputMixer output;
    DeviceControl devices;

private:
    void recorded(BlockView block, int delayMs) override;
    void playout(MutableBlockView block, int delayMs) override;

    std::atomic<int> mPlayoutDelayMs{0};
    mutable std::atomic<int> mLastError{0};
    mutable std::mutex mMutex;  // around the map: packets come on any thread
    std::map<int, std::shared_ptr<Channel>> mChannels;
    int mNextChannel = 0;
    std::set<Channel*> mProcessed;
};

}  // namespace engine
}  // namespace webrtc
