#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

#include <cstdint>

// A macro in Xlib's headers.
#pragma push_macro("Status")
#undef Status

namespace Orvane {
namespace SipPresence {

// A presence document: who can be reached where, and what he is doing (RFC 3863, 4479 and 4480).
// Addresses, times and identifiers are texts as they stand in the document.

enum BasicStatus : int {
    BasicStatus_Open,
    BasicStatus_Closed,
};

enum ActiveIdle : int {
    ActiveIdle_Active,
    ActiveIdle_Idle,
};

enum AudioIsType : int {
    AudioIsType_Noisy,
    AudioIsType_Ok,
    AudioIsType_Quiet,
    AudioIsType_Unknown,
};

enum VideoIsType : int {
    VideoIsType_TooBright,
    VideoIsType_Ok,
    VideoIsType_Dark,
    VideoIsType_Unknown,
};

enum TextIsType : int {
    TextIsType_Uncomfortable,
    TextIsType_Inappropriate,
    TextIsType_Ok,
    TextIsType_Unknown,
};

enum PrivacyType : int {
    PrivacyType_Audio,
    PrivacyType_Text,
    PrivacyType_Video,
    PrivacyType_Unknown,
};

enum RelationshipType : int {
    RelationshipType_Assistant,
    RelationshipType_Associate,
    RelationshipType_Family,
    RelationshipType_Friend,
    RelationshipType_Self,
    RelationshipType_Supervisor,
    RelationshipType_Unknown,
    RelationshipType_Other,
};

enum ServiceClassType : int {
    ServiceClassType_Courier,
    ServiceClassType_Electronic,
    ServiceClassType_Freight,
    ServiceClassType_InPerson,
    ServiceClassType_Postal,
    ServiceClassType_Unknown,
};

enum SphereType : int {
    SphereType_Home,
    SphereType_Work,
    SphereType_Unknown,
};

enum ActivityType : int {
    ActivityType_Appointment,
    ActivityType_Away,
    ActivityType_Breakfast,
    ActivityType_Busy,
    ActivityType_Dinner,
    ActivityType_Holiday,
    ActivityType_InTransit,
    ActivityType_LookingForWork,
    ActivityType_Meal,
    ActivityType_Reserved9,  ///< never in a document
    ActivityType_OnThePhone,
    ActivityType_Performance,
    ActivityType_PermanentAbsence,
    ActivityType_Playing,
    ActivityType_Presentation,
    ActivityType_Shopping,
    ActivityType_Sleeping,
    ActivityType_Spectator,
    ActivityType_Steering,
    ActivityType_Travel,
    ActivityType_Tv,
    ActivityType_Vacation,
    ActivityType_Working,
    ActivityType_Worship,
    ActivityType_Unknown,
    ActivityType_Other,
    ActivityType_Lunch,
};

enum MoodValue : int {
    MoodValue_Afraid,
    MoodValue_Amazed,
    MoodValue_Angry,
    MoodValue_Annoyed,
    MoodValue_Anxious,
    MoodValue_Ashamed,
    MoodValue_Bored,
    MoodValue_Brave,
    MoodValue_Calm,
    MoodValue_Cold,
    MoodValue_Confused,
    MoodValue_Contented,
    MoodValue_Cranky,
    MoodValue_Curious,
    MoodValue_Depressed,
    MoodValue_Disappointed,
    MoodValue_Disgusted,
    MoodValue_Distracted,
    MoodValue_Embarrassed,
    MoodValue_Excited,
    MoodValue_Flirtatious,
    MoodValue_Frustrated,
    MoodValue_Grumpy,
    MoodValue_Guilty,
    MoodValue_Happy,
    MoodValue_Hot,
    MoodValue_Humbled,
    MoodValue_Humiliated,
    MoodValue_Hungry,
    MoodValue_Hurt,
    MoodValue_Impressed,
    MoodValue_InAwe,
    MoodValue_InLove,
    MoodValue_Indignant,
    MoodValue_Interested,
    MoodValue_Invincible,
    MoodValue_Jealous,
    MoodValue_Lonely,
    MoodValue_Mean,
    MoodValue_Moody,
    MoodValue_Nervous,
    MoodValue_Neutral,
    MoodValue_Offended,
    MoodValue_Playful,
    MoodValue_Proud,
    MoodValue_Relieved,
    MoodValue_Remorseful,
    MoodValue_Restless,
    MoodValue_Sad,
    MoodValue_Sarcastic,
    MoodValue_Serious,
    MoodValue_Shocked,
    MoodValue_Shy,
    MoodValue_Sick,
    MoodValue_Sleepy,
    MoodValue_Stressed,
    MoodValue_Surprised,
    MoodValue_Thirsty,
    MoodValue_Worried,
    MoodValue_Unknown,
    MoodValue_Other,
};

template <typename T>
struct Optional {
    bool present = false;
    T value{};  ///< written only when present
};

struct FromUntil {
    Optional<orv::string> from;
    Optional<orv::string> until;
};

struct Note {
    orv::string text;
    Optional<orv::string> lang;  ///< "en"
    /// "dm" or "rpid" for a note of that namespace; only for what is sent.
    Optional<orv::string> namespacePrefix;
};

struct Status {
    Optional<BasicStatus> basic;
};

struct Contact {
    Optional<float> priority;  ///< 0 to 1
    orv::string uri;
};

struct UserInput {
    Optional<orv::string> id;
    ActiveIdle activeIdle{};
    Optional<std::uint32_t> idleThreshold;  ///< seconds
    Optional<orv::string> lastInput;
};

// ---- What a person does and how he is. `other` holds the words for a value that is "other".

struct Activity {
    ActivityType value{};
    Note other;
};

struct Activities {
    Optional<orv::string> id;
    FromUntil fromUntil;
    orv::vector<Note> notes;
    orv::vector<Activity> values;
};

struct Mood {
    MoodValue value{};
    Note other;
};

struct Moods {
    Optional<orv::string> id;
    FromUntil fromUntil;
    orv::vector<Note> notes;
    orv::vector<Mood> values;
};

struct PlaceIs {
    Optional<orv::string> id;
    FromUntil fromUntil;
    orv::vector<Note> notes;
    Optional<AudioIsType> audio;
    Optional<VideoIsType> video;
    Optional<TextIsType> text;
};

struct PlaceType {
    Optional<orv::string> id;
    FromUntil fromUntil;
    orv::vector<Note> notes;
    Note other;
};

/// By which means others may overhear.
struct Privacy {
    Optional<orv::string> id;
    FromUntil fromUntil;
    orv::vector<Note> notes;
    orv::vector<PrivacyType> values;
};

struct RelationshipValue {
    RelationshipType value{};
    Note other;
};

/// Who answers at a contact, seen from the person.
struct Relationship {
    orv::vector<Note> notes;
    RelationshipValue value;
};

struct ServiceClass {
    orv::vector<Note> notes;
    ServiceClassType value{};
};

struct Sphere {
    Optional<orv::string> id;
    FromUntil fromUntil;
    Optional<SphereType> value;
};

struct StatusIcon {
    Optional<orv::string> id;
    FromUntil fromUntil;
    orv::string uri;
};

struct TimeOffset {
    Optional<orv::string> id;
    FromUntil fromUntil;
    Optional<orv::string> description;
    std::int32_t offset = 0;  ///< minutes from UTC
};

// ---- The document

/// One way to reach somebody.
struct Tuple {
    orv::string id;
    orv::vector<Note> notes;
    Optional<orv::string> timestamp;
    Status status;
    Optional<Contact> contact;
    Optional<orv::string> deviceID;
    Optional<Relationship> relationship;
    Optional<ServiceClass> serviceClass;
    Optional<orv::string> rpidClass;  ///< read, never written
    Optional<UserInput> userInput;
};

struct Device {
    orv::string id;
    orv::string deviceID;
    orv::vector<Note> notes;
    Optional<orv::string> timestamp;
    Optional<UserInput> userInput;
};

struct Person {
    orv::string id;
    orv::vector<Note> notes;
    Optional<orv::string> timestamp;
    Optional<Activities> activities;
    Optional<orv::string> rpidClass;
    Optional<Moods> moods;
    Optional<PlaceIs> placeIs;
    Optional<PlaceType> placeType;
    Optional<Privacy> privacy;
    Optional<Sphere> sphere;
    Optional<StatusIcon> statusIcon;
    Optional<TimeOffset> timeOffset;
    Optional<UserInput> userInput;
    Optional<Status> status;  ///< read, never written
    Optional<orv::string> other;
};

struct Presence {
    orv::string entity;  ///< whose: "sip:bob@example.org"
    orv::vector<Note> notes;
    orv::vector<Tuple> tuples;
    orv::vector<Device> devices;
    orv::vector<Person> persons;
};

}  // namespace SipPresence
}  // namespace Orvane

#pragma pop_macro("Status")
