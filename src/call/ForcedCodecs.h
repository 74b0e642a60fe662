#pragma once

#include <orvane/SipConversationSettings.h>

#include <vector>

#include "media/codecs/CodecFactoryImpl.h"

namespace Orvane {
namespace SipConversation {

/// The codecs that a call names are offered, whatever the phone's catalogue says, for as long as
/// this lives.
class ForcedCodecs {
public:
    ForcedCodecs(const webrtc_recon::CodecFactoryImpl& catalogue,
                 const orv::vector<MediaInfo>& media) {
        for (const MediaInfo& medium : media) {
            const AudioCodec& wanted = medium.audioCodec;
            if (medium.mediaType != MediaType_Audio || !wanted.plname[0]) continue;
            const auto codec = catalogue.getAudioCodecByName(
                std::string_view(wanted.plname, strnlen(wanted.plname, sizeof wanted.plname)),
                wanted.plfreq ? wanted.plfreq : -1);
            if (!codec) continue;
            mBefore.push_back({codec, codec->enabled, codec->priority});
            codec->enabled = true;
            codec->priority = wanted.priority;
        }
    }
    ~ForcedCodecs() {
        for (const Before& before : mBefore) {
            before.codec->enabled = before.enabled;
            before.codec->priority = before.priority;
        }
    }
    ForcedCodecs(const ForcedCodecs&) = delete;
    ForcedCodecs& operator=(const ForcedCodecs&) = delete;

private:
    struct Before {
        std::shared_ptr<webrtc_recon::ZmsiCodec> codec;
        bool enabled;
        unsigned priority;
    };
    std::vector<Before> mBefore;
};

}  // namespace SipConversation
}  // namespace Orvane
