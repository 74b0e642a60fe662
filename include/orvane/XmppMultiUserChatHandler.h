/*
 * Declares what an application hears of chat rooms: event structs, the enums and records they are
 * built from, and a handler whose methods do nothing until overridden. A callback gets a handle
 * and the event by const reference: the account's handle for the service, the list of rooms and
 * the bookmarks, the room's handle for the rest. Several records go both ways, as bookmarks, list
 * items and configuration forms are heard here and handed back through the manager's calls.
 * Handles of rooms and of messages are both unsigned int, so the compiler does not notice when one
 * is passed for the other.
 */
#pragma once

#include <orvane/IsComposing.h>
#include <orvane/XmppAccountHandler.h>
#include <orvane/XmppDataForm.h>
#include <orvane/XmppPresence.h>

namespace Orvane {
namespace XmppMultiUserChat {

using XmppAccount::XmppAccountHandle;
using XmppMultiUserChatHandle = unsigned int;
using XmppMultiUserChatMessageHandle = unsigned int;

/// What somebody is to a room, whether he is in it or not.
enum XmppMultiUserChatAffiliation : unsigned int {
    XmppMultiUserChatAffiliation_None = 0,
    XmppMultiUserChatAffiliation_Outcast = 1,  ///< banned
    XmppMultiUserChatAffiliation_Member = 2,
    // The numbers do not follow power: in a room an owner stands above an admin, yet 3 is less
    // than 4. Compare affiliations by name, not with < or >.
    XmppMultiUserChatAffiliation_Owner = 3,
    XmppMultiUserChatAffiliation_Admin = 4,
    XmppMultiUserChatAffiliation_Invalid = 5,
};

/// What somebody may do while he is in a room.
enum XmppMultiUserChatRole : unsigned int {
    XmppMultiUserChatRole_None = 0,  ///< not in it
    XmppMultiUserChatRole_Visitor = 1,
    XmppMultiUserChatRole_Participant = 2,
    XmppMultiUserChatRole_Moderator = 3,
    // Roles do rise with their numbers, but this one lies above Moderator, so a test such as role
    // >= Moderator lets it in.
    XmppMultiUserChatRole_Invalid = 4,
};

// These numbers are not those of the affiliations: Owner is 4 here and 3 there, Admin 5 here and 4
// there. Map one to the other by name; a cast picks the wrong one. Voice and Moderator are lists
// of roles, the other four of affiliations.
enum XmppMultiUserChatListType : unsigned int {
    XmppMultiUserChatListType_Voice = 0,
    XmppMultiUserChatListType_Ban = 1,
    XmppMultiUserChatListType_Member = 2,
    XmppMultiUserChatListType_Moderator = 3,
    XmppMultiUserChatListType_Owner = 4,
    XmppMultiUserChatListType_Admin = 5,
};

// Counts from 1, so a zero is none of these.
enum XmppMultiUserChatErrorType : int {
    XmppMultiUserChatError_NotAuthorized = 1,  ///< a password is missing, or wrong
    XmppMultiUserChatError_Forbidden = 2,
    XmppMultiUserChatError_ItemNotFound = 3,
    XmppMultiUserChatError_NotAllowed = 4,
    XmppMultiUserChatError_NotAcceptable = 5,
    XmppMultiUserChatError_RegistrationRequired = 6,  ///< for members only
    XmppMultiUserChatError_Conflict = 7,              ///< the nickname is taken
    XmppMultiUserChatError_ServiceUnavailable = 8,
    XmppMultiUserChatError_ResourceConstraint = 9,
    XmppMultiUserChatError_Other = 10,
};

struct XmppMultiUserChatParticipant {
    orv::string nickname;
    orv::string jid;  ///< "" where the room does not tell
    XmppRoster::PresenceType presence = XmppRoster::PresenceType_None;
    orv::string message;
    XmppMultiUserChatAffiliation affiliation = XmppMultiUserChatAffiliation_None;
    XmppMultiUserChatRole role = XmppMultiUserChatRole_None;
    bool isBanned = false;
    bool isKicked = false;
    bool isRemoved = false;
    bool isRoomDestroyed = false;
};

// Nothing marks which fields have been filled in: a false, a 0 or an empty string may be the
// room's answer or just the default.
struct XmppMultiUserChatRoomState {
    bool isCreatedBySelf = false;  ///< always false: see MultiUserChatReadyEvent::isNewRoom
    bool isReady = false;
    orv::string subject;
    orv::string name;
    orv::string description;
    orv::string creation;
    bool isPublic = false;
    bool isPasswordProtected = false;
    bool isOpen = false;
    bool isModerated = false;
    bool isPersistent = false;
    bool isRecorded = false;
    int anonymousMode = 0;
    int numOfParticipants = 0;
    orv::vector<orv::string> owners;
    int maxHistoryFetch = 0;
};

// Serves for reading and for writing. As setRoomBookmarks replaces the whole set, add a bookmark
// by taking the list last received, appending to it and sending all of it back; sending the new
// one alone drops the others.
struct RoomBookmark {
    orv::string name;
    orv::string jid;
    orv::string nickname;
    orv::string password;
    bool autojoin = false;
};

// Often filled by position, as in RoomConfig{true, true}. Both members are bool, so changing their
// order would still compile and quietly swap their meaning for callers.
struct RoomConfig {
    bool isInstant = false;            ///< takes the server's default configuration
    bool createIfNotExisting = false;  ///< else: XmppMultiUserChatError_ItemNotFound
};

/// A message of before, to be shown to somebody who comes into a room.
struct XmppMultiUserChatHistoryItem {
    orv::string from;
    orv::string plain;
    orv::string html;
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
};

// Used for lists that are received and for setList. It has room for both an affiliation and a role
// because the type of the list decides which of them counts.
struct XmppMultiUserChatConfigurationsListItem {
    orv::string jid;
    orv::string nick;
    XmppMultiUserChatAffiliation affiliation = XmppMultiUserChatAffiliation_None;
    XmppMultiUserChatRole role = XmppMultiUserChatRole_None;
    orv::string reason;
};

using XmppAccount::XmppDataFormField;

/// XmppDataForm under its older name.
struct XmppMultiUserChatConfigurations {
    // Starts as 0, a form, while an untouched XmppDataForm starts as 4, invalid. Code that copies
    // between the two has to carry the type over, and `fields` there is `items` here.
    int type = 0;
    orv::vector<orv::string> instructions;
    orv::string title;
    orv::vector<XmppDataFormField> items;
};

// The jid is the address that `create` takes; the name is text for people.
struct RoomListItem {
    orv::string jid;
    orv::string name;
    orv::string node;
};

// ---- Events. See XmppChatHandler.h about times and HTML.

struct ServiceAvailabilityEvent {
    // XmppFileTransfer has an event of the same name with other fields, so code that uses both
    // namespaces must qualify it.
    bool available = false;
    orv::string service;
};

// Carries no mark of the request, so two calls of getRoomList for one account cannot be told apart
// by their answers.
struct RoomListRetrievedEvent {
    orv::vector<RoomListItem> rooms;
};

struct ParticipantAddedEvent {
    orv::string nickname;
    XmppMultiUserChatParticipant state;
};

// Has no participant state. Whoever wants the role or affiliation of the one who went must have
// kept it from the events before.
struct ParticipantRemovedEvent {
    orv::string nickname;
    orv::string jid;
    orv::string reason;
};

// Holds the whole participant, not the difference: to learn what changed, compare `state` with the
// one kept before, then replace that.
struct ParticipantUpdatedEvent {
    orv::string nickname;
    orv::string reason;
    XmppMultiUserChatParticipant state;
};

// About ourselves. Unlike the events about others it has no nickname of its own; ours is in
// `state`.
struct ParticipantSelfUpdatedEvent {
    orv::string jid;
    orv::string reason;
    XmppMultiUserChatParticipant state;
};

struct MultiUserChatReadyEvent {
    int features = 0;
    orv::string room;
    orv::string roomjid;
    bool isNewRoom = false;
};

struct MultiUserChatSubjectChangedEvent {
    orv::string nickname;
    orv::string subject;
};

struct MultiUserChatNewMessageEvent {
    // A number for use on this side only; calls that refer to an earlier message take one of the
    // string ids below.
    XmppMultiUserChatMessageHandle message = 0;
    /// What corrections name. A short one, like "m1", is told as "m1@room/nickname", so that nobody
    /// else has the same; `replaces` of the correction still says "m1".
    orv::string messageId;
    orv::string stanzaId;  ///< that the room gave it; what reactions and retractions name
    orv::string originId;
    // Not a lasting identity: people can change nicknames, and a free one can be taken by somebody
    // else.
    orv::string nickname;
    orv::string jid;
    orv::string plain;
    orv::string html;
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    /// Said to us alone. To answer, begin a chat of XmppChatManager with
    /// "kitchen@rooms.example.org/Bob".
    bool isPrivate = false;
    bool isDelayedDelivery = false;
    // Stays empty when nothing is corrected. A plain comparison with the stored `messageId` can
    // miss, since that may be the long form while this is the short one.
    orv::string replaces;  ///< corrects the message of this id, if it is the same person's
};

struct MultiUserChatNewReactionEvent {
    XmppMultiUserChatMessageHandle message = 0;
    orv::string messageId;
    orv::string nickname;
    orv::string jid;
    orv::string target;
    // The full set that this person now has on the target, as in XEP-0444: after two reactions, an
    // event with one leaves one, and an empty list withdraws them all.
    orv::vector<orv::string> reactions;
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    bool isPrivate = false;
    bool isDelayedDelivery = false;
};

struct MultiUserChatNewMessageRetractionEvent {
    XmppMultiUserChatMessageHandle message = 0;
    // The id of the retraction itself, not of the message that goes.
    orv::string messageId;
    orv::string nickname;
    orv::string jid;
    orv::string target;  ///< withdraws the message of this id, if it is the same person's
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    bool isPrivate = false;
    bool isDelayedDelivery = false;
};

// Match `message` with the handle that the sending call returned, and keep `messageId`: if
// sendMessage returned 7, the event with 7 brings the id that replaceMessage wants later as
// `replaces`.
struct SendMessageSuccessEvent {
    XmppMultiUserChatMessageHandle message = 0;
    orv::string messageId;
    orv::string replaces;
};

// Gives neither text nor reason, so a caller who wants to send again must have kept the text under
// this handle.
struct SendMessageFailureEvent {
    XmppMultiUserChatMessageHandle message = 0;
};

struct ParticipantChatStateEvent {
    orv::string nickname;
    orv::string jid;
    IsComposing::IsComposingState state = IsComposing::IsComposingState_Idle;
};

struct MultiUserChatInvitationReceivedEvent {
    orv::string room;
    orv::string roomjid;
    orv::string jid;
    orv::string reason;
    // `accept` has no parameter for a password; `join` has one.
    orv::string password;
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    bool isDelayedDelivery = false;
};

struct MultiUserChatInvitationDeclinedEvent {
    orv::string jid;
    orv::string reason;
};

// Names neither a call nor a message. After several calls in a row, the type and the text are all
// there is to go by.
struct MultiUserChatErrorEvent {
    XmppMultiUserChatErrorType type = XmppMultiUserChatError_Other;
    orv::string error;
};

// Do not drop the records of messages still under way when this comes, as their failures may
// follow it.
struct LocalUserLeftEvent {
    orv::string reason;
};

// Two shapes of a form, and setConfigurations has an overload for each: answer with one of them.
struct MultiUserChatConfigurationRequestedEvent {
    XmppAccount::XmppDataForm dataform;
    XmppMultiUserChatConfigurations configurations;
};

struct MultiUserChatRoomStateChangedEvent {
    XmppMultiUserChatRoomState state;
};

struct MultiUserChatListRequestedEvent {
    // Lists of every type come through the same callback, so look here before reading the items.
    XmppMultiUserChatListType type = XmppMultiUserChatListType_Voice;
    orv::vector<XmppMultiUserChatConfigurationsListItem> items;
};

struct RoomBookmarksReceivedEvent {
    orv::vector<RoomBookmark> bookmarks;
};

struct NewRoomEvent {
    // The callback passes only the room's handle, so a handler that serves several accounts learns
    // from this whose room it is.
    XmppAccountHandle hAccount = 0;
    orv::string roomjid;
};

// A room has many members, so one `messageId` may be reported by more than one of them: keep
// `from` together with the id.
struct MessageDeliveredEvent {
    orv::string messageId;
    orv::string from;
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    bool isDelayedDelivery = false;
};

struct MessageReadEvent {
    orv::string messageId;
    orv::string from;
    std::uint64_t timestamp = 0;
    unsigned short millisecond = 0;
    bool isDelayedDelivery = false;
};

/// Hears of the rooms of one account.
class ORVANE_API XmppMultiUserChatHandler {
public:
    // As the defaults are empty, a method whose signature differs slightly compiles and is never
    // called. Mark yours with `override`.
    virtual void onServiceAvailability(XmppAccountHandle, const ServiceAvailabilityEvent&) {}
    virtual void onRoomListRetrieved(XmppAccountHandle, const RoomListRetrievedEvent&) {}
    virtual void onParticipantAdded(XmppMultiUserChatHandle, const ParticipantAddedEvent&) {}
    virtual void onParticipantRemoved(XmppMultiUserChatHandle, const ParticipantRemovedEvent&) {}
    virtual void onParticipantUpdated(XmppMultiUserChatHandle, const ParticipantUpdatedEvent&) {}
    virtual void onParticipantSelfUpdated(XmppMultiUserChatHandle,
                                          const ParticipantSelfUpdatedEvent&) {}
    virtual void onMultiUserChatReady(XmppMultiUserChatHandle, const MultiUserChatReadyEvent&) {}
    virtual void onMultiUserChatSubjectChanged(XmppMultiUserChatHandle,
                                               const MultiUserChatSubjectChangedEvent&) {}
    virtual void onMultiUserChatNewMessage(XmppMultiUserChatHandle,
                                           const MultiUserChatNewMessageEvent&) {}
    virtual void onMultiUserChatNewReaction(XmppMultiUserChatHandle,
                                            const MultiUserChatNewReactionEvent&) {}
    virtual void onMultiUserChatNewMessageRetraction(
        XmppMultiUserChatHandle, const MultiUserChatNewMessageRetractionEvent&) {}
    virtual void onSendMessageSuccess(XmppMultiUserChatHandle, const SendMessageSuccessEvent&) {}
    virtual void onSendMessageFailure(XmppMultiUserChatHandle, const SendMessageFailureEvent&) {}
    virtual void onParticipantChatStateReceived(XmppMultiUserChatHandle,
                                                const ParticipantChatStateEvent&) {}
    virtual void onMultiUserChatInvitationReceived(XmppMultiUserChatHandle,
                                                   const MultiUserChatInvitationReceivedEvent&) {}
    virtual void onMultiUserChatInvitationDeclined(XmppMultiUserChatHandle,
                                                   const MultiUserChatInvitationDeclinedEvent&) {}
    virtual void onMultiUserChatError(XmppMultiUserChatHandle, const MultiUserChatErrorEvent&) {}
    virtual void onLocalUserLeft(XmppMultiUserChatHandle, const LocalUserLeftEvent&) {}
    virtual void onMultiUserChatConfigurationRequested(
        XmppMultiUserChatHandle, const MultiUserChatConfigurationRequestedEvent&) {}
    virtual void onMultiUserChatRoomStateChanged(XmppMultiUserChatHandle,
                                                 const MultiUserChatRoomStateChangedEvent&) {}
    virtual void onMultiUserChatListRequested(XmppMultiUserChatHandle,
                                              const MultiUserChatListRequestedEvent&) {}
    virtual void onRoomBookmarksReceived(XmppAccountHandle, const RoomBookmarksReceivedEvent&) {}
    virtual void onNewRoomHandle(XmppMultiUserChatHandle, const NewRoomEvent&) {}
    // This and onMessageRead return int, unlike the callbacks above, so an override has to return
    // a value too.
    virtual int onMessageDelivered(XmppMultiUserChatHandle, const MessageDeliveredEvent&) {
        return 0;
    }
    virtual int onMessageRead(XmppMultiUserChatHandle, const MessageReadEvent&) { return 0; }
    virtual ~XmppMultiUserChatHandler() = default;
};

}  // namespace XmppMultiUserChat
}  // namespace Orvane
