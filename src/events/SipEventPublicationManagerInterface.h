#pragma once

#include <orvane/SipEventPublicationManager.h>

#include "EventModule.h"

namespace Orvane {
namespace SipEvent {

class SipEventPublicationManagerImpl;

#define EVENT_NAME(Event)                                              \
    inline std::ostream& operator<<(std::ostream& out, const Event&) { \
        return out << #Event;                                          \
    }
EVENT_NAME(PublicationSuccessEvent)
EVENT_NAME(PublicationFailureEvent)
EVENT_NAME(PublicationRemoveEvent)
EVENT_NAME(PublicationErrorEvent)
EVENT_NAME(PublicationManagerReadyEvent)
#undef EVENT_NAME

/// The module behind SipEventPublicationManager. Other modules find it with FeatureModule::get,
/// hear of a package through setHandlerInternal, and may use everything that applications use.
class SipEventPublicationManagerInterface final
    : public EventModule<SipEventPublicationManagerInterface, SipEventPublicationHandler,
                         SipEventPublicationManagerImpl>,
      public SipEventPublicationManager {
public:
    static constexpr const char* kName = "SipEventPublicationManagerInterface";

    SipEventPublicationManagerInterface(PhoneInterface* phone,
                                        SipAccount::SipAccountInterface* accounts);

    // ---- For other modules, on the worker.

    /// Serves a package for a module that hears of it at once: `observer` is an EventSyncHandler.
    void setHandlerInternal(SipEventPublicationHandler* observer, SipAccountHandle account,
                            const std::string& package);
    void removeHandlerInternal(SipEventPublicationHandler* observer, SipAccountHandle account,
                               const std::string& package) {
        removeSyncHandler(observer, EventKey{account, package});
    }
    /// Whose publication that is. 0: there is none of this number.
    SipAccountHandle accountOf(unsigned int publication) const;

    // The same as without Impl, but at once.
    void addTargetImpl(SipEventPublicationHandle publication, const orv::string& targetAddress);
    void publishImpl(SipEventPublicationHandle publication, const SipEventState& state);

    // ---- SipEventPublicationManager

    int setHandler(SipAccountHandle account, const orv::string& eventPackage,
                   SipEventPublicationHandler* handler) override;
    SipEventPublicationHandle createPublication(
        SipAccountHandle account, const SipEventPublicationSettings& settings) override;
    int addTarget(SipEventPublicationHandle publication, const orv::string& targetAddress) override;
    int publish(SipEventPublicationHandle publication, const SipEventState& state) override;
    int end(SipEventPublicationHandle publication) override;
    int refresh(SipEventPublicationHandle publication) override;

private:
    ~SipEventPublicationManagerInterface() override = default;
};

}  // namespace SipEvent
}  // namespace Orvane
