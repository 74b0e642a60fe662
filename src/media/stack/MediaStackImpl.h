#pragma once

#include <functional>
#include <string>

#include "AudioProcessing.h"
#include "MediaStack.h"
#include "MediaStackConfig.h"

namespace resip {
class Reactor;
}

namespace webrtc_recon {

class AudioRtpStream;
class CodecFactoryImpl;
class EngineInterfaces;
class MixerImpl;
class VideoRtpStream;
class VoiceChannel;

/// The media of one phone over the engine that the phones of its worker share.
///
/// Lives on that worker. What the application has chosen, codecs included, is kept from the start
/// on and put into the engine whenever there is one.
class MediaStackImpl final : public recon::MediaStack {
public:
    /// What holds for the phone's own streams, those that run too.
    struct StreamSettings {
        bool micMuted = false;
        bool musicOnHold = false;  ///< who is on hold hears what is played to him
        bool rxGainBoost = false;
        // From the next start on
        bool vadEnabled = false;
        int vadMode = 0;  ///< 0 to 3: how readily a sound passes for silence
    };

    MediaStackImpl(resip::Reactor& worker, resip::ReactorFactory& transports);
    ~MediaStackImpl() override;

    // ---- Start and end

    /// False when the engine does not start, or another phone uses other sound devices. Does
    /// nothing while it runs.
    bool initialize();
    /// Ends every stream, and the engine if nobody else uses it.
    void shutdown();
    bool isInitialized() const { return mEngine != nullptr; }
    /// Null while the stack is not started. Ask each time: the next start may bring another.
    EngineInterfaces* engine() const { return mEngine.get(); }
    /// Whether a start with this layer would get its devices.
    bool canUse(webrtc::AudioLayer layer) const;

    // ---- What the application chooses

    /// In force from the next start of the stack or of a stream on.
    MediaStackConfig& config() { return mConfig; }

    const StreamSettings& streamSettings() const { return mSettings; }
    void setMicMute(bool muted);
    void setMoHEnabled(bool enabled);
    void setRxGainBoost(bool on);
    void setVadSettings(bool enabled, int mode);

    /// This is of the engine, and so of every phone that shares it.
    void changeProcessing(const std::function<void(AudioProcessing&)>& change);
    /// For the next engine.
    void setAudioDeviceFile(const std::string& input, const std::string& output);

    // ---- Streams

    std::shared_ptr<recon::RtpStream> createRtpStream(
        int mixId, int mediaType, std::shared_ptr<flowmanager::Flow> rtp,
        std::shared_ptr<flowmanager::Flow> rtcp) override;
    std::shared_ptr<recon::Mixer> getMixer() override;
    std::shared_ptr<recon::CodecFactory> getCodecFactory() override;
    resip::ReactorFactory& getMediaTransportsReactorFactory() override { return mTransports; }

    int numActiveRtpStreams() const;
    MixerImpl& mixer() const { return *mMixer; }
    CodecFactoryImpl& codecs() const { return *mCodecs; }
    resip::Reactor& worker() const { return mWorker; }

private:
    std::shared_ptr<recon::RtpStream> createVideoStream(int mixId,
                                                        std::shared_ptr<flowmanager::Flow> rtp,
                                                        std::shared_ptr<flowmanager::Flow> rtcp);
    void forEachStream(const std::function<void(AudioRtpStream&)>& call);
    void applySettings();

    resip::Reactor& mWorker;
    resip::ReactorFactory& mTransports;
    const std::shared_ptr<CodecFactoryImpl> mCodecs;
    const std::shared_ptr<MixerImpl> mMixer;
    std::shared_ptr<EngineInterfaces> mEngine;  ///< while the stack is started, and nowhere else

    MediaStackConfig mConfig;
    StreamSettings mSettings;
    AudioProcessing mProcessing;
    std::string mInputFile;
    std::string mOutputFile;

    std::vector<std::weak_ptr<AudioRtpStream>> mStreams;
    std::vector<std::weak_ptr<VideoRtpStream>> mVideoStreams;
    std::vector<std::shared_ptr<VoiceChannel>> mChannels;  ///< some outlive their streams
};

}  // namespace webrtc_recon
