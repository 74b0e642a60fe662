/*
 * Holds the words that presence documents use for enumeration values and translates in both
 * directions. Each table is indexed by the number of the value, and EnumMap searches it for a word
 * or indexes it with a value. The order of a table therefore has to follow its enumeration: a word
 * inserted in the middle would shift the meaning of all that come after it.
 */
#pragma once

#include <orvane/SipPresenceDocument.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <string_view>

namespace Orvane {
namespace SipPresence {

/// What documents call the values of an enumeration, by number. "": a value without a name.
template <typename T>
// Unless told otherwise, gcc exports the tables of exported types.
[[gnu::visibility("hidden")]] inline constexpr std::string_view kTexts[] = {""};

// Open is number 0 and closed number 1, by position alone.
template <>
inline constexpr std::string_view kTexts<BasicStatus>[] = {"open", "closed"};
template <>
inline constexpr std::string_view kTexts<ActiveIdle>[] = {"active", "idle"};
template <>
inline constexpr std::string_view kTexts<AudioIsType>[] = {"noisy", "ok", "quiet", "unknown"};
// The same word can have another number elsewhere: "ok" is 1 here and 2 for TextIsType.
template <>
inline constexpr std::string_view kTexts<VideoIsType>[] = {"toobright", "ok", "dark", "unknown"};
template <>
inline constexpr std::string_view kTexts<TextIsType>[] = {"uncomfortable", "inappropriate", "ok",
                                                          "unknown"};
template <>
inline constexpr std::string_view kTexts<PrivacyType>[] = {"audio", "text", "video", "unknown"};
template <>
inline constexpr std::string_view kTexts<RelationshipType>[] = {
    "assistant", "associate", "family", "friend", "self", "supervisor", "unknown", "other"};
template <>
inline constexpr std::string_view kTexts<ServiceClassType>[] = {
    "courier", "electronic", "freight", "in-person", "postal", "unknown"};
template <>
inline constexpr std::string_view kTexts<SphereType>[] = {"home", "work", "unknown"};
// The empty entry at 9 holds a number that has no word, so that "on-the-phone" stays at 10.
// "lunch" comes last, at 26, after "other".
template <>
inline constexpr std::string_view kTexts<ActivityType>[] = {
    "appointment",  "away",        "breakfast",         "busy",     "dinner",
    "holiday",      "in-transit",  "looking-for-work",  "meal",     "",
    "on-the-phone", "performance", "permanent-absence", "playing",  "presentation",
    "shopping",     "sleeping",    "spectator",         "steering", "travel",
    "tv",           "vacation",    "working",           "worship",  "unknown",
    "other",        "lunch"};
// Spelled exactly as in documents: "in_awe" and "in_love" have underscores where activities such
// as "in-transit" have hyphens.
template <>
inline constexpr std::string_view kTexts<MoodValue>[] = {
    "afraid",      "amazed",    "angry",       "annoyed",      "anxious",    "ashamed",
    "bored",       "brave",     "calm",        "cold",         "confused",   "contented",
    "cranky",      "curious",   "depressed",   "disappointed", "disgusted",  "distracted",
    "embarrassed", "excited",   "flirtatious", "frustrated",   "grumpy",     "guilty",
    "happy",       "hot",       "humbled",     "humiliated",   "hungry",     "hurt",
    "impressed",   "in_awe",    "in_love",     "indignant",    "interested", "invincible",
    "jealous",     "lonely",    "mean",        "moody",        "nervous",    "neutral",
    "offended",    "playful",   "proud",       "relieved",     "remorseful", "restless",
    "sad",         "sarcastic", "serious",     "shocked",      "shy",        "sick",
    "sleepy",      "stressed",  "surprised",   "thirsty",      "worried",    "unknown",
    "other"};

/// Translates an enumeration to and from the words of documents.
template <typename T>
struct EnumMap {
    // Compares exactly, with case and spaces: "dark" gives number 2 of VideoIsType, "Dark" gives
    // nothing.
    static std::optional<T> find(std::string_view text) {
        const auto entry = std::find(std::begin(kTexts<T>), std::end(kTexts<T>), text);
        // Empty text has to be refused by itself, or it would match the empty entry of
        // ActivityType, or that of an enumeration without a table.
        if (text.empty() || entry == std::end(kTexts<T>)) return std::nullopt;
        return static_cast<T>(entry - std::begin(kTexts<T>));
    }
    /// "" when there is none.
    static std::string_view findKey(T value) {
        // A negative value becomes a huge number here, so the one comparison below catches both
        // ends of the range.
        const auto number = static_cast<std::size_t>(value);
        return number < std::size(kTexts<T>) ? kTexts<T>[number] : std::string_view();
    }
};

}  // namespace SipPresence
}  // namespace Orvane
