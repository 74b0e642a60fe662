#pragma once

#include <orvane/SipConversationSettings.h>

#include <optional>

#include "conversation/ConversationEvents.h"

namespace webrtc {
inline namespace engine {
struct CodecInst;
struct VideoCodec;
}  // namespace engine
}  // namespace webrtc

namespace Orvane {
namespace SipConversation {

// Between the media of the API and those of the conversation manager.

/// What an application wants of a call, in the manager's words. `nack`: of lost video packets.
recon::CallMediaSettings toCallMediaSettings(const orv::vector<MediaInfo>& media,
                                             const std::optional<NackSettings>& nack);

/// One for each medium that there is.
orv::vector<MediaInfo> toMediaInfos(const recon::CallMediaSettings& offered);

/// How a medium stands, as this side says it and as the peer does. The local one wants what `wish`
/// does.
MediaInfo toLocalMediaInfo(MediaType type, const recon::NegotiatedMedium& medium,
                           const MediaInfo& wish);
MediaInfo toRemoteMediaInfo(MediaType type, const recon::NegotiatedMedium& medium);

AudioCodec toAudioCodec(const webrtc::CodecInst& codec);
VideoCodec toVideoCodec(const webrtc::VideoCodec& codec);

}  // namespace SipConversation
}  // namespace Orvane
