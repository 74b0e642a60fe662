#pragma once

#include <orvane/SipEventSubscriptionHandler.h>

namespace Orvane {
namespace SipEvent {

using SipEventPublicationHandle = unsigned int;

enum PublicationFailureReason : int {
    PublicationFailureReason_Unknown = 1100,         ///< also: the account was disabled
    PublicationFailureReason_ServerFailure = 1110,   ///< 5xx
    PublicationFailureReason_RequestFailure = 1120,  ///< 4xx
};

struct PublicationSuccessEvent {};
struct PublicationFailureEvent {
    PublicationFailureReason reason{};
};
struct PublicationRemoveEvent {};
struct PublicationErrorEvent {
    orv::string errorText;
};
struct PublicationManagerReadyEvent {};

/// Hears of the publications of one event package on one account. What its operations return is
/// ignored.
class ORVANE_API SipEventPublicationHandler {
public:
    /// The server has taken a document, or prolonged it.
    virtual int onPublicationSuccess(SipEventPublicationHandle, const PublicationSuccessEvent&) {
        return 0;
    }
    /// The publication is over. Also for each one of an account that is disabled, which happens by
    /// itself when the network is lost. Begin them again at `onReady`.
    virtual int onPublicationFailure(SipEventPublicationHandle, const PublicationFailureEvent&) {
        return 0;
    }
    /// The server has forgotten the document, as `end` wanted it.
    virtual int onPublicationRemove(SipEventPublicationHandle, const PublicationRemoveEvent&) {
        return 0;
    }
    virtual int onError(SipEventPublicationHandle, const PublicationErrorEvent&) { return 0; }
    /// The account is enabled: publications can be created.
    virtual int onReady(SipAccountHandle, const PublicationManagerReadyEvent&) { return 0; }
    virtual ~SipEventPublicationHandler() = default;
};

}  // namespace SipEvent
}  // namespace Orvane
