#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "Block.h"
#include "ChannelObservers.h"
#include "CodecInst.h"
#include "DtmfInbandExt.h"
#include "DtmfQueue.h"
#include "Forward.h"
#include "LevelMeter.h"
#include "Limiter.h"
#include "ModuleThread.h"
#include "PayloadForwarder.h"
#include "SendPath.h"
#include "TransportSlot.h"
#include "file/FileSlot.h"
#include "file/StreamTap.h"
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
    /// Digits that are heard here too sound in `localTone`.
    Channel(int id, DtmfInbandExt& localTone);

    int id() const { return mId; }
    ModuleRtpRtcpImpl& rtp() { return mRtp; }
    SendPath& sendPath() { return mSendPath; }
    JitterBuffer& jitter() { return mJitter; }
    PayloadForwarder& forwarder() { return mForwarder; }
    ChannelObservers& observers() { return mObservers; }

    /// Sounds to the peer in place of the microphone.
    DtmfInbandExt& tone() { return mTone; }
    DtmfQueue& digits() { return mDigits; }

    // The owner's thread.

    bool hasSendCodec = false;  ///< else it is the one that everybody knows
    void startSend();

    /// Ends tones too.
    void stopSend();

    /// Null takes the transport away and returns when no packet is being given to it.
    void setTransport(Transport* transport) { mTransport.set(transport); }
    bool hasTransport() const { return mTransport.isSet(); }

    /// Binds the codec's payload type, or unbinds the codec when that is -1.
    bool bind(const CodecInst& codec);
    /// Binds these and unbinds all others. A codec may have several types.
    bool bindOnly(std::span<const CodecInst> codecs);

    /// The first bound codec of the same name, rate and number of channels; null for none.
    const CodecInst* bound(const CodecInst& codec) const;
    const CodecInst* lastDecoded() const;

    void startReceive();
    void stopReceive();
    bool isReceiving() const { return mReceiving; }

    /// In place of the microphone or, with `mix`, beside it. Null stops; so below.
    void playAsMicrophone(std::unique_ptr<FilePlayer> player, bool mix = false);
    void playLocally(std::unique_ptr<FilePlayer> player);
    bool isPlayingLocally() const { return mLocalFile.isPlaying(); }

    /// What is received goes there too.
    void setTap(std::unique_ptr<StreamTap> tap);

    // Any thread.

    bool received(std::span<const std::uint8_t> packet);
    bool receivedRtcp(std::span<const std::uint8_t> packet);
    void setTelephoneEventType(std::uint8_t type) { mTelephoneEventType = type; }

    /// Nothing is heard, also not in a conference and by recorders; all else goes on.
    void setPlayoutOnHold(bool on) { mPlayoutOnHold = on; }
    void setMixed(bool on) { mMixed = on; }
    bool isMixed() const { return mMixed; }
    void setVolume(float scaling) { mVolume = scaling; }
    float volume() const { return mVolume; }
    unsigned outputLevel() const { return mOutputLevel.level(); }
    void clearOutputLevel() { mOutputLevel.clear(); }

    // The record thread.

    /// Makes of the microphone what this channel hears of it, and of a file.
    void replaceMicrophone(MutableBlockView block);

    /// What it was made of in the latest 10 ms.
    struct Voice {
        bool hasMicrophone = false;
        Block file{};  ///< silence when none plays
    };
    const Voice& voice() const { return mVoice; }

    // The playout thread.

    /// The next 10 ms as streams, recorders and conferences hear them.
    void pull(MutableBlockView block);

    /// Makes of them what is heard at the speaker.
    void scaleForSpeaker(MutableBlockView block);

    /// False when no file plays here.
    bool nextOfLocalFile(MutableBlockView block);

    /// The module thread.
    void process() override;

private:
    bool sendRtp(std::span<const std::uint8_t> packet) override {
        return mTransport.sendRtp(packet);
    }
    bool sendRtcp(std::span<const std::uint8_t> packet) override {
        return mTransport.sendRtcp(packet);
    }
    void onReportBlocks(const std::vector<ReportBlock>& blocks) override;
    void onVoipMetric(const RTCPVoIPMetric& metric) override { mObservers.reported(metric); }
    void onApplicationData(std::uint8_t subType, std::uint32_t name,
                           std::span<const std::uint8_t> data) override {
        mObservers.reported(subType, name, data);
    }
    bool addDecoder(const CodecInst& codec);
    void sendDigits();
    void play(FileSlot& slot, std::unique_ptr<FilePlayer> player);

    const int mId;
    DtmfInbandExt& mLocalTone;

    TransportSlot mTransport;
    ModuleRtpRtcpImpl mRtp;
    ChannelObservers mObservers;

    SendPath mSendPath;
    DtmfInbandExt mTone;
    DtmfQueue mDigits;
    std::atomic<std::uint8_t> mTelephoneEventType{106};
    FileSlot mMicrophoneFile;
    std::atomic<bool> mMixFile{false};
    Limiter mMicrophoneLimiter;
    Voice mVoice;

    std::vector<CodecInst> mReceiveCodecs;  // the owner's
    std::mutex mReceivingPacket;            // so that none slips in behind a stop
    bool mReceiving = false;
    JitterBuffer mJitter;
    PayloadForwarder mForwarder;

    std::atomic<bool> mPlayoutOnHold{false}, mMixed{true};
    std::atomic<float> mVolume{1};
    LevelMeter mOutputLevel;
    FileSlot mLocalFile;
    std::mutex mTapping;  // held while the tap takes a block
    std::unique_ptr<StreamTap> mTap;
};

}  // namespace engine
}  // namespace webrtc
