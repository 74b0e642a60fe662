#pragma once

#include <orvane/XmppPresence.h>

// Between the statuses that people choose from a list and what is published of them.
namespace Orvane::XmppRoster {

struct PublishedPresence {
    PresenceType type = PresenceType_Unavailable;
    UserActivityGeneralType general = UserActivityGeneral_None;
    UserActivitySpecificType specific = UserActivitySpecific_None;
};

PublishedPresence cannedStatusToPresence(XmppCannedStatus status);
void resourceToCannedPresence(const ResourceItem& item, XmppCannedPresence& presence);

/// -1 when `a` speaks for the contact rather than `b`, 1 for the opposite, 0 when neither does.
int compareResources(const ResourceItem& a, const ResourceItem& b);

}  // namespace Orvane::XmppRoster
