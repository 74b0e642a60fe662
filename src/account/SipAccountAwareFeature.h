#pragma once

#include <orvane/NetworkChangeManager.h>

#include <memory>
#include <string>

#include "Whereabouts.h"
#include "sip/dialog/Handles.h"
#include "sip/message/SipMessage.h"

namespace resip {
class DialogUsageManager;
class MasterProfile;
}  // namespace resip

namespace Orvane {
namespace SipAccount {

class AppDialogSetFactory;
class SipAccountImplDisabler;
class ZMPagerMessageHandler;

struct SipNetworkChangeInitiatedEvent {
    NetworkTransport networkTransport;  ///< the one that the account changes to
    bool disableTriggered;              ///< the account answers the change by disabling itself
};

/// Every answer that accepts a REGISTER.
struct SipRegistrationDialogSuccessEvent {
    resip::SipMessage response;
};

struct SipRegistrationSuccessEvent {
    resip::Tuple server;           ///< an any-address if an account without registrar has none
    resip::NameAddr localContact;  ///< empty when the registrar did not show which one is ours
    resip::Data overrideSourceIp;  ///< see AccountStack::nat64Source
    Continuity continuity = Continuity::Unbroken;
};

/// What a SIP feature, such as calls or messages, plugs into an account. The feature attaches
/// itself with `registerAccountAwareFeature` while the account is disabled, and detaches itself in
/// its destructor. All of it is called on the phone's worker, features in the order of attachment.
class SipAccountAwareFeature {
public:
    virtual ~SipAccountAwareFeature() = default;

    // ---- At every enable, in this order. What is registered lasts until the account is disabled.

    /// Adds methods, events and body types that the feature serves. Also after network changes.
    virtual void adornMasterProfile(resip::MasterProfile& profile) = 0;
    virtual void registerSdkPagerMessageHandler(ZMPagerMessageHandler&) {}
    virtual void registerSdkDialogSetFactory(AppDialogSetFactory&) {}
    /// `overrideSourceIp`: see AccountStack::nat64Source.
    virtual void addHandlers(const std::shared_ptr<resip::DialogUsageManager>& dum,
                             const std::string& overrideSourceIp) = 0;

    // ---- While the account is enabled.

    virtual void onRegistrationDialogSuccess(const SipRegistrationDialogSuccessEvent&) {}
    /// After every successful registration; for an account without registrar once it is enabled.
    virtual void onRegistrationSuccess(const SipRegistrationSuccessEvent&) {}
    virtual void onAccountNetworkChangeInitiated(const SipNetworkChangeInitiatedEvent&) {}
    virtual void onRedirectReceived(const resip::SipMessage& /*response*/,
                                    resip::AppDialogSetHandle) {}
    /// False keeps the request from being sent to this target.
    virtual bool onTryingNextTarget(const resip::NameAddr& /*target*/,
                                    resip::SipMessage& /*request*/, resip::AppDialogSetHandle) {
        return true;
    }

    // ---- The end.

    /// The account would disable itself. False delays that until the feature lets go of `disabler`,
    /// of which it keeps a copy.
    virtual bool canDisable(const std::shared_ptr<SipAccountImplDisabler>& /*disabler*/) {
        return true;
    }
    /// The dialog layer begins to shut down: let go of it.
    virtual void onDumBeingDestroyed() = 0;
    /// The SIP stack has gone.
    virtual void onAccountShutdown() {}
    /// The account goes.
    virtual void release() = 0;
};

}  // namespace SipAccount
}  // namespace Orvane
