#pragma once

#include <orvane/SipConversationSettings.h>

#include <optional>
#include <set>

#include "base/Data.h"

namespace Orvane {
namespace SipConversation {

/// What an application wants of a call. No step of the call changes it.
struct SipCallCreationInfo {
    orv::vector<MediaInfo> media{MediaInfo()};  ///< one for each type
    std::set<MediaType> configured;             ///< of these it has said all that there is to say
    bool bestEffortMediaEncryption = false;
    bool isAnonymous = false;
    bool writesSdp = false;  ///< the application does, for this call
    std::optional<NackSettings> nack;
    std::optional<Geolocation> location;
    resip::Data forceTarget;

    void configure(const MediaInfo& wanted) {
        if (MediaInfo* const medium = find(wanted.mediaType)) {
            *medium = wanted;
        } else {
            media.push_back(wanted);
        }
        configured.insert(wanted.mediaType);
    }
    /// Once there is a peer. Who only names a camera or a screen does not want less protection.
    void reconfigure(MediaInfo wanted) {
        const MediaInfo* const former = find(wanted.mediaType);
        MediaEncryptionOptions& options = wanted.mediaEncryptionOptions;
        const bool saysNothing = options.mediaEncryptionMode == MediaEncryptionMode_Unencrypted;
        const bool isOpen = saysNothing && !configured.contains(wanted.mediaType);
        if (saysNothing) options = (former ? *former : media.front()).mediaEncryptionOptions;
        configure(wanted);
        if (isOpen) configured.erase(wanted.mediaType);
    }
    /// A medium that is not there yet is protected like the others.
    void enable(MediaType type, bool enabled, MediaDirection off) {
        MediaInfo* medium = find(type);
        if (!medium) {
            if (!enabled) return;
            MediaInfo added;
            added.mediaType = type;
            if (!media.empty()) added.mediaEncryptionOptions = media.back().mediaEncryptionOptions;
            media.push_back(added);
            return;
        }
        medium->mediaDirection = enabled ? MediaDirection_SendReceive : off;
        if (off == MediaDirection_Inactive) medium->isLocallyDisabled = !enabled;
    }
    /// Of all media without a type.
    void setCryptoSuites(const orv::vector<MediaCryptoSuite>& suites,
                         std::optional<MediaType> type = std::nullopt) {
        for (MediaInfo& medium : media) {
            if (type && medium.mediaType != *type) continue;
            medium.mediaEncryptionOptions.mediaCryptoSuites = suites;
        }
    }
    MediaInfo* find(MediaType type) {
        for (MediaInfo& medium : media) {
            if (medium.mediaType == type) return &medium;
        }
        return nullptr;
    }
    const MediaInfo* find(MediaType type) const {
        return const_cast<SipCallCreationInfo*>(this)->find(type);
    }
};

}  // namespace SipConversation
}  // namespace Orvane
