#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "Block.h"
#include "CodecInst.h"
#include "DtmfInbandExt.h"
#include "Forward.h"
#include "LevelMeter.h"
#include "ModuleThread.h"
#include "SendPath.h"
#include "jitter/JitterBuffer.h"
#include "rtp/ModuleRtpRtcpImpl.h"

namespace webrtc {
inline namespace engine {

/// One stream out and one back: the packets' side of a call.
///
/// The owner's thread makes, changes and ends it; packets come on any thread, sound is asked for on
/// the playout thread and given on the record thread, observers are called on the module thread.
class Channel final : public ModuleRtpRtcpImpl::Client, public ModuleThread::Module {
public:
    explicit Channel(int id) : mId(id), mRtp(*this, id), mSendPath(id, mRtp), mTone(id) {}

    int id() const { return mId; }
    ModuleRtpRtcpImpl& rtp() { return mRtp; }
    SendPath& sendPath() { return mSendPath; }
    JitterBuffer& jitter() { return mJitter; }

    /// Sounds to the peer in place of the microphone.
    DtmfInbandExt& tone() { return mTone; }

    // The owner's thread.

    bool hasSendCodec = false;  ///< else it is the one that everybody knows
    void startSend();

    /// Ends tones too.
    void stopSend();

    /// Null takes the transport away and returns when no packet is being given to it.
    void setTransport(Transport* transport);
    bool hasTransport() const { return mTransport != nullptr; }

    /// Binds the codec's payload type, or unbinds the codec when that is -1.
    bool bind(const CodecInst& codec);

    /// The bound codec of the same name, rate and number of channels; null for none.
    const CodecInst* bound(const CodecInst& codec) const;
    const CodecInst* lastDecoded() const;

    void startReceive();
    void stopReceive();
    bool isReceiving() const { return mReceiving; }

    // Any thread.

    bool received(std::span<const std::uint8_t> packet);
    bool receivedRtcp(std::span<const std::uint8_t> packet);

    /// Nothing is heard, also not in a conference and by recorders; all else goes on.
    void setPlayoutOnHold(bool on) { mPlayoutOnHold = on; }
    void setMixed(bool on) { mMixed = on; }
    bool isMixed() const { return mMixed; }
    void setVolume(float scaling) { mVolume = scaling; }
    float volume() const { return mVolume; }
    unsigned outputLevel() const { return mOutputLevel.level(); }

    /// The record thread: muted, or a file's.
    void replaceMicrophone(MutableBlockView block);

    // The playout thread.

    /// The next 10 ms as streams, recorders and conferences hear them.
    void pull(MutableBlockView block);

    /// Makes of them what is heard at the speaker.
    void scaleForSpeaker(MutableBlockView block);

    /// The module thread: RTCP and observers.
    void process() override;

private:
    bool sendRtp(std::span<const std::uint8_t> packet) override;
    bool sendRtcp(std::span<const std::uint8_t> packet) override;
    void onReportBlocks(const std::vector<ReportBlock>& blocks) override;

    const int mId;

    // RTP and RTCP leave side by side; the owner takes both locks to change the transport.
    std::mutex mSendingRtp, mSendingRtcp;
    Transport* mTransport = nullptr;

    ModuleRtpRtcpImpl mRtp;
    SendPath mSendPath;
    DtmfInbandExt mTone;

    std::map<std::uint8_t, CodecInst> mReceiveCodecs;  // the owner's
    JitterBuffer mJitter;
    std::mutex mReceivingPacket;  // so that none slips in behind a stop
    bool mReceiving = false;

    std::atomic<bool> mPlayoutOnHold{false}, mMixed{true};
    std::atomic<float> mVolume{1};
    LevelMeter mOutputLevel;
};

}  // namespace engine
}  // namespace webrtc
