#pragma once

#include <orvane/SipEventPublicationHandler.h>

namespace Orvane {

class Phone;

namespace SipEvent {

struct SipEventPublicationSettings {
    orv::string eventPackage;
    orv::vector<SipParameterType> eventParameters;  ///< of the Event header
    unsigned int expiresSeconds = 3600;
    orv::vector<MimeType> supportedMimeTypes;
    /// For servers that refuse what they have taken: a failure of this publication is a success.
    bool ignoreFailureResponses = false;
};

/// Publishes states of ours at a server, for those who watch them (RFC 3903).
///
///     publications->setHandler(account, "presence", &handler);  // before the account is enabled
///     const auto publication = publications->createPublication(account, settings);
///     publications->addTarget(publication, "sip:alice@example.org");
///     publications->publish(publication, state);
///
/// A publication is kept alive until `end`. Disabling the account leaves the state at the server
/// until it runs out. Any thread. Calls return at once; what becomes of them, the handler hears, or
/// the phone's error handler when there is no such account or it is not enabled.
class ORVANE_API SipEventPublicationManager {
public:
    /// Null for a null phone and for one that ends.
    static SipEventPublicationManager* getInterface(Phone* phone);

    /// Null removes the handler, which is out of use when this returns.
    virtual int setHandler(SipAccountHandle account, const orv::string& eventPackage,
                           SipEventPublicationHandler* handler) = 0;
    virtual SipEventPublicationHandle createPublication(
        SipAccountHandle account, const SipEventPublicationSettings& settings) = 0;
    /// Whose state it is: a SIP URI. Only the first one counts.
    virtual int addTarget(SipEventPublicationHandle publication,
                          const orv::string& targetAddress) = 0;
    /// The first document, or a new one in its place. The newest one wins.
    virtual int publish(SipEventPublicationHandle publication, const SipEventState& state) = 0;
    virtual int end(SipEventPublicationHandle publication) = 0;
    virtual int refresh(SipEventPublicationHandle publication) = 0;

protected:
    virtual ~SipEventPublicationManager() = default;
};

}  // namespace SipEvent
}  // namespace Orvane
