/*
 * Lays down the XML shape of each presence record as a series of calls on a visitor. The type of
 * the record selects its describe(), which names the attributes first, then either text or, after
 * children(), the notes, values and nested records. kElement ties a record type to its tag, and
 * calls pass a tag themselves where the type cannot tell it. The order of the calls is the order
 * in the document, so moving a line changes what is written.
 */
#pragma once

#include <orvane/SipPresenceDocument.h>

#include <string_view>

namespace Orvane {
namespace SipPresence {

// What a presence document looks like, said once: each record names its attributes and children in
// the order in which they are written. XmlEncoder and XmlParser are two visitors of it, so nothing
// is written that is not read.
//
// A visitor has the operations that are called here, and `Ref<Record>`, by which it takes records.
// `children()` stands between the attributes and what is inside; a record with `text` has no
// children.

/// The element of a record, with the prefix that it is written with. "": a value, whose element is
/// named by a word of its enumeration.
template <typename Record>
[[gnu::visibility("hidden")]] inline constexpr std::string_view kElement;
template <>
inline constexpr std::string_view kElement<Presence> = "presence";
template <>
inline constexpr std::string_view kElement<Tuple> = "tuple";
template <>
inline constexpr std::string_view kElement<Status> = "status";
// An enumeration with a tag of its own, because its word is the text inside: basic holds "open" or
// "closed".
template <>
inline constexpr std::string_view kElement<BasicStatus> = "basic";
template <>
inline constexpr std::string_view kElement<Contact> = "contact";
template <>
inline constexpr std::string_view kElement<Note> = "note";
template <>
inline constexpr std::string_view kElement<Device> = "dm:device";
template <>
inline constexpr std::string_view kElement<Person> = "dm:person";
template <>
inline constexpr std::string_view kElement<Activities> = "rpid:activities";
// The tag is singular although the record holds a list of moods.
template <>
inline constexpr std::string_view kElement<Moods> = "rpid:mood";
template <>
inline constexpr std::string_view kElement<PlaceIs> = "rpid:place-is";
// The three parts of place-is wrap their value: the tag names the aspect, and an element inside it
// names the value, such as "noisy".
template <>
inline constexpr std::string_view kElement<AudioIsType> = "rpid:audio";
template <>
inline constexpr std::string_view kElement<VideoIsType> = "rpid:video";
template <>
inline constexpr std::string_view kElement<TextIsType> = "rpid:text";
template <>
inline constexpr std::string_view kElement<PlaceType> = "rpid:place-type";
template <>
inline constexpr std::string_view kElement<Privacy> = "rpid:privacy";
template <>
inline constexpr std::string_view kElement<Relationship> = "rpid:relationship";
template <>
inline constexpr std::string_view kElement<ServiceClass> = "rpid:service-class";
template <>
inline constexpr std::string_view kElement<Sphere> = "rpid:sphere";
template <>
inline constexpr std::string_view kElement<StatusIcon> = "rpid:status-icon";
template <>
inline constexpr std::string_view kElement<TimeOffset> = "rpid:time-offset";
template <>
inline constexpr std::string_view kElement<UserInput> = "rpid:user-input";
// Strings stand for many elements, so calls for other tags, such as dm:deviceID, pass the name
// along.
template <>
inline constexpr std::string_view kElement<orv::string> = "rpid:other";

// Lets each visitor choose how it takes records, for instance as const to write or mutable to
// read. The compiler cannot deduce the record from this type: it deduces the visitor from the
// first argument, then picks the overload whose record type fits the second.
template <typename Visitor, typename Record>
using RefOf = typename Visitor::template Ref<Record>;

// For records that have both an id and a fromUntil. Taking Record& accepts const and mutable
// records alike. It has to be called before children(), as it names attributes only.
template <typename Visitor, typename Record>
void describeIdAndTime(Visitor& v, Record& record) {
    v.attribute("id", record.id);
    v.attribute("from", record.fromUntil.from);
    v.attribute("until", record.fromUntil.until);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, Note> note) {
    // The language is an attribute and the words are the text, so a note has no children.
    v.attribute("xml:lang", note.lang);
    v.text(note.text);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, orv::string> text) {
    v.text(text);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, BasicStatus> basic) {
    // The value is text here, unlike in Activities or Sphere, where it is an element.
    v.text(basic);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, Status> status) {
    // Needed even without attributes, to mark where the inside begins.
    v.children();
    v.child(status.basic);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, Contact> contact) {
    v.attribute("priority", contact.priority);
    v.text(contact.uri);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, UserInput> input) {
    v.attribute("id", input.id);
    v.attribute("idle-threshold", input.idleThreshold);
    v.attribute("last-input", input.lastInput);
    // "active" or "idle" is the text of the element, while the times around it are attributes.
    v.text(input.activeIdle);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, Activities> activities) {
    describeIdAndTime(v, activities);
    v.children();
    v.notes(activities.notes);
    // One child for each activity, named by its word, after the notes.
    v.values(activities.values);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, Moods> moods) {
    describeIdAndTime(v, moods);
    v.children();
    // The notes of a mood carry the rpid prefix, unlike those of activities, so the tag is given
    // here.
    v.notes(moods.notes, "rpid:note");
    v.values(moods.values);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, AudioIsType> audio) {
    v.children();
    // The value becomes a child named by its word; video and text below work the same way.
    v.value(audio);
}
template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, VideoIsType> video) {
    v.children();
    v.value(video);
}
template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, TextIsType> text) {
    v.children();
    v.value(text);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, PlaceIs> place) {
    describeIdAndTime(v, place);
    v.children();
    v.notes(place.notes);
    // Each aspect is a child with its own tag, so their types alone tell the three apart.
    v.child(place.audio);
    v.child(place.video);
    v.child(place.text);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, PlaceType> place) {
    describeIdAndTime(v, place);
    v.children();
    v.notes(place.notes);
    // The place is given in free words as a string, not as a value of an enumeration.
    v.child("rpid:other", place.other);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, Privacy> privacy) {
    describeIdAndTime(v, privacy);
    v.children();
    v.notes(privacy.notes, "rpid:note");
    // Several kinds of privacy can stand side by side, hence values() and not value().
    v.values(privacy.values);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, Relationship> relationship) {
    // A relationship has no id and no time span, so it begins with its children.
    v.children();
    v.notes(relationship.notes);
    v.value(relationship.value);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, ServiceClass> service) {
    v.children();
    v.notes(service.notes);
    // A single value, after the notes, as in a relationship.
    v.value(service.value);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, Sphere> sphere) {
    describeIdAndTime(v, sphere);
    v.children();
    // Has an id and a time span, but takes no notes.
    v.value(sphere.value);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, StatusIcon> icon) {
    describeIdAndTime(v, icon);
    // The address of the icon is the text of the element, so there are no children.
    v.text(icon.uri);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, TimeOffset> time) {
    describeIdAndTime(v, time);
    // Follows the common attributes, and precedes the offset, which is the text.
    v.attribute("description", time.description);
    v.text(time.offset);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, Tuple> tuple) {
    v.attribute("id", tuple.id);
    v.children();
    v.notes(tuple.notes);
    v.child(tuple.status);
    // A plain string has no type to name its tag, so the tag is spelled out.
    v.child("dm:deviceID", tuple.deviceID);
    v.child(tuple.relationship);
    v.child(tuple.serviceClass);
    v.child(tuple.contact);
    v.child("dm:timestamp", tuple.timestamp);
    v.child(tuple.userInput);
    // Accepted from documents but not written, an exception to the symmetry of the other calls.
    v.onlyRead("rpid:class", tuple.rpidClass);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, Device> device) {
    v.attribute("id", device.id);
    v.children();
    v.notes(device.notes);
    // Comes before the device ID here, whereas a tuple has its user input after the timestamp.
    v.child(device.userInput);
    v.child("dm:deviceID", device.deviceID);
    v.child("dm:timestamp", device.timestamp);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, Person> person) {
    v.attribute("id", person.id);
    v.children();
    // Notes of a person belong to the dm prefix, those of a tuple or device do not.
    v.notes(person.notes, "dm:note");
    v.child("rpid:other", person.other);
    v.child(person.activities);
    v.child("rpid:class", person.rpidClass);
    v.child(person.moods);
    v.child(person.placeIs);
    v.child(person.placeType);
    v.child(person.privacy);
    v.child(person.sphere);
    v.child(person.statusIcon);
    v.child(person.timeOffset);
    v.child("dm:timestamp", person.timestamp);
    v.child(person.userInput);
    // Activities found inside a status element go into the same field as those read from their
    // usual place.
    v.onlyReadInside("status", person.activities);  // as older phones write them
    v.onlyRead("status", person.status);
}

template <typename Visitor>
void describe(Visitor& v, RefOf<Visitor, Presence> presence) {
    v.attribute("entity", presence.entity);
    v.children();
    v.notes(presence.notes);
    // Tuples come first, then devices, then persons, each list in its own order.
    v.each(presence.tuples);
    v.each(presence.devices);
    v.each(presence.persons);
}

/// Whatever XmlEncoder and XmlParser are made for.
#define PRESENCE_RECORDS(X) \
    X(Presence)             \
    X(Tuple)                \
    X(Status)               \
    X(Contact)              \
    X(Note)                 \
    X(Device)               \
    X(Person)               \
    X(Activities)           \
    X(Moods)                \
    X(PlaceIs)              \
    X(PlaceType)            \
    X(Privacy)              \
    X(Relationship)         \
    X(ServiceClass)         \
    X(Sphere)               \
    X(StatusIcon)           \
    X(TimeOffset)           \
    X(UserInput)            \
    X(Activity)             \
    X(Mood)                 \
    X(RelationshipValue)    \
    X(AudioIsType)          \
    X(VideoIsType)          \
    X(TextIsType)           \
    X(PrivacyType)          \
    X(ServiceClassType) X(SphereType) X(orv::string)

}  // namespace SipPresence
}  // namespace Orvane
