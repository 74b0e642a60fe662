#pragma once

#include <orvane/Export.h>
#include <orvane/IsComposing.h>
#include <orvane/SipAccountHandler.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

#include <ctime>

namespace Orvane {
namespace SipInstantMessage {

using SipAccount::SipAccountHandle;

using IsComposing::IsComposingState;
using IsComposing::IsComposingState_Active;
using IsComposing::IsComposingState_Idle;

struct NameAddress {
    orv::string displayName;
    orv::string address;  ///< a SIP URI
};

/// A message that waits for your answer: SipInstantMessageManager::acceptIncoming and its
/// neighbours, within half a minute.
struct SipIncomingInstantMessageEvent {
    struct Header {
        orv::string name;
        orv::string value;
    };

    unsigned int messageHandle = 0;
    NameAddress to;
    NameAddress from;
    orv::string mimeType;  ///< without parameters
    orv::string content;   ///< any bytes
    SipAccountHandle account = 0;
    orv::string messageType;      ///< as the sender gave it to `sendMessage`
    orv::vector<Header> headers;  ///< that no SIP standard knows
};

struct SipOutgoingInstantMessageEvent {
    unsigned int messageHandle = 0;  ///< as `sendMessage` returned it
    unsigned int signalingStatusCode = 0;
    orv::string signalingResponseText;
    orv::vector<orv::string> acceptedMimeTypes;  ///< what the peer would have taken
};

/// A peer begins to type, goes on, or stops. The addresses have no port and no parameters.
struct IsComposingMessageEvent {
    IsComposingState state = IsComposingState_Idle;
    NameAddress to;
    NameAddress from;
    orv::string mimeType;
    std::tm lastActive{};  ///< local time
};

struct SetIsComposingMessageSuccessEvent {
    IsComposingState state = IsComposingState_Idle;
};

struct SetIsComposingMessageFailureEvent {};

struct ErrorEvent {
    orv::string errorText;
};

/// Hears of the messages of one account. What its operations return is ignored.
class ORVANE_API SipInstantMessageHandler {
public:
    virtual int onIncomingInstantMessage(SipAccountHandle /*account*/,
                                         const SipIncomingInstantMessageEvent&) {
        return 0;
    }
    /// With status 202 a server has stored it, and the peer may get it later.
    virtual int onOutgoingInstantMessageSuccess(SipAccountHandle /*account*/,
                                                const SipOutgoingInstantMessageEvent&) {
        return 0;
    }
    virtual int onOutgoingInstantMessageFailure(SipAccountHandle /*account*/,
                                                const SipOutgoingInstantMessageEvent&) {
        return 0;
    }
    virtual int onIsComposingMessage(SipAccountHandle /*account*/, const IsComposingMessageEvent&) {
        return 0;
    }
    virtual int onSetIsComposingMessageSuccess(SipAccountHandle /*account*/,
                                               const SetIsComposingMessageSuccessEvent&) {
        return 0;
    }
    virtual int onSetIsComposingMessageFailure(SipAccountHandle /*account*/,
                                               const SetIsComposingMessageFailureEvent&) {
        return 0;
    }
    virtual int onError(SipAccountHandle /*account*/, const ErrorEvent&) { return 0; }
    virtual ~SipInstantMessageHandler() = default;
};

}  // namespace SipInstantMessage
}  // namespace Orvane
