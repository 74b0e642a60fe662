/*
 * Describes who is online and what they are doing, as plain values whose only declared behaviour
 * is one constructor. A RosterItem is a contact and holds a ResourceItem for its devices, with
 * presence, activity and free text. XmppCannedPresence is made from a whole RosterItem and reduces
 * all that to one status, with the name of the device it came from. In the four enumerations None
 * is not 0, so rely on the member initialisers and never clear these structs by zeroing memory.
 */
#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane {
namespace XmppRoster {

// The numbers are no scale of availability: Chat, the keenest, is 1 and lies between Available and
// Away. Compare by name, not with < or >. A zeroed value would claim that somebody is available,
// which is why ResourceItem starts with None.
enum PresenceType : int {
    PresenceType_Available = 0,
    PresenceType_Chat = 1,  ///< available, and glad to talk
    PresenceType_Away = 2,
    PresenceType_DoNotDisturb = 3,
    PresenceType_ExtendedAway = 4,
    PresenceType_Unavailable = 5,
    // Probe and Error are kinds of XMPP presence stanza, not moods of a user: one asks for a
    // presence, the other reports a failure.
    PresenceType_Probe = 6,
    PresenceType_Error = 7,
    PresenceType_Invalid = 8,
    PresenceType_None = 9,  ///< not known yet; never sent
};

/// What a user does (XEP-0108), roughly.
enum UserActivityGeneralType : int {
    // Counted from 0 in this order, which makes None 12. An entry put in the middle shifts those
    // after it, and programs built with the old header would then read other activities.
    UserActivityGeneral_DoingChores,
    UserActivityGeneral_Drinking,
    UserActivityGeneral_Eating,
    UserActivityGeneral_Exercising,
    UserActivityGeneral_Grooming,
    UserActivityGeneral_HavingAppointment,
    UserActivityGeneral_Inactive,
    UserActivityGeneral_Relaxing,
    UserActivityGeneral_Talking,
    UserActivityGeneral_Traveling,
    UserActivityGeneral_Undefined,
    UserActivityGeneral_Working,
    // Nothing was said, whereas Undefined is something that a user can publish.
    UserActivityGeneral_None,
};

/// The same in detail.
enum UserActivitySpecificType : int {
    // Counted from 0 as well, up to None at 67. Nothing here ties a detail to its general type: in
    // XEP-0108 coding belongs to working, but the compiler accepts it with Relaxing, so whoever
    // fills both has to pair them.
    UserActivitySpecific_AtTheSpa,
    UserActivitySpecific_BrushingTeeth,
    UserActivitySpecific_BuyingGroceries,
    UserActivitySpecific_Cleaning,
    UserActivitySpecific_Coding,
    UserActivitySpecific_Commuting,
    UserActivitySpecific_Cooking,
    UserActivitySpecific_Cycling,
    UserActivitySpecific_Dancing,
    UserActivitySpecific_DayOff,
    UserActivitySpecific_DoingMaintenance,
    UserActivitySpecific_DoingTheDishes,
    UserActivitySpecific_DoingTheLaundry,
    UserActivitySpecific_Driving,
    UserActivitySpecific_Fishing,
    UserActivitySpecific_Gaming,
    UserActivitySpecific_Gardening,
    UserActivitySpecific_GettingAHaircut,
    UserActivitySpecific_GoingOut,
    UserActivitySpecific_HangingOut,
    UserActivitySpecific_HavingABeer,
    UserActivitySpecific_HavingASnack,
    UserActivitySpecific_HavingBreakfast,
    UserActivitySpecific_HavingCoffee,
    UserActivitySpecific_HavingDinner,
    UserActivitySpecific_HavingLunch,
    UserActivitySpecific_HavingTea,
    UserActivitySpecific_Hiding,
    UserActivitySpecific_Hiking,
    UserActivitySpecific_InACar,
    UserActivitySpecific_InAMeeting,
    UserActivitySpecific_InRealLife,
    UserActivitySpecific_Jogging,
    UserActivitySpecific_OnABus,
    UserActivitySpecific_OnAPlane,
    UserActivitySpecific_OnATrain,
    UserActivitySpecific_OnATrip,
    UserActivitySpecific_OnThePhone,
    UserActivitySpecific_OnVacation,
    UserActivitySpecific_OnVideoPhone,
    UserActivitySpecific_Other,
    UserActivitySpecific_Partying,
    UserActivitySpecific_PlayingSports,
    UserActivitySpecific_Praying,
    UserActivitySpecific_Reading,
    UserActivitySpecific_Rehearsing,
    UserActivitySpecific_Running,
    UserActivitySpecific_RunningAnErrand,
    UserActivitySpecific_ScheduledHoliday,
    UserActivitySpecific_Shaving,
    UserActivitySpecific_Shopping,
    UserActivitySpecific_Skiing,
    UserActivitySpecific_Sleeping,
    UserActivitySpecific_Smoking,
    UserActivitySpecific_Socializing,
    UserActivitySpecific_Studying,
    UserActivitySpecific_Sunbathing,
    UserActivitySpecific_Swimming,
    UserActivitySpecific_TakingABath,
    UserActivitySpecific_TakingAShower,
    UserActivitySpecific_Thinking,
    UserActivitySpecific_Walking,
    UserActivitySpecific_WalkingTheDog,
    UserActivitySpecific_WatchingAMovie,
    UserActivitySpecific_WatchingTv,
    UserActivitySpecific_WorkingOut,
    UserActivitySpecific_Writing,
    UserActivitySpecific_None,
};

/// Presence and activity in one word, for a list that people choose from.
enum XmppCannedStatus : int {
    XmppCannedStatus_Available = 0,
    XmppCannedStatus_Chat = 1,
    XmppCannedStatus_Away = 2,
    // From here on the numbers part from those of PresenceType: 3 is Hiding here but DoNotDisturb
    // there, and DoNotDisturb is 10 here. Translate by name; a cast is right only for 0 to 2.
    XmppCannedStatus_Hiding = 3,
    XmppCannedStatus_Working = 4,
    XmppCannedStatus_HavingLunch = 5,
    XmppCannedStatus_OnVacation = 6,
    XmppCannedStatus_ScheduledHoliday = 7,
    XmppCannedStatus_Inactive = 8,
    XmppCannedStatus_OnThePhone = 9,
    XmppCannedStatus_DoNotDisturb = 10,
    XmppCannedStatus_Undefined = 11,
    XmppCannedStatus_ExtendedAway = 12,
    XmppCannedStatus_Invisible = 13,  ///< online, and nobody sees it
    XmppCannedStatus_Unavailable = 14,
    XmppCannedStatus_Reserved = 15,
    XmppCannedStatus_None = 16,
};

/// One device of a contact that is online.
struct ResourceItem {
    orv::string resource;
    int priority = 0;
    PresenceType presenceType = PresenceType_None;
    orv::string presenceStatusText;
    // With 0 instead of None a device that tells nothing would be doing chores, and in the next
    // member be at the spa.
    UserActivityGeneralType userActivityGeneralType = UserActivityGeneral_None;
    UserActivitySpecificType userActivitySpecificType = UserActivitySpecific_None;
    orv::string userActivityText;
    // Tied to the node given to XmppRosterManagerInternal::setRichPresenceNode, which is none at
    // first.
    bool isCiscoRichPresence = false;
    bool isCiscoCustomStatus = false;
};

// The lowest bit of `subscription` is the pending request: 7 is 6 + 1, a contact that sees us
// while our own request waits. Mask that bit before comparing with 4, 6 or 8.
struct RosterItem {
    orv::string address;
    orv::string displayName;
    orv::vector<orv::string> groups;
    /// 0: neither sees the other; 4: we see the contact; 6: the contact sees us; 8: both. One more:
    /// we have asked, and wait for the answer.
    unsigned int subscription = 0;
    // May be empty, so a search for the device that speaks for the contact must allow for none.
    orv::vector<ResourceItem> resources;
};

/// What a contact is doing, from all of its devices.
struct ORVANE_API XmppCannedPresence {
    // Has to be spelled out, because the constructor below suppresses the implicit one, and
    // XmppRosterPresenceEvent holds such a member by value.
    XmppCannedPresence() = default;
    explicit XmppCannedPresence(const RosterItem& item);

    orv::string resource;  ///< the device that speaks for the contact
    XmppCannedStatus status = XmppCannedStatus_None;
    orv::string note;
    // One below the 0 that a ResourceItem starts with. XMPP allows negative priorities, so -1
    // alone does not prove that there is no device.
    int priority = -1;
};

}  // namespace XmppRoster
}  // namespace Orvane
