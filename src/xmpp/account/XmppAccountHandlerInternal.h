#pragma once

#include <orvane/XmppAccountHandler.h>
#include <orvane/XmppAccountSettings.h>

#include <iosfwd>

#include "phone/events/HandlerCall.h"

namespace Orvane {
namespace XmppAccount {

struct XmppAccountConfiguredEvent {
    XmppAccountSettings settings;
};
struct XmppAccountEnabledEvent {
    XmppAccountSettings settings;
};
struct XmppAccountDisabledEvent {};

/// Follows the life of accounts. For modules of the library, with
/// `XmppAccountInterface::addSdkObserver`; one that is an XmppAccountSyncHandler too is called on
/// the phone's worker, the others with the application's handlers.
class XmppAccountHandlerInternal : public XmppAccountHandler {
public:
    virtual int onAccountConfigured(XmppAccountHandle account,
                                    const XmppAccountConfiguredEvent& event) = 0;
    virtual int onAccountEnabled(XmppAccountHandle, const XmppAccountEnabledEvent&) { return 0; }
    virtual int onAccountDisabled(XmppAccountHandle, const XmppAccountDisabledEvent&) { return 0; }
};

using XmppAccountSyncHandler = EventSyncHandlerBase;

// ---- How the log names them.

std::ostream& operator<<(std::ostream& out, XmppAccountErrorCode code);
std::ostream& operator<<(std::ostream& out, const XmppAccountStatusChangedEvent& event);
std::ostream& operator<<(std::ostream& out, const ErrorEvent& event);
std::ostream& operator<<(std::ostream& out, const EntityTimeEvent& event);
std::ostream& operator<<(std::ostream& out, const EntityFeatureEvent& event);
std::ostream& operator<<(std::ostream& out, const StreamManagementStateEvent& event);
std::ostream& operator<<(std::ostream& out, const PrivateStorageDataEvent& event);
std::ostream& operator<<(std::ostream& out, const XmppAccountConfiguredEvent& event);
std::ostream& operator<<(std::ostream& out, const XmppAccountEnabledEvent& event);
std::ostream& operator<<(std::ostream& out, const XmppAccountDisabledEvent& event);

}  // namespace XmppAccount
}  // namespace Orvane
