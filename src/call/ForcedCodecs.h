/*
 * Changes the priorities in the shared catalogue for the codecs that a call names, and writes
 * recorded values back on destruction. The codec objects themselves are changed, so whoever reads
 * the catalogue in the meantime sees the forced order.
 */
#pragma once

#include <orvane/SipConversationSettings.h>

#include <cstring>
#include <functional>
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
            if (medium.mediaType == MediaType_Audio) {
                const AudioCodec& wanted = medium.audioCodec;
                const std::string_view name = textOf(wanted.plname);
                if (name.empty()) continue;
                // A rate of 0 goes to the lookup as -1.
                force(catalogue.getAudioCodecByName(name, wanted.plfreq ? wanted.plfreq : -1),
                      catalogue.audioCodecs(), wanted.priority);
            } else if (medium.mediaType == MediaType_Video) {
                const std::string_view name = textOf(medium.videoCodec.plName);
                if (name.empty()) continue;
                force(catalogue.getVideoCodecByName(name), catalogue.videoCodecs(),
                      medium.videoCodec.priority);
            }
        }
    }
    ~ForcedCodecs() {
        for (const auto& restore : mRestore) restore();
    }
    // A copy would write the recorded values back a second time.
    ForcedCodecs(const ForcedCodecs&) = delete;
    ForcedCodecs& operator=(const ForcedCodecs&) = delete;

private:
    template <std::size_t Size>
    static std::string_view textOf(const char (&text)[Size]) {
        // A name that fills its array has no terminator, so the length is bounded by the array.
        // The view points into the caller's text and must not outlive it.
        return {text, strnlen(text, Size)};
    }

    template <typename Codec>
    void force(const std::shared_ptr<Codec>& named,
               const std::vector<std::shared_ptr<Codec>>& codecs, unsigned priority) {
        // An unknown name leaves the catalogue untouched.
        if (!named) return;
        for (const auto& codec : codecs) {
            // Recorded before the change below, for each codec and not just those that move. The
            // closure shares ownership, so the codec is still there when it runs.
            mRestore.push_back([codec, enabled = codec->enabled, former = codec->priority] {
                codec->enabled = enabled;
                codec->priority = former;
            });
            // Makes room at the wanted priority: for 1, a codec at 1 goes to 2, while one already
            // at 2 stays and now shares it. If the named codec is moved here too, the lines after
            // the loop set it right.
            if (codec->priority == priority) ++codec->priority;
        }
        named->enabled = true;
        named->priority = priority;
    }

    std::vector<std::function<void()>> mRestore;
};

}  // namespace SipConversation
}  // namespace Orvane
