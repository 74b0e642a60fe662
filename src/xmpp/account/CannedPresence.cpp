#include "CannedPresence.h"

namespace Orvane::XmppRoster {
namespace {

struct Row {
    XmppCannedStatus status;
    PublishedPresence published;
    int score;      ///< the busier, the more it says of a contact
    int richScore;  ///< for a rich-presence client
};

constexpr Row kRows[] = {
    {XmppCannedStatus_Available, {PresenceType_Available}, 100, 99},
    {XmppCannedStatus_Chat, {PresenceType_Chat}, 110, 110},
    {XmppCannedStatus_Away, {PresenceType_Away}, 50, 49},
    {XmppCannedStatus_Hiding,
     {PresenceType_Away, UserActivityGeneral_Inactive, UserActivitySpecific_Hiding},
     200,
     200},
    {XmppCannedStatus_Working,
     {PresenceType_DoNotDisturb, UserActivityGeneral_Working, UserActivitySpecific_Other},
     500,
     500},
    {XmppCannedStatus_HavingLunch,
     {PresenceType_Away, UserActivityGeneral_Inactive, UserActivitySpecific_HavingLunch},
     210,
     210},
    {XmppCannedStatus_OnVacation,
     {PresenceType_Away, UserActivityGeneral_Inactive, UserActivitySpecific_OnVacation},
     220,
     220},
    {XmppCannedStatus_ScheduledHoliday,
     {PresenceType_Away, UserActivityGeneral_Inactive, UserActivitySpecific_ScheduledHoliday},
     230,
     230},
    {XmppCannedStatus_Inactive,
     {PresenceType_Away, UserActivityGeneral_Inactive, UserActivitySpecific_Other},
     299,
     299},
    {XmppCannedStatus_OnThePhone,
     {PresenceType_DoNotDisturb, UserActivityGeneral_Talking, UserActivitySpecific_OnThePhone},
     700,
     700},
    {XmppCannedStatus_DoNotDisturb, {PresenceType_DoNotDisturb}, 900, 499},
    {XmppCannedStatus_Undefined,
     {PresenceType_DoNotDisturb, UserActivityGeneral_Undefined, UserActivitySpecific_Other},
     800,
     800},
    {XmppCannedStatus_ExtendedAway,
     {PresenceType_ExtendedAway, UserActivityGeneral_Working, UserActivitySpecific_Hiding},
     1000,
     1000},
    {XmppCannedStatus_Unavailable, {PresenceType_Unavailable}, 0, 0},
};

const Row* find(XmppCannedStatus status) {
    for (const Row& row : kRows) {
        if (row.status == status) return &row;
    }
    return nullptr;
}

XmppCannedStatus statusOfType(PresenceType type) {
    switch (type) {
        case PresenceType_Available:
            return XmppCannedStatus_Available;
        case PresenceType_Chat:
            return XmppCannedStatus_Chat;
        case PresenceType_Away:
        case PresenceType_ExtendedAway:
            return XmppCannedStatus_Away;
        case PresenceType_DoNotDisturb:
            return XmppCannedStatus_DoNotDisturb;
        case PresenceType_Unavailable:
            return XmppCannedStatus_Unavailable;
        default:
            return XmppCannedStatus_None;
    }
}

XmppCannedStatus statusOf(const ResourceItem& item) {
    const auto general = item.userActivityGeneralType;
    switch (item.userActivitySpecificType) {
        // These say enough by themselves.
        case UserActivitySpecific_HavingLunch:
            return XmppCannedStatus_HavingLunch;
        case UserActivitySpecific_OnVacation:
            return XmppCannedStatus_OnVacation;
        case UserActivitySpecific_ScheduledHoliday:
            return XmppCannedStatus_ScheduledHoliday;
        case UserActivitySpecific_OnThePhone:
            return XmppCannedStatus_OnThePhone;
        case UserActivitySpecific_Hiding:
            if (general == UserActivityGeneral_Inactive) return XmppCannedStatus_Hiding;
            if (general == UserActivityGeneral_Working &&
                item.presenceType == PresenceType_ExtendedAway) {
                return XmppCannedStatus_ExtendedAway;
            }
            break;
        case UserActivitySpecific_Other:
            if (general == UserActivityGeneral_Working) return XmppCannedStatus_Working;
            if (general == UserActivityGeneral_Inactive) return XmppCannedStatus_Inactive;
            if (general == UserActivityGeneral_Undefined) return XmppCannedStatus_Undefined;
            break;
        default:
            break;
    }
    return statusOfType(item.presenceType);
}

int score(const ResourceItem& item) {
    const Row* const row = find(statusOf(item));
    if (!row) return 1;
    return item.isCiscoRichPresence ? row->richScore : row->score;
}

/// Of several rich-presence clients the last counts, and only where it says more than the others.
const ResourceItem* preferredResource(const RosterItem& item) {
    const ResourceItem* best = nullptr;
    const ResourceItem* rich = nullptr;
    for (const ResourceItem& resource : item.resources) {
        if (resource.isCiscoRichPresence) {
            rich = &resource;
        } else if (!best || compareResources(*best, resource) == 1) {
            best = &resource;
        }
    }
    if (!best || !rich) return best ? best : rich;
    return compareResources(*best, *rich) == 1 ? rich : best;
}

}  // namespace

PublishedPresence cannedStatusToPresence(XmppCannedStatus status) {
    const Row* const row = find(status);
    return row ? row->published : PublishedPresence();
}

void resourceToCannedPresence(const ResourceItem& item, XmppCannedPresence& presence) {
    presence.resource = item.resource;
    presence.priority = item.priority;
    presence.note = item.presenceStatusText;
    presence.status = statusOf(item);
}

int compareResources(const ResourceItem& a, const ResourceItem& b) {
    if (!a.isCiscoRichPresence && !b.isCiscoRichPresence && a.priority != b.priority) {
        return a.priority > b.priority ? -1 : 1;
    }
    if (const int difference = score(a) - score(b)) return difference > 0 ? -1 : 1;
    if (b.presenceStatusText < a.presenceStatusText) return -1;
    return a.presenceStatusText < b.presenceStatusText ? 1 : 0;
}

XmppCannedPresence::XmppCannedPresence(const RosterItem& item) {
    if (const ResourceItem* const resource = preferredResource(item)) {
        resourceToCannedPresence(*resource, *this);
    } else {
        status = XmppCannedStatus_Unavailable;
    }
}

}  // namespace Orvane::XmppRoster
