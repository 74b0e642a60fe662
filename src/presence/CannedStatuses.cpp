/*
 * Translates between a canned status and the parts of a presence document that express it: the
 * open or closed basic status, the activities and the notes. Writing looks the status up in one
 * table and fills the first tuple and person. Reading first reduces all tuples to one basic
 * status, then judges each person by activities and note, with separate rules for the standard and
 * the alternate mapping. Whatever fits no rule is read as CannedStatus_Other.
 */
#include "CannedStatuses.h"

#include <algorithm>
#include <optional>
#include <string_view>

namespace Orvane {
namespace SipPresence {
namespace {

// Marks table rows that write no activity; applyCannedStatus compares with it and never puts it
// into a document.
constexpr ActivityType kNone = ActivityType_Reserved9;

/// How one state is written.
struct Canned {
    CannedStatus status;
    bool isClosed;  ///< in the alternate mapping
    ActivityType activity;
    std::string_view word;      ///< a further activity in words
    std::string_view language;  ///< of that, in the standard mapping
    std::string_view note;      ///< in the standard mapping; "": none, whatever the mapping
};

// Found by status, not by position, so the order of the rows is free. Busy, DND and Vacation are
// closed in the alternate mapping only; in the standard one AppearOffline alone is closed.
constexpr Canned kStatuses[] = {
    {CannedStatus_Available, false, kNone, "", "", "Available"},
    {CannedStatus_Busy, true, ActivityType_Busy, "", "", "Busy"},
    {CannedStatus_Away, false, ActivityType_Away, "", "", "Away"},
    {CannedStatus_OnThePhone, false, ActivityType_OnThePhone, "", "", "On the phone"},
    {CannedStatus_NotAvailable, false, ActivityType_Busy, "Not available for calls", "en",
     "Not available for calls"},
    {CannedStatus_DND, true, ActivityType_Busy, "DND", "", "Do not disturb"},
    {CannedStatus_AppearOffline, true, kNone, "", "", ""},
    {CannedStatus_Idle, false, ActivityType_Away, "Idle", "en", "Idle"},
    {CannedStatus_Other, false, kNone, "Other", "", ""},
    {CannedStatus_Lunch, false, ActivityType_Lunch, "", "", "Lunch"},
    {CannedStatus_Vacation, true, ActivityType_Vacation, "", "", "Vacation"},
};

Note noteOf(std::string_view text, std::string_view language) {
    Note note;
    note.text = text;
    // An empty language leaves the attribute marked as absent.
    note.lang = {!language.empty(), language};
    return note;
}

/// Whether somebody can be reached at all: by one way, or by none of those that are named.
std::optional<BasicStatus> basicOf(const Presence& presence) {
    // Stays empty when no tuple names a basic status, which the callers treat differently from
    // Closed. Tuples of closed, none, open give Open; closed and none give Closed.
    std::optional<BasicStatus> basic;
    for (const Tuple& tuple : presence.tuples) {
        if (!tuple.status.basic.present) continue;
        if (tuple.status.basic.value == BasicStatus_Open) return BasicStatus_Open;
        basic = BasicStatus_Closed;
    }
    return basic;
}

// Tells apart the states that share the activity Busy. Both the note and the shorter activity word
// of DND are accepted, since either can arrive here as text.
CannedStatus busyOrMore(std::string_view text) {
    if (text == "Do not disturb" || text == "DND") return CannedStatus_DND;
    return text == "Not available for calls" ? CannedStatus_NotAvailable : CannedStatus_Busy;
}

CannedStatus awayOrMore(std::string_view text) {
    return text == "Idle" ? CannedStatus_Idle : CannedStatus_Away;
}

/// The last activity that has a name counts, and the last words.
CannedStatus readStandard(const orv::vector<Activity>& activities, std::string_view text) {
    // With several activities this is only a start value: it ends in the default branch below, so
    // a list of nothing but ActivityType_Other reads as CannedStatus_Other.
    ActivityType main = activities.size() == 1 ? activities[0].value : ActivityType_Appointment;
    if (activities.size() > 1) {
        for (const Activity& activity : activities) {
            if (activity.value == ActivityType_Other) {
                // Replaces the person's note. Busy followed by Other with the text "DND" leaves
                // main at Busy and text at "DND", which gives CannedStatus_DND.
                text = activity.other.text.view();
            } else {
                main = activity.value;
            }
        }
    }
    switch (main) {
        case ActivityType_Away:
            return awayOrMore(text);
        case ActivityType_Busy:
            return busyOrMore(text);
        case ActivityType_OnThePhone:
            return CannedStatus_OnThePhone;
        default:
            return CannedStatus_Other;
    }
}

// Looks at the last activity alone; the text is the person's note, not the words of an earlier
// activity.
CannedStatus readAlternate(const Activity& last, std::string_view text,
                           std::optional<BasicStatus> basic) {
    switch (last.value) {
        case ActivityType_Other:
            return basic == BasicStatus_Closed && last.other.text == "Offline"
                       ? CannedStatus_AppearOffline
                       : CannedStatus_Other;
        case ActivityType_Away:
            return awayOrMore(text);
        case ActivityType_Busy:
            return busyOrMore(text);
        case ActivityType_OnThePhone:
            return CannedStatus_OnThePhone;
        case ActivityType_Vacation:
            return CannedStatus_Vacation;
        case ActivityType_Lunch:
            return CannedStatus_Lunch;
        case ActivityType_Unknown:
            // An unknown activity says nothing by itself, so the basic status decides, as it does
            // for a document without persons.
            if (!basic) return CannedStatus_Other;
            return *basic == BasicStatus_Open ? CannedStatus_Available : CannedStatus_AppearOffline;
        default:
            return CannedStatus_Other;
    }
}

CannedStatus statusOf(const Person& person, std::optional<BasicStatus> basic, int mapping) {
    const bool isAlternate = mapping == CannedStatusMapping_Alternate;
    const auto& activities = person.activities.value.values;
    const bool isIdle = !person.activities.present || activities.empty();
    // In the alternate mapping closed is not enough to mean offline once there are activities,
    // because Busy, DND and Vacation are written as closed too.
    if (basic == BasicStatus_Closed && (isIdle || !isAlternate)) return CannedStatus_AppearOffline;
    if (isIdle) return CannedStatus_Available;
    // Among several notes none can be picked as the one that counts, so the text stays empty and
    // Busy, for example, is read as plain Busy.
    const std::string_view note =
        person.notes.size() == 1 ? person.notes[0].text.view() : std::string_view();
    // The list is not empty here, since isIdle has returned before, so back() is valid.
    return isAlternate ? readAlternate(activities.back(), note, basic)
                       : readStandard(activities, note);
}

}  // namespace

CannedStatus cannedStatusFromPresence(const Presence& presence, int mapping) {
    const auto basic = basicOf(presence);
    if (presence.persons.empty()) {
        // All that some servers say of a contact that has signed off.
        if (!basic) return CannedStatus_Other;
        return *basic == BasicStatus_Open ? CannedStatus_Available : CannedStatus_AppearOffline;
    }
    // Servers name the user once for each of his devices.
    const CannedStatus first = statusOf(presence.persons[0], basic, mapping);
    // Two persons that both read as Away give Away; one Away and one Busy give Other, as neither
    // can speak for the user.
    const bool doAllAgree = std::all_of(
        presence.persons.begin(), presence.persons.end(),
        [&](const Person& person) { return statusOf(person, basic, mapping) == first; });
    return doAllAgree ? first : CannedStatus_Other;
}

void applyCannedStatus(CannedStatus status, Presence& presence, int mapping) {
    const bool isAlternate = mapping == CannedStatusMapping_Alternate;
    Optional<BasicStatus>& basic = presence.tuples[0].status.basic;
    Person& person = presence.persons[0];
    const auto canned = std::find_if(std::begin(kStatuses), std::end(kStatuses),
                                     [&](const Canned& c) { return c.status == status; });
    if (canned == std::end(kStatuses)) {
        // A status without a row leaves the document as it is in the standard mapping. In the
        // alternate one it is closed and loses its notes, but keeps its activities.
        if (!isAlternate) return;
        basic = {true, BasicStatus_Closed};
        person.notes.clear();
        return;
    }
    const bool isClosed = isAlternate ? canned->isClosed : status == CannedStatus_AppearOffline;
    basic = {true, isClosed ? BasicStatus_Closed : BasicStatus_Open};
    // Starts from nothing, so that no activity, id or time of the previous status remains.
    person.activities = {};
    auto& activities = person.activities.value.values;
    if (canned->activity != kNone) activities.push_back({canned->activity, {}});
    if (!canned->word.empty()) {
        // The word follows the main activity, the order that readStandard expects. NotAvailable
        // becomes Busy, then Other with "Not available for calls", marked "en" in the standard
        // mapping only.
        activities.push_back(
            {ActivityType_Other, noteOf(canned->word, isAlternate ? "" : canned->language)});
    }
    // Available and AppearOffline add no activity, so the whole element counts as absent.
    person.activities.present = !activities.empty();
    // The alternate mapping writes no canned note and leaves existing notes alone, unless the row
    // has an empty note, as AppearOffline and Other do: then they are cleared.
    if (isAlternate && !canned->note.empty()) return;
    person.notes.clear();
    if (!canned->note.empty()) person.notes.push_back(noteOf(canned->note, "en"));
}

void applyNote(Presence& presence, const orv::string& text) {
    if (text.empty()) return;
    // Without a language, so isCannedNote does not take the user's own "Busy" for a canned one.
    const Note note = noteOf(text.view(), "");
    if (!presence.persons.empty()) presence.persons[0].notes = {note};
    if (!presence.tuples.empty()) presence.tuples[0].notes = {note};
    // The document's own notes serve only when there is no person or tuple to carry the text.
    if (presence.persons.empty() && presence.tuples.empty()) presence.notes.push_back(note);
}

bool isCannedNote(const Note& note) {
    // The check for empty text is needed because the rows of AppearOffline and Other have empty
    // notes, which an empty note would match.
    return note.lang.present && note.lang.value == "en" && !note.text.empty() &&
           std::any_of(std::begin(kStatuses), std::end(kStatuses),
                       [&](const Canned& canned) { return note.text == canned.note; });
}

}  // namespace SipPresence
}  // namespace Orvane
