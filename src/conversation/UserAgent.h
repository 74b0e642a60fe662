#pragma once

#include <memory>

#include "CallMediaSettings.h"
#include "media/transport/RTPPortAllocator.h"

namespace resip {
class DialogUsageManager;
class SipMessage;
}  // namespace resip

namespace recon {

class CodecFactory;
class MediaStack;

/// What a phone and an account are for the conversation manager. The call module implements it.
class UserAgent {
public:
    virtual ~UserAgent() = default;
    virtual resip::DialogUsageManager* getDialogUsageManager() = 0;
    virtual PortRange getPortRange(MediaType type) const = 0;
    virtual std::shared_ptr<MediaStack> getMediaStack() = 0;  ///< null once it has gone
    virtual std::shared_ptr<CodecFactory> getCodecFactory() = 0;
    /// Whether the account's own server asks for this itself. What a proxy hands on is the wish of
    /// whoever sent it. Within a call ask RemoteParticipantDialogSet::isServersOwn.
    virtual bool isServersOwn(const resip::SipMessage& message) const = 0;
};

}  // namespace recon
