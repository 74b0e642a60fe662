#pragma once

#include <orvane/SipEventSubscriptionHandler.h>

namespace resip {
class SipMessage;
}

namespace Orvane {
namespace SipEvent {

/// Whether a NOTIFY brings the states of several resources (RFC 4662).
bool isResourceList(const resip::SipMessage& notify);

/// False when the list is broken: to those who were told half of it, the others would be gone.
bool readResourceList(const resip::SipMessage& notify, IncomingResourceListEvent& event);

}  // namespace SipEvent
}  // namespace Orvane
