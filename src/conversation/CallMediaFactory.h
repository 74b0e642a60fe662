#pragma once

#include <memory>

#include "CallMedia.h"

namespace recon {

/// Where the calls of an account get their media.
class CallMediaFactory {
public:
    virtual ~CallMediaFactory() = default;
    /// `listener` outlives what it gets.
    virtual std::unique_ptr<CallMedia> createCallMedia(CallMedia::Listener& listener) = 0;
    /// Makes what DTLS needs, as the first profile of the account wants it.
    virtual void prepareKeys(const ConversationProfile& profile) = 0;
    /// Of our DTLS certificate, as descriptions write it. Empty: no DTLS.
    virtual resip::Data getFingerprint() const = 0;
};

}  // namespace recon
