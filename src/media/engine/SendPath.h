#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "Block.h"
#include "Forward.h"
#include "Passthrough.h"
#include "coding/CodecTable.h"

namespace webrtc {
inline namespace engine {

/// A channel's way from the microphone to the packets.
class SendPath {
public:
    /// `isReady` tells whether anything can leave.
    SendPath(int channel, ModuleRtpRtcpImpl& rtp, std::function<bool()> isReady);
    ~SendPath();

    // The owner's thread.

    /// Applies `change` to the settings. While blocks come, the new encoder begins with the next
    /// packet. False when no encoder is like that; the old one stays. So it does when nothing
    /// changes: to the peer's decoder, which goes on, another one's beginning can be a bang.
    template <class Change>
    bool configure(Change change) {
        EncoderSettings settings = mSettings;
        change(settings);
        return settings == mSettings || use(settings);
    }
    const EncoderSettings& settings() const { return mSettings; }

    /// Between them blocks come. The stream goes on where the time has got to meanwhile.
    void start();
    void stop();

    /// False when there is one.
    bool setObserver(EncodedAudioObserver& observer);

    /// What another channel receives leaves in place of the own voice, once there is some. Null
    /// ends that.
    void setPassthrough(std::unique_ptr<Passthrough> passthrough);
    Passthrough* passthrough() const { return mPassthrough.get(); }

    // Any thread.

    void setMute(bool on) { mMute = on; }
    bool isMute() const { return mMute; }
    void setOnHold(bool on) { mOnHold = on; }
    bool isOnHold() const { return mOnHold; }
    /// Whether the peer hears what is encoded.
    bool isHeard() const { return mRunning && !mOnHold; }
    void setProjectedLoss(double share) { mProjectedLoss = share; }

    /// Encodes and sends the channel's next 10 ms; the record thread or an encoder's.
    void encode(BlockView block);

private:
    struct Stage;
    bool use(const EncoderSettings& settings);
    void replaceStage();
    void encodeVoice(BlockView block);
    void passOn(Passthrough& passthrough);
    void send(const EncodedInfo& info);

    const int mChannel;
    ModuleRtpRtcpImpl& mRtp;
    const std::function<bool()> mIsReady;
    EncoderSettings mSettings;
    std::atomic<bool> mMute{false}, mOnHold{false};
    std::atomic<double> mProjectedLoss{0};

    // Held while a block is encoded and sent; the owner only swaps what it has prepared.
    std::mutex mEncoding;
    std::atomic<bool> mRunning{false};
    std::unique_ptr<Stage> mStage;
    std::unique_ptr<Stage> mOther;  // the next one, or one that has been replaced
    bool mOtherIsNext = false;
    EncodedAudioObserver* mObserver = nullptr;
    std::unique_ptr<Passthrough> mPassthrough;
    std::optional<std::uint32_t> mPassthroughOffset;  // from its timestamps to ours
    std::uint32_t mTimestamp = 0;
    bool mSilent = true;  // the next packet opens a talkspurt
    std::int64_t mStoppedMs = 0;
};

}  // namespace engine
}  // namespace webrtc
