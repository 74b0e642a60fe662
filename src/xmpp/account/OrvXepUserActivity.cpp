/*
 * Turns the activity element of a presence into two enumeration values and a text, and back again.
 * Each name table is indexed by its enumeration, so reading searches for a name and writing looks
 * one up by index. The size of a table equals the None value of its enumeration, and both
 * directions rely on this: a search that finds nothing yields None, and an index at or past the
 * size is not written.
 */
#include "OrvXepUserActivity.h"

#include <algorithm>
#include <array>

#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppRoster {
namespace {

// By the numbers of the enumerations.
constexpr std::array kGeneral{"doing_chores", "drinking",           "eating",    "exercising",
                              "grooming",     "having_appointment", "inactive",  "relaxing",
                              "talking",      "traveling",          "undefined", "working"};
constexpr std::array kSpecific{"at_the_spa",
                               "brushing_teeth",
                               "buying_groceries",
                               "cleaning",
                               "coding",
                               "commuting",
                               "cooking",
                               "cycling",
                               "dancing",
                               "day_off",
                               "doing_maintenance",
                               "doing_the_dishes",
                               "doing_the_laundry",
                               "driving",
                               "fishing",
                               "gaming",
                               "gardening",
                               "getting_a_haircut",
                               "going_out",
                               "hanging_out",
                               "having_a_beer",
                               "having_a_snack",
                               "having_breakfast",
                               "having_coffee",
                               "having_dinner",
                               "having_lunch",
                               "having_tea",
                               "hiding",
                               "hiking",
                               "in_a_car",
                               "in_a_meeting",
                               "in_real_life",
                               "jogging",
                               "on_a_bus",
                               "on_a_plane",
                               "on_a_train",
                               "on_a_trip",
                               "on_the_phone",
                               "on_vacation",
                               "on_video_phone",
                               "other",
                               "partying",
                               "playing_sports",
                               "praying",
                               "reading",
                               "rehearsing",
                               "running",
                               "running_an_errand",
                               "scheduled_holiday",
                               "shaving",
                               "shopping",
                               "skiing",
                               "sleeping",
                               "smoking",
                               "socializing",
                               "studying",
                               "sunbathing",
                               "swimming",
                               "taking_a_bath",
                               "taking_a_shower",
                               "thinking",
                               "walking",
                               "walking_the_dog",
                               "watching_a_movie",
                               "watching_tv",
                               "working_out",
                               "writing"};
// Catches a name too many or too few, but not two that have changed places. The first table has 12
// names, so its None must be 12.
static_assert(kGeneral.size() == UserActivityGeneral_None);
static_assert(kSpecific.size() == UserActivitySpecific_None);

/// The first child that is in the list, and its place there.
template <std::size_t Size>
std::pair<const Xmpp::Element*, std::size_t> findIn(const std::array<const char*, Size>& names,
                                                    const Xmpp::Element& parent) {
    // The order of the children decides, not that of the table. Children with other names, such as
    // the text, are passed over.
    for (const Xmpp::Element& child : parent.children()) {
        const auto entry = std::find(names.begin(), names.end(), child.name());
        if (entry != names.end()) {
            return {&child, static_cast<std::size_t>(entry - names.begin())};
        }
    }
    // Size is the None value of either enumeration, so callers may cast the index without looking
    // whether something was found.
    return {nullptr, Size};
}

}  // namespace

OrvXepUserActivity OrvXepUserActivity::read(const Xmpp::Element& presence) {
    OrvXepUserActivity result;
    const Xmpp::Element& activity = presence.child("activity", Xmpp::XMLNS_USER_ACTIVITY);
    for (const Xmpp::Element& text : activity.children()) {
        // Texts with a language are skipped. Of several without one the last wins.
        if (text.is("text") && text.attribute("xml:lang").empty()) result.text = text.text();
    }
    const auto [general, index] = findIn(kGeneral, activity);
    // The text is kept even when the general activity is missing or unknown, while both values
    // stay None.
    if (!general) return result;
    result.general = static_cast<UserActivityGeneralType>(index);
    // The specific activity is looked for inside the general one, not beside it. An eating element
    // that holds having_lunch gives 2 and 25; one that holds nothing known gives 2 and None.
    result.specific = static_cast<UserActivitySpecificType>(findIn(kSpecific, *general).second);
    return result;
}

// The general activity is the element that all else depends on: without it neither the specific
// one nor the text is written.
std::optional<Xmpp::Element> OrvXepUserActivity::write() const {
    const auto generalIndex = static_cast<std::size_t>(general);
    const auto specificIndex = static_cast<std::size_t>(specific);
    // Covers None, which is 12 here, and also numbers outside the enumeration, which would
    // otherwise read past the table.
    if (generalIndex >= kGeneral.size()) return std::nullopt;
    Xmpp::Element inner(kGeneral[generalIndex]);
    // A specific value of None or out of range is merely left out, for a general activity may
    // stand alone.
    if (specificIndex < kSpecific.size()) inner.add(Xmpp::Element(kSpecific[specificIndex]));
    Xmpp::Element activity("activity", Xmpp::XMLNS_USER_ACTIVITY);
    activity.add(std::move(inner));
    if (!text.empty()) activity.add(Xmpp::Element("text").setText(text));
    return activity;
}

}  // namespace Orvane::XmppRoster
