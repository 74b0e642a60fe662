#pragma once

#include <memory>

#include "CodecFactory.h"
#include "ZmsiCodec.h"
#include "ZmsiVideoCodec.h"

namespace webrtc_recon {

/// The catalogue of the codecs that the engine has, with what the application has chosen. It needs
/// no running engine and lives as long as the media stack.
class CodecFactoryImpl final : public recon::CodecFactory {
public:
    using Codecs = std::vector<std::shared_ptr<ZmsiCodec>>;
    using VideoCodecs = std::vector<std::shared_ptr<ZmsiVideoCodec>>;

    CodecFactoryImpl();

    /// In the order of offers: by priority, then the better codec first.
    Codecs audioCodecs() const;
    /// Null when there is none. The rate is the codec's own or the one of session descriptions; -1
    /// means any.
    std::shared_ptr<ZmsiCodec> getAudioCodecByName(std::string_view name, int rate) const;
    /// By the name that people read, or by the one of session descriptions.
    std::shared_ptr<ZmsiCodec> getAudioCodecByDisplayName(std::string_view name) const;

    // The same for video. RTX is one of them, and switched off at first.
    VideoCodecs videoCodecs() const;
    std::shared_ptr<ZmsiVideoCodec> getVideoCodecByName(std::string_view name) const;
    std::shared_ptr<ZmsiVideoCodec> getVideoCodecByDisplayName(std::string_view name) const;

    void getSdpCodecs(bool audio, bool video, bool disabledToo, recon::SdpCodecs& list) override;
    void reserveCodecs(recon::SdpCodecs& list) override;
    void releaseCodecs(const recon::SdpCodecs& list) override;
    void adjustOutgoingCodec(const resip::Data& name, int rate,
                             const sdpcontainer::SdpCodec& negotiated,
                             resip::SdpCodec& written) override;
    std::optional<sdpcontainer::SdpCodec> findMatchingCodec(recon::SdpCodecs& known,
                                                            const recon::SdpCodecs& candidates,
                                                            const sdpcontainer::SdpCodec& wanted,
                                                            int& index) override;

private:
    void addAudio(bool disabledToo, recon::SdpCodecs& list) const;
    void addVideo(bool disabledToo, recon::SdpCodecs& list) const;
    bool meansTheSame(const sdpcontainer::SdpCodec& a, const sdpcontainer::SdpCodec& b) const;

    // In the order in which they were made
    Codecs mAudio;
    VideoCodecs mVideo;
};

}  // namespace webrtc_recon
