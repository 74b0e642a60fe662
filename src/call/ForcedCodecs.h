#pragma once

#include <orvane/SipConversationSettings.h>

#include <cstring>
#include <vector>

#include "media/codecs/CodecFactoryImpl.h"

namespace Orvane {
namespace SipConversation {

/// A call that names a codec offers it before those of the same priority, whatever the phone's
/// catalogue says, for as long as this lives.
class ForcedCodecs {
public:
    ForcedCodecs(const webrtc_recon::CodecFactoryImpl& catalogue,
                 const orv::vector<MediaInfo>& media) {
        for (const MediaInfo& medium : media) {
            if (medium.mediaType == MediaType_Audio) force(catalogue, medium.audioCodec);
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
    void force(const webrtc_recon::CodecFactoryImpl& catalogue, const AudioCodec& wanted) {
        const std::string_view name(wanted.plname, strnlen(wanted.plname, sizeof wanted.plname));
        if (name.empty()) return;
        const auto named = catalogue.getAudioCodecByName(name, wanted.plfreq ? wanted.plfreq : -1);
        if (!named) return;
        for (const auto& codec : catalogue.audioCodecs()) {
            mBefore.push_back({codec, codec->enabled, codec->priority});
            if (codec->priority == wanted.priority) ++codec->priority;
        }
        named->enabled = true;
        named->priority = wanted.priority;
    }

    struct Before {
        std::shared_ptr<webrtc_recon::ZmsiCodec> codec;
        bool enabled;
        unsigned priority;
    };
    std::vector<Before> mBefore;
};

}  // namespace SipConversation
}  // namespace Orvane
